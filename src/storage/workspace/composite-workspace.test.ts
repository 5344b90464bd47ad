/*
 * Exercises the assembled storage on an in-memory platform. Before each test a fresh device gets
 * one story and one novel; the test then damages files, makes the device fail or overlaps
 * operations, and mostly judges the result by starting again on the same device. Such a start
 * stands for a relaunch, so what it shows has to come from the files. Wrapped devices that fail on
 * purpose share the files of the plain one, which lets a later plain start see what they left.
 */
import { beforeEach, describe, expect, test } from "vitest";
import type { BookPlotStructureMutation } from "@/domain/books/plot-mutations";
import { bookSelection } from "@/domain/books/selections";
import type { Conversation } from "@/domain/conversation/conversation";
import { memoryPlatform } from "@/platform/memory/platform";
import type { DeviceFiles, Platform } from "@/platform/platform";
import { faultyFiles, testEveryFault } from "../../../tests/support/disk/faults";
import { newScript, newStory } from "../../../tests/support/storage/books";
import { storageOn, textsIn } from "../../../tests/support/storage/files";
import {
  appStorageOn,
  newNovel,
  putWorks,
  workspaceOn,
} from "../../../tests/support/storage/workspace";

/**
 * Selections that the tests open and save through: SECTION lies in the story book_rain, CHAPTER in
 * the novel longbook_sea.
 */
const SECTION = newStory().initialDocument;
const CHAPTER = newNovel().initialDocument;
const STORY = "catalog-projects/books/book_rain";
const NOVEL = "catalog-projects/long-books/longbook_sea";
/** The folder of the first import of the root text. */
const OLD_WORK = "catalog-projects/books/book_legacy";
/**
 * The body file that receives the root text on import.
 */
const OLD_SECTION = `${OLD_WORK}/stages/draft/section-1.body.md`;

let device: Platform;
// A fresh device for each test, so damage done by one can't reach the next.
beforeEach(async () => {
  device = memoryPlatform();
  await device.claimWorkspace();
  await putWorks(device);
});

/**
 * Loads the workspace and flattens the result to what the tests compare. The returned objects stay
 * usable, so a test can go on saving in the same session or call start again for a relaunch.
 */
async function start(on: Platform = device) {
  const { workspace, changes, root } = appStorageOn(on);
  const loaded = await workspace.bootstrap();
  const { workspace: view, document, conversation, recoveryWarnings } = loaded;
  return {
    workspace,
    documents: workspace.projects.documents,
    changes,
    root,
    document,
    conversation,
    hasChat: !loaded.isConversationUnreadable,
    // Strips the time and the sequence number from the names of backups.
    warnings: recoveryWarnings.map(({ message }) => message.replace(/(corrupt)-[\w-]+/, "$1")),
    works: view?.trees.map(({ label }) => label) ?? [],
    open: view?.activeDocument.title,
  };
}

/**
 * The id is built from the content, so two replies in one conversation need different texts to
 * have different ids.
 */
function reply(content: string, status: "complete" | "streaming" = "complete") {
  return { id: `m-${content}`, role: "assistant", content, status, createdAt: "t" } as const;
}

/**
 * Returns a copy with the replies appended and leaves the given conversation as it was. It also
 * adds the empty proposalIds that reply leaves out.
 */
function saying(conversation: Conversation, ...replies: ReturnType<typeof reply>[]): Conversation {
  const messages = replies.map((message) => ({ ...message, proposalIds: [] }));
  return { ...conversation, messages: [...conversation.messages, ...messages] };
}

/**
 * One row of the damage table: the file to overwrite, its new text, and what the next start must
 * show. A row with locked gives the message with which changes of the story are refused.
 */
interface Damage {
  readonly file: string;
  readonly text?: string;
  readonly works: readonly string[];
  readonly warnings: readonly string[];
  readonly locked?: string;
  readonly hasChat?: boolean;
}

