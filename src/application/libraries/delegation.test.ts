// The writing agent delegates to a library manager, over the real storage and a model on loopback.
import { expect, test, vi } from "vitest";
import { createDefaultAppService } from "@/application/compose";
import type { QuillmereService } from "@/application/service";
import { createAppStore } from "@/application/store";
import type { AgentApprovalMode } from "@/domain/agent/run-request";
import {
  type AgentAppOptions,
  hookedFiles,
  startAgentApp,
  toolCall,
} from "../../../tests/support/apps/agent";
import type { ScriptedReply } from "../../../tests/support/models/server";
import { required } from "../../../tests/support/required";
import { appStorageOn } from "../../../tests/support/storage/workspace";

const MANAGER = "builtin:material-manager";
const READ = toolCall("read_material_entry", { name: "雨夜" });

function append(name: string, body: string) {
  return toolCall("edit_material_entry", { name, mode: "append", body });
}

/**
 * The name repeats the title, so append(title, …) addresses the same entry later. Tests match the
 * stored text by its ending, from 初稿 on.
 */
function create(title: string) {
  const entry = { stage_id: "intro", title, name: title, description: "开头", body: "初稿" };
  return { toolCalls: [{ id: "call_0", name: "create_material_entry", arguments: entry }] };
}

/** A work that is bound to a material library with the entry "雨夜". */
async function startBoundApp(options: Pick<AgentAppOptions, "device"> = {}) {
  // Caught while the app is composed, so that tests can act on the library through the service
  // itself, beside the app's own actions.
  let composed: QuillmereService | undefined;
  const app = await startAgentApp({
    ...options,
    compose(platform) {
      const storage = appStorageOn(platform);
      const { clipboard, random } = platform;
      composed = createDefaultAppService(platform, storage);
      const rest = { markStartup: () => {}, createId: random.uuid, now: storage.files.now };
      return createAppStore({ service: composed, clipboard, ...rest });
    },
  });
  const { catalog, resourceState, libraryManagement: libraries, modelUsage } = required(composed);
  const domain = "material";
  const { materials } = await catalog.createLibrary({
    domain,
    title: "桥段",
    libraryType: "short",
    materialKind: "plot",
  });
  const libraryId = required(materials[0]).id;
  const library = { domain, libraryId, entryId: null } as const;
  await catalog.createEntry({
    domain,
    libraryId,
    title: "雨夜",
    stageId: "pacing",
    content: "雨。",
  });

  // Replaces the whole list of bindings, so bind() without ids unbinds every library. The revision
  // is loaded anew each time because the save expects the current one.
  async function bind(...libraryIds: string[]) {
    const { projectId } = app.open;
    const { revision } = (await resourceState.loadResourceState(projectId)).bindings;
    await resourceState.saveResourceBindings({
      projectId,
      expectedRevision: revision,
      bindings: libraryIds.map((id) => ({ domain, kind: "plot", libraryId: id })),
    });
  }
  await bind(libraryId);

  // What a test passes is spread last and so overrides the defaults, such as library_id for a
  // library out of reach.
  const task = (more: object = {}) => ({
    subagent_id: MANAGER,
    library_id: libraryId,
    task: "记下来",
    ...more,
  });
  // The session is looked up at each call, since proposals are loaded by session.
  const proposals = () => libraries.loadProposals(library, app.state.conversation.activeSessionId);
  return {
    app,
    libraries,
    library,
    modelUsage,
    bind,
    task,
    proposals,
    lastProposal: async () => required((await proposals()).at(-1)),
    // Without arguments it delegates the one default task; with several, all go into a single tool
    // call.
    spawn: (...tasks: object[]) =>
      toolCall("spawn_subagent", { tasks: tasks.length > 0 ? tasks : [task()] }),
    /** Runs one prompt; gives what the writing agent was told of each delegation. */
    async run(approvalMode: AgentApprovalMode, ...replies: ScriptedReply[]) {
      // The writing agent and its managers draw on one queue, so replies must stand in the order
      // of the requests: the spawn, the manager's calls, its closing words, then the writer's next
      // step. A function among them runs when its turn comes, which lets a test act in the middle
      // of a run. The closing line added here ends the writing agent's reply.
      app.server.reply(...replies, "都办好了。");
      await app.state.sendPrompt("记到素材库", { approvalMode });
      expect(app.reply).toMatchObject({ status: "complete", content: "都办好了。" });
      return app.toolResults();
    },
    async stored() {
      const { context } = await libraries.load(library);
      return Object.fromEntries(context.entries.map(({ title, content }) => [title, content]));
    },
  };
}

