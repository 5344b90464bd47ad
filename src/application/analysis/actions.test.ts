/*
 * Drives the short-analysis actions through a whole app: stories are added or imported, presets
 * run against scripted server replies, and results are edited, saved and read back. The actions
 * answer with a boolean, and the reason for a refusal is read from the state. `startWithStory`
 * gives most tests an app with loaded data and one story, while `storedData` restarts it to see
 * what reached the storage. Failures come from file hooks, server replies or a replaced background
 * service.
 */
import { expect, test } from "vitest";
import { emptyAnalysisData } from "@/domain/analysis/defaults";
import { MemoryPickers } from "@/platform/memory/pickers";
import type { AgentExecutionModule, PickedFile, Platform } from "@/platform/platform";
import {
  type AgentApp,
  type AgentAppOptions,
  failDisk,
  hookedFiles,
  latch,
  startAgentApp,
  toolCall,
} from "../../../tests/support/apps/agent";
import { startLibraryApp } from "../../../tests/support/apps/library";
import { doneValue } from "../../../tests/support/apps/outcome";
import { docxOf, paragraph } from "../../../tests/support/documents/builders";
import { required } from "../../../tests/support/required";
import { MIXED_MATERIALS, STYLE_SKILLS } from "../../../tests/support/storage/libraries";
import { appStorageOn } from "../../../tests/support/storage/workspace";

const FILE = "extras/short-book-analysis.json";
/**
 * This is not the order in which they run: when `ALL` is stopped during its second preset, the
 * result that is kept belongs to `plot-structure`.
 */
const ALL = ["style", "character", "plot-structure"];
const RESULT = { name: "冷雨", description: "写告别时", content: "少用形容词。" };
/**
 * One reply that delivers a result. A run uses up one for each preset that succeeds.
 */
const DELIVERY = toolCall("write_analysis_result", RESULT);

const actions = (app: AgentApp) => app.state.shortAnalysisActions;
const data = (app: AgentApp) => app.state.shortAnalysisData;
const errorText = (app: AgentApp) => app.state.shortAnalysisError?.message;
const statuses = (app: AgentApp) => app.state.shortAnalysisTasks.map(({ status }) => status);
const sourceIds = (app: AgentApp) => data(app).sources.map(({ id }) => id);
const run = (app: AgentApp, profileIds: readonly string[], ids = sourceIds(app)) =>
  actions(app).run(ids, profileIds, "test-model");

async function startWithStory(options: AgentAppOptions = {}, text = "雨停了。") {
  const app = await startAgentApp({ work: null, ...options });
  expect(await actions(app).load()).toBe(true);
  expect(await actions(app).add(" 雨夜 ", text)).toBe(true);
  return app;
}

/**
 * Reads through a restarted app, so that data held only in memory can't pass for stored data.
 */
async function storedData(app: AgentApp) {
  const next = await app.restart();
  await actions(next).load();
  return data(next);
}

/**
 * `size` can be set apart from the content, which lets a test claim 25 MB and one byte without
 * building such a file.
 */
function picked(name: string, content: string | Uint8Array, size = content.length): PickedFile {
  const bytes = typeof content === "string" ? new TextEncoder().encode(content) : content;
  return { name, size, bytes: async () => bytes };
}

async function importInto(files: readonly PickedFile[]) {
  const pickers = new MemoryPickers();
  pickers.documentChoices.push(files);
  const app = await startWithStory({ device: (platform) => ({ ...platform, pickers }) });
  return { app, imported: await actions(app).importFiles() };
}

test("imports files under their names, after the stories that are there", async () => {
  // Only the last extension goes, in either case of letters, so `a.final.TXT` becomes `a.final`.
  // The byte order mark and the blanks around the text go too.
  const files = [
    picked("a.final.TXT", "\uFEFF 风起。\n"),
    picked("b.docx", docxOf(paragraph("灯灭"))),
  ];
  const { app } = await importInto(files);
  expect((await storedData(app)).sources).toMatchObject([
    { title: "雨夜", text: "雨停了。", kind: "paste" },
    { title: "a.final", text: "风起。", kind: "file" },
    { title: "b", text: "灯灭", kind: "file" },
  ]);
});

