/*
 * Follows conversations across two apps: a reply with its proposal, and chats whose files have
 * become unreadable. Damage is done on the disk, and a new `SyncApp` on the restarted device then
 * reads it as a fresh start would. The syncs run in alternating order, so that one device's change
 * can reach the other and any answer can come back. What matters throughout is that losing a
 * readable file isn't taken for the author deleting the chat.
 */
import { expect, onTestFinished, test } from "vitest";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { allConversationMessages } from "@/domain/conversation/sessions";
import { projectAgentProposals } from "@/domain/proposals/state";
import { doneValue } from "../../../tests/support/apps/outcome";
import { DAMAGES, damageFiles, gone } from "../../../tests/support/disk/damage";
import { modelConfig } from "../../../tests/support/models/configs";
import { rewriteOpenSection } from "../../../tests/support/models/section-edits";
import { startModelServer } from "../../../tests/support/models/server";
import { required } from "../../../tests/support/required";
import { trustingFetch } from "../../../tests/support/servers/trusting-fetch";
import { appStorageOn } from "../../../tests/support/storage/workspace";
import { SyncApp, startSyncApps } from "../../../tests/support/sync/apps";

const messagesOf = (app: SyncApp) => allConversationMessages(app.state.conversation);
const textsOf = (app: SyncApp) => messagesOf(app).map(({ content }) => content);

test("an agent's reply reaches the other app, and outlives a restore and an initialisation", async () => {
  const model = await startModelServer();
  onTestFinished(() => model.close());
  const { server, a: first, b } = await startSyncApps();
  await first.write("short", "雨夜", "");
  // Starts the app again on the same device with a split `fetch`: https requests go through
  // `trustingFetch`, and the rest, such as those to a plain local server, use the ordinary one.
  const a = await new SyncApp(server, first.device.restarted(), {
    fetch: (url, request) => (url.startsWith("https:") ? trustingFetch : fetch)(url, request),
  }).start();
  doneValue(await a.state.saveModel(modelConfig("model", { baseUrl: model.baseUrl }), "key"));
  // Two answers are queued for a single prompt: the first edits the open section, the second
  // closes the reply with text.
  model.reply(...rewriteOpenSection("雨停了。"), { text: "写好了。" });
  await a.state.sendPrompt("写开头");

  const { key } = required((await a.sync()).items.find(({ kind }) => kind === "book"));
  async function syncBoth() {
    for (const app of [a, b, a, b]) {
      await app.request({ operation: "configure-conversations", keys: [key] });
      await app.sync();
    }
    for (const app of [a, b]) expect(textsOf(app)).toEqual(["写开头", "写好了。"]);
  }
  await syncBoth();
  // Index 1 is the reply, after the prompt at 0. `b` has no proposal of its own, so it reads the
  // state of the one on `a` from the message's `remote` part.
  const seen = () => messagesOf(b)[1]?.remote?.proposals;
  expect(seen()).toMatchObject([{ additions: 1, status: "accepted" }]);

  // Of an earlier conversation, nothing has changed but what became of its proposal.
  const { agentProposalState, conversation, activeDocument } = a.state;
  // These values are taken before the new conversation starts, because the earlier one is needed
  // again by its id further down.
  const work = required(activeDocument).projectId;
  const { id, revision } = required(projectAgentProposals(agentProposalState, work)[0]);
  doneValue(await a.state.discardAgentProposal({ proposalId: id, proposalRevision: revision }));
  doneValue(await a.state.startNewConversation());
  for (const app of [a, b]) await app.sync();
  expect(seen()).toMatchObject([{ status: "discarded" }]);
  // `syncBoth` compares the open chats, so `a` has to go back to the earlier conversation first.
  doneValue(await a.state.selectConversation(conversation.activeSessionId));

  const opened = required(b.state.activeDocument);
  doneValue(await b.state.deleteWorkspaceProject(opened.projectId, "short"));
  // Downloading alone keeps the deletion on `b` from being sent to `a`, while the response still
  // offers the version to restore.
  const { history } = await b.sync({ direction: "download" });
  const version = required(history.find((entry) => entry.key === key && entry.canRestore));
  await b.request({ operation: "restore", historyId: version.id });
  doneValue(await b.state.selectWorkspaceDocument(opened));
  // A restored work comes back without its chat. Configuring the conversations again inside
  // `syncBoth` is what brings it.
  expect(textsOf(b)).toEqual([]);
  await syncBoth();

  await b.initializeFrom(a);
  doneValue(await b.state.selectWorkspaceDocument(opened));
  expect(textsOf(b)).toEqual([]);
  await syncBoth();
  // After all of this, `a` still holds the proposal itself with its message, not just a remote
  // summary.
  expect(messagesOf(a)[1]?.proposalIds).toHaveLength(1);
});

