// One damaged file costs what it alone holds, and the author has a way on.
import { describe, expect, test } from "vitest";
import { pendingAgentQuestionForProject } from "@/domain/agent/questions/state";
import { DAMAGED_TEXT } from "@/domain/core/text/damaged-text";
import { agentProposalsForMessage } from "@/domain/proposals/state";
import type { ReplaceableRecord } from "@/domain/workspace/replaceable-records";
import { editableSelections } from "@/storage/workspace/session-recovery";
import {
  type AgentApp,
  askWeather,
  failDisk,
  hookedFiles,
  overwrite,
  startAgentApp,
  toolCall,
} from "../../tests/support/apps/agent";
import { appendToEntry, openLibraryOf, startLibraryApp } from "../../tests/support/apps/library";
import { doneValue } from "../../tests/support/apps/outcome";
import {
  DAMAGES,
  type Damage,
  type DamagedFile,
  damageFiles,
  gone,
  lostFiles,
  storageOf,
} from "../../tests/support/disk/damage";
import { required } from "../../tests/support/required";

const CHAT_IS_UNREADABLE = {
  status: "failed",
  error: { message: expect.stringMatching(/无法读取/) },
};

/**
 * Builds a damage that depends on the content: a file whose text holds the words becomes empty,
 * another comes back unchanged. A wide pattern such as conversation-data can thus match the files
 * of several chats while only those with the words in them are lost.
 */
const emptiedIf =
  (words: string): Damage =>
  (text) =>
    text.includes(words) ? "" : text;

/**
 * Picks the files that emptiedIf really emptied. The ones it returned unchanged may belong to
 * chats that go on being used and rewritten, so lostFiles is not asked whether their old text is
 * still there.
 */
const emptied = (files: readonly DamagedFile[]) => files.filter(({ text }) => text === "");

/**
 * Puts the text into the open document and waits for the write. flushPending settles failures
 * instead of throwing them, so the save state is what shows that the text was stored.
 */
async function type(app: AgentApp, text: string): Promise<void> {
  app.state.updateDocument(text);
  await app.state.flushPending();
  expect(app.state.saveState).toBe("saved");
}

/** Begins a new chat in place of the damaged one, and accepts the change that waited there. */
async function setLibraryChatAside(app: AgentApp, change: string): Promise<void> {
  expect(await app.state.sendLibraryPrompt("整理")).toMatchObject(CHAT_IS_UNREADABLE);
  doneValue(await app.state.setLibraryConversationAside());
  const { proposals, conversation } = openLibraryOf(app);
  const [proposal] = proposals;
  // The new chat starts with exactly one message, the one that the waiting proposal points to by
  // assistantMessageId. Without it the proposal would have no message in the open chat to stand
  // under.
  expect(conversation.messages.map(({ id }) => id)).toEqual([proposal?.assistantMessageId]);
  doneValue(await app.state.approveLibraryProposal(required(proposal).id));
  expect(app.state.libraryDraft).toContain(change);
}