describe("a damaged file is reported and kept, and every other work opens", () => {
  // Only the novel's rows expect this message: the damage takes away the work whose chapter was
  // open, so the start turns to the story instead.
  const lost = "上次选择的作品已不存在或选择状态不完整，将自动恢复。";
  const opened = (title: string) => `已自动打开可用作品文档：${title}。`;
  test.each<Damage>([
    {
      file: "catalog-registry.json",
      works: ["雨夜", "灯塔"],
      warnings: [
        "创作空间及技能/素材注册表已损坏并备份：catalog-registry.json.corrupt",
        "已使用 catalog-registry.json.bak 恢复注册表。",
      ],
    },
    {
      file: "long-project-registry.json",
      works: ["雨夜", "灯塔"],
      warnings: ["长篇注册表已损坏并备份：long-project-registry.json.corrupt"],
    },
    {
      file: "workspace-session.json",
      works: ["雨夜", "灯塔"],
      warnings: ["工作区选择状态已损坏并备份：workspace-session.json.corrupt", opened("人物设计")],
    },
    {
      file: `${STORY}/quillmere.json`,
      works: ["灯塔"],
      warnings: [
        "创作空间及技能/素材注册表已根据项目清单自动同步。",
        `无效作品清单已备份：${STORY}/quillmere.json.corrupt`,
      ],
    },
    ...["quillmere.json", "long/index.json"].map((file) => ({
      file: `${NOVEL}/${file}`,
      works: ["雨夜", expect.stringContaining("找回的文字")],
      warnings: [
        "长篇注册表已根据项目索引自动同步。",
        expect.any(String),
        lost,
        opened("人物设计"),
        expect.stringContaining("其中的文字已复制"),
      ],
    })),
    {
      file: `${NOVEL}/transactions/long-project-intent.json`,
      works: ["雨夜", "灯塔"],
      warnings: [expect.stringContaining("一部长篇上次的保存没有全部写完")],
    },
    {
      file: `${NOVEL}/conversation.json`,
      text: '{ "schemaVersion": 5 }',
      works: ["雨夜", "灯塔"],
      warnings: [],
      hasChat: false,
    },
    ...["append-intent.json", "agent-proposal-intent.json"].map((name) => ({
      file: `${STORY}/transactions/${name}`,
      works: ["雨夜", "灯塔"],
      warnings: [expect.stringContaining("已损坏并换名保留；作品可以继续编辑")],
    })),
    {
      file: `${STORY}/transactions/append-intent.json`,
      text: '{ "schemaVersion": 9 }',
      works: ["雨夜", "灯塔"],
      warnings: [
        `作品 book_rain 的追加事务损坏，已备份到 ${STORY}/transactions/append-intent.json.corrupt；编辑保持锁定。`,
      ],
      locked: "作品的正文追加事务尚未恢复，编辑已锁定。",
    },
    {
      file: `${STORY}/transactions/agent-proposal-intent.json`,
      text: '{ "schemaVersion": 9 }',
      works: ["雨夜", "灯塔"],
      warnings: [expect.stringContaining("智能体事务损坏，已备份到")],
      locked: "作品的智能体事务尚未恢复，编辑已锁定。",
    },
  ])("$file: $text", async (damage) => {
    // The default text breaks off inside a key, so it is no JSON, and an intent with it is only
    // backed up. The rows with schemaVersion 9 hold readable JSON that doesn't fit the schema,
    // which is the case that keeps a work locked.
    const { file, text = '{ "schema', works, warnings, locked, hasChat = true } = damage;
    const { backend } = storageOn(device);
    await backend.write(file, text);
    const started = await start();
    expect(started).toMatchObject({ works, warnings, hasChat });
    // Searches all files, because a backup has another name than the damaged file; the damaged
    // text itself must survive somewhere.
    expect(Object.values(await textsIn(backend))).toContain(text);
    // When both works survive unlocked, the next start must be free of warnings and the story
    // writable. Both tests on works are needed: the row of the damaged story lists 灯塔 alone, and
    // the novel's rows list two works without it.
    if (!locked && works.includes("灯塔") && works.length === 2) {
      const again = await start();
      expect(again.warnings).toEqual([]);
      await again.documents.save(SECTION, "雨停了。");
    }
    if (!locked) return;
    // Both starts are done before the first pass. The lock has to hold in the session that found
    // the damage and in the next one, while the novel takes a save in both, so it covers a single
    // work.
    for (const { documents, changes } of [started, await start()]) {
      await expect(documents.save(SECTION, "雨停了。")).rejects.toThrow(locked);
      await expect(changes.deleteProject("book_rain", "short")).rejects.toThrow(locked);
      await documents.save(CHAPTER, "灯亮了。");
    }
  });

  test("one changed character in a conversation blob", async () => {
    const { documents, conversation } = await start();
    await documents.saveConversation("longbook_sea", saying(conversation, reply("雨停了。")));
    const { backend } = storageOn(device);
    // Finds the stored message by its quoted text, not by a file name. Swapping one character
    // leaves the JSON well formed, so parsing alone can't reveal the change.
    for (const [path, text] of Object.entries(await textsIn(backend, NOVEL))) {
      if (text.includes('"雨停了。')) await backend.write(path, text.replace("停", "下"));
    }
    const damaged = await textsIn(backend, NOVEL);
    const { workspace, ...started } = await start();
    // The chapter still opens and nothing is reported as a warning; the unreadable conversation
    // shows only in hasChat.
    expect(started).toMatchObject({ open: "第一章", hasChat: false, warnings: [] });
    // Merely starting must not repair, move or overwrite any file of the novel.
    expect(await textsIn(backend, NOVEL)).toEqual(damaged);

    // This explicit call is what allows a new conversation. The next start has one under another
    // session id, and the old session is listed in its history.
    await workspace.setConversationAside(CHAPTER);
    const again = await start();
    expect(again).toMatchObject({ open: "第一章", hasChat: true });
    expect(again.conversation.activeSessionId).not.toBe(conversation.activeSessionId);
    await again.documents.saveConversation("longbook_sea", saying(again.conversation, reply("新")));
    // The one message is the reply just saved; nothing of the damaged session is carried over.
    expect((await start()).conversation.messages).toHaveLength(1);
    const kept = Object.values(await textsIn(backend, NOVEL));
    // Matches both spellings, as the changed record holds 下 while text that was not replaced still
    // holds 停.
    const records = Object.values(damaged).filter((text) => /雨[停下]了。/.test(text));
    expect(kept).toEqual(expect.arrayContaining(records));
    expect(again.conversation.history).toMatchObject([{ id: conversation.activeSessionId }]);
  });

  test("a work whose files the device can't read", async () => {
    const { files } = device;
    // Two different failures at once: the story's manifest can't be read, which hides the story,
    // and the novel's transactions can't be listed, which locks the novel although it opens.
    const broken: DeviceFiles = {
      ...faultyFiles(files),
      readText: (file) =>
        file.endsWith(`${STORY}/quillmere.json`)
          ? Promise.reject(new Error())
          : files.readText(file),
      list: (folder) =>
        folder.endsWith(`${NOVEL}/transactions`) ? Promise.reject(new Error()) : files.list(folder),
    };
    const { works, open, documents, warnings } = await start({ ...device, files: broken });
    expect([works, open]).toEqual([["灯塔"], "第一章"]);
    expect(warnings).toContain("无法读取作品：book_rain");
    await expect(documents.save(CHAPTER, "灯亮了。")).rejects.toThrow("编辑已锁定");
    // On the plain device both works are back, so a failed read was not taken for damage and the
    // manifest stayed in its place.
    expect((await start()).works).toEqual(["雨夜", "灯塔"]);
  });
});

