/*
 * Hands plans of subtasks to a team app and checks which model requests they cause, what the main
 * agent gets back and what the reply and the project keep. A test starts the app with
 * startTeamApp, then calls delegate with the tasks and a callback that plays the children's model;
 * the callback steers the run by its replies. Where the order of parallel requests matters, a
 * latch holds replies back until a given request has arrived, so these tests don't wait by the
 * clock.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { DEFAULT_SUBAGENT_TIMEOUT_MS } from "@/agent/team/child-run";
import { startWebSearchServer } from "../../../preview/web-search-server";
import { hookedFiles, latch, toolCall } from "../../../tests/support/apps/agent";
import { doneValue } from "../../../tests/support/apps/outcome";
import {
  type ChildReply,
  type ChildRequest,
  delegate,
  member,
  replyEvents,
  startTeamApp,
} from "../../../tests/support/apps/team";
import { modelConfig } from "../../../tests/support/models/configs";

/**
 * The key doubles as the task text, so a callback can tell from request.task which task is asking.
 */
const task = (key: string, ...depends_on: string[]) => ({
  key,
  subagent_id: "writer",
  task: key,
  depends_on,
});

test("a plan runs by its dependencies, hands summaries on, and skips what a failure holds up", async () => {
  const app = await startTeamApp([member("writer")]);
  const asked: ChildRequest[] = [];
  // b stands before the a it needs, and e needs d, which needs c: the failure of c has to travel
  // two steps.
  const tasks = [task("b", "a"), task("a"), task("e", "d"), task("c"), task("d", "b", "c")];
  const result = await delegate(app, tasks, (request) => {
    asked.push(request);
    return request.task === "c" ? { status: 401 } : `${request.task} 写好了`;
  });

  // Without the parallel option one task runs at a time: b waits for a, then goes before c because
  // it stands earlier in the plan. d and e send no request at all.
  expect(asked.map((request) => request.task)).toEqual(["a", "b", "c"]);
  expect(asked[1]?.messages.at(-2)).toMatch(/^【前置任务交接】.*\n\n### a（writer）\na 写好了$/);
  // The report keeps the order of the plan, not that of the run. d names c, the dependency that
  // failed, and not b, which completed; e names d.
  expect(result?.split("\n\n")).toEqual([
    "子智能体任务已全部结束：共 5 个，完成 2 个，失败 1 个，中止 0 个，跳过 2 个。",
    "【b｜writer｜已完成】\nb 写好了",
    "【a｜writer｜已完成】\na 写好了",
    "【e｜writer｜已跳过】\n前置任务 d 没有完成，该子任务已跳过。",
    "【c｜writer｜失败】\n子智能体执行失败：认证失败，请检查该模型的 API Key。",
    "【d｜writer｜已跳过】\n前置任务 c 没有完成，该子任务已跳过。",
  ]);
  const ofA = replyEvents(app, "subagent").filter(({ batchTask }) => batchTask?.key === "a");
  expect(ofA.map(({ activity }) => activity.type).join()).toBe(
    "started,model,text-delta,usage,completed",
  );
  expect(replyEvents(app, "subagent-plan")[0]?.tasks[0]).toMatchObject({
    dependsOn: ["a"],
    modelLabel: "test-model",
  });
  expect((await app.restart()).reply).toEqual(app.reply);
});

test("a parallel team runs five tasks at once, and the sixth when one has ended", async () => {
  const app = await startTeamApp([member("writer")], { parallel: true });
  // c waits for the fifth arrival, the others for f. If fewer than five ran at once, five would
  // not open and the test would hang; if six did, f would start before c had completed.
  const [five, sixth] = [latch(), latch()];
  let arrived = 0;
  await delegate(
    app,
    [..."abcdef"].map((key) => task(key)),
    async (request) => {
      arrived += 1;
      if (arrived === 5) five.open();
      if (request.task === "f") sixth.open();
      await (request.task === "c" ? five : sixth).opened;
      return "好了";
    },
  );
  const marks = replyEvents(app, "subagent").flatMap(({ batchTask, activity: { type } }) =>
    type === "started" || type === "completed" ? `${type} ${batchTask?.key}` : [],
  );
  expect(marks.slice(4, 7)).toEqual(["started e", "completed c", "started f"]);
});

test.each([
  ["short", "auto"],
  ["short", "request-approval"],
  ["long", "auto"],
  ["long", "request-approval"],
] as const)("two members that rewrite one text lose no word (%s, %s)", async (work, approval) => {
  const app = await startTeamApp([member("writer")], { parallel: true, work });
  const { selection, target } = await app.chapter(0);
  // Neither child edits until both have read, so the second edit is sure to rest on a text that
  // has changed since.
  const bothHaveRead = latch();
  const refusals: string[] = [];
  let readers = 0;
  // Both use the same call ids, and write back what they have read with a line of their own.
  const call = (name: string, args: object) => ({
    toolCalls: [{ id: "call_0", name, arguments: { ...target, ...args } }],
  });
  await delegate(
    app,
    [task("a"), task("b")],
    async ({ task: key, turn, last }) => {
      // Turn 0 reads, turn 1 edits, and turn 2 ends the child unless the edit was refused. The
      // refused child reads again on turn 2, edits on turn 3 and ends on turn 4.
      if (last.startsWith("未修改")) refusals.push(last);
      if (turn === 0 || last.startsWith("未修改")) return call("read", {});
      if (turn % 2 === 0) return "改好了";
      // On the refused child's second edit readers becomes 3 and the latch is already open, so it
      // isn't held.
      if (++readers === 2) bothHaveRead.open();
      await bothHaveRead.opened;
      // Keeps the sentences found in the text just read: after a's edit, b writes a的一句。b的一句。 and
      // so drops nothing.
      const content = [...(last.match(/[ab]的一句。/g) ?? []), `${key}的一句。`].join("");
      return call("edit", { content, allow_overwrite_existing: true });
    },
    approval,
  );

  // Exactly one refusal: the first edit goes through, and so does the second child's retry. The
  // refused edit leaves no proposal, which makes two in all.
  expect(refusals).toEqual([
    expect.stringMatching(/\n提示：\S+ 刚被并行子任务 「writer」（[ab]） 修改/),
  ]);
  expect(app.reply.proposalIds).toHaveLength(2);
  if (approval !== "auto") {
    for (const at of [0, 1]) doneValue(await app.state.approveAgentProposal(app.reservation(at)));
  }
  expect(await app.storedText(selection)).toMatch(/a的一句。b的一句。|b的一句。a的一句。/);
});

test.each([
  ["short", "auto"],
  ["long", "request-approval"],
] as const)(
  "a proposal that is being stored at its member's deadline counts (%s, %s)",
  async (work, approval) => {
    const { hooks, device } = hookedFiles();
    const app = await startTeamApp([member("writer")], { work, device });
    const { selection, target } = await app.chapter(0);
    const timers = vi.spyOn(globalThis, "setTimeout");
    onTestFinished(() => timers.mockRestore());
    // Writing a proposal's temporary file sets off a's deadline by hand, by calling the callback
    // its timer was given. The same timer is found again while b's proposal is written, but a has
    // ended by then and b goes on.
    hooks.before = (_, path) => {
      if (!/proposals\/.*\.tmp-/.test(path)) return;
      const firstDeadline = timers.mock.calls.find(([, ms]) => ms === DEFAULT_SUBAGENT_TIMEOUT_MS);
      firstDeadline?.[0]();
    };
    const result = await delegate(
      app,
      [task("a"), task("b")],
      ({ task: key, turn, last }) => {
        const content = `${/a的一句。/.exec(last) ?? ""}${key}的一句。`;
        const edit = toolCall("edit", { ...target, content, allow_overwrite_existing: true });
        return [toolCall("read", target), edit][turn] ?? "改好了";
      },
      approval,
    );

    expect(result).toMatch(/【a｜writer｜失败】\n.*硬截止时间.*\n它在失败之前.*不要重做/);
    expect(result).toContain(
      approval === "auto" ? "\n已提交自动保存：《" : "\n等待用户确认，尚未生效：《",
    );
    expect(result).toContain("【b｜writer｜已完成】");
    if (approval !== "auto") {
      for (const at of [0, 1]) doneValue(await app.state.approveAgentProposal(app.reservation(at)));
    }
    expect(await app.storedText(selection)).toBe("a的一句。b的一句。");
  },
);

test("each mode gets its own tools and prompt, and sees what an earlier task has created", async () => {
  const members = [
    member("writer"),
    member("reader", { agentMode: "pure-read" }),
    member("bare", { agentMode: "pure-bare" }),
  ];
  const app = await startTeamApp(members, { parallel: true });
  const asked = new Map<string, ChildRequest>();
  const after = (id: string) => ({ ...task(id, "writer"), subagent_id: id });
  await delegate(app, [task("writer"), after("reader"), after("bare")], (request) => {
    // Later turns overwrite earlier ones, so for the writer this keeps the request after its
    // create call.
    asked.set(request.task, request);
    const creates = request.task === "writer" && request.turn === 0;
    return creates ? toolCall("create", { kind: "draft_section", meta: { title: "雪夜" } }) : "好";
  });

  const [writer, reader, bare] = members.map(({ id }) => asked.get(id));
  const materials = "query_linked_material_entries";
  expect(writer?.toolNames).toEqual(["read", "create", "edit", "delete", materials]);
  expect(writer?.system).toMatch(/^你是 writer。\n\n【本轮不可编辑.*审批契约.*并行运行/s);
  expect(reader?.toolNames).toEqual(["read", materials]);
  expect(reader?.system).toMatch(/\d\. 雪夜 \(section_\w+\)；字数要求：未设置.*纯净·只读/s);
  expect(reader?.system).not.toContain("并行运行");
  expect(bare?.system).toMatch(/^你是 bare。\n\n【当前子智能体.*本轮没有可用工具/s);
  expect(bare?.messages).toEqual([expect.stringContaining("【前置任务交接】"), "bare"]);
});

test("a member runs on its own model, also one that needs no key", async () => {
  const own = { modelMode: "custom", thinkingLevel: "off", temperature: 0.7 };
  const members = ["local", "keyless"].map((id) => member(id, { ...own, modelId: id }));
  const app = await startTeamApp(members, {
    // As after a restore from a backup, which can't decrypt the key.
    device(platform) {
      // Bound before get is replaced, as the replacement calls it and would otherwise call itself.
      const stored = platform.secrets.get.bind(platform.secrets);
      platform.secrets.get = async (name) =>
        (await stored(name)) === "lost" ? null : stored(name);
      return platform;
    },
  });
  const { baseUrl } = app.server;
  doneValue(await app.state.saveModel(modelConfig("local", { baseUrl, provider: "ollama" }), ""));
  doneValue(await app.state.saveModel(modelConfig("keyless", { baseUrl }), "lost"));
  doneValue(await app.state.selectModel("test-model"));
  const tasks = ["local", "keyless"].map((id) => ({ subagent_id: id, task: "写" }));
  // The reply echoes the request's model and temperature, so the summary shows whose settings were
  // used.
  const result = await delegate(
    app,
    tasks,
    ({ raw: { body } }) => `${body?.model} ${body?.temperature}`,
  );
  expect(result).toContain("【t1｜local｜已完成】\nlocal 0.7");
  expect(result).toContain("失败】\n子智能体执行失败：子智能体所选模型还没有配置 API Key。");
});

test("a member's model can't be deleted during a run, and fails the prompt once it is gone", async () => {
  const own = { modelMode: "custom", modelId: "own", thinkingLevel: "off", temperature: 0.7 };
  const app = await startTeamApp([member("writer", own)]);
  doneValue(await app.state.saveModel(modelConfig("own", { baseUrl: app.server.baseUrl }), "key"));
  doneValue(await app.state.selectModel("test-model"));
  // Passed as the model callback, this tries the deletion in the middle of the child's request and
  // replies with its status. A single task's summary comes back bare, hence just "busy".
  const deletion = async () => (await app.state.deleteModel("own")).status;
  expect(await delegate(app, [task("a")], deletion)).toBe("busy");

  expect(await deletion()).toBe("done");
  await app.state.sendPrompt("再来");
  expect(app.reply.error?.message).toContain("「writer」所选的模型已删除或停用");
});

test.each([
  [false, { on: true, inherit: false, off: false }],
  [true, { on: true, inherit: true, off: false }],
])("members search by their own mode, and share the run's cache (switch %s)", async (on, may) => {
  const search = await startWebSearchServer("key");
  onTestFinished(search.close);
  const modes = Object.keys(may);
  const app = await startTeamApp(
    modes.map((webSearchMode) => member(webSearchMode, { webSearchMode, agentMode: "pure-read" })),
    {
      device: (platform) => ({
        ...platform,
        fetch: (url, request) => platform.fetch(search.reroute(url), request),
      }),
    },
  );
  const profiles = [{ providerId: "deepseek", maxResults: 8, apiKey: "key" }] as const;
  const settings = { enabled: true, activeProviderId: "deepseek", perRunCallLimit: 5 } as const;
  doneValue(await app.state.webSearchActions.save({ ...settings, profiles }));
  if (on) doneValue(await app.state.selectWebSearch(true));

  const found: Record<string, boolean> = {};
  const tasks = modes.map((id) => ({ subagent_id: id, task: id }));
  await delegate(app, tasks, ({ task: mode, turn, last }) => {
    // The last turn wins, and by then last holds what the search call returned. With the switch
    // on, two members search for the same words, yet the server sees one request.
    found[mode] = last.includes("example.com");
    return turn === 0 ? toolCall("web_search", { query: "灯塔" }) : "查过了";
  });
  expect([found, search.requests.length]).toEqual([may, 1]);
});

const CUT = { text: "写到一半", finishReason: "length" };
const LOOK = toolCall("read", { kind: "draft", id: "draft" });

// In the row with a third cut, the first read resets the count and the repeated one doesn't, so
// cuts two, three and four make three in a row. The long summary has 20,001 UTF-16 units; a cut at
// 20,000 would split an emoji, so 19,999 remain.
test.each<[string, ChildReply[], RegExp]>([
  ["an empty reply is nudged", ["", " 好了 "], /^好了$/],
  ["a second empty reply fails", ["", " "], /没有生成可交接的摘要。$/],
  ["two cut replies are continued", [CUT, CUT, "，好了"], /^写到一半写到一半，好了$/],
  ["a text before a tool call is not", [CUT, LOOK, "好了"], /^好了$/],
  ["a cut text without its end is no result", [CUT, "", ""], /没有生成可交接的摘要。$/],
  ["a third cut with nothing new between ends it", [CUT, LOOK, CUT, LOOK, CUT, CUT], /连续 3 次/],
  ["a failure outranks earlier text", [{ ...LOOK, text: "先读" }, { status: 400 }], /HTTP 400/],
  [
    "a long summary keeps whole characters",
    [{ text: `一${"😀".repeat(10_000)}`, chunkSize: 5000 }],
    /^一😀{9999}$/u,
  ],
])("%s", async (_, replies, expected) => {
  const app = await startTeamApp([member("writer")]);
  let asked = 0;
  expect(await delegate(app, [task("a")], () => replies[asked++] ?? "多余")).toMatch(expected);
  // Too few requests fail here, and so does one too many, which would be answered with 多余.
  expect(asked).toBe(replies.length);
});

test("a stop ends every running child's request, and starts no other", async () => {
  const app = await startTeamApp([member("writer")], { parallel: true });
  const three = latch();
  let arrived = 0;
  // Not awaited yet: the three replies hang, so the run can end only by the stop. d waits for a
  // and must not be sent.
  const run = delegate(app, [task("a"), task("b"), task("c"), task("d", "a")], () => {
    if (++arrived === 3) three.open();
    return { text: "写着", cut: "hang" };
  });
  await three.opened;
  app.state.stopRun();
  await run;
  // A request left open would keep this from resolving.
  await Promise.all(app.server.requests.map(({ closed }) => closed));
  expect([app.reply.status, arrived, app.state.activeRunId]).toEqual(["cancelled", 3, null]);
});