const UNREADABLE = "无法读取短篇文件，请检查格式和编码后重试。";
/**
 * The test puts one more good file in front. `good(10)` thus makes eleven picked files, over the
 * limit for one import; `good(9)` makes ten, which is allowed, but with the story already there it
 * would be eleven stories.
 */
const good = (count: number) => Array.from({ length: count }, () => picked("好.md", "好"));

// The UTF-16 text without a mark is chosen with care: each of its bytes is below 0x80, so it also
// decodes as UTF-8 without an error. A strict decoder alone would let it through, and the zero
// bytes have to give it away.
test.each([
  ["GBK", [picked("a.txt", Uint8Array.of(0xd3, 0xea, 0xd2, 0xb9))], UNREADABLE],
  ["UTF-16", [picked("a.txt", Buffer.from("\uFEFF雨夜", "utf16le"))], UNREADABLE],
  ["UTF-16 without a mark", [picked("a.txt", Buffer.from("一个 a", "utf16le"))], UNREADABLE],
  ["another format", [picked("a.rtf", "雨")], "请选择 TXT、Markdown、DOCX 或文本型 PDF。"],
  ["too large", [picked("a.txt", "雨", 25 * 2 ** 20 + 1)], "文件超过 25 MB，请选择更小的文件。"],
  ["eleven files", good(10), "一次最多导入 10 本短篇。"],
  ["an eleventh story", good(9), "最多保留 10 本短篇，请先移除不再需要的短篇。"],
  ["no text", [picked("空.txt", "\uFEFF\n")], "《空》没有正文，请检查后重试。"],
  ["no name", [picked(".txt", "雨")], "书名须为 1–256 个字，请修改后重试。"],
  ["a novel", [picked("长.txt", "a".repeat(2_000_001))], "《长》超过 2,000,000 字，请缩短后重试。"],
])("an import adds nothing when one file is refused: %s", async (_, files, message) => {
  const { app, imported } = await importInto([...good(1), ...files]);
  expect([imported, errorText(app)]).toEqual([false, message]);
  expect(data(app).sources).toHaveLength(1);
});

const { profiles } = emptyAnalysisData();

test("a preset past a limit is refused with that limit", async () => {
  const app = await startWithStory();
  const preset = required(profiles[0]);
  // Each list is just one past its limit: 31 presets, a name of 121 characters, a prompt of
  // 100,001.
  for (const [list, limit] of [
    [Array.from({ length: 31 }, (_, at) => ({ ...preset, id: `p${at}` })), "30 个预设"],
    [[{ ...preset, name: "名".repeat(121) }], "120 个字"],
    [[{ ...preset, systemPrompt: "看".repeat(100_001) }], "100,000 字"],
  ] as const) {
    expect(await actions(app).saveProfiles(list)).toBe(false);
    expect(errorText(app)).toContain(limit);
  }
});

test.each([
  ["cut short", '{"schemaVersion":1,"sour'],
  ["of a newer version", JSON.stringify({ ...emptyAnalysisData(), schemaVersion: 2 })],
  ["with an unknown field", JSON.stringify({ ...emptyAnalysisData(), tags: [] })],
  [
    "with one id twice",
    JSON.stringify({ ...emptyAnalysisData(), profiles: [profiles[0], profiles[0]] }),
  ],
])("a data file %s is reported and never written", async (_, text) => {
  let device: Platform | undefined;
  // The assignment's value is the platform itself, so the hook keeps a reference and passes the
  // device on unchanged.
  const app = await startAgentApp({ work: null, device: (platform) => (device = platform) });
  const { backend } = appStorageOn(required(device)).files;
  await backend.write(FILE, text);
  expect(await actions(app).load()).toBe(false);
  expect(errorText(app)).toBe("短篇拆书数据无法读取，原文件已保留。");
  // After a failed load the changing actions have to refuse as well. Otherwise the next save would
  // replace the file that the message says is kept.
  expect(await actions(app).add("雨夜", "雨")).toBe(false);
  expect(await actions(app).saveProfiles(profiles)).toBe(false);
  expect(await backend.read(FILE)).toBe(text);
});