test("a manager continues the conversation, and its proposal belongs to the writing reply", async () => {
  const { app, run, spawn, libraries, library, stored, lastProposal } = await startBoundApp();
  const [result] = await run(
    "request-approval",
    spawn(),
    { ...READ, text: "先看看。" },
    append("雨夜", "晴。"),
    "已追加。",
  );
  // Only the manager's closing words are handed over, not what it says beside a tool call.
  expect(result).toContain("已追加。");
  expect(result).not.toContain("先看看。");
  // The first request comes from the writing agent, the second from the manager it has spawned.
  const [parent, manager] = app.server.requests.map(({ body }) => required(body).messages);
  expect(parent?.[0]?.content).toContain(`- material / ${library.libraryId}：桥段`);
  expect(manager?.map(({ role }) => role)).toEqual(["system", "user", "user"]);
  // The manager gets the author's prompt unchanged, ahead of the further user message that ends
  // its request.
  expect(manager?.[1]).toEqual(parent?.[1]);

  const { id } = await lastProposal();
  expect(app.reply.libraryProposalRefs).toMatchObject([{ id, libraryId: library.libraryId }]);
  // Under request-approval the entry keeps its text until the proposal is applied, and until then
  // the change counts as waiting.
  expect(await stored()).toEqual({ 雨夜: "雨。" });
  const { activeSessionId } = app.state.conversation;
  expect(await app.state.countWaitingChanges(activeSessionId)).toBe(1);
  await libraries.applyProposal(library, id);
  expect(await stored()).toEqual({ 雨夜: "雨。\n\n晴。" });
  expect(await app.state.countWaitingChanges(activeSessionId)).toBe(0);
});

test("under automatic approval, create-then-edit gives one entry, and later tasks still create", async () => {
  const { run, spawn, stored } = await startBoundApp();
  // The append names an entry that exists only since the call before it, so it must build on the
  // created text and not make a second entry.
  const first = [spawn(), create("开场"), append("开场", "续写"), "好了。"];
  await run("auto", ...first, spawn(), create("尾声"), "好了。");
  expect(await stored()).toEqual({
    雨夜: "雨。",
    开场: expect.stringMatching(/初稿\n\n续写$/),
    尾声: expect.stringMatching(/初稿$/),
  });
});

test("a later task does not add again what an earlier one has added", async () => {
  const { run, spawn, stored } = await startBoundApp();
  // The same addition is scripted for both tasks. Without the check, the entry would end with 晴。
  // twice.
  const addition = [spawn(), READ, append("雨夜", "晴。"), "好了。"];
  await run("auto", ...addition, ...addition);
  expect(await stored()).toEqual({ 雨夜: "雨。\n\n晴。" });
});

test("a later task sees pending changes, and folds its own into their proposals", async () => {
  const { run, spawn, proposals } = await startBoundApp();
  const first = [spawn(), create("开场"), READ, append("雨夜", "一"), "好了。"];
  // 初稿 stands only in the first task's pending proposal, so the search has to cover pending text
  // as well as stored entries.
  const second = [toolCall("search_material_entries", { query: "初稿" }), append("开场", "续写")];
  await run("request-approval", ...first, spawn(), ...second, READ, append("雨夜", "二"), "好了。");
  // Four changes end in two proposals, one for each entry. Sorting makes the comparison
  // independent of their order.
  const texts = (await proposals()).map(({ mutation }) => mutation.text).sort();
  expect(texts).toEqual([expect.stringMatching(/初稿\n\n续写$/), "雨。\n\n一\n\n二"]);
});

test("after an early accept, edits of the new entry go into one proposal across tasks", async () => {
  const { app, run, spawn, libraries, library, proposals, lastProposal } = await startBoundApp();
  // Served as the manager's reply after the creation. It waits until the proposal is referred to
  // in the chat, accepts it, and only then lets the manager go on editing.
  async function acceptThenEdit() {
    await app.until(() => app.reply.libraryProposalRefs?.length);
    await libraries.applyProposal(library, (await lastProposal()).id);
    return append("开场", "一");
  }
  const second = [
    toolCall("read_material_entry", { name: "开场" }),
    append("开场", "二"),
    "好了。",
  ];
  await run(
    "request-approval",
    spawn(),
    create("开场"),
    acceptThenEdit,
    "好了。",
    spawn(),
    ...second,
  );
  // The accepted creation is no longer pending. The edits 一 and 二 come from different tasks, yet
  // share one proposal on top of the created text.
  expect((await proposals()).filter(({ status }) => status === "pending")).toMatchObject([
    { mutation: { operation: "edit", text: expect.stringMatching(/初稿\n\n一\n\n二$/) } },
  ]);
});

