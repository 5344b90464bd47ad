/*
 * Shows which contradictions the two old index formats refuse, and what the migration makes of a
 * version 1 commit. Each case starts from the stored text of a sample novel, swaps one piece of
 * it, and parses the result, so the broken index differs from a sound one in a known place. The
 * table covers the schemas on their own, and the last test goes through the migration, including
 * two indexes that it can't carry over.
 */
import { expect, test } from "vitest";
import { issuesOf } from "../../../../tests/support/issues";
import { oldNovel } from "../../../../tests/support/works/old-novel";
import { longWorkspaceIndexSchema } from "./version-1";
import { longWorkspaceIndexV2Schema, parseOrMigrateLongWorkspaceIndexV2 } from "./version-2";

const SCHEMAS = { 1: longWorkspaceIndexSchema, 2: longWorkspaceIndexV2Schema };

// The place is where the issue is reported, which may be far from the text that was swapped.
// Changing a card's narrativeOrder from 20 to 35 is reported on a commit, because commit chapters
// are compared by their places in the book.
test.each<[version: 1 | 2, sound: string, broken: string, place: string, message: string]>([
  [
    1,
    '"group":"chartype_1"',
    '"group":"chartype_2"',
    "characters.0.group",
    "Character group does not exist.",
  ],
  [
    1,
    '"id":"chapter_5"',
    '"id":"chapter_4"',
    "chapters",
    "Each chapter card requires exactly one file bundle.",
  ],
  [
    1,
    '"commitId":"commit_3"',
    '"commitId":"commit_2"',
    "chapters.3.commitId",
    "Chapter commit does not match.",
  ],
  [1, '"path":"long/旧/cast.md"', '"path":"long/旧/line.md"', "", "File paths must be unique."],
  [2, '"arcId":"arc_1"', '"arcId":"arc_3"', "plot.storyPlots.0.arcId", "Unknown arc."],
  [
    2,
    '"primaryArcId":"arc_1"',
    '"primaryArcId":"arc_2"',
    "plot.chapterCards.0",
    "Invalid chapter volume or arc.",
  ],
  [
    2,
    '"toEventId":"event_2"',
    '"toEventId":"event_9"',
    "plot.connections.0",
    "Unknown event endpoint.",
  ],
  [
    2,
    '"narrativeOrder":20',
    '"narrativeOrder":35',
    "ledger.commits.1.chapterCardIds",
    "Commit chapters must be contiguous.",
  ],
  [
    2,
    '"narrativeOrder":50',
    '"narrativeOrder":40',
    "plot.chapterCards",
    "Chapter narrative order must be unique.",
  ],
  [
    2,
    '"eventId":"event_4","chapterCardId":null',
    '"eventId":"event_5","chapterCardId":null',
    "ledger.commits.0.verifiedForeshadowBeatIds",
    "Verified beat must already touch the batch.",
  ],
  [
    2,
    '"written","commitId":"commit_2"',
    '"empty","commitId":"commit_2"',
    "chapters.3.bodyStatus",
    "Committed chapter body must be written.",
  ],
  [
    2,
    '"written","commitId":"commit_2"',
    '"written","commitId":null',
    "chapters.3.commitId",
    "Committed chapter is missing its commit id.",
  ],
  [
    2,
    'ThroughChapterId":"chapter_4"',
    'ThroughChapterId":"chapter_2"',
    "ledger.committedThroughChapterId",
    "Committed-through chapter must be the latest checkpoint.",
  ],
  [2, '"order":5', '"order":3', "plot", "Sibling order values must be unique."],
])("version %i with %s as %s is refused", (version, sound, broken, place, message) => {
  const issue = place === "" ? message : `${place}: ${message}`;
  // The untouched index has to be sound first, or the issue below might not come from the swap.
  expect(issuesOf(SCHEMAS[version], oldIndex(version))).toEqual([]);
  // One swap can break several rules, so the expected issue only has to be among those found.
  expect(issuesOf(SCHEMAS[version], oldIndex(version, sound, broken))).toContain(issue);
});

test("a commit of version 1 becomes a batch of one chapter", () => {
  // Sequence 12 is written in base 36 as c, which gives the batch id its middle part. A one-digit
  // sequence would look the same in base 10.
  const { ledger } = parseOrMigrateLongWorkspaceIndexV2(
    oldIndex(1, '"sequence":3', '"sequence":12'),
  );
  expect(ledger.commits[0]).toMatchObject({
    id: "commit_3",
    batchId: "batch_legacy_c_3",
    chapterCardIds: ["chapter_4"],
    checkpointChapterId: "chapter_4",
    verifiedForeshadowBeatIds: [],
  });
  // Version 1 accepts this chapter because some commit covers it. The error comes from the second
  // parse, under the rules of version 2.
  const misplaced = oldIndex(1, 'ThroughChapterId":"chapter_4"', 'ThroughChapterId":"chapter_2"');
  expect(() => parseOrMigrateLongWorkspaceIndexV2(misplaced)).toThrow("latest checkpoint");
  // The pattern is global so that the commit and the chapter naming it are renamed together. The
  // index stays sound as version 1, and it is the new batch id that is refused.
  expect(() => parseOrMigrateLongWorkspaceIndexV2(oldIndex(1, /commit_3/g, "commit_C"))).toThrow(
    'Invalid workspace id token: "legacy_3_C"',
  );
});

function oldIndex(version: 1 | 2, sound: string | RegExp = "", broken = ""): unknown {
  const text = oldNovel(version).get("long/index.json") ?? "";
  // A string pattern replaces its first match only. The first character is cut off before the text
  // is parsed as JSON.
  return JSON.parse(text.slice(1).replace(sound, broken));
}
