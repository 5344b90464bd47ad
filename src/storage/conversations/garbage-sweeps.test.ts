/*
 * Random walks and fixed scenarios check, on an in-memory disk, that conversations survive faults
 * and damage, and that a sweep deletes the blobs no session needs. In the walks, `changed` makes
 * up one action of the author, the repository saves the result, and `chatsIn` keeps a model of
 * what each session should hold. A new app on the disk as a power cut leaves it is then compared
 * with that model. Saves and sweeps of the walks share one queue, which stands for the lock that
 * `GarbageSweeps` expects.
 */
import { expect, test } from "vitest";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import {
  type Conversation,
  type ConversationSession,
  createEmptyConversation,
  isRead,
} from "@/domain/conversation/conversation";
import {
  beginConversationSession,
  conversationSessions,
  deleteConversationSession,
  selectConversationSession,
  withReadSession,
} from "@/domain/conversation/sessions";
import { MemoryDisk } from "@/platform/memory/files";
import { memoryPlatform } from "@/platform/memory/platform";
import type { Platform } from "@/platform/platform";
import { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { type Fault, faultyFiles } from "../../../tests/support/disk/faults";
import { required } from "../../../tests/support/required";
import { storageOn, textsIn } from "../../../tests/support/storage/files";
import { Dice } from "../../../tests/support/walk/dice";
import { EVERY_SESSION } from "./file-store";
import { GarbageSweeps } from "./garbage-sweeps";
import { ConversationRepository } from "./repository";

const PATH = "catalog-projects/books/book_a/conversation.json";
const AT = "2026-12-17T15:00:00.000Z";
/**
 * The seeds run from 1 up to the number in the environment, or to 30 without one. The test's name
 * shows the seed of a walk that failed.
 */
const SEEDS = Array.from({ length: Number(process.env.QUILLMERE_WALKS ?? 30) }, (_, n) => n + 1);
const WAYS: readonly Fault["way"][] = [
  "fails half-way",
  "dies afterwards",
  "loses power afterwards",
];
/** Few, so that sessions share the files of their long texts. */
const TEXTS = ["雨", "雪".repeat(1500), "风".repeat(1500), "霜".repeat(40_000)];

/** By session id: what was said there. */
type Chats = Readonly<Record<string, readonly string[]>>;

test.each(SEEDS)(
  "no session is lost by not being read, and no garbage stays (%i)",
  async (seed) => {
    const dice = new Dice(seed);
    let disk = new MemoryDisk();
    let saved: Chats = {};
    let steps = 0;
    for (let life = 0; life < 6; life++) {
      const fault = { way: required(dice.pick(WAYS)), step: 1 + dice.below(120) };
      disk = disk.afterPowerCut();
      const phone = await started(disk);
      const files = faultyFiles(phone.files, dice.chance(70) ? fault : undefined);
      const app = appOn({ ...phone, files }, dice);
      // What the latest save that was begun would leave, while `saved` is what the latest
      // successful one left. A fault within a save may leave either on the disk, so the check
      // below accepts both.
      let written = saved;

      async function live(): Promise<void> {
        let { conversation } = await app.conversations.load(PATH);
        for (let turn = 0; turn < 12; turn++) {
          // `steps` goes on through all lives, so times and ids don't repeat: the first turn has
          // the time 1e12 and the id "1", the second has 1e12 + 1000 and "2".
          const at = new Date(1e12 + 1000 * steps++).toISOString();
          // A transaction that comes to nothing. The store then knows the conversation from the disk alone.
          if (dice.chance(20)) {
            const prepared = { ...conversation, updatedAt: at };
            await app.queue.enqueue("book_a", () =>
              app.conversations.files.prepare(PATH, prepared),
            );
          }
          const next = await changed(conversation, { dice, at, id: `${steps}`, app });
          if (next === null) continue;
          // Set before the save begins, because the phone may die within it when the new state is
          // already on the disk.
          written = chatsIn(next, saved);
          const saving = app.queue.enqueue("book_a", () => app.conversations.save(PATH, next));
          const isSaved = await saving.then(
            () => true,
            () => false,
          );
          if (!isSaved) return; // the author sees it, and starts the app again
          saved = written;
          conversation = next;
        }
      }
      // A dead phone may leave `live` waiting, so its death ends the wait too. An error while
      // loading or reading just ends this life early; the check of the disk decides whether
      // something was lost.
      await Promise.race([live().catch(() => {}), files.death]);
      await app.settled(files.death);

      const found = await chatsOn(disk);
      // The disk must hold one of the two states as a whole, not some sessions of each.
      expect([saved, written], `after life ${life}`).toContainEqual(found);
      // The next life builds on what was found, which can be `written` although its save was
      // reported as failed.
      saved = found;
    }

    disk = disk.afterPowerCut();
    const phone = await started(disk);
    const { conversations, sweeps } = appOn(phone, dice);
    await conversations.load(PATH);
    // If a sweep of this path is already running, this returns its promise, so the count below
    // comes after it in either case.
    await sweeps.sweep(PATH, conversations.files);
    expect(await chatsOn(disk)).toEqual(saved);
    // The same conversation, saved once on an empty disk, shows how many blobs it needs. Every
    // session is read for this, because an unread one has no messages here to write.
    const copy = await started(new MemoryDisk());
    const whole = await appOn(phone, dice).conversations.readCurrent(PATH, EVERY_SESSION);
    await appOn(copy, dice).conversations.save(PATH, whole);
    // A cut-off conversion can leave the text of the first, empty conversation.
    expect(await blobCount(phone)).toBeLessThanOrEqual((await blobCount(copy)) + 1);
  },
);

test.each(SEEDS)(
  "a damaged file costs the sessions that need it, and no other (%i)",
  async (seed) => {
    const dice = new Dice(seed);
    let disk = new MemoryDisk();
    let saved: Chats = {};
    let steps = 0;
    // Kept for all lives, since a session that has lost a blob may stay unreadable.
    const damaged = new Set<string>();
    for (let life = 0; life < 8; life++) {
      disk = disk.afterPowerCut();
      const phone = await started(disk);
      const { backend } = storageOn(phone);
      // In the first life the disk has no blobs yet, so nothing is picked and nothing is damaged.
      const blob = dice.pick(Object.keys(await textsIn(backend)).filter(isBlob));
      if (blob) await (dice.chance(50) ? backend.delete(blob) : backend.write(blob, ""));

      const app = appOn(phone, dice);
      const read = (id: string) =>
        app.queue.enqueue("book_a", () => app.conversations.readSession(PATH, id, "whole"));
      await app.conversations.setAside(PATH);
      let { conversation } = await app.conversations.load(PATH);
      // An empty conversation means that the damage hit the index, through which the sessions are
      // reached, so the model starts again from nothing.
      if (conversation.history.length === 0 && conversation.messages.length === 0) saved = {}; // the index
      // Reading right after the damage finds the sessions it has cost. The check at the end of the
      // life excuses only these.
      for (const { id } of conversation.history) await read(id).catch(() => damaged.add(id));

      for (let turn = 0; turn < 12; turn++) {
        const at = new Date(1e12 + 1000 * steps++).toISOString();
        // Opening a damaged session fails, and the turn then passes without a change.
        const next = await changed(conversation, { dice, at, id: `${steps}`, app }).catch(
          () => null,
        );
        if (next === null) continue;
        conversation = next;
        await app.queue.enqueue("book_a", () => app.conversations.save(PATH, next));
        saved = chatsIn(next, saved);
      }
      // The promise never settles because no phone dies in this test, so only the sweep ends the
      // wait.
      await app.settled(new Promise(() => {}));
      const { conversations } = appOn(await started(disk.afterPowerCut()), dice);
      for (const [id, texts] of Object.entries(saved)) {
        const found = await conversations.readSession(PATH, id, "whole").catch(() => null);
        // A damaged session may be unreadable, but if it can be read, its texts must be right. For
        // any other, a failed read gives null, which equals no list and fails the test.
        if (found || !damaged.has(id)) expect(found && textsOf(found), id).toEqual(texts);
      }
    }
  },
);

test("a deleted session's texts go although the author writes on in another one meanwhile", async () => {
  const phone = await started(new MemoryDisk());
  const session = (id: string, text: string): ConversationSession => ({
    ...{ id, selectedModelId: "", createdAt: AT, updatedAt: AT },
    messages: [said(`m${id}`, text, "complete")],
  });
  // 1500 units are more than the 1024 that the codec keeps inline, so each text gets a blob of its
  // own.
  const history = ["甲", "乙", "丙"].map((text) => session(text, text.repeat(1500)));
  const first = appOn(phone, new Dice(0)).conversations;
  await first.save(PATH, { ...createEmptyConversation(AT), history });

  let writeOn = async () => {};
  const sweeps = new GarbageSweeps({
    withLock: (_, task) => task(),
    // "next" comes after a sweep has listed the unread sessions and before it reads one of them,
    // without the lock. Writing at that point changes the conversation under a running sweep.
    idle: (kind) => (kind === "next" ? writeOn() : Promise.resolve()),
  });
  const { conversations } = appOn(phone, new Dice(0), sweeps);
  const { conversation } = await conversations.load(PATH);
  writeOn = async () => {
    // Replaces itself first, so that the author writes only once however many steps the sweep
    // takes.
    writeOn = async () => {};
    const opened = required(await conversations.readSession(PATH, "乙", "whole"));
    const { conversation: now } = await conversations.load(PATH);
    const next = selectConversationSession(withReadSession(now, opened), "乙", "later");
    await conversations.save(PATH, required(next));
  };
  const without = deleteConversationSession(conversation, "甲", "new", AT);
  await conversations.save(PATH, required(without));
  await sweeps.sweep(PATH, conversations.files);

  const left = Object.values(await textsIn(storageOn(phone).backend)).join("");
  // The doubled character occurs only in the long texts; the ids of sessions and messages hold it
  // once.
  expect(["甲甲", "乙乙"].map((text) => left.includes(text))).toEqual([false, true]);
});

test.each(["gone", "damaged"])(
  "a %s text that is written again stays for the session that had lost it",
  async (damage) => {
    const disk = new MemoryDisk();
    const phone = await started(disk);
    const { backend } = storageOn(phone);
    const text = "雪".repeat(1500);
    const old = { id: "old", selectedModelId: "", createdAt: AT, updatedAt: AT };
    const history = [{ ...old, messages: [said("m1", text, "complete")] }];
    await appOn(phone, new Dice(0)).conversations.save(PATH, {
      ...createEmptyConversation(AT),
      history,
    });
    // Taken before the damage. At the end the text must be back and nothing else left over, so the
    // count must be the same.
    const count = await blobCount(phone);
    // A text of 1500 units fits into one leaf of 16,384, so this finds the leaf itself. The
    // message holds only a reference to it and stays whole.
    const stored = Object.entries(await textsIn(backend)).filter(([, node]) => node.includes(text));
    for (const [path] of stored) {
      if (damage === "gone") await backend.delete(path);
      else await backend.write(path, "");
    }

    const { conversations, sweeps } = appOn(phone, new Dice(0));
    let { conversation } = await conversations.load(PATH);
    // The codec shares the blobs of a reply only once it no longer streams, so the text is put
    // first without sharing and then with it.
    for (const status of ["streaming", "complete"] as const) {
      const messages = [said("m2", text, status)];
      conversation = await conversations.save(PATH, { ...conversation, messages });
    }
    const { activeSessionId } = conversation;
    // After this only the old session needs the text, and the sweep must not take it for garbage
    // of the deleted one.
    const without = deleteConversationSession(conversation, activeSessionId, "new", AT);
    await conversations.save(PATH, required(without));
    await sweeps.sweep(PATH, conversations.files);
    expect(await chatsOn(disk)).toEqual({ old: ["m1 1500 雪"] });
    expect(await blobCount(phone)).toBe(count);
  },
);

test("a damaged session keeps the garbage until it is deleted, and costs no later start a sweep", async () => {
  const phone = await started(new MemoryDisk());
  const { backend } = storageOn(phone);
  const history = ["甲", "乙", "丙"].map((text) => ({
    ...{ id: text, selectedModelId: "", createdAt: AT, updatedAt: AT },
    messages: [said(`m${text}`, text.repeat(1500), "complete")],
  }));
  await appOn(phone, new Dice(0)).conversations.save(PATH, {
    ...createEmptyConversation(AT),
    history,
  });
  for (const [path, text] of Object.entries(await textsIn(backend))) {
    if (text.includes("乙乙")) await backend.write(path, "");
  }

  // While 乙 can't be read, nobody knows which blobs it needs, so the text of the deleted 甲 stays.
  // Once 乙 is deleted too, only the text of 丙 is left.
  for (const [deleted, left] of [
    ["甲", ["甲甲", "丙丙"]],
    ["乙", ["丙丙"]],
  ] as const) {
    const { conversations, sweeps } = appOn(phone, new Dice(0));
    const { conversation } = await conversations.load(PATH);
    const without = deleteConversationSession(conversation, deleted, "new", AT);
    await conversations.save(PATH, required(without));
    await sweeps.sweep(PATH, conversations.files);
    const texts = Object.values(await textsIn(backend)).join("");
    expect(["甲甲", "丙丙"].filter((text) => texts.includes(text))).toEqual(left);
    // This must hold after the first round too, although garbage was left then.
    expect(await conversations.files.isSettled(PATH)).toBe(true);
  }
});

interface Moment {
  readonly dice: Dice;
  readonly at: string;
  readonly id: string;
  readonly app: ReturnType<typeof appOn>;
}

/** What the app would save after one thing that the author did. */
async function changed(
  conversation: Conversation,
  { dice, at, id, app }: Moment,
): Promise<Conversation | null> {
  // 0 to 4 write a message, 5 begins a session, 6 deletes one, and 7 to 9 open one.
  const action = dice.below(10);
  const session = dice.pick(conversationSessions(conversation));
  if (action < 5) {
    const last = conversation.messages.at(-1);
    const content = required(dice.pick(TEXTS));
    const status = dice.chance(30) ? "streaming" : "complete";
    // A streaming reply grows in place under its old id: "雨" followed by 1500 times "雪" becomes
    // one message of 1501 units. After a complete one, a new message is added.
    const reply: ChatMessage =
      last?.status === "streaming"
        ? { ...last, content: last.content + content, status }
        : said(id, content, status);
    const others =
      last?.status === "streaming" ? conversation.messages.slice(0, -1) : conversation.messages;
    return { ...conversation, messages: [...others, reply], updatedAt: at };
  }
  if (action < 6 || !session) return beginConversationSession(conversation, `s${id}`, at);
  if (action < 7) return deleteConversationSession(conversation, session.id, `s${id}`, at);
  // An unread session must be read before it is opened. The read waits its turn in the queue, so
  // that no sweep deletes blobs in the middle of it.
  const read = isRead(session)
    ? session
    : await app.queue.enqueue("book_a", () =>
        app.conversations.readSession(PATH, session.id, "whole"),
      );
  return selectConversationSession(withReadSession(conversation, required(read)), session.id, at);
}

function said(id: string, content: string, status: ChatMessage["status"]): ChatMessage {
  return { id, role: "assistant", content, status, createdAt: "now", proposalIds: [] };
}

/** An unread session holds what it held. */
function chatsIn(conversation: Conversation, before: Chats): Chats {
  // Deleted sessions drop out, because only those of the conversation are listed. `before` must be
  // the state just before the change, or unread sessions would get outdated texts.
  return Object.fromEntries(
    conversationSessions(conversation).map((session) => [
      session.id,
      isRead(session) ? textsOf(session) : (before[session.id] ?? []),
    ]),
  );
}

/**
 * Reads with a new app, so that nothing cached can hide a loss. Without a conversation file, as
 * when the phone died before its first save, there are no chats.
 */
async function chatsOn(disk: MemoryDisk): Promise<Chats> {
  const phone = await started(disk.afterPowerCut());
  const { conversations } = appOn(phone, new Dice(0));
  if (!(await phone.files.entry(`quillmere-v1/${PATH}`))) return {};
  const whole = await conversations.readCurrent(PATH, EVERY_SESSION);
  return chatsIn(whole, {});
}

function textsOf({ messages }: ConversationSession): readonly string[] {
  // Id, length and first character stand for a message, such as "m1 1500 雪", which keeps the
  // output of a failed test short.
  return messages.map(({ id, content }) => `${id} ${content.length} ${content[0]}`);
}

async function blobCount(phone: Platform): Promise<number> {
  const paths = Object.keys(await textsIn(storageOn(phone).backend));
  return paths.filter(isBlob).length;
}

function isBlob(path: string): boolean {
  // Blobs are named by the 64 hex digits of their SHA-256, so the conversation file and the marker
  // files beside it don't count.
  return /[a-f0-9]{64}\.json$/.test(path);
}

async function started(disk: MemoryDisk): Promise<Platform> {
  const phone = memoryPlatform({ disk });
  await phone.claimWorkspace();
  return phone;
}

/** With sweeps that run beside everything else. */
function appOn(phone: Platform, dice: Dice, others?: GarbageSweeps) {
  const queue = new ProjectOperationQueue();
  const sweeps =
    others ??
    new GarbageSweeps({
      // The same key as for the saves, whatever the path, so that a sweep's locked step and a save
      // take turns.
      withLock: (_, task) => queue.enqueue("book_a", task),
      idle: async () => {
        // Waits a random number of turns of the event loop, possibly none, so that the steps of a
        // sweep fall between different saves from seed to seed.
        for (let turns = dice.below(20); turns > 0; turns--) await new Promise(setImmediate);
      },
    });
  const storage = storageOn(phone);
  const clock = { now: () => 1e12, elapsed: () => 0 };
  const conversations = new ConversationRepository({
    ...storage,
    sweeps,
    corruptBackup: new CorruptFileBackup({ ...storage, clock }),
    now: () => new Date(1e12).toISOString(),
  });
  // Sweeps a path without a conversation, which takes its turn in the same queue as the work on
  // PATH.
  const settled = (death: Promise<void>) =>
    Promise.race([death, sweeps.sweep("none", conversations.files)]);
  return { queue, sweeps, conversations, settled };
}