test.each([
  ["an entry", (body: string) => append("雨夜", body)],
  [
    "the overview",
    (body: string) => toolCall("edit_material_library_overview", { mode: "append", body }),
  ],
])("an accept between two edits of %s is no conflict for the next task", async (_, edit) => {
  const { app, run, spawn, libraries, library, proposals, lastProposal } = await startBoundApp();
  async function acceptThenEdit() {
    await app.until(() => app.reply.libraryProposalRefs?.length);
    await libraries.applyProposal(library, (await lastProposal()).id);
    return edit("二");
  }
  // The accept falls between 一 and 二, so the first task goes on from a text that has just been
  // stored. The next task adds 三 to the pending 二, and one proposal holds the full text.
  const first = [spawn(), READ, edit("一"), acceptThenEdit, "好了。"];
  await run("request-approval", ...first, spawn(), READ, edit("三"), "好了。");
  expect((await proposals()).filter(({ status }) => status === "pending")).toMatchObject([
    { mutation: { text: expect.stringMatching(/一\n\n二\n\n三$/) } },
  ]);
});

test("a manager's change is written beside an earlier one that was accepted meanwhile", async () => {
  const { run, spawn, libraries, library, stored, lastProposal } = await startBoundApp();
  await run("request-approval", spawn(), READ, append("雨夜", "一"), "好了。");
  // Taken before the second run, so that the accept concerns the first run's proposal and not one
  // made later.
  const { id } = await lastProposal();
  async function acceptThenEdit() {
    await libraries.applyProposal(library, id);
    return append("雨夜", "二");
  }
  // The manager reads the entry while 一 is still pending, and the accept comes before its own
  // append. Each of the three additions must then appear exactly once.
  await run("auto", spawn(), READ, acceptThenEdit, append("雨夜", "三"), "好了。");
  expect(await stored()).toEqual({ 雨夜: "雨。\n\n一\n\n二\n\n三" });
});

test.each(["rejected", "undone"])("text that was %s does not come back", async (decision) => {
  const { run, spawn, libraries, library, lastProposal } = await startBoundApp();
  // Runs when the writing agent is asked for its second delegation, so the first task is over and
  // its proposal can be decided.
  async function decide() {
    const { id } = await lastProposal();
    if (decision === "rejected") await libraries.rejectProposal(library, id);
    else {
      // Undoing needs an accepted proposal, hence the apply before the discard.
      await libraries.applyProposal(library, id);
      await libraries.discardProposal(library, id);
    }
    return spawn();
  }
  const edit = (body: string) => [READ, append("雨夜", body), "好了。"];
  await run("request-approval", spawn(), ...edit("不要"), decide, ...edit("要"));
  // The new proposal starts from 雨。 alone; 不要 is gone even though an earlier task wrote it.
  expect(await lastProposal()).toMatchObject({
    status: "pending",
    mutation: { text: "雨。\n\n要" },
  });
});

test("a task after the author's own edit of a pending change fails, and keeps that edit", async () => {
  const { run, spawn, libraries, library, stored } = await startBoundApp();
  // Saves as the author would, with the entry's current revision, while the first task's proposal
  // is still pending on the older text.
  async function editByHand() {
    const { id, revision } = required((await libraries.load(library)).context.entries[0]);
    await libraries.saveDocument({ ...library, entryId: id }, "手写", revision);
    return spawn();
  }
  const first = [spawn(), READ, append("雨夜", "一"), "好了。"];
  const results = await run("request-approval", ...first, editByHand);
  expect(results[1]).toContain("资料库条目已被其它操作修改，请先处理冲突后重新运行。");
  expect(await stored()).toEqual({ 雨夜: "手写" });
});