test("a work that a transient failure locked is writable again after the next load", async () => {
  let isBusy = true;
  // isBusy is looked up on each call, so the same storage objects meet a working disk as soon as
  // it is set to false.
  const list = (folder: string) =>
    isBusy && folder.endsWith(`${NOVEL}/transactions`)
      ? Promise.reject(new Error())
      : device.files.list(folder);
  const files = { ...faultyFiles(device.files), list };
  const { workspace, documents, warnings } = await start({ ...device, files });
  expect(warnings).toContain(
    "作品“灯塔”的智能体事务恢复失败，项目保持锁定。释放存储空间后会自动恢复。",
  );
  isBusy = false;
  // Loads again in the same session instead of starting anew: the lock is held in memory and has
  // to be lifted there.
  await workspace.bootstrap();
  await documents.save(CHAPTER, "灯亮了。");
});

// Each row pairs an append record with one of an agent change, where either may already be a
// backup. told lists the expected warnings in their order, one for the first three rows and two
// when both are backups.
test.each([
  { left: ["append-intent.json", "agent-proposal-intent.json"], told: ["同时存在"] },
  {
    left: ["append-intent.json", "agent-proposal-intent.json.corrupt-1"],
    told: ["存在未解决的损坏智能体事务"],
  },
  {
    left: ["append-intent.json.corrupt-1", "agent-proposal-generation-intent.json"],
    told: ["存在未解决的损坏追加事务"],
  },
  {
    left: ["append-intent.json.corrupt-1", "agent-proposal-intent.json.corrupt-1"],
    told: ["存在未解决的损坏智能体事务", "存在未解决的损坏追加事务"],
  },
])("with $left pending, neither file is touched", async ({ left, told }) => {
  const { backend } = storageOn(device);
  // "{}" is valid JSON, so the intents aren't set aside as unreadable text before the conflict is
  // noticed.
  for (const name of left) await backend.write(`${STORY}/transactions/${name}`, "{}");
  const before = await textsIn(backend, STORY);
  const { warnings, documents } = await start();
  expect(warnings).toEqual(told.map((text) => expect.stringContaining(text)));
  // A locked work can still be opened and read; it is the save below that is refused.
  expect((await documents.select(SECTION)).active.document.selection).toEqual(SECTION);
  await expect(documents.save(SECTION, "雨停了。")).rejects.toThrow("编辑已锁定");
  // Compares the whole folder of the story, so a renamed intent or an additional backup would fail
  // here.
  expect(await textsIn(backend, STORY)).toEqual(before);
});

