/*
 * Tests conversations as they stand on an in-memory device. A test saves through one repository
 * and usually checks through a fresh one, whose cache is empty, so it sees what the disk holds, as
 * after a restart of the app. The tests on faults share a pattern: an optional before stores a
 * sound state, run does work that a fault may cut short, and after opens the device again and
 * accepts fewer outcomes once the run is confirmed. The helpers at the end build repositories,
 * read whole conversations, list blobs and sweep garbage at once.
 */
import { beforeEach, describe, expect, test } from "vitest";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import {
  type Conversation,
  type ConversationSession,
  createEmptyConversation,
} from "@/domain/conversation/conversation";
import { selectConversationSession, withReadSession } from "@/domain/conversation/sessions";
import { memoryPlatform } from "@/platform/memory/platform";
import type { Platform } from "@/platform/platform";
import { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { faultyFiles, testEveryFault } from "../../../tests/support/disk/faults";
import { required } from "../../../tests/support/required";
import { storageOn, textsIn } from "../../../tests/support/storage/files";
import { EVERY_SESSION } from "./file-store";
import { CONVERSATION_BLOB_CHUNK_UNITS } from "./files";
import { GarbageSweeps } from "./garbage-sweeps";
import { readConversationFile } from "./reader";
import { ConversationRepository } from "./repository";

const THEN = "2026-12-17T15:00:00.000Z";
/**
 * The clock of the repositories stands still at this time, which therefore also appears in the
 * name of a file that is set aside.
 */
const NOW = "2026-12-17T16:00:00.000Z";
const PATH = "catalog-projects/books/book_a/conversation.json";
const FOLDER = "catalog-projects/books/book_a";
const UNREADABLE = "会话数据不完整或已损坏，原始记录已保留；可在对话页保留原记录并开始新对话。";
const INTERRUPTED = "上次执行已中断，已保存的内容已保留。";

const PROMPT = message("run_1:user", { role: "user", content: "续写第一章" });
/**
 * Four characters 5,000 times make 20,000 UTF-16 units, or 60,000 bytes in UTF-8.
 */
const LONG_REPLY = message("run_1:assistant", { content: "雨停了。".repeat(5000) });
/**
 * The open session and the earlier one hold the same prompt, so collecting the garbage of one must
 * spare what the other still needs.
 */
const SAVED: Conversation = {
  ...createEmptyConversation(THEN),
  messages: [PROMPT, LONG_REPLY],
  history: [
    { id: "earlier", selectedModelId: "", messages: [PROMPT], createdAt: THEN, updatedAt: THEN },
  ],
};

let device: Platform;
beforeEach(async () => {
  device = memoryPlatform();
  await device.claimWorkspace();
});

describe("a reply grows while the app saves it", () => {
  // Both are set by run and read by after, to tell how much the app had been promised when the
  // fault came.
  let savedWords = 0;
  let isFinished = false;

  testEveryFault("every confirmed word is there after the next start", {
    before: async (phone) => {
      // Reset here, or a round would be judged by the progress of the round before it.
      [savedWords, isFinished] = [0, false];
      await conversationsOn(phone).save(PATH, SAVED);
    },
    run: async (phone) => {
      const conversations = conversationsOn(phone);
      // A save that fails is tried again with the next words.
      for (const words of [1000, 9000, 9500]) {
        // The three replies have one id, so each save replaces the shorter text of the last one
        // instead of adding a message.
        const saving = conversations.save(PATH, withReply(growing(words)));
        await saving.then(
          () => {
            // Moves on only when the save is confirmed. After 1,000 words are saved and the save
            // of 9,000 fails, it stays at 1000, and the loop goes on to 9,500.
            savedWords = words;
          },
          () => {},
        );
      }
      // Not caught, unlike the saves above: a failure here ends the run with isFinished still
      // false.
      await conversations.save(PATH, withReply({ ...growing(9600), status: "complete" }));
      isFinished = true;
    },
    after: async (phone) => {
      const { conversation, warnings } = await conversationsOn(phone).load(PATH);
      expect(conversation.messages.slice(0, 2)).toEqual(SAVED.messages);
      expect((await wholeOn(phone)).history).toEqual(SAVED.history);
      const reply = conversation.messages[2];
      // A word is two characters, so 9,000 confirmed words need at least 18,000. More is fine,
      // since a save may land and still report a failure. With nothing confirmed, even a missing
      // reply passes, as 0 is at least 0.
      expect(reply?.content.length ?? 0).toBeGreaterThanOrEqual(2 * savedWords);
      if (isFinished) expect(reply).toMatchObject(growing(9600, "complete"));
      // The fault left a reply that was still streaming. The load must settle it as cancelled and
      // tell the author, but keep its text.
      if (reply && reply.status !== "complete") {
        expect(warnings).toEqual([INTERRUPTED]);
        expect(reply).toMatchObject({
          status: "cancelled",
          error: { code: "unknown", message: `${INTERRUPTED}你可以重新发送任务。` },
        });
      }
      // Only a read without the cache notices a blob that was wrongly collected.
      expect(await conversationsOn(phone).load(PATH)).toEqual({ conversation, warnings: [] });
      // The load above has stored the settled state, so the interruption isn't reported a second
      // time.
      expect(await conversationsOn(phone).recover(PATH)).toEqual([]);
    },
  });
});

// Beginning writes a single file. Blobs without a conversation file count as a lost conversation,
// so a cut-off start that left some would make this second load fail.
testEveryFault("a conversation begins, or can begin at the next start", {
  run: (phone) => conversationsOn(phone).load(PATH),
  after: async (phone) => {
    const { conversation, warnings } = await conversationsOn(phone).load(PATH);
    expect([conversation.messages, warnings]).toEqual([[], []]);
  },
});

test("a save writes only what is new, and opens nothing for it", async () => {
  const conversations = conversationsOn(device);
  const stored = await conversations.save(PATH, SAVED);
  const files = faultyFiles(device.files);
  const app = conversationsOn({ ...device, files });
  // Fills the cache of this repository, so that the save below has no need to read the stored
  // messages again.
  await app.load(PATH);
  // Counting starts after the load, whose reads are not the subject here.
  const before = files.calls.length;
  await app.save(PATH, { ...stored, messages: [...stored.messages, message("new", {})] });
  // A file reaches its final name by a move, so the moves count the files written.
  const written = files.steps.filter((step) => step.startsWith("move"));
  expect(written).toHaveLength(5); // the marker, the message, its session, the index, the manifest
  // The manifest comes last: until it is in place, the old one still stands and refers to files
  // that are complete.
  expect(written.at(-1)).toMatch(/conversation\.json$/);
  expect(files.calls.length - before).toBeLessThan(45);
});

test("a start opens only the conversations in which something was cut off", async () => {
  await conversationsOn(device).save(PATH, SAVED);
  // Settles what the save left to do, so that the recover below can return at its first check
  // without opening the conversation.
  await conversationsOn(device).load(PATH);
  const files = faultyFiles(device.files);
  expect(await conversationsOn({ ...device, files }).recover(PATH)).toEqual([]);
  expect(files.calls.length).toBeLessThan(5);

  // A streaming reply is unfinished work. The first recover opens the conversation, settles it and
  // warns; the second finds it settled.
  await conversationsOn(device).save(PATH, withReply(growing(10)));
  expect(await conversationsOn(device).recover(PATH)).toEqual([INTERRUPTED]);
  expect(await conversationsOn(device).recover(PATH)).toEqual([]);
});

describe("a conversation of an earlier edition", () => {
  // It has no proposalIds, which reading may fill in, so the checks below use toMatchObject and
  // allow for added fields.
  const prompt = { id: "m", role: "user", content: "续写", status: "complete", createdAt: THEN };
  const older = {
    1: { schemaVersion: 1, messages: [prompt], updatedAt: THEN },
    2: { schemaVersion: 2, selectedModelId: "model", messages: [prompt], updatedAt: THEN },
    3: { schemaVersion: 3, selectedModelId: "model", messages: [prompt], updatedAt: THEN },
    4: { ...createEmptyConversation(THEN), messages: [prompt] },
  };

  test.each([1, 2, 3, 4] as const)(
    "opens from version %i, and its text is kept",
    async (version) => {
      const { backend } = storageOn(device);
      // The odd indent and the blank lines at the end would be lost if the file were parsed and
      // written anew, so an equal text proves that the original was kept.
      const text = `${JSON.stringify(older[version], null, 1)}\n\n`;
      await backend.write(PATH, text);
      expect((await readConversationFile(backend, PATH)).conversation.messages).toMatchObject([
        prompt,
      ]);
      expect(await conversationsOn(device).readCurrent(PATH)).toMatchObject({ schemaVersion: 4 });
      // Neither way of reading has converted the file or put another one beside it.
      expect(await textsIn(backend)).toEqual({ [PATH]: text });

      // A normalizing load stores the conversation in the segmented form. The second load must
      // then read the same from it, and the old text must live on, character by character, in a
      // blob of its own.
      const { conversation, warnings } = await conversationsOn(device).load(PATH);
      expect([conversation.messages, warnings]).toMatchObject([[prompt], []]);
      expect(await conversationsOn(device).load(PATH)).toEqual({ conversation, warnings: [] });
      expect(Object.values(await textsIn(backend))).toContain(
        JSON.stringify({ schemaVersion: 1, type: "text", text }),
      );
    },
  );

  test("is set aside when nothing can read it, but not when the device fails", async () => {
    const { backend } = storageOn(device);
    await backend.write(PATH, "{");
    // Stands for a device that fails to read, which says nothing about the file itself. The load
    // reads the text before its try block, so such an error can't lead to the file being moved
    // away.
    const readText = () => Promise.reject(new Error("The device is busy."));
    const broken = conversationsOn({
      ...device,
      files: { ...faultyFiles(device.files), readText },
    });
    await expect(broken.load(PATH)).rejects.toThrow("无法读取本地工作区文件。");
    // Without normalizing, the parse error is passed on and the file stays in place, as the next
    // check shows.
    await expect(conversationsOn(device).load(PATH, false)).rejects.toThrow(SyntaxError);
    expect(await textsIn(backend)).toEqual({ [PATH]: "{" });

    // Now the file is moved to a backup name and the load starts over, which creates an empty
    // conversation at the old path.
    const { conversation, warnings } = await conversationsOn(device).load(PATH);
    expect([conversation.messages, warnings]).toEqual([
      [],
      ["会话已损坏，已备份原文件并创建空会话。"],
    ]);
    expect(await textsIn(backend)).toMatchObject({
      [`${PATH}.corrupt-2026-12-17T16-00-00-000Z-1`]: "{",
    });
  });
});

test("a damaged conversation says so, and every byte of it stays", async () => {
  const { backend } = storageOn(device);
  // Saved first without history, to learn which files exist before the earlier session does.
  await conversationsOn(device).save(PATH, { ...SAVED, history: [] });
  const own = Object.keys(await textsIn(backend));
  await conversationsOn(device).save(PATH, SAVED);
  const sound = await textsIn(backend);
  const archive = `${FOLDER}/conversation-migration.json`;
  const archived = JSON.parse(sound[archive] ?? "").source.hash;
  // The session is JSON text inside the JSON of a blob, so its quotes are escaped on the disk, and
  // the search has to include the backslashes.
  const earlier = Object.keys(sound).filter((path) =>
    sound[path]?.includes('\\"id\\":\\"earlier\\",\\"sel'),
  );
  expect(earlier).toHaveLength(1);
  // The file came with the earlier session, so damage to it must cost that session alone.
  expect(own).not.toContain(earlier[0]);
  for (const [path, text] of Object.entries(sound)) {
    if (path === archive || path.includes(archived)) continue; // the text of an earlier edition
    // Two kinds of damage: the file is gone, or it is still valid JSON in which the first key with
    // "schema" has another name.
    for (const damage of [undefined, text.replace("schema", "Schema")]) {
      await (damage === undefined ? backend.delete(path) : backend.write(path, damage));
      const damaged = await textsIn(backend);
      // The load leaves the earlier session unread and succeeds. The damage shows when that
      // session is asked for, and a save that carries it along unread is still accepted.
      if (earlier.includes(path)) {
        const conversations = conversationsOn(device);
        const { conversation } = await conversations.load(PATH);
        await expect(conversations.readSession(PATH, "earlier", "whole")).rejects.toThrow(
          "这个对话的记录已损坏或暂时无法读取",
        );
        await conversations.save(PATH, conversation);
      } else {
        // The path is passed as the message of the assertion, so a failure names the damaged file.
        await expect(conversationsOn(device).load(PATH), path).rejects.toMatchObject({
          detail: { code: "storage", message: UNREADABLE },
        });
      }
      // Fails in both cases: SAVED holds the earlier session in full, so the save has to read the
      // stored one too before it can merge.
      await expect(conversationsOn(device).save(PATH, SAVED)).rejects.toThrow();
      // Compared with the state just after the damage, so no attempt above may have repaired,
      // moved or removed anything.
      expect(await textsIn(backend)).toEqual(damaged);
      // Restores the file, so that the next round has one damaged file and not two.
      await backend.write(path, text);
    }
  }
});

describe("earlier sessions stay on the disk, unread", () => {
  // Eight characters 400 times, 3,200 in all. Two earlier sessions and the new replies hold this
  // text, so deleting one holder must not take it from the others.
  const text = "两处都有的长文。".repeat(400);
  const session = (id: string, ...messages: readonly ChatMessage[]): ConversationSession => ({
    ...{ id, selectedModelId: "", messages, createdAt: THEN, updatedAt: THEN },
  });
  const last = message("old:b", { content: "就这样。" });
  const old = session(
    "old",
    PROMPT,
    message("old:a", { content: text }),
    last,
    message("old:c", {}),
  );
  const older = session("older", message("older:a", { content: text }), LONG_REPLY);
  // These words stand in no other session, so finding them on the disk shows that something of
  // this one is left.
  const doomed = session("doomed", message("doomed:a", { content: "要删掉的话".repeat(300) }));
  const stored: Conversation = { ...SAVED, history: [old, doomed, older] };
  const reply = (content: string, status: ChatMessage["status"]) =>
    message("new:a", { content: content + text, status });

  test("a start reads none of them, and a save and an opened one cost only what they are about", async () => {
    await conversationsOn(device).save(PATH, stored);
    // Removes leftovers of the first save, so that the comparison of files below isn't disturbed
    // by their collection.
    await sweepOn(device);
    const files = faultyFiles(device.files);
    const app = conversationsOn({ ...device, files });
    const { conversation } = await app.load(PATH);
    expect(conversation.history).toEqual(
      ["old", "doomed", "older"].map((id) => ({ id, isUnread: true })),
    );
    const alone = await textsIn(storageOn(device).backend);
    expect(files.calls.filter((call) => call.startsWith("readText")).length).toBeLessThan(10);
    // Nothing has changed since the load, so the files must come out the same, with the unread
    // sessions still in place.
    await app.save(PATH, conversation);
    expect(await textsIn(storageOn(device).backend)).toEqual(alone);

    // The excerpt has the first message and the last one with text; the empty message at the end
    // of the session is passed over.
    const excerpt = { ...old, messages: [PROMPT, last] };
    expect(await app.readSession(PATH, "old", "excerpt")).toEqual(excerpt);
    expect(await app.readSession(PATH, "old", "whole")).toEqual(old);
    expect(await app.readSession(PATH, "none", "whole")).toBeNull();
    // Puts the text that was read in the place of the unread entry, so that the session can become
    // the open one.
    const opened = withReadSession(conversation, old);
    await app.save(PATH, required(selectConversationSession(opened, "old", NOW)));
    // All garbage is gone without a sweep, which would have to read every message.
    expect(Object.keys(await textsIn(storageOn(device).backend)).join()).not.toMatch(/maintenance/);
    const whole = await wholeOn(device);
    expect([whole.activeSessionId, whole.messages]).toEqual(["old", old.messages]);
    // The session that was open moves to the front of the history, and the opened one leaves it.
    expect(whole.history.map(({ id }) => id)).toEqual([SAVED.activeSessionId, "doomed", "older"]);
    expect(whole.history.slice(1)).toEqual([doomed, older]);
  });

  testEveryFault("every session is there whole, but for the deleted one, which leaves nothing", {
    before: (phone) => conversationsOn(phone).save(PATH, stored),
    run: async (phone) => {
      const conversations = conversationsOn(phone);
      const { conversation } = await conversations.load(PATH);
      // Builds on the conversation as it was loaded, whose earlier sessions are unread, so these
      // saves must keep sessions that they don't hold.
      const says = (...messages: readonly ChatMessage[]) => ({
        ...conversation,
        messages: [...conversation.messages, ...messages],
      });
      await conversations.save(PATH, says(reply("写", "streaming")));
      await conversations.save(PATH, says(reply("写到一半", "streaming")));
      const said = says(reply("写完了", "complete"));
      await conversations.save(PATH, said);
      await sweepOn(phone, conversations);
      // Leaving a session out of the history deletes it, though a message left out of a plain save
      // stays.
      const history = said.history.filter(({ id }) => id !== "doomed");
      await conversations.save(PATH, { ...said, messages: said.messages, history });
      await sweepOn(phone, conversations);
    },
    after: async (phone, confirmed) => {
      // Settles a reply that the fault cut off, before the sweep and the comparisons.
      await conversationsOn(phone).load(PATH);
      await sweepOn(phone);
      const { messages, history } = await wholeOn(phone);
      expect(messages.slice(0, 2)).toEqual(SAVED.messages);
      const all = [old, doomed, older];
      // An unconfirmed run may have ended before or after the deletion, but a half-deleted session
      // is not accepted.
      expect(confirmed ? [[old, older]] : [all, [old, older]]).toContainEqual(history);
      const pieces = Object.values(await textsIn(storageOn(phone).backend)).join();
      // Checked both ways: the words are there as long as the session is listed, and gone with it.
      expect(pieces.includes("要删掉的话")).toBe(history.length === all.length);
      if (confirmed) expect(messages[2]).toEqual(reply("写完了", "complete"));
      // Nothing is left of the states in between.
      const copy = memoryPlatform();
      // This device receives the final state in a single save. Having as many blobs there as on
      // the first one shows that no intermediate reply left any behind.
      await copy.claimWorkspace();
      await conversationsOn(copy).save(PATH, await wholeOn(phone));
      expect(await blobsOn(phone)).toHaveLength((await blobsOn(copy)).length);
    },
  });

  for (const sessionId of ["new", "same"] as const) {
    testEveryFault(
      `a session with ${sessionId} id begins beside all others when the open one is damaged`,
      {
        before: async (phone) => {
          const messages = [...SAVED.messages, message("lost", { content: "坏掉的话" })];
          await conversationsOn(phone).save(PATH, { ...stored, messages });
          const { backend } = storageOn(phone);
          // Empties the files with the words of the lost message, which belongs to the open
          // session, so the earlier ones remain readable.
          for (const [path, node] of Object.entries(await textsIn(backend))) {
            if (node.includes("坏掉的话")) await backend.write(path, "");
          }
        },
        run: async (phone) => {
          const conversations = conversationsOn(phone);
          // A null would mean that the conversation could still be read, so required also proves
          // that the damage took effect.
          const isLost = required(await conversations.setAside(PATH, { sessionId }));
          // The second message is in an earlier session that is still sound, so it doesn't count
          // as lost.
          expect(["lost", "old:a"].map(isLost)).toEqual([true, false]);
          const { conversation } = await conversations.load(PATH);
          await conversations.save(PATH, { ...conversation, messages: [reply("写", "complete")] });
          await sweepOn(phone, conversations);
        },
        after: async (phone, confirmed) => {
          const conversations = conversationsOn(phone);
          // Finishes the job if the fault came before it was done. If the conversation already
          // opens, this returns null and changes nothing.
          await conversations.setAside(PATH, { sessionId });
          const { activeSessionId, messages, history } = (await conversations.load(PATH))
            .conversation;
          if (confirmed) expect(messages).toEqual([reply("写", "complete")]);
          expect(activeSessionId === SAVED.activeSessionId).toBe(sessionId === "same");
          // The damaged session heads the history. It stays listed and fails when read, while
          // those behind it come back whole.
          const [damaged, ...others] = history.map(({ id }) => id);
          const listed = await conversations.listSessions(PATH);
          expect(listed.map(({ id }) => id).slice(-history.length)).toEqual([damaged, ...others]);
          await expect(
            conversations.readSession(PATH, required(damaged), "whole"),
          ).rejects.toThrow();
          const sound = others.map((id) => conversations.readSession(PATH, id, "whole"));
          expect(await Promise.all(sound)).toEqual([old, doomed, older]);
        },
      },
    );
  }
});

describe("the author changes a prompt and runs it again", () => {
  const rewritten: Conversation = {
    ...SAVED,
    messages: [message("run_2:user", { role: "user", content: "重写" }), message("run_2:a", {})],
  };
  // Carries the state that the author saw, so that a rewrite based on an outdated one can be
  // refused.
  const rewrite = { mode: "rewrite", expected: SAVED, messageId: PROMPT.id } as const;

  test("a plain save takes no message away, a rewrite does", async () => {
    const conversations = conversationsOn(device);
    await conversations.save(PATH, SAVED);
    // The conversation passed in lacks the long reply, but merging with what is stored brings it
    // back.
    const { messages } = await conversations.save(PATH, { ...SAVED, messages: [PROMPT] });
    expect(messages).toEqual(SAVED.messages);

    await conversations.save(PATH, rewritten, rewrite);
    expect(await wholeOn(device)).toEqual(rewritten);
    // The same rewrite again: it still expects SAVED, which its first run has replaced.
    await expect(conversations.save(PATH, rewritten, rewrite)).rejects.toThrow("会话已变化");
    // The old prompt can't serve for this check, because the earlier session still holds it. The
    // long reply was in the open session alone.
    const pieces = Object.values(await textsIn(storageOn(device).backend)).join();
    expect(pieces).not.toContain(LONG_REPLY.id); // the replaced messages are gone from the disk
  });

  testEveryFault("the conversation is the old one or the new one", {
    before: (phone) => conversationsOn(phone).save(PATH, SAVED),
    run: (phone) => conversationsOn(phone).save(PATH, rewritten, rewrite),
    after: async (phone, confirmed) => {
      await conversationsOn(phone).load(PATH);
      expect(confirmed ? [rewritten] : [rewritten, SAVED]).toContainEqual(await wholeOn(phone));
    },
  });

  test("a write that fails once it has landed counts as done", async () => {
    await conversationsOn(device).save(PATH, SAVED);
    // Does the real move, then fails for the manifest, so the caller gets an error although the
    // new conversation is already in place.
    const move = async (from: string, to: string) => {
      await device.files.move(from, to);
      if (to.endsWith("/conversation.json")) throw new Error("The device lost the answer.");
    };
    const conversations = conversationsOn({
      ...device,
      files: { ...faultyFiles(device.files), move },
    });
    expect(await conversations.save(PATH, rewritten, rewrite)).toEqual(rewritten);
  });
});

test("sync replaces a conversation only as long as it is the one that was read", async () => {
  const conversations = conversationsOn(device);
  // A null raw means that there is no file, and replace takes the same null as the expectation
  // that there still is none.
  expect(await conversations.readForReplace(PATH)).toMatchObject({ raw: null });
  expect(await conversations.replace(PATH, null, SAVED)).toBe(true);
  const { raw, conversation } = await conversations.readForReplace(PATH);
  expect(conversation).toEqual(SAVED);
  const other = { ...SAVED, messages: [PROMPT] };
  // The file exists by now, so the null no longer matches and nothing is written. With the text
  // that was read, the same call succeeds.
  expect(await conversations.replace(PATH, null, other)).toBe(false);
  expect(await conversations.replace(PATH, raw, other)).toBe(true);
  expect(await wholeOn(device)).toEqual(other);
});

test("garbage waits for the transactions that may need it", async () => {
  const { backend } = storageOn(device);
  const intent = `${FOLDER}/transactions/agent-proposal-intent.json`;
  const { files } = conversationsOn(device);
  await conversationsOn(device).save(PATH, SAVED);
  // Writes the pieces of another state without making it current: PATH still leads to SAVED, and
  // raw is what leads to the prepared state.
  const { raw } = await files.prepare(PATH, { ...SAVED, messages: [PROMPT] });
  // While this file exists, a transaction may still need the prepared pieces, so the sweep must
  // leave them alone.
  await backend.write(intent, "{}");
  await sweepOn(device);
  expect((await conversationsOn(device).files.read(PATH, raw)).conversation.messages).toEqual([
    PROMPT,
  ]);
  await backend.delete(intent);
  await sweepOn(device);
  // With the intent gone, the pieces were garbage and are deleted, so raw now leads to nothing,
  // while the current conversation is untouched.
  await expect(conversationsOn(device).files.read(PATH, raw)).rejects.toThrow(UNREADABLE);
  expect(await wholeOn(device)).toEqual(SAVED);
});

test("what a tool was given and half a character come back as they were", async () => {
  // Two lone halves of surrogate pairs, kept apart by 2,000 characters. They have no form in
  // UTF-8, where plain encoding would put a replacement character in their place.
  const content = `半个字符\ud83d${"长".repeat(2000)}\udc00`;
  const event = {
    sequence: 0,
    occurredAt: NOW,
    type: "tool-start",
    toolCallId: "__proto__",
    toolName: "constructor",
    inputSummary: '{"__proto__":{"status":"\udc00"}}',
  } as const;
  // The names "__proto__" and "constructor" exist on ordinary objects, so a lookup that uses ids
  // as plain keys could find or set the wrong thing.
  const odd = message("__proto__", { content, agentEvents: [event] });
  await conversationsOn(device).save(PATH, { ...SAVED, messages: [odd] });
  const { conversation } = await conversationsOn(device).load(PATH);
  // Compared as text, which also shows a changed order of fields and writes a lone surrogate as
  // its escape.
  expect(JSON.stringify(conversation.messages)).toBe(JSON.stringify([odd]));
});

test("a long chat that goes on leaves the short last files that it shares with an unread one", async () => {
  // The files of both sessions end with the same few characters, such as "]}".
  const chat = (id: string, selectedModelId: string) => ({
    ...{ id, selectedModelId, createdAt: THEN, updatedAt: THEN },
    messages: Array.from({ length: 140 }, (_, at) => message(`${id}${1000 + at}`, {})),
  });
  // Works out how long the stored JSON of a session is. The value of a hash doesn't matter for
  // that, just its 64 characters.
  const lengthOf = ({ messages, ...session }: ReturnType<typeof chat>) => {
    const entries = messages.map(({ id }) => ({ id, reference: { hash: "0".repeat(64) } }));
    return JSON.stringify({ schemaVersion: 1, ...session, messages: entries }).length;
  };
  let model = "";
  // Each added character makes the text one longer, so the loop reaches a length that leaves two
  // characters for the last chunk. Both sessions have ids of equal length and the same model, so
  // this holds for both.
  while (lengthOf(chat("a", model)) % CONVERSATION_BLOB_CHUNK_UNITS !== 2) model += "m";
  const [open, earlier] = [chat("a", model), chat("b", model)];
  await conversationsOn(device).save(PATH, {
    ...createEmptyConversation(THEN, model, open.id),
    messages: open.messages,
    history: [earlier],
  });

  const conversations = conversationsOn(device);
  const { conversation } = await conversations.load(PATH);
  // One more message changes the end of the open session. It no longer needs its old last file,
  // but the unread session still does.
  const messages = [...conversation.messages, PROMPT];
  await conversations.save(PATH, { ...conversation, messages });
  // Nor are these few characters worth a sweep, which would read all chats.
  const { backend } = storageOn(device);
  expect(await backend.exists(`${FOLDER}/conversation-maintenance.json`)).toBe(false);
  // Reads the earlier session through an empty cache, which would fail if the shared file had been
  // deleted.
  expect((await wholeOn(device)).history).toEqual([earlier]);
});

/** All that is on the disk: only a read without a cache notices a blob that was wrongly deleted. */
async function wholeOn(phone: Platform): Promise<Conversation> {
  return conversationsOn(phone).readCurrent(PATH, EVERY_SESSION);
}

async function blobsOn(phone: Platform): Promise<readonly string[]> {
  const paths = Object.keys(await textsIn(storageOn(phone).backend));
  return paths.filter((path) => /[a-f0-9]{64}\.json$/.test(path)); // no leftover of a cut-off write
}

/**
 * The lock runs its task directly and idle returns at once, so the sweep is over when this
 * resolves. Pass a repository to sweep with its own store and cache; otherwise a fresh one is
 * used.
 */
async function sweepOn(phone: Platform, conversations = conversationsOn(phone)): Promise<void> {
  const sweeps = new GarbageSweeps({ withLock: (_, task) => task(), idle: async () => {} });
  await sweeps.sweep(PATH, conversations.files);
}

function withReply(reply: ChatMessage): Conversation {
  return { ...SAVED, messages: [...SAVED.messages, reply] };
}

/**
 * The text stands both in the message and in its processing step, so the two copies grow together.
 * A thousand words make 2,000 characters in each.
 */
function growing(words: number, status: ChatMessage["status"] = "streaming"): ChatMessage {
  const content = "雨声".repeat(words);
  const step = { id: "s", type: "response", content, createdAt: NOW } as const;
  return message("run_2:assistant", { content, status, processingSteps: [step] });
}

function message(id: string, fields: Partial<ChatMessage>): ChatMessage {
  return {
    id,
    role: "assistant",
    content: "",
    status: "complete",
    createdAt: THEN,
    proposalIds: [],
    ...fields,
  };
}

/**
 * Each call stands for a start of the app: the new repository shares the disk of the device with
 * earlier ones, but not their caches.
 */
function conversationsOn(phone: Platform): ConversationRepository {
  const storage = storageOn(phone);
  const clock = { now: () => Date.parse(NOW), elapsed: () => 0 };
  const corruptBackup = new CorruptFileBackup({ ...storage, clock });
  return new ConversationRepository({ ...storage, corruptBackup, now: () => NOW });
}
