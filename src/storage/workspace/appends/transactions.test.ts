/*
 * Checks how appends that were cut short are finished when the app starts again, for works and for
 * the older document at the workspace root. Most tests write an intent file by hand, run a
 * recovery, and then look at the files and at the edit lock. A new coordinator on the same device
 * plays the part of a restart: it shares the disk but no memory. Valid intents must be replayed,
 * while invalid ones must be kept under another name with the work locked.
 */
import { describe, expect, test } from "vitest";
import { createEmptyConversation } from "@/domain/conversation/conversation";
import { memoryPlatform } from "@/platform/memory/platform";
import type { Platform } from "@/platform/platform";
import { ConversationFileStore } from "@/storage/conversations/file-store";
import { LongProjectTransactions } from "@/storage/files/transactions/long-project-transactions";
import { LongProjectRepository } from "@/storage/novels/repository";
import { SyncWriteBlock } from "@/storage/sync/write-block";
import { AppendTransactionCoordinator } from "@/storage/workspace/legacy/append-transaction";
import { testEveryFault } from "../../../../tests/support/disk/faults";
import { booksOn, newStory, seedOf } from "../../../../tests/support/storage/books";
import { textsIn } from "../../../../tests/support/storage/files";
import { novelSeed, openedDocument } from "../../../../tests/support/storage/novels";
import { smallNovel, WRITTEN_AT } from "../../../../tests/support/works/small-novel";
import { smallNovelManifest } from "../../../../tests/support/works/small-novel-manifest";
import { ProjectAppendTransactionCoordinator } from "./transactions";

/**
 * Each call builds everything anew, so a lock seen through a second result must have come from the
 * disk.
 */
function appendsOn(device: Platform) {
  const files = booksOn(device);
  const transactions = new LongProjectTransactions(files);
  const longProjects = new LongProjectRepository({ ...files, transactions });
  const appends = new ProjectAppendTransactionCoordinator({
    ...files,
    longProjects,
    syncBlock: new SyncWriteBlock(),
  });
  return { ...files, longProjects, appends };
}

const REPLY = {
  id: "run-1:assistant",
  role: "assistant",
  content: "雨停了。",
  status: "complete",
  createdAt: WRITTEN_AT,
  appendedAt: WRITTEN_AT,
};
const CONVERSATION = { ...createEmptyConversation(WRITTEN_AT), messages: [REPLY] };
const STORY = newStory();
const ROOT = STORY.rootPath;
const INTENT = `${ROOT}/transactions/append-intent.json`;
const BODY = `${ROOT}/${STORY.initialDocument.documentPath}`;

/**
 * The intent points to its document by the fields of the opened document, all but the title.
 */
const { title: _, ...opened } = STORY.initialDocument;
/**
 * The document's text is stored whole: "从前。" is there already and "雨停了。" is the reply. Replaying
 * it twice thus gives the same text and can't add the reply a second time.
 */
const intent = {
  schemaVersion: 1,
  operationId: "operation_1",
  ...opened,
  messageId: REPLY.id,
  documentContent: "从前。雨停了。",
  conversation: CONVERSATION,
  createdAt: WRITTEN_AT,
};

/**
 * Leaves the disk as it is after a crash between the intent and the first of its two writes: the
 * body is still "从前。" and lacks the reply.
 */
async function leaveIntent(device: Platform, left: object = intent): Promise<void> {
  const { books, backend } = booksOn(device);
  await books.create(seedOf(STORY));
  await backend.write(BODY, "从前。");
  await backend.write(INTENT, JSON.stringify(left));
}

async function startedDevice(): Promise<Platform> {
  const device = memoryPlatform();
  await device.claimWorkspace();
  return device;
}

testEveryFault("an interrupted append reaches the document and the conversation after a restart", {
  before: leaveIntent,
  async run(device) {
    const { appends, backend } = appendsOn(device);
    await appends.recover("short", "book_rain");
    expect(await backend.exists(INTENT)).toBe(false); // a power cut may bring it back
  },
  // The fault may have struck at any step of the run, so the recovery is repeated on a new
  // coordinator. Whether it still found something to do depends on that step, so `recovered` is
  // not checked, only the final state.
  async after(device) {
    const { appends, backend, writer } = appendsOn(device);
    const recovery = await appends.recover("short", "book_rain");
    expect(recovery.locked).toBe(false);
    expect(await backend.read(BODY)).toBe("从前。雨停了。");
    const path = `${ROOT}/conversation.json`;
    const { conversation } = await new ConversationFileStore({ backend, writer }).read(path);
    expect(conversation.messages).toMatchObject([REPLY]);
    expect(await backend.exists(INTENT)).toBe(false);
    // Finishing the append must also free the work for edits.
    expect(() => appends.assertMutable("book_rain")).not.toThrow();
  },
});