test("temporaries of the settings files are removed even when a work opens", async () => {
  const { backend } = storageOn(device);
  const left = ["preferences.json.tmp-operation_1", "model.json.tmp"];
  for (const path of left) await backend.write(path, "{");
  await start();
  // Looks only for the two temporaries, since a start may write files of its own.
  expect(Object.keys(await textsIn(backend)).filter((path) => left.includes(path))).toEqual([]);
});

test("works open on a full disk, although the start cannot write", async () => {
  const { documents, conversation } = await start();
  await documents.save(CHAPTER, "灯亮了。"); // makes the registry stale
  await documents.saveConversation("longbook_sea", saying(conversation, reply("续", "streaming")));
  const { backend } = storageOn(device);
  // With these files gone the start has something to write, and it has lost the record of which
  // document was open.
  for (const file of ["workspace-session.json", "model.json", "catalog-registry.json"]) {
    await backend.delete(file);
  }
  await backend.write("document.md", "旧稿"); // makes an import due

  const writeText = () => Promise.reject(new Error("No space left on the device."));
  // Every writeText is refused, while reading and listing still reach the files of the same
  // device.
  const full = await start({ ...device, files: { ...faultyFiles(device.files), writeText } });
  // The chapter was open before, but without the session file the start has to choose a document
  // itself.
  expect(full).toMatchObject({ works: ["雨夜", "灯塔"], open: "人物设计" });
  const { active } = await full.documents.select(CHAPTER);
  expect(active.document.content).toBe("灯亮了。");
  expect(active.conversation.messages.at(-1)?.content).toBe("续");
  // The selection can't have been written, so it has to be remembered by the running session.
  expect(await full.documents.currentSelection()).toEqual(CHAPTER);
  await expect(full.documents.save(CHAPTER, "灯灭了。")).rejects.toThrow(
    "无法写入本地工作区文件。",
  );
  // Once writing works again, the import that was due is made up for and adds 旧版文稿.
  expect((await start()).works).toEqual(["雨夜", "旧版文稿", "灯塔"]);
});

test("a start opens no chapter but the one that was open, and no other conversation", async () => {
  const files = faultyFiles(device.files);
  await start({ ...device, files });
  // Keeps the reads of Markdown files inside works; the expectation below allows exactly one, the
  // chapter that was open.
  const texts = files.calls.filter((call) => /^readText .*catalog-projects.*\.md$/.test(call));
  expect(texts).toEqual([expect.stringContaining(`${NOVEL}/${CHAPTER.documentPath}`)]);
  // The dot in the pattern stands for the path separator between the story's folder and its
  // conversation file.
  expect(files.calls).not.toContainEqual(expect.stringMatching(/^readText .*rain.conversation/));
});

