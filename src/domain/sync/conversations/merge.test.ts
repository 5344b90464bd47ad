/*
 * Checks the steps that a session's manifest goes through: ordering its entries, merging the
 * manifests of several devices, deriving this device's next manifest and planning what to change
 * locally. The helpers build small manifests in which one-letter ids stand for messages and small
 * numbers for times, so that an expected order can be read as a string.
 */
import { expect, test } from "vitest";
import { second } from "../../../../tests/support/agent/process-events";
import { type Derivation, deriveConversationSession, type NativeSession } from "./derive";
import { mergeConversationSessions } from "./merge";
import { orderConversationEntries } from "./order";
import { planConversationSession } from "./plan";
import type { ConversationSyncEntry, ConversationSyncSession } from "./records";

const ref = (hash: string) => ({ hash, pack: "pack" });
const idsOf = (entries: readonly { id: string }[]) => entries.map(({ id }) => id).join("");

/**
 * The hash defaults to the id and both times to second 0, so a test spells out only what decides
 * its case.
 */
function entry(id: string, parent: string | null, created = 0, hash = id, at = 0) {
  return { id, parent, createdAt: second(created), record: ref(hash), bytes: 1, at: second(at) };
}

function manifest(
  messages: readonly ConversationSyncEntry[],
  changes: Partial<ConversationSyncSession> = {},
): ConversationSyncSession {
  const head = { schemaVersion: 1, kind: "quillmere.conversation-session", id: "s" } as const;
  const state = { deleted: false, at: second(0) };
  return { ...head, createdAt: second(0), state, messages, removed: [], ...changes };
}

// Input order must not matter, and each case expects "abcd". In the first, c was created at 9 but
// comes before d at 5, because it belongs to the branch of b. In the second, an unknown parent or
// an entry that is its own parent makes a root, and roots go by creation: 0, 2, 3. In the third, c
// and d are each other's parents and follow all that can be reached from a root.
test.each([
  [
    "branches whole",
    [entry("c", "b", 9), entry("d", "a", 5), entry("b", "a", 1), entry("a", null)],
  ],
  [
    "orphans as roots",
    [entry("d", "?", 3), entry("c", "c", 2), entry("b", "a", 9), entry("a", "?")],
  ],
  ["cycles last", [entry("d", "c"), entry("c", "d"), entry("b", "a", 9), entry("a", null, 8)]],
])("orders %s", (_, entries) => {
  expect(idsOf(orderConversationEntries(entries))).toBe("abcd");
});

test("orders a chain too long for recursion", () => {
  // The first entry names the parent "-1", which doesn't exist, so it is the root of one chain
  // 30,000 deep.
  const chain = Array.from({ length: 30_000 }, (_, n) => entry(`${n}`, `${n - 1}`));
  expect(idsOf(orderConversationEntries(chain.toReversed()))).toBe(idsOf(chain));
});

test("merges to the same manifest in any order", () => {
  const manifests = [
    manifest([entry("a", null, 0, "1"), entry("b", "a", 1, "9"), entry("x", "b", 2, "x", 99)]),
    manifest([entry("a", null, 0, "2"), entry("b", "a", 1, "1", 5)], {
      state: { deleted: true, at: second(0) },
      removed: [{ id: "x", at: second(3) }],
    }),
    manifest([entry("c", "b", 3)], {
      createdAt: second(-1),
      removed: [{ id: "x", at: second(4) }],
    }),
  ];
  // For a the times tie and hash "2" beats "1"; for b the time 5 beats 0 despite the smaller hash.
  // The entry of x is dated 99 and still loses to its removal, of which the later one is kept. The
  // states tie, so the deletion wins.
  const expected = manifest(
    [entry("a", null, 0, "2"), entry("b", "a", 1, "1", 5), entry("c", "b", 3)],
    {
      createdAt: second(-1),
      state: { deleted: true, at: second(0) },
      removed: [{ id: "x", at: second(4) }],
    },
  );
  expect(mergeConversationSessions(manifests)).toEqual(expected);
  expect(mergeConversationSessions(manifests.toReversed())).toEqual(expected);
  const strangers = [manifest([]), manifest([], { id: "other" })];
  expect(() => mergeConversationSessions(strangers)).toThrow("对话身份不一致。");
});

const NOW = second(50);
const published = manifest([entry("a", null), entry("b", "a"), entry("c", "b"), entry("d", "c")]);

function native(messages: Record<string, string>, pending: string[] = []): NativeSession {
  return {
    id: "s",
    createdAt: second(0),
    deleted: false,
    messages: Object.entries(messages).map(([id, hash]) => {
      // The hash "copy" marks a message as another device's.
      return { id, createdAt: second(0), ref: ref(hash), bytes: 1, foreign: hash === "copy" };
    }),
    pending,
  };
}

test("derives removals only of what this device held, and never replaces an entry by a copy", () => {
  const derived = deriveConversationSession({
    prev: published,
    confirmed: { native: "live", ids: ["a", "b", "c"] },
    native: native({ a: "copy", e: "e" }, ["c"]),
    now: NOW,
  });
  // Of the confirmed ids, only b is neither present nor pending. The entry of d stays, since this
  // device never confirmed it, and a keeps its record although the copy has another hash.
  expect(derived?.removed).toEqual([{ id: "b", at: NOW }]);
  expect(derived?.messages).toEqual([
    entry("a", null),
    entry("e", "a", 0, "e", 50),
    entry("c", "b"),
    entry("d", "c"),
  ]);
});

test.each<[Derivation["confirmed"], boolean]>([
  [{ native: "live", ids: [] }, true],
  [{ native: "absent", ids: [] }, false],
  [null, false],
])("a missing session that was confirmed as %j is deleted: %s", (confirmed, deleted) => {
  // Absence counts as a deletion only if the session was here before; otherwise the published
  // state stays.
  const derived = deriveConversationSession({ prev: published, confirmed, native: null, now: NOW });
  expect(derived?.state).toEqual({ deleted, at: deleted ? NOW : second(0) });
});

test("plans only what differs, and leaves a pending message alone", () => {
  const merged = manifest([entry("a", null), entry("b", "a")], { removed: [{ id: "x", at: NOW }] });
  const planFor = (ids: string, pending: string[] = [], deleted = false) => {
    // A capital letter gives a message a hash that differs from the merged one while its id stays
    // the same, so "B" is a changed b.
    const messages = [...ids].map((id) => ({ id: id.toLowerCase(), hash: id }));
    return planConversationSession(merged, { deleted, messages, pending });
  };
  expect(planFor("ab")).toMatchObject({ unchanged: true });
  expect(planFor("a", ["b", "c"])).toMatchObject({ unchanged: true });
  expect(planFor("ba")).toMatchObject({ unchanged: false, put: [], order: ["a", "b"] });
  expect(planFor("aBx")).toMatchObject({ put: [{ id: "b" }], remove: ["x"] });
  // The session is deleted locally but live in the merge, so it has to be restored.
  expect(planFor("ab", [], true)).toMatchObject({ unchanged: false, restore: true });
});