describe("an invalid append intent keeps its work locked", () => {
  // The id still matches the intent's `messageId`; only the role is wrong.
  const userMessage = { ...CONVERSATION, messages: [{ ...REPLY, role: "user" }] };
  // Each case changes one field of the valid intent, so the JSON can be read and only its content
  // is at odds with the work.
  test.each([
    ["for a document that the work does not have", { ...intent, documentPath: "stages/x.md" }],
    ["for another work", { ...intent, projectId: "book_other" }],
    ["of the author's own message", { ...intent, conversation: userMessage }],
  ])("%s", async (_case, left) => {
    const device = await startedDevice();
    await leaveIntent(device, left);
    // Taken before the recovery, to show afterwards that no other text has changed.
    const before = await textsIn(booksOn(device).backend);

    const first = appendsOn(device).appends;
    const { warnings, ...outcome } = await first.recover("short", "book_rain");
    expect(outcome).toEqual({ recovered: false, locked: true });
    expect(warnings).toEqual([
      expect.stringMatching(
        /^作品 book_rain 的追加事务损坏，已备份到 .+corrupt-.+；编辑保持锁定。$/,
      ),
    ]);
    const after = await textsIn(booksOn(device).backend);
    const { [INTENT]: text, ...others } = before;
    // The backup's name begins with the intent's own path, which is how it is found. It must hold
    // the same text, and every other file must be as before, so neither the body nor the
    // conversation received the reply.
    expect(after).toEqual({
      ...others,
      [Object.keys(after).find((path) => path.startsWith(INTENT)) ?? ""]: text,
    });

    // The intent is no longer at its path on this second start. The backup alone has to keep the
    // work locked, and the warning now speaks of an unresolved one instead of a new backup.
    const { appends } = appendsOn(device);
    expect(await appends.recover("short", "book_rain")).toEqual({
      recovered: false,
      locked: true,
      warnings: ["作品 book_rain 存在未解决的损坏追加事务，编辑保持锁定。"],
    });
    expect(() => appends.assertMutable("book_rain")).toThrow(
      "作品 book_rain 的正文追加尚未恢复，编辑已锁定。",
    );
    // The lock holds for one work and leaves the others open.
    expect(() => appends.assertMutable("book_other")).not.toThrow();
  });
});

// A read that fails says nothing about the intent, so it must not be treated as a damaged one and
// set aside.
test("a work that is unreadable for now keeps its append intent for the next start", async () => {
  const device = await startedDevice();
  await leaveIntent(device);
  const readText = async (file: string) => {
    // Only the work's manifest fails; other files, the intent among them, can still be read.
    if (file.endsWith("/quillmere.json")) throw new Error("The device is busy.");
    return device.files.readText(file);
  };
  const files = new Proxy(device.files, {
    // Methods are bound to the real object, so that inside them `this` is not the proxy.
    get: (target, name) =>
      name === "readText" ? readText : Reflect.get(target, name).bind(target),
  });
  const { appends } = appendsOn({ ...device, files });
  await expect(appends.recover("short", "book_rain")).rejects.toThrow();
  // The recovery threw, yet the work has to be locked: edits made now would be overwritten when
  // the append is replayed.
  expect(appends.isLocked("book_rain")).toBe(true);
  // The same disk without the fault. It recovers only because the failed attempt left the intent
  // in place.
  expect((await appendsOn(device).appends.recover("short", "book_rain")).recovered).toBe(true);
});