test("a load removes what a killed write has left", async () => {
  let device: Platform | undefined;
  const app = await startWithStory({ device: (platform) => (device = platform) });
  const { backend } = appStorageOn(required(device)).files;
  // Half of a JSON text under a temporary name, as a write leaves it when the app dies before the
  // move. The load must neither read it nor leave it there.
  await backend.write(`${FILE}.tmp-1`, '{"schemaVersion":1,"sour');
  expect((await storedData(app)).sources).toHaveLength(1);
  const reopened = appStorageOn(required(device)).files.backend;
  expect(await reopened.list("extras")).toMatchObject([{ path: FILE }]);
});

test("a stop in the second preset keeps the first result, and is no error", async () => {
  const app = await startWithStory();
  // Opens once the second request has arrived, so that the stop falls into the second preset and
  // not into the first.
  const secondAsked = latch();
  app.server.reply(DELIVERY, () => {
    secondAsked.open();
    return { text: "我想想", cut: "hang" };
  });
  const running = run(app, ALL);
  // `running` is not awaited yet, so these two meet a run in progress, and both must be refused.
  expect([await run(app, ALL), await actions(app).add("风", "风")]).toEqual([false, false]);
  await secondAsked.opened;
  app.state.stopRun(); // as the chat's button does

  expect(await running).toBe(false);
  // The third preset never started, yet its row is closed as cancelled too and does not stay
  // waiting.
  expect(statuses(app)).toEqual(["complete", "cancelled", "cancelled"]);
  expect(app.state).toMatchObject({ shortAnalysisError: null, activeRunId: null, lastError: null });
  expect((await storedData(app)).results).toMatchObject([
    { profile: { id: "plot-structure" }, sourceTitles: ["雨夜"], result: RESULT, saved: false },
  ]);
  // A later run succeeds, which shows that the stop has left nothing locked.
  app.server.reply(DELIVERY);
  expect(await run(app, ["character"])).toBe(true);
});

test("a preset that fails leaves the next to run", async () => {
  const app = await startWithStory();
  // The replies are used in order: the 401 meets `character` and the delivery meets `style`. The
  // run as a whole still answers false and keeps the first preset's error.
  app.server.reply({ status: 401 }, DELIVERY);
  expect(await run(app, ["character", "style"])).toBe(false);
  expect(statuses(app)).toEqual(["failed", "complete"]);
  expect(errorText(app)).toBe("认证失败，请检查该模型的 API Key。");
});

test("a bad choice, or a story too long for the model, is refused before any request", async () => {
  const app = await startWithStory({}, "雨".repeat(60_000));
  // The same story chosen twice is refused just like no story or an unknown preset.
  const twice = [...sourceIds(app), ...sourceIds(app)];
  for (const [profileIds, ids] of [
    [ALL, twice],
    [ALL, []],
    [["gone"], sourceIds(app)],
  ]) {
    expect(await run(app, required(profileIds), ids)).toBe(false);
    expect(errorText(app)).toBe("请选择模型、短篇和 1–6 个预设。");
  }
  expect(await run(app, ALL)).toBe(false);
  expect(errorText(app)).toContain("所选全文超过当前模型上下文");
  // There is no request and no row either, so the refusal came before the run was set up.
  expect([app.server.requests, statuses(app)]).toEqual([[], []]);
});