describe("concurrent operations", () => {
  // A promise that is resolved from outside: one side awaits given, the other calls give. The
  // executor runs at once, so give is already the real resolver when the object is returned.
  function signal() {
    let give = () => {};
    const given = new Promise<void>((resolve) => {
      give = resolve;
    });
    return { give, given };
  }

  test("works don't wait for each other, changes of one work do", async () => {
    const held = signal();
    const files: DeviceFiles = {
      ...faultyFiles(device.files),
      async writeText(file, text) {
        // Only the write of 慢 is held back; all others go straight to the device.
        if (text === "慢") await held.given;
        await device.files.writeText(file, text);
      },
    };
    const { documents } = await start({ ...device, files });
    const done: string[] = [];
    const save = (selection: typeof CHAPTER, text: string) =>
      documents.save(selection, text).then(() => done.push(text));
    // 后 is queued behind 慢 on the same chapter. The story's save is awaited before give is called,
    // so a lock shared by all works would leave the test hanging there.
    const saves = [save(CHAPTER, "慢"), save(CHAPTER, "后")];
    await save(SECTION, "快");
    held.give();
    await Promise.all(saves);
    expect(done).toEqual(["快", "慢", "后"]);
    expect((await start()).document).toBe("后");
  });

  test("a structure change blocks the same novel's next change, but no other work", async () => {
    const [held, reached] = [signal(), signal()];
    const files: DeviceFiles = {
      ...faultyFiles(device.files),
      async writeText(file, text) {
        // reached tells the test that the change has got as far as writing, and held keeps it
        // there, so the story is opened and saved while the novel's change is certainly under way.
        if (text.includes("海图")) {
          reached.give();
          await held.given;
        }
        await device.files.writeText(file, text);
      },
    };
    const { documents, changes } = await start({ ...device, files });
    const { revision } = await changes.loadLongStructure("longbook_sea");
    const add = (title: string) =>
      changes.mutateLongStructure("longbook_sea", revision, {
        type: "create-worldbuilding",
        title,
        format: "text",
      });
    // Both changes name the same revision. 海图 goes first and raises it, so 潮汐 is stale when its
    // turn comes and is rejected. allSettled collects that expected rejection instead of throwing
    // it.
    const both = Promise.allSettled([add("海图"), add("潮汐")]);
    await reached.given;
    await documents.select(SECTION);
    await documents.save(SECTION, "快");
    held.give();
    expect(await both).toMatchObject([
      { status: "fulfilled" },
      { reason: { message: "长篇结构已在其他操作中更新，请刷新后重试。" } },
    ]);
    expect((await start()).document).toBe("快");
  });

  test("a conversation that is saved during a reload stays intact", async () => {
    const { workspace, documents, ...started } = await start();
    let { conversation } = started;
    for (let round = 0; round < 12; round += 1) {
      // The size and the status vary by round: round 3 saves 2000 characters as complete, round 10
      // saves "10" 2000 times, thus 4000 characters, as streaming.
      const next = reply(`${round}`.repeat(2000), round % 2 ? "complete" : "streaming");
      conversation = saying(conversation, next);
      const saved = documents.saveConversation("longbook_sea", conversation);
      // The delay grows from 0 steps in round 0 to 220 in round 11.
      for (let step = 0; step < 20 * round; step += 1) await null; // the load overlaps the save at a later point each time
      await Promise.all([saved, workspace.bootstrap()]);
    }
    expect(await start()).toMatchObject({ open: "第一章", warnings: [] });
  });
});

testEveryFault("creating a work is atomic", {
  before: putWorks,
  run: async (on) => workspaceOn(on).createProject(newScript()),
  async after(on, confirmed) {
    const { works } = await start(on);
    // The new script has the story's title, hence 雨夜 twice. A creation that broke off may show
    // either list, but a confirmed one must show three works.
    expect([
      ["雨夜", "灯塔"],
      ["雨夜", "雨夜", "灯塔"],
    ]).toContainEqual(works);
    if (confirmed) expect(works).toHaveLength(3);
    const folders = await storageOn(on).backend.list("catalog-projects/books");
    // The novel lives in another folder, so this one holds one entry fewer than there are works:
    // one for two works, two for three. The remains of a half-made script would raise the count.
    expect(folders).toHaveLength(works.length - 1);
  },
});

