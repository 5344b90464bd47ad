/*
 * Checks the rules for a library snapshot, starting from the valid one that `librarySnapshot`
 * builds and changing a few fields per case. One test fills the character budget to its limit, and
 * the table then lists changes that must each be refused with a given message.
 */
import { expect, test } from "vitest";
import { librarySnapshot, snapshotEntry } from "../../../../tests/support/agent/library-agent";

const own = { libraryId: "lib", title: "桥段", kind: "plot" };
const peer = { libraryId: "peer", title: "人物", kind: "character" };
const fromPeer = { sourceLibraryId: "peer", sourceLibraryTitle: "人物" };
/**
 * Three entries of 100,000 characters leave room for an overview of 20,000; the first refused row
 * has 20,001.
 */
const full = ["a", "b", "c"].map((id) => snapshotEntry(id, id, "字".repeat(100_000)));

/**
 * The content "正文" is 2 characters long, so an `originalLength` of 2 claims a cut that removed
 * nothing and is refused.
 */
function one(more: object) {
  return [snapshotEntry("a", "甲", "正文", more)];
}

test("a snapshot may fill its budget exactly", () => {
  expect(librarySnapshot({ entries: full, overview: "字".repeat(20_000) }).entries).toHaveLength(3);
});

test.each([
  ["exceeds its total character budget", { entries: full, overview: "字".repeat(20_001) }],
  ["must report its original length", { entries: one({ truncated: true, originalLength: 2 }) }],
  ["must omit originalLength", { entries: one({ originalLength: 9 }) }],
  ["overview must report its original length", { overviewTruncated: true }],
  ["both groupId and groupTitle", { groupId: "group" }],
  ["Duplicate library entry id: a", { entries: [...one({}), ...one({})] }],
  ["active library entry must be present", { activeEntryId: "gone" }],
  ["must include the current libraryId", { readableLibraries: [peer] }],
  ["must be listed in readableLibraries", { entries: one({ ...fromPeer, readOnly: true }) }],
  ["must be read-only", { readableLibraries: [own, peer], entries: one(fromPeer) }],
  ["entries.0.stageId", { entries: one({ stageId: "outline" }) }],
])("refuses a snapshot: %s", (message, changes) => {
  expect(() => librarySnapshot(changes)).toThrow(message);
});