test.each(["an earlier", "the open"])(
  "%s unreadable chat that is deleted stays on the other device, and comes back",
  async (which) => {
    const { server, a, b: first } = await startSyncApps();
    await a.write("short", "雨夜", "");
    const { conversation, activeDocument } = a.state;
    const { documents } = appStorageOn(a.device.platform);
    const { updatedAt } = conversation;
    const session = (id: string) => ({
      ...{ id, selectedModelId: "", createdAt: updatedAt, updatedAt },
      messages: [prompt(`m-${id}`, `${id}：${"雨".repeat(2000)}`, updatedAt)],
    });
    const history = ["甲", "乙", "丙"].map(session);
    await documents.saveConversation(required(activeDocument).projectId, {
      ...conversation,
      history,
    });
    const { key } = required((await a.sync()).items.find(({ kind }) => kind === "book"));
    const syncAll = async (...apps: readonly SyncApp[]) => {
      for (const app of apps) {
        await app.request({ operation: "configure-conversations", keys: [key] });
        await app.sync();
      }
    };
    await syncAll(a, first, a, first);
    const chatsOf = async (app: SyncApp) => {
      const { documents: stored } = appStorageOn(app.device.platform);
      const work = required(app.state.activeDocument);
      const { history: listed } = await stored.readConversation(work);
      // Reads each chat from storage, not from the app's state. One that can't be read becomes
      // undefined, so the comparisons below also fail when a chat is listed but unreadable.
      const read = listed.map(({ id }) => stored.readSession(work, id, "whole").catch(() => null));
      return (await Promise.all(read)).map((chat) => chat?.messages[0]?.content[0]).sort();
    };
    expect(await chatsOf(first)).toEqual(["丙", "乙", "甲"]);

    // Must happen before the damage, while 甲 can still be opened. In the other case it stays an
    // earlier chat and the app starts without noticing.
    if (which === "the open") doneValue(await first.state.selectConversation("甲"));
    // Empties the files that contain the text of 甲 and hands the others back unchanged, so 乙 and 丙
    // remain readable.
    await damageFiles(first.device.disk, /books\/.*\/conversation-data\//, (text) =>
      text.includes("甲：") ? "" : text,
    );
    const b = await new SyncApp(server, first.device.restarted()).start();
    expect(b.state.isConversationUnreadable).toBe(which === "the open");
    if (which === "the open") {
      doneValue(await b.state.setConversationAside());
      await syncAll(b, a);
      expect(await chatsOf(a)).toEqual(["丙", "乙", "甲"]);
    }
    // The device can't tell what the unreadable 甲 contained, so its deletion stays local for now.
    // 乙 is readable and is deleted everywhere.
    expect(await b.state.conversationDeletionReach("甲")).toBe("this device for now");
    expect(await b.state.conversationDeletionReach("乙")).toBe("all devices");
    doneValue(await b.state.deleteConversation("甲"));
    doneValue(await b.state.deleteConversation("乙"));
    expect(await chatsOf(b)).toEqual(["丙"]);
    await syncAll(b, a, b);
    // 乙 is gone from both, while 甲 has returned to `b` from the copy that `a` kept.
    for (const app of [a, b]) expect(await chatsOf(app)).toEqual(["丙", "甲"]);
  },
);

test.each([
  ["emptied", DAMAGES.emptied],
  ["gone", gone],
])("a chat whose file is %s is deleted nowhere, and comes back", async (_, damage) => {
  const { server, a: first, b } = await startSyncApps();
  await first.write("short", "雨夜", "");
  const { conversation, activeDocument } = first.state;
  const { documents } = appStorageOn(first.device.platform);
  await documents.saveConversation(required(activeDocument).projectId, {
    ...conversation,
    messages: [prompt("m", "写开头", conversation.updatedAt)],
  });
  const { key } = required((await first.sync()).items.find(({ kind }) => kind === "book"));
  const syncAll = async (...apps: readonly SyncApp[]) => {
    for (const app of apps) {
      await app.request({ operation: "configure-conversations", keys: [key] });
      await app.sync();
    }
  };
  await syncAll(first, b, first, b);
  expect(textsOf(b)).toEqual(["写开头"]);

  // Done after both devices hold the chat, so `b` has a whole copy from which it can come back.
  await damageFiles(first.device.disk, /books\/.*\/conversation\.json$/, damage);
  const a = await new SyncApp(server, first.device.restarted()).start();
  expect(a.state.isConversationUnreadable).toBe(true);
  // Syncing while the chat is unreadable must not pass an empty conversation on to `b`.
  await syncAll(a, b);
  expect(textsOf(b)).toEqual(["写开头"]);

  doneValue(await a.state.setConversationAside());
  expect(textsOf(a)).toEqual([]);
  // Setting the chat aside leaves `a` with an empty one. The sync then fills it from the other
  // device instead of spreading the emptiness.
  await syncAll(a, b, a);
  for (const app of [a, b]) expect(textsOf(app)).toEqual(["写开头"]);
});

/**
 * A finished message of the author, without proposals, so a chat can be stored without asking a
 * model.
 */
function prompt(id: string, content: string, createdAt: string): ChatMessage {
  return { id, role: "user", content, status: "complete", createdAt, proposalIds: [] };
}