testEveryFault("deleting a work is atomic", {
  before: putWorks,
  run: async (on) => appStorageOn(on).changes.deleteProject("longbook_sea", "long"),
  async after(on, confirmed) {
    const { works, open } = await start(on);
    if (confirmed) expect(works).toEqual(["雨夜"]);
    // The novel's chapter was open, so it must open again for as long as the novel exists; after
    // that the story's document takes over.
    expect(open).toBe(works.includes("灯塔") ? "第一章" : "人物设计");
    const left = Object.keys(await textsIn(storageOn(on).backend, "catalog-projects/long-books"));
    // A novel that is gone from the list may not leave files behind. If it is still listed, its
    // files are allowed to be there.
    if (!works.includes("灯塔")) expect(left).toEqual([]);
  },
});

// Three ways of being no work: an id of the wrong form, a proper id without files, and a folder
// whose manifest names another work.
test.each([
  ["chapter_1", "Invalid workspace project id."],
  ["book_gone", "无法读取本地工作区文件。"],
  ["book_copy", "Workspace manifest id mismatch."],
])("no conversation is saved for %s, which is no work", async (projectId, refusal) => {
  const { documents, conversation } = await start();
  const { backend } = storageOn(device);
  const manifest = await backend.read(`${STORY}/quillmere.json`);
  // The copy keeps the id of book_rain, which contradicts the name of its folder.
  await backend.write("catalog-projects/books/book_copy/quillmere.json", manifest);
  const before = await textsIn(backend);
  await expect(documents.saveConversation(projectId, conversation)).rejects.toThrow(refusal);
  // Each refusal has to come before anything is written, so the whole device is compared.
  expect(await textsIn(backend)).toEqual(before);
});

test("a new title shows in the drawer, and the open document stays open", async () => {
  const { changes } = await start();
  await changes.renameProject("book_rain", "short", "晴天");
  await changes.renameProject("longbook_sea", "long", "潮汐");
  // The empty warnings show that the stored selection still counts as valid after the novel has
  // been renamed.
  expect(await start()).toMatchObject({ works: ["晴天", "潮汐"], open: "第一章", warnings: [] });
});

describe("the open document", () => {
  test("of a script follows its stage, and leaves a closed or deleted one without a warning", async () => {
    const { changes, documents, workspace } = await start();
    await workspace.createProject(newScript());
    const { manifest } = newScript();
    const stage = manifest.plotStages.find(({ enabled }) => enabled);
    const document = manifest.documents.find(({ id }) => id === stage?.documentId);
    if (!stage || !document) throw new Error("A new script has a plot.");
    const open = () => documents.select(bookSelection(manifest, document));
    await open();
    // after counts the mutations made so far. Each raises the manifest's revision by one and must
    // name the current one, so the four calls pass 0, 1, 2 and 3.
    const change = (after: number, mutation: BookPlotStructureMutation) =>
      changes.mutateBookPlotStructure(manifest.id, "script", manifest.revision + after, mutation);

    await change(0, { type: "update", stageId: stage.id, title: "转折", description: "雨停" });
    // The selection was stored under the old title and has to take over the stage's new one.
    expect(await documents.currentSelection()).toMatchObject({ title: "转折" });
    await change(1, { type: "set-enabled", stageId: stage.id, enabled: false });
    // Disabling the stage closes its document, which is an ordinary change, so the start picks
    // another document without reporting a loss.
    expect(await start()).toMatchObject({ open: "人物设计", warnings: [] });
    await change(2, { type: "set-enabled", stageId: stage.id, enabled: true });
    // The start above has moved the selection away, so the document must be opened again before
    // its stage is deleted.
    await open();
    await change(3, { type: "delete", stageId: stage.id });
    expect(await start()).toMatchObject({ open: "人物设计", warnings: [] });
    // The story has a document with the title 人物设计 too; the project id proves that the one chosen
    // belongs to the script.
    expect(await documents.currentSelection()).toMatchObject({ projectId: manifest.id });
  });

  test("of a novel leaves a deleted chapter without a warning, for the same novel", async () => {
    const { changes, documents } = await start();
    const { revision, chapterCards } = await changes.loadLongStructure("longbook_sea");
    const [chapter] = chapterCards;
    if (!chapter) throw new Error("A new novel has a chapter.");
    await changes.mutateLongStructure("longbook_sea", revision, {
      type: "delete-chapter",
      chapterCardId: chapter.id,
      expectedTitle: chapter.title,
      expectedPrimaryArcId: chapter.primaryArcId,
    });
    expect((await start()).warnings).toEqual([]);
    // The deleted chapter was the open one, and its replacement must come from the same novel, not
    // from the story.
    expect(await documents.currentSelection()).toMatchObject({ projectId: "longbook_sea" });
  });
});