describe.each(Object.entries(DAMAGES))("a chat of which one file was %s", (_, damage) => {
  // Each row names the case, the work that the app starts with and the file to damage. The pattern
  // for the short work hits a conversation.json, the one for the long work files in
  // conversation-data. With null there is no work, and the chat lies at the root of the workspace.
  test.each([
    ["a work", "short", /books\/.*\/conversation\.json$/],
    ["a work", "long", /books\/.*\/conversation-data\//],
    ["the root text", null, /^conversation-data\//],
  ] as const)("leaves the text of %s open, and can be begun anew", async (_kind, work, file) => {
    const first = await startAgentApp({ work });
    first.server.reply("好。");
    doneValue(await first.state.sendPrompt("写吧"));
    await type(first, "雨停了。");
    const damaged = await damageFiles(first.disk, file, damage);

    const app = await first.restart();
    expect(app.state).toMatchObject({ phase: "ready", document: "雨停了。" });
    await type(app, "天晴了。");
    // With a work, the chat stays closed to messages until the author sets it aside, and starting
    // a new conversation is no way round that. The root text has no such step: its next prompt has
    // to go through at once.
    if (work) {
      expect(await app.state.sendPrompt("再写")).toMatchObject(CHAT_IS_UNREADABLE);
      expect(await app.state.startNewConversation()).toMatchObject(CHAT_IS_UNREADABLE);
      doneValue(await app.state.setConversationAside());
    }
    expect(app.state).toMatchObject({ document: "天晴了。", isConversationUnreadable: false });
    app.server.reply("好的。");
    doneValue(await app.state.sendPrompt("再写"));
    const next = await app.restart();
    // Two messages and no more: the new chat took nothing over from the damaged one, not even 写吧,
    // and it was stored well enough to survive another start.
    expect(next.state.conversation.messages.map(({ content }) => content)).toEqual([
      "再写",
      "好的。",
    ]);
    expect(await lostFiles(next.disk, damaged)).toEqual([]);
  });
});

test("an earlier chat that is damaged costs only itself, and can be deleted", async () => {
  const first = await startAgentApp();
  first.server.reply("好。", "好。");
  doneValue(await first.state.sendPrompt("旧话"));
  const { activeSessionId: old } = first.state.conversation;
  doneValue(await first.state.startNewConversation());
  doneValue(await first.state.sendPrompt("新话"));
  await damageFiles(first.disk, /conversation-data\//, emptiedIf("旧话"));

  const app = await first.restart();
  expect(app.state).toMatchObject({ isConversationUnreadable: false, lastError: null });
  const message = "这个对话的记录已损坏或暂时无法读取，原始记录已保留，其他对话不受影响。";
  // The same failure arrives in two ways: reading an excerpt rejects, whereas selecting the chat
  // resolves to a result that carries the error. After both, the open chat must still take a
  // prompt.
  await expect(app.state.readConversationExcerpt(old)).rejects.toThrow(message);
  expect(await app.state.selectConversation(old)).toMatchObject({ error: { message } });
  app.server.reply("好的。");
  doneValue(await app.state.sendPrompt("接着"));
  const { messages, history } = (await app.restart()).state.conversation;
  expect(messages.map(({ content }) => content)).toEqual(["新话", "好。", "接着", "好的。"]);
  expect(history.map(({ id }) => id)).toEqual([old]);

  const last = await app.restart();
  doneValue(await last.state.deleteConversation(old));
  expect((await last.restart()).state.conversation.history).toEqual([]);
});

test("a damaged open chat leaves the earlier ones where they are, and its changes can be decided", async () => {
  const first = await startAgentApp();
  const chats: string[] = [];
  for (const title of ["甲", "乙", "丙"]) {
    if (chats.length > 0) doneValue(await first.state.startNewConversation());
    first.server.reply(toolCall("create", { kind: "draft_section", meta: { title } }), "好。");
    doneValue(await first.state.sendPrompt(`写${title}`, { approvalMode: "request-approval" }));
    // Newest first, as the history lists them: after the three rounds chats holds the ids of 丙, 乙,
    // 甲, with the one still open in front.
    chats.unshift(first.state.conversation.activeSessionId);
  }
  const damaged = await damageFiles(first.disk, /conversation-data\//, emptiedIf("写丙"));

  const broken = await first.restart();
  expect(await broken.state.sendPrompt("再写")).toMatchObject(CHAT_IS_UNREADABLE);
  doneValue(await broken.state.setConversationAside());
  const app = await broken.restart();
  // Once set aside, 丙 stands at the head of the history, and 乙 and 甲 follow in their old order.
  expect(app.state.conversation.history.map(({ id }) => id)).toEqual(chats);
  expect(app.state.conversation.messages.map(({ id }) => id)).toEqual([first.reply.id]);
  // The change that 丙 left waiting is counted for the new chat, whose only message is the reply
  // that proposed it. So it can be approved although the chat it came from can't be read.
  expect(await app.state.countWaitingChanges(app.state.conversation.activeSessionId)).toBe(1);
  doneValue(await app.state.approveAgentProposal(app.reservation()));
  expect(app.proposals).toMatchObject([{ status: "applied" }]);

  const [lost = "", ...sound] = chats;
  for (const id of sound) {
    doneValue(await app.state.selectConversation(id));
    doneValue(await app.state.loadAgentWorkspaceState());
    expect(app.reply.content).toBe("好。");
    const shown = agentProposalsForMessage(app.state.agentProposalState, app.reply);
    expect(shown.proposals).toMatchObject([{ status: "pending" }]);
  }
  expect((await app.state.selectConversation(lost)).status).toBe("failed");
  expect(await lostFiles(app.disk, emptied(damaged))).toEqual([]);
  // Nothing waits in the lost chat any more, since its one change was taken over by the new chat
  // and applied there. Deleting the lost chat must work though selecting it fails.
  expect(await app.state.countWaitingChanges(lost)).toBe(0);
  doneValue(await app.state.deleteConversation(lost));
});

test("a library's damaged open chat leaves the earlier ones where they are too", async () => {
  const { app: first, entry } = await startLibraryApp();
  const chats: string[] = [];
  for (const body of ["又一句", "再一句"]) {
    if (chats.length > 0) doneValue(await first.state.newLibraryConversation());
    first.server.reply(...appendToEntry(body), "请过目。");
    doneValue(await first.state.sendLibraryPrompt(body, { approvalMode: "request-approval" }));
    // Oldest first here, unlike the history, which lists the newest first. The damaged chat 再一句 is
    // therefore first in the history, and chats[0] is the second entry there.
    chats.push(openLibraryOf(first).conversation.activeSessionId);
  }
  const damaged = await damageFiles(first.disk, /conversation-data\//, emptiedIf("再一句"));

  const app = await first.restart();
  doneValue(await app.state.openLibrary(entry));
  await setLibraryChatAside(app, "再一句");
  const { conversation } = openLibraryOf(app);

  const [lost, sound] = conversation.history.map(({ id }) => id);
  expect((await app.state.selectLibraryConversation(required(lost))).status).toBe("failed");
  expect(sound).toBe(chats[0]);
  doneValue(await app.state.selectLibraryConversation(required(sound)));
  expect(openLibraryOf(app).proposals).toMatchObject([{ status: "pending" }]);
  expect(await lostFiles(app.disk, emptied(damaged))).toEqual([]);
  doneValue(await app.state.deleteLibraryConversation(required(lost)));
});

test.each([
  ["approveAgentProposal", "applied"],
  ["rejectAgentProposal", "rejected"],
] as const)(
  "%s works after the damaged chat of the proposal was set aside",
  async (decide, status) => {
    const first = await startAgentApp();
    const section = { kind: "draft_section", meta: { title: "尾声" } };
    first.server.reply(toolCall("create", section), "好。");
    await first.state.sendPrompt("写吧", { approvalMode: "request-approval" });
    await damageFiles(first.disk, /books\/.*\/conversation\.json$/, DAMAGES.zeroed);

    const app = await first.restart();
    doneValue(await app.state.setConversationAside());
    doneValue(await app.state.loadAgentWorkspaceState());
    const shown = agentProposalsForMessage(app.state.agentProposalState, app.reply);
    // Every proposal of the app is found through the message that the new chat took over, and a
    // count of 0 says that this message points to no proposal that is missing.
    expect(shown).toEqual({ proposals: app.proposals, missingReferenceCount: 0 });
    doneValue(await app.state[decide](app.reservation()));
    expect(app.proposals).toMatchObject([{ status }]);
  },
);

// The rows cover different ways to lose the structure: a file cut short, gone, zeroed or emptied,
// and in the last row one that still parses. There the first "bookId" becomes "boakId", so reading
// it as JSON succeeds and only a look at its fields can tell that it is damaged.
test.each([
  ["short", /books\/.*\/quillmere\.json$/, DAMAGES["cut in half"]],
  ["script", /books\/.*\/quillmere\.json$/, gone],
  ["long", /long-books\/.*\/quillmere\.json$/, DAMAGES.zeroed],
  ["long", /long\/index\.json$/, DAMAGES.emptied],
  ["long", /long\/index\.json$/, (text) => text.replace('"bookId"', '"boakId"')],
] as const satisfies readonly (readonly [string, RegExp, Damage])[])(
  "the texts of a %s without its structure (%s) open as a new work",
  async (work, file, damage) => {
    const first = await startAgentApp({ work });
    await type(first, "雨停了。");
    const damaged = await damageFiles(first.disk, file, damage);
    const app = await first.restart();
    expect(app.state).toMatchObject({ phase: "ready", document: "雨停了。" });
    expect(app.state.workspaceTrees).toMatchObject([{ label: "找回的文字：雨夜" }]);
    expect(app.state.recoveryWarnings.map(({ message }) => message).join()).toContain("找回的文字");
    await type(app, "天晴了。");
    // The work is recovered once. On the next start it is an ordinary work: still one tree, with
    // the newer text and no warning, while the content of the damaged file is kept.
    const next = await app.restart();
    expect(next.state).toMatchObject({
      document: "天晴了。",
      workspaceTrees: [expect.anything()],
      recoveryWarnings: [],
    });
    expect(await lostFiles(next.disk, damaged)).toEqual([]);
  },
);

test.each([
  ["short", /books\/.*\/quillmere\.json$/],
  ["long", /long\/index\.json$/],
] as const)("the last words typed into a %s without its structure open too", async (work, file) => {
  const first = await startAgentApp({ work });
  await type(first, "雨停了。");
  await damageFiles(first.disk, file, DAMAGES.zeroed);
  // These words are typed after the damage, so their work has no readable structure to be saved
  // into. They have to outlast the restarts all the same, and the note named last-words must be
  // gone at the end, when they are stored in a document that can be opened.
  first.state.updateDocument("雨停了。他推开门。");
  void first.state.flushPending(); // the app is gone before the write
  const retrying = await first.restart();
  const app = await retrying.restart();
  expect(app.state.recoveryWarnings.map(({ message }) => message).join()).toContain("另存为新作品");
  const texts: string[] = [];
  for (const selection of editableSelections(app.state.workspaceTrees)) {
    doneValue(await app.state.selectWorkspaceDocument(selection));
    texts.push(app.state.document);
  }
  expect(texts).toContain("雨停了。他推开门。");
  expect(app.disk.notes.has("last-words")).toBe(false);
});

test.each(["short", "script", "long"] as const)(
  "a text of a %s whose file is gone can be written again, and ends no run",
  async (work) => {
    const first = await startAgentApp({ work });
    await type(first, "雨停了。");
    const { documentPath } = first.open;
    // The pattern is built from the open document's path and tied to the end of the file's path,
    // so the structure stays whole and just this text is missing.
    await damageFiles(first.disk, new RegExp(`${documentPath}$`), gone);
    const app = await first.restart();
    expect(app.state).toMatchObject({ document: "", activeDocument: { documentPath } });
    expect(app.state.recoveryWarnings).toMatchObject([{ message: DAMAGED_TEXT }]);
    app.server.reply("好。");
    doneValue(await app.state.sendPrompt("写吧"));
    expect(app.reply).toMatchObject({ status: "complete" });
    await type(app, "天晴了。");
    expect((await app.restart()).state.document).toBe("天晴了。");
  },
);

test("a library entry whose file is gone can be opened, written and deleted", async () => {
  const { app: first, entry } = await startLibraryApp();
  await damageFiles(first.disk, /materials\/.*\.md$/, gone);
  const app = await first.restart();
  doneValue(await app.state.openLibrary(entry));
  expect(app.state).toMatchObject({
    libraryDraft: "",
    libraryWorkspace: { document: { isDamaged: true } },
  });
  app.state.updateLibraryDocument("新文");
  doneValue(await app.state.flushLibrary());
  await damageFiles(app.disk, /materials\/.*\.md$/, gone);
  doneValue(await app.state.openLibrary(entry));
  doneValue(await app.state.manageLibrary({ kind: "delete-entry" }));
  expect(app.state.catalogLibraries?.materials).toMatchObject([{ entries: [] }]);
});

test("a library's damaged chat leaves its entries and proposals, and can be begun anew", async () => {
  const { app: first, entry } = await startLibraryApp();
  first.server.reply(...appendToEntry("又一句"), "请过目。");
  doneValue(await first.state.sendLibraryPrompt("补一句", { approvalMode: "request-approval" }));
  const damaged = await damageFiles(first.disk, /materials\/.*\/conversation\.json$/, () => "");

  const app = await first.restart();
  doneValue(await app.state.openLibrary(entry));
  await setLibraryChatAside(app, "又一句");
  app.server.reply("好。");
  doneValue(await app.state.sendLibraryPrompt("整理"));
  expect(await lostFiles(app.disk, damaged)).toEqual([]);
});

test("a damaged question hides no proposal, and damaged bindings end no chat", async () => {
  const first = await startAgentApp();
  first.server.reply(askWeather());
  // Not awaited, because the run stops at the question and waits for an answer. The test lets the
  // question become pending, stops the run and only then awaits it, which leaves a question behind
  // to damage.
  const run = first.state.sendPrompt("写吧");
  await first.until(({ agentQuestionState }) =>
    pendingAgentQuestionForProject(agentQuestionState, first.open.projectId),
  );
  first.state.stopRun();
  await run;
  first.server.reply(
    toolCall("create", { kind: "draft_section", meta: { title: "尾声" } }),
    "好。",
  );
  await first.state.sendPrompt("写吧", { approvalMode: "request-approval" });
  const bindings = `catalog-projects/books/${first.open.projectId}/agent-resources.json`;
  await storageOf(first.disk).backend.write(bindings, "{}");
  const damaged = await damageFiles(first.disk, /\/questions\/|agent-resources/, DAMAGES.zeroed);

  const app = await first.restart();
  expect(app.proposals).toMatchObject([{ status: "pending" }]);
  doneValue(await app.state.loadAgentResourceState(app.open.projectId));
  expect(app.state.agentResourceState.descriptors.diagnostics).toMatchObject([
    { message: expect.stringContaining("绑定记录已损坏") },
  ]);
  app.server.reply("好。");
  doneValue(await app.state.sendPrompt("再写"));
  expect(app.reply).toMatchObject({ status: "complete", content: "好。" });
  expect(await lostFiles(app.disk, damaged)).toEqual([]);
});

test.each([
  "config/device-sync-intent.json",
  "config/device-sync-initialize-intent.json",
  "transactions/marketplace-install-intent.json",
  "append-intent.json",
  "legacy-workspace-import-v1.next",
])("a start outlasts a damaged %s, and tells of it once at most", async (path) => {
  const first = await startAgentApp();
  await type(first, "雨停了。");
  await storageOf(first.disk).backend.write(path, "");
  const app = await first.restart();
  expect(app.state).toMatchObject({ phase: "ready", document: "雨停了。" });
  expect(app.state.recoveryWarnings.length).toBeLessThanOrEqual(1);
  await type(app, "天晴了。");
  doneValue(await app.state.createWorkspace({ workspaceType: "script", title: "剧本" }));
  expect((await app.restart()).state.recoveryWarnings).toEqual([]);
});

test.each([
  "catalog-registry.json",
  "long-project-registry.json",
  "workspace-session.json",
  "model.json",
  "preferences.json",
])("a device that can't read %s starts all the same, and keeps the file", async (name) => {
  const { hooks, device } = hookedFiles();
  const first = await startAgentApp({ device });
  await type(first, "雨停了。");
  const { backend } = storageOf(first.disk);
  const text = await backend.read(name);
  // Only readText of this one file fails. Writes still get through, so an app that took the
  // unreadable file for a missing one could overwrite it, which the last line would show.
  hooks.before = (method, path) => method === "readText" && path.endsWith(`/${name}`) && failDisk();
  const app = await first.restart();
  expect(app.state).toMatchObject({ phase: "ready", workspaceTrees: [{ label: "雨夜" }] });
  expect(app.state.recoveryWarnings).toHaveLength(1);
  await app.state.updatePreferences({ conversationFontSize: 18 }).catch(() => {});
  expect(await lostFiles(app.disk, [{ path: name, text }])).toEqual([]);
});

test.each(["damaged", "unreadable"])(
  "with %s preferences, an agent's changes wait for the author",
  async (kind) => {
    const { hooks, device } = hookedFiles();
    const first = await startAgentApp({ device });
    await type(first, "雨停了。");
    if (kind === "damaged") await storageOf(first.disk).backend.write("preferences.json", "{");
    const isRead = (method: string, path: string) =>
      method === "readText" && path.endsWith("/preferences.json");
    // The hook is set in both cases but fails only in the second: with damaged preferences the
    // read works and returns a lone brace, with unreadable ones it throws.
    hooks.before = (method, path) => kind === "unreadable" && isRead(method, path) && failDisk();
    const app = await first.restart();
    app.server.reply(...overwrite(await app.chapter(0), "天晴了。"), "改好了。");
    // No approvalMode is passed, so the app has to settle it without readable preferences. The
    // cautious outcome is expected: the change waits as pending and is not applied.
    doneValue(await app.state.sendPrompt("改成晴天"));
    expect(app.proposals).toMatchObject([{ status: "pending" }]);
  },
);

// Each row has a record, its file and a loader that must throw while the file is damaged. The
// features report failure differently: teams through its result, analysis by a falsy return, usage
// through modelUsageError. Each loader turns that into a throw, so one test body fits all.
test.each<[ReplaceableRecord, string, (app: AgentApp) => Promise<unknown>]>([
  [
    "teams",
    "config/agent-team-catalog.json",
    async ({ state }) => doneValue(await state.loadAgentTeams()),
  ],
  [
    "analysis",
    "extras/short-book-analysis.json",
    async ({ state }) => (await state.shortAnalysisActions.load()) || failDisk(),
  ],
  [
    "usage",
    "model-usage-v1.json",
    async (app) => {
      await app.state.loadModelUsage("all");
      if (app.state.modelUsageError) failDisk();
    },
  ],
  [
    "sync",
    "config/device-sync.json",
    ({ state }) => state.deviceSyncRequest({ operation: "status" }),
  ],
])("the record of %s can be begun anew when its file is damaged", async (record, path, load) => {
  const app = await startAgentApp();
  await storageOf(app.disk).backend.write(path, "{");
  await expect(load(app)).rejects.toThrow();
  expect(await app.state.isRecordUnreadable(record)).toBe(true);
  doneValue(await app.state.setRecordAside(record));
  // The same loader that threw above now has to succeed, and the brace must still be found on the
  // disk, so the damaged record was put by and not overwritten.
  await load(app);
  expect(await app.state.isRecordUnreadable(record)).toBe(false);
  expect(await lostFiles(app.disk, [{ path, text: "{" }])).toEqual([]);
});

test("a root text that the device can't read is given up only by the author, and kept", async () => {
  const { hooks, device } = hookedFiles();
  const first = await startAgentApp({ device, work: null });
  await type(first, "雨停了。");
  // This hook stays in place through setting aside and typing, so the app has to begin the new
  // text without a successful readText of the old one.
  hooks.before = (method, path) =>
    method === "readText" && path.endsWith("/document.md") && failDisk();
  const app = await first.restart();
  // Here the start stops in the error phase. The app doesn't begin an empty text by itself; it
  // waits for setRecordAside, and initialize then has to reach a state that can be typed in.
  expect(app.state.phase).toBe("error");
  expect(await app.state.isRecordUnreadable("rootText")).toBe(true);
  doneValue(await app.state.setRecordAside("rootText"));
  await app.state.initialize();
  await type(app, "天晴了。");

  hooks.before = () => {};
  expect(await lostFiles(app.disk, [{ path: "document.md", text: "雨停了。" }])).toEqual([]);
});