test("a result that could not be written stays, and the next write stores it", async () => {
  const { hooks, device } = hookedFiles();
  const app = await startWithStory({ device });
  // Data reaches its final path by a move, so failing that step alone breaks the write at its last
  // moment. `failDisk` is reached only for a move that involves this file.
  hooks.before = (method, path) => method === "move" && path.includes(FILE) && failDisk();
  expect(await actions(app).add("风", "风起")).toBe(false);
  app.server.reply(DELIVERY);
  expect(await run(app, ["style"])).toBe(false);
  expect(statuses(app)).toEqual(["failed"]);

  hooks.before = () => {};
  // Any change writes the whole data, so removing a story also stores the result that was held in
  // memory.
  await actions(app).removeSource(required(sourceIds(app)[0]));
  // The two failed writes end differently. The story 风 was not kept, so no source is left after
  // the removal, whereas the result stayed because running the preset again would cost another
  // request.
  expect(await storedData(app)).toMatchObject({ sources: [], results: [{ result: RESULT }] });
});

test("a stop does not hide that a result could not be written", async () => {
  const { hooks, device } = hookedFiles();
  const app = await startWithStory({ device });
  // The stop comes while the result is being written and just before that write fails, so both
  // meet in one preset. Its row must say failed; only the preset after it counts as cancelled.
  hooks.before = (method, path) => {
    if (method !== "move" || !path.includes(FILE)) return;
    actions(app).stop();
    failDisk();
  };
  app.server.reply(DELIVERY);
  await run(app, ["character", "style"]);
  expect(statuses(app)).toEqual(["failed", "cancelled"]);
  expect(errorText(app)).toBeDefined();
});

test("a result is edited, and saved once into a library of its kind", async () => {
  const app = await startWithStory();
  // One library of materials, one of skills that can be edited, and one of skills that is built
  // in: a right target and two wrong ones for a style result.
  for (const library of [MIXED_MATERIALS, STYLE_SKILLS, { ...STYLE_SKILLS, isBuiltin: true }]) {
    doneValue(await app.state.createCatalogLibrary(library));
  }
  app.server.reply(DELIVERY, DELIVERY);
  await run(app, ["character", "style"]);
  const [character = "", style = ""] = data(app).results.map(({ id }) => id);
  const { materials, skills } = required(app.state.catalogLibraries);
  const mixed = required(materials[0]).id;
  const own = required(skills.find(({ isBuiltin }) => !isBuiltin)).id;
  const builtIn = required(skills.find(({ isBuiltin }) => isBuiltin)).id;

  expect(await actions(app).editResult(style, { ...RESULT, name: " " })).toBe(false);
  // The line break in the description and the lone half of a surrogate pair at the end are
  // deliberate. The saved document below has the description on one line and U+FFFD in place of
  // the half.
  const edited = { ...RESULT, description: "写\n 告别", content: "少用形容词\ud83d" };
  expect(await actions(app).editResult(style, edited)).toBe(true);
  // The first is of the wrong kind for a style result, and the second is of the right kind but
  // built in. Both give the same message.
  for (const libraryId of [mixed, builtIn]) {
    expect(await actions(app).saveResult(style, libraryId)).toBe(false);
    expect(errorText(app)).toBe("请选择对应类型的可编辑资料库。");
  }
  expect(await actions(app).saveResult(character, mixed)).toBe(true);
  expect(await actions(app).saveResult(style, own)).toBe(true);
  // A second save is refused, so the library ends up with one entry and not two.
  expect(await actions(app).saveResult(style, own)).toBe(false);
  expect(errorText(app)).toBe("该结果已保存或不存在。");
  expect((await storedData(app)).results.map(({ saved }) => saved)).toEqual([true, true]);

  const entries = required(app.state.catalogLibraries?.skills.find(({ id }) => id === own)).entries;
  expect(entries).toMatchObject([{ title: "冷雨" }]);
  const entryId = required(entries[0]).id;
  doneValue(await app.state.openLibrary({ domain: "skill", libraryId: own, entryId }));
  expect(app.state.libraryDraft).toBe(
    "---\nname: 冷雨\ndescription: 写 告别\n---\n\n少用形容词\uFFFD",
  );
});

