/*
 * Runs the conversation saver against an in-memory app with fake timers, and replaces the disk by
 * promises that stay open until a test settles them. Showing a conversation changes the store and
 * returns a captured item; a test hands that to the saver, lets time pass, then ends the newest
 * write. What counts is which session ids reached a write, in which order, and the save state the
 * store ends with.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { composeApp } from "@/application/compose";
import type { StoreAccess } from "@/application/state";
import type { Conversation } from "@/domain/conversation/conversation";
import { memoryPlatform } from "@/platform/memory/platform";
import { ConversationPersistence } from "./conversation-persistence";
import { workspaceConversationSlot } from "./workspace-persistence";

let store: StoreAccess;
let saving: ConversationPersistence;
/** The sessions whose writes have begun, each with the means to end it. */
let writes: { readonly id: string; land(): void; fail(failure: Error): void }[];

const written = () => writes.map(({ id }) => id);
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/** Shows a conversation that is told from all others by its session's id. */
function show(activeSessionId: string) {
  // The spread makes a new object, and the saver compares conversations by identity, so each call
  // counts as a change.
  store.set({ conversation: { ...store.get().conversation, activeSessionId } });
  return saving.captureConversation();
}

async function endWrite(failure?: Error): Promise<void> {
  // A drain starts its write in a later microtask; without this wait there would be no write to
  // end yet.
  await wait(0);
  if (failure) writes.at(-1)?.fail(failure);
  else writes.at(-1)?.land();
  await wait(0);
}

beforeEach(() => {
  vi.useFakeTimers();
  const app = composeApp(memoryPlatform());
  store = { get: app.getState, set: app.setState };
  writes = [];
  const write = ({ activeSessionId: id }: Conversation) =>
    new Promise<void>((land, fail) => writes.push({ id, land, fail }));
  saving = new ConversationPersistence(
    store,
    workspaceConversationSlot({
      root: { saveConversation: write },
      documents: {
        saveConversation: (_, conversation) => write(conversation),
        readSession: async () => null,
      },
    }),
  );
});
afterEach(() => void vi.useRealTimers());

test("changes are written two seconds after the first, and those during the write after it", async () => {
  saving.scheduleConversation(show("a"));
  await wait(1500);
  saving.scheduleConversation(show("b"));
  await wait(499);
  expect(written()).toEqual([]);
  await wait(1);
  // Never scheduled: the saver finds it by itself when the write of "b" lands, and queues it for
  // two seconds later.
  show("c");
  await endWrite();
  expect(store.get().conversationSaveState).toBe("unsaved");
  await wait(2000);
  await endWrite();
  expect(written()).toEqual(["b", "c"]);
  expect(store.get().conversationSaveState).toBe("saved");
});

test("what was loaded is written back only when that is asked for", async () => {
  saving.acceptLoadedConversation(show("loaded"));
  // Captures the very object accepted as the baseline, so nothing is queued.
  await saving.flushConversation();
  expect(written()).toEqual([]);
  void saving.persistConversationNow();
  await endWrite();
  expect(written()).toEqual(["loaded"]);
});

test("a flush during a write is over only when its own conversation is written", async () => {
  void saving.flushConversation(show("a"));
  await wait(0);
  let isOver = false;
  void saving.flushConversation(show("b")).then(() => {
    isOver = true;
  });
  // Lands "a" only. The second flush joined that drain, finds "b" still pending and drains once
  // more.
  await endWrite();
  expect(isOver).toBe(false);
  await endWrite();
  expect([isOver, written()]).toEqual([true, ["a", "b"]]);
});

test.each([
  ["replaceConversation", ["new"]],
  ["restoreConversation", ["new"]],
  ["abandonConversation", []],
] as const)("a save captured before %s never brings the old one back", async (task, expected) => {
  const late = show("old");
  saving.scheduleConversation(late);
  // The late item holds epoch 0 and each task raises the epoch to 1, so saving it below is refused
  // as stale.
  void saving[task](show("new"));
  await endWrite();
  await saving.persistConversationNow(late);
  // Restoring only queues the conversation and cancels the timer, so a save must follow to write
  // it.
  if (task === "restoreConversation") void saving.flushConversation();
  await wait(5000);
  expect(written()).toEqual(expected);
});

test("a failure is told and not tried again by itself; the next save takes it back", async () => {
  saving.scheduleConversation(show("a"));
  await wait(2000);
  await endWrite(new Error("The disk failed."));
  // The failed item stays pending, but no timer is set for it.
  await wait(5000);
  const { conversationSaveState, conversationSaveError, lastError } = store.get();
  expect([conversationSaveState, written()]).toEqual(["error", ["a"]]);
  // Identity matters: the next save clears the last error only if it is this same object.
  expect(lastError).toBe(conversationSaveError);

  void saving.flushConversation();
  await endWrite();
  expect(store.get()).toMatchObject({ conversationSaveState: "saved", lastError: null });
});

test("a failure in a work that was left does not show in the open one", async () => {
  // This id differs from the shown one, so the failure is not reported to the store.
  saving.scheduleConversation({ projectId: "book_left", conversation: show("a").conversation });
  await wait(2000);
  await endWrite(new Error("The disk failed."));
  expect(store.get()).toMatchObject({ conversationSaveState: "saved", lastError: null });
});