test("two tasks of one call keep their own proposals and usage, and hand over", async () => {
  const { app, run, spawn, task, proposals, modelUsage } = await startBoundApp();
  const record = vi.spyOn(modelUsage, "record");
  // The dependency makes "b" wait for "a", which also fixes the order in which the scripted
  // replies are used.
  const batch = spawn(task({ key: "a" }), task({ key: "b", depends_on: ["a"] }));
  await run("request-approval", batch, create("甲"), "甲已建。", create("乙"), "乙已建。");
  expect(await proposals()).toHaveLength(2);
  const ofManagers = record.mock.calls.filter(([{ actor }]) => actor === "subagent");
  // Each manager makes two requests, one for its creation and one for its closing words, so two
  // tasks give four distinct usage ids.
  expect(new Set(ofManagers.map(([{ id }]) => id)).size).toBe(4);
  // The request at index 3 is the first one of "b", after the writer's and the two of "a". It
  // already holds the closing words of "a".
  expect(JSON.stringify(app.server.requests[3]?.body?.messages.at(-2))).toContain("甲已建。");
});

test("a task fails for a library out of reach, and for a manager without closing words", async () => {
  const { run, spawn, task, bind } = await startBoundApp();
  // The first delegation uses up no manager reply, as its library is refused beforehand. The
  // second takes both blank replies and still has no summary. The third is spawned just after the
  // library was unbound, although it was bound when the run began.
  const results = await run(
    "auto",
    spawn(task({ library_id: "materiallib_other" })),
    spawn(),
    " ",
    " ",
    async () => {
      await bind();
      return spawn();
    },
  );
  expect(results).toEqual(
    [
      "目标资料库不在本轮绑定的可写范围内。",
      "子智能体没有生成可交接的摘要。",
      "目标资料库已解除绑定，请重新运行。",
    ].map((reason) => expect.stringContaining(`子智能体执行失败：${reason}`)),
  );
});

test("a manager that fails after a change says what is saved", async () => {
  const { run, spawn } = await startBoundApp();
  // The creation is saved at once under automatic approval; the 401 then meets the manager's next
  // request. The result must name both, or the writing agent could take the saved entry for lost.
  const [result] = await run("auto", spawn(), create("甲"), { status: 401 });
  expect(result).toMatch(/认证失败.*\n它在失败之前.*\n已提交自动保存：《甲》/);
});

test("a manager is offered only with a library that it may write", async () => {
  const { app, run, bind } = await startBoundApp();
  await run("auto");
  // With only a material library bound, the manager for skills is not on offer.
  expect(JSON.stringify(app.server.requests[0]?.body)).toContain("builtin:material-manager");
  expect(JSON.stringify(app.server.requests[0]?.body)).not.toContain("builtin:skill-manager");

  // With nothing bound, the next run loses the delegation tool altogether, and the system message
  // has the agent ask the user to bind a library first.
  await bind();
  await run("auto");
  const { messages, tools = [] } = required(app.server.requests.at(-1)?.body);
  expect(JSON.stringify(tools)).not.toContain("spawn_subagent");
  expect(String(messages[0]?.content)).toContain("请告知用户先绑定目标库");
});

test("stopping the writing run ends the manager's request", async () => {
  const { app, spawn, proposals } = await startBoundApp();
  // The function answers the manager's request: it stops the run first and then leaves the
  // response hanging.
  app.server.reply(spawn(), () => {
    void app.state.stopRun();
    return { ...create("迟到"), cut: "hang" };
  });
  await app.state.sendPrompt("记到素材库", { approvalMode: "auto" });
  // The server never finishes that response by itself, so this wait ends only if the stop closes
  // the request.
  await Promise.all(app.server.requests.map(({ closed }) => closed));
  expect(app.reply.status).toBe("cancelled");
  expect(await proposals()).toEqual([]);
});

test("a change that lands as the run is stopped still gets its card, and so its undo", async () => {
  const { hooks, device } = hookedFiles();
  const { app, spawn, lastProposal } = await startBoundApp({ device });
  // Set only after the setup, so the stop is triggered by the manager's change as it is being
  // written, not by the creation of the library.
  hooks.before = (_, path) => path.includes("catalog-library-intent.json.") && app.state.stopRun();
  app.server.reply(spawn(), READ, append("雨夜", "晴。"), { text: "好", cut: "hang" });
  await app.state.sendPrompt("记到素材库", { approvalMode: "auto" });
  // The change was accepted despite the stop, so the cancelled reply must still refer to it;
  // without the reference the author could not undo it from the chat.
  const { id, status } = await lastProposal();
  expect(status).toBe("accepted");
  expect(app.reply).toMatchObject({ status: "cancelled", libraryProposalRefs: [{ id }] });
});