test("an append to a novel's chapter is replayed, one to a read-only document is not", async () => {
  const index = smallNovel();
  const device = await startedDevice();
  const { longProjects, backend } = appendsOn(device);
  await longProjects.create(novelSeed(smallNovelManifest(), index));
  const path = `catalog-projects/long-books/${index.bookId}/transactions/append-intent.json`;
  // The selection replaces the short story's fields in the intent, and a new coordinator then
  // recovers it as after a restart.
  const appendTo = async (documentId: string) => {
    const { title: _title, ...selection } = openedDocument(index, documentId);
    await backend.write(path, JSON.stringify({ ...intent, ...selection }));
    return appendsOn(device).appends.recover("long", index.bookId);
  };

  expect(await appendTo("file_chapter_5:body")).toMatchObject({ recovered: true, locked: false });
  const chapter = await longProjects.readDocument(openedDocument(index, "file_chapter_5:body"));
  expect(chapter.content).toBe("从前。雨停了。");
  // Documents that can't be edited can't take an append either, so these intents end like the
  // invalid ones above: not replayed, and the work locked.
  for (const readOnly of ["file_view:arc_1", "file_chapter_1:handoff"]) {
    expect(await appendTo(readOnly)).toMatchObject({ recovered: false, locked: true });
  }
});

test("each locked work is listed once, including the one that sync has blocked", async () => {
  const device = await startedDevice();
  const files = appendsOn(device);
  // Spreading `files` keeps the real repositories; only the sync block is replaced, by the two
  // members that the coordinator needs here.
  const appends = new ProjectAppendTransactionCoordinator({
    ...files,
    syncBlock: {
      blockedProjectId: "book_2",
      assertProjectWritable(projectId) {
        if (projectId === "book_2") throw new Error("half written");
      },
    },
  });
  appends.lockProject("book_1");
  // "book_2" was not locked by the coordinator: it is in the list because of the sync block.
  expect(appends.lockedProjectIds()).toEqual(["book_1", "book_2"]);
  // The error of the sync block reaches the caller as it is, not as the message about an
  // unfinished append.
  expect(() => appends.assertMutable("book_2")).toThrow("half written");
  // Now both sources name "book_2", and the list must still have it once.
  appends.lockProject("book_2");
  expect(appends.lockedProjectIds()).toEqual(["book_1", "book_2"]);
});

describe("the root document", () => {
  // The names have no folder, so these files lie at the root of the workspace and belong to no
  // project.
  const legacyOn = (device: Platform) =>
    new AppendTransactionCoordinator({
      ...booksOn(device),
      documentFileName: "document.md",
      conversationFileName: "conversation.json",
      intentFileName: "append-intent.json",
    });
  const oldIntent = {
    schemaVersion: 1,
    operationId: "op",
    messageId: REPLY.id,
    document: "雨停了。",
    conversation: { schemaVersion: 1, messages: [REPLY], updatedAt: WRITTEN_AT },
    createdAt: WRITTEN_AT,
  };

  testEveryFault("receives its interrupted append", {
    before: (device) =>
      booksOn(device).backend.write("append-intent.json", JSON.stringify(oldIntent)),
    run: (device) => legacyOn(device).recover([]),
    // Recovers once more, since the run may have been cut short. A run that had finished leaves no
    // intent, and the second recovery must then change nothing.
    async after(device) {
      await legacyOn(device).recover([]);
      const { backend, writer } = booksOn(device);
      expect(await backend.read("document.md")).toBe("雨停了。");
      const store = new ConversationFileStore({ backend, writer });
      const { conversation } = await store.read("conversation.json");
      expect(conversation.messages).toMatchObject([{ id: REPLY.id }]);
      expect(await backend.exists("append-intent.json")).toBe(false);
    },
  });

  test("is unchanged when the append intent is corrupt", async () => {
    const device = await startedDevice();
    const { backend } = booksOn(device);
    await backend.write("append-intent.json", "{");
    // This coordinator adds its warnings to the caller's array instead of returning them.
    const warnings: string[] = [];
    const appends = legacyOn(device);
    await appends.recover(warnings);
    expect(warnings).toEqual(["追加事务文件已损坏，已备份；正文未自动变更。"]);
    expect(() => appends.assertMutable()).toThrow("旧版正文事务尚未恢复");
    // The lock outlasts the recovery and is lifted only by this explicit call.
    appends.markRecovered();
    expect(() => appends.assertMutable()).not.toThrow();
    // The damaged text is the only one on disk: the backup has kept it, and no document or
    // conversation was written.
    expect(Object.values(await textsIn(backend))).toEqual(["{"]);
  });
});