testEveryFault("the root text is imported as a work", {
  before: (on) => storageOn(on).backend.write("document.md", "她推开门。"),
  run: (on) => start(on),
  async after(on) {
    const { works, changes } = await start(on);
    expect(works).toEqual(["旧版文稿"]);
    expect(await storageOn(on).backend.read(OLD_SECTION)).toBe("她推开门。");
    await changes.deleteProject("book_legacy", "short");
    // Once imported, the root text must not come back as a new work when the imported one is
    // deleted.
    expect((await start(on)).works).toEqual([]);
  },
});

describe("a root text that cannot be imported yet", () => {
  // A second device without the two works, so that whatever is listed comes from the root text.
  let first: Platform;
  beforeEach(async () => {
    first = memoryPlatform();
    await first.claimWorkspace();
    // Saving after the start leaves a text that waits for the next start to import it.
    await (await start(first)).root.saveDocument("她推开门。");
  });
  const waiting = {
    document: "她推开门。",
    warnings: [expect.stringContaining("旧版文稿尚未导入")],
  };

  test("is read on a full disk", async () => {
    const writeText = () => Promise.reject(new Error("No space left on the device."));
    const files = { ...faultyFiles(first.files), writeText };
    expect(await start({ ...first, files })).toMatchObject({ ...waiting, works: [] });
    // The failed import has not used up the text: the next start that can write imports it.
    expect((await start(first)).works).toEqual(["旧版文稿"]);
  });

  test("is imported under a fresh id when a damaged work has the first one", async () => {
    await start(first);
    // Leaves a single brace as the manifest, so the folder of the first import is taken by a
    // damaged work when the second text is due.
    await storageOn(first).backend.write(`${OLD_WORK}/quillmere.json`, "{");
    await (await start(first)).root.saveDocument("雨停了。");
    // The first title is the copy made of the damaged work's text, the second is the new import.
    expect((await start(first)).works).toEqual(["找回的文字：旧版文稿", "旧版文稿"]);
    const { backend } = storageOn(first);
    expect(Object.values(await textsIn(backend, "catalog-projects/books"))).toContain("雨停了。");
    // The new import must not overwrite the text in the damaged work's folder.
    expect(await backend.read(OLD_SECTION)).toBe("她推开门。");
  });
});

testEveryFault("root text written after an import is imported exactly once", {
  async before(on) {
    await storageOn(on).backend.write("document.md", "她推开门。");
    await start(on);
  },
  async run(on) {
    const { root, workspace } = appStorageOn(on);
    await root.saveDocument("雨停了。");
    await workspace.createProject(newStory());
  },
  async after(on, confirmed) {
    await start(on);
    // Reads only the works, so the text in the root file itself isn't counted as a copy.
    const texts = Object.values(await textsIn(storageOn(on).backend, "catalog-projects"));
    const copiesOf = (text: string) => texts.filter((stored) => stored === text).length;
    expect(copiesOf("她推开门。")).toBe(1);
    // A run that broke off may have stopped before the text was saved, so no copy is accepted
    // then; two copies never are.
    expect(confirmed ? [1] : [0, 1]).toContain(copiesOf("雨停了。"));
  },
});

test("root saves go to the root files, whichever document is selected", async () => {
  const { root, conversation } = await start();
  const { backend } = storageOn(device);
  const works = await textsIn(backend, "catalog-projects");
  await root.saveDocument("她推开门。");
  await root.saveConversation(saying(conversation, reply("雨停了。")));
  // The novel's chapter is the open document, yet neither its text nor its conversation may
  // change.
  expect(await textsIn(backend, "catalog-projects")).toEqual(works);
  // The saved root text turns up as a work of its own at the next start.
  expect((await start()).works).toEqual(["雨夜", "旧版文稿", "灯塔"]);
});