test("a result goes into the library that the author has just been typing in", async () => {
  const { app, overview } = await startLibraryApp();
  await actions(app).load();
  await actions(app).add("雨夜", "雨停了。");
  app.server.reply(DELIVERY);
  await run(app, ["character"]);
  // Changes the library after the result was made, so the save has to work on the library as it is
  // now. The result is added as a further entry, and the typed text stays in the draft.
  app.state.updateLibraryDocument("新文");
  doneValue(await app.state.flushLibrary());
  await actions(app).saveResult(required(data(app).results[0]).id, overview.libraryId);
  expect(errorText(app)).toBeUndefined();
  expect(app.state.catalogLibraries?.materials[0]?.entries).toHaveLength(2);
  expect(app.state.libraryDraft).toBe("新文");
});

/** A phone's background service, which records how each run ended. */
function backgroundService(overrides: Partial<AgentExecutionModule> = {}) {
  const results: string[] = [];
  // Both stay empty functions until the app registers its task and its listener.
  let launch = async (_payload: unknown) => {};
  let notify = (_payload: unknown) => {};
  const module: AgentExecutionModule = {
    // Starts the registered task without waiting for it, so `start` resolves while the run still
    // goes on.
    start: async (runId) => void launch({ runId }),
    acknowledge: async () => {},
    update: async () => {},
    finish: async (_runId, result) => void results.push(result),
    addListener(_event, listener) {
      notify = listener;
      return { remove() {} };
    },
    ...overrides,
  };
  const registerTask = (_name: string, task: typeof launch) => {
    launch = task;
  };
  const device = (platform: Platform) => ({
    ...platform,
    backgroundExecution: { module, registerTask },
  });
  // `notify` is wrapped because `addListener` assigns it later; returning the variable itself
  // would hand out the empty function for good.
  return { device, results, notify: (payload: unknown) => notify(payload) };
}

test("the background service learns how each run ended, and may end one", async () => {
  const { device, results, notify } = backgroundService();
  const app = await startWithStory({ device });
  // The first run delivers a result. The second gets plain text and no delivery, which counts as
  // failed.
  app.server.reply(DELIVERY, "不交。");
  await run(app, ["style"]);
  await run(app, ["style"]);
  // The id is read when the function is called, since the run does not exist yet at this point.
  const timeOut = () => notify({ runId: app.state.activeRunId, reason: "timeout" });
  for (const stop of [actions(app).stop, timeOut]) {
    // The stop happens inside the reply, so the request is sure to be open when it comes.
    app.server.reply(() => {
      stop();
      return { silent: true };
    });
    await run(app, ["style"]);
    expect(statuses(app)).toEqual(["cancelled"]);
  }
  // A delivered result is reported as `needs-attention`. The last two runs both show a cancelled
  // row, but the service hears `cancelled` for the user's stop and `failed` for its own timeout.
  expect(results).toEqual(["needs-attention", "failed", "cancelled", "failed"]);
  expect(app.state.lastError?.message).toContain("后台运行已中断");
});

test("when the background service does not start, the rows fail instead of waiting", async () => {
  const { device } = backgroundService({ start: () => Promise.reject(new Error("Not allowed.")) });
  const app = await startWithStory({ device });
  expect(await run(app, ["character", "style"])).toBe(false);
  const row = { status: "failed", message: "后台执行服务未能启动，请回到应用后重新发送。" };
  // Both rows carry the message themselves, and the general error stays null. That a story can be
  // added afterwards shows that the failed start does not leave the app busy.
  expect(app.state).toMatchObject({ shortAnalysisTasks: [row, row], shortAnalysisError: null });
  expect(await actions(app).add("风", "风起")).toBe(true);
});
