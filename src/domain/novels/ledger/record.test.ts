/*
 * The record schema is tested by parsing small literal records and comparing the outcome. Two
 * valid bases, one of version 1 and one of version 5, are spread into each case and changed where
 * the case needs it. Refused records are turned into "path: message" strings and compared as whole
 * lists, so an extra, absent or reordered issue fails the test. One test also passes a parsed
 * record to the two chapter helpers of the standalone ledger.
 */
import { describe, expect, it } from "vitest";
import { safeParse } from "@/domain/core/schema";
import {
  longLedgerRecordChapterIds,
  longLedgerRecordCheckpointChapterId,
} from "@/domain/standalone/ledger";
import {
  EMPTY_LONG_CHAPTER_SUMMARY,
  EMPTY_LONG_LEDGER_CHAPTER_OUTPUTS,
  EMPTY_LONG_LEDGER_COVERAGE,
} from "./record";
import { LongLedgerCommitRecordSchema } from "./record-rules";

/**
 * Holds just the fields that have no default and are not optional, which lets the first test see
 * every default being filled in.
 */
const FIRST_RECORD = {
  schemaVersion: 1,
  id: "commit_1",
  bookId: "longbook_1",
  sequence: 1,
  chapterCardId: "chapter_2",
  committedAt: "2026-01-01T08:00:00.000Z",
  committedThroughChapterId: "chapter_2",
  placementChanges: [],
  foreshadowingBeatChanges: [],
};
/**
 * The case about portable paths replaces the first "c" here, giving
 * `long/Chapters/2/character-state.md`.
 */
const STATE_FILE = { fileId: "file_state", path: "long/chapters/2/character-state.md" };
/**
 * `chapter_2` is last in the batch and is also both the checkpoint and the inherited
 * `chapterCardId`. The batch rule demands that all three agree.
 */
const BATCH_RECORD = {
  ...FIRST_RECORD,
  schemaVersion: 5,
  commitMessage: "入城",
  chapterCardIds: ["chapter_1", "chapter_2"],
  checkpointChapterCardId: "chapter_2",
  continuityFiles: [STATE_FILE],
};
/**
 * Names the id of the base record, as a decision must.
 */
const committed = { status: "committed", commitId: "commit_1" };
/**
 * The source fields match the id and chapter of the base records, so a case can spoil one of them
 * and get one issue.
 */
const fact = {
  factId: "fact_1",
  domain: "plot",
  subjectId: "longbook_1",
  field: "结局",
  value: "未定",
  sourceCommitId: "commit_1",
  sourceChapterCardId: "chapter_2",
  evidence: "第一段",
};
/**
 * A reader entry needs the null audience; the case that turns it into a character entry sets an id
 * as well.
 */
const knowledge = {
  factId: "fact_1",
  audienceType: "reader",
  audienceId: null,
  level: "knows",
  sourceCommitId: "commit_1",
  sourceChapterCardId: "chapter_2",
  evidence: "第一段",
};

/**
 * Takes any object, so that cases can pass records that do not fit the type. A valid record gives
 * an empty list.
 */
function issuesOf(record: object): string[] {
  const result = safeParse(LongLedgerCommitRecordSchema, record);
  return result.success
    ? []
    : result.error.issues.map(({ path, message }) => `${path.join(".")}: ${message}`);
}

describe("a ledger record", () => {
  it("fills in what the first version did not know", () => {
    // `toMatchObject` compares only the fields named here, so the rest of the output may hold
    // more.
    expect(safeParse(LongLedgerCommitRecordSchema, FIRST_RECORD)).toMatchObject({
      output: {
        commitMessage: "",
        chapterSummary: EMPTY_LONG_CHAPTER_SUMMARY,
        coverage: EMPTY_LONG_LEDGER_COVERAGE,
        chapterOutputs: EMPTY_LONG_LEDGER_CHAPTER_OUTPUTS,
        knowledgeChanges: [],
      },
    });
  });

  it("covers its batch from version 5 on, and one chapter before", () => {
    const result = safeParse(LongLedgerCommitRecordSchema, BATCH_RECORD);
    // Throwing shows the real issues if the base record stops being valid, and it narrows the type
    // so that `output` can be used below.
    if (!result.success) throw result.error;
    // Only the version differs, and the batch list is still there. The older record must therefore
    // answer with its single `chapterCardId` and ignore the list.
    const older = { ...result.output, schemaVersion: 4 as const };
    expect(longLedgerRecordChapterIds(result.output)).toEqual(["chapter_1", "chapter_2"]);
    expect(longLedgerRecordChapterIds(older)).toEqual(["chapter_2"]);
    expect(longLedgerRecordCheckpointChapterId(result.output)).toBe("chapter_2");
  });

  // Each row holds a title, a record and the full list of issues expected. In the first, the blank
  // timeline is trimmed to nothing, the placement has no note, `openLoops` keeps its empty
  // coverage and the outputs fall back to their default: four issues. The rows built on the batch
  // record are of version 5, so absent notes and summaries raise nothing there. In the last row
  // the two knowledge entries differ in audience and do not collide, which leaves only the fact
  // with the wrong chapter.
  it.each<[string, object, string[]]>([
    [
      "a structured one that says nothing",
      {
        ...FIRST_RECORD,
        schemaVersion: 3,
        commitMessage: "入城",
        chapterSummary: {
          timeline: "  ",
          characterStates: "一",
          factionStates: "一",
          realmStates: "一",
          foreshadowingStates: "一",
          continuityNotes: "一",
        },
        placementChanges: [{ placementId: "placement_1", after: committed }],
        coverage: {
          ...EMPTY_LONG_LEDGER_COVERAGE,
          character: { status: "changed", note: "一" },
          plot: { status: "changed", note: "一" },
          foreshadowing: { status: "changed", note: "一" },
          world: { status: "changed", note: "一" },
          knowledge: { status: "changed", note: "一" },
        },
      },
      [
        "chapterSummary.timeline: A structured ledger record requires all six continuity summaries.",
        "placementChanges.0.note: A structured ledger placement decision requires an evidence note.",
        "coverage.openLoops.note: A v3 ledger record requires a non-empty note for every coverage domain.",
        "chapterOutputs: A v3 ledger record requires non-empty character state and handoff outputs.",
      ],
    ],
    [
      "a batch without a message, a file or its chapters",
      {
        ...BATCH_RECORD,
        commitMessage: " ",
        continuityFiles: [],
        chapterCardIds: [],
      },
      [
        "commitMessage: A current ledger record requires a non-empty commit message.",
        "continuityFiles: A text-file ledger record requires at least one continuity file.",
        "chapterCardIds: A v5 ledger record requires at least one batch chapter.",
        "checkpointChapterCardId: The batch checkpoint and compatibility chapter must be the final batch chapter.",
      ],
    ],
    [
      "files that are one file on some devices",
      {
        ...BATCH_RECORD,
        continuityFiles: [STATE_FILE, { ...STATE_FILE, path: STATE_FILE.path.replace("c", "C") }],
      },
      [
        "continuityFiles.1.fileId: A continuity audit cannot contain the same file twice.",
        "continuityFiles.1.path: A continuity audit cannot contain duplicate portable file paths.",
      ],
    ],
    [
      "decisions that are none, or made twice",
      {
        ...BATCH_RECORD,
        placementChanges: [
          { placementId: "placement_1", after: { ...committed, status: "written" } },
          { placementId: "placement_1", after: committed },
        ],
        foreshadowingBeatChanges: [
          { beatId: "beat_1", after: { status: "missed", commitId: "commit_2" } },
        ],
      },
      [
        "placementChanges.0.after: Committed placement decisions must reference this ledger commit.",
        "foreshadowingBeatChanges.0.after: Committed foreshadowing decisions must reference this ledger commit.",
        "placementChanges: A ledger record cannot decide the same placement twice.",
      ],
    ],
    [
      "facts from elsewhere, and knowledge of one fact by two audiences",
      {
        ...BATCH_RECORD,
        factChanges: [{ after: { ...fact, sourceChapterCardId: "chapter_1" } }],
        knowledgeChanges: [
          { after: knowledge },
          { after: { ...knowledge, audienceType: "character", audienceId: "character_1" } },
        ],
      },
      ["factChanges.0.after: A fact change must carry this commit and chapter as its source."],
    ],
  ])("refuses %s", (_, record, issues) => {
    // `toEqual` also fixes the order: field rules by version come first, then decisions, repeats
    // and sources.
    expect(issuesOf(record)).toEqual(issues);
  });

  // The two rows take different branches of the handoff schema. A summary of one space is not the
  // empty literal, so the full schema judges it and reports `summary`. With the summary left
  // empty, the variant for no handoff applies and reports the filled `mustCarry`.
  it.each([
    ["a summary of white space", { summary: " " }, "summary"],
    [
      "something to carry and no summary, which it must not lose",
      { mustCarry: ["伤"] },
      "mustCarry",
    ],
  ])("refuses a handoff with %s", (_, changes, field) => {
    const handoff = { ...EMPTY_LONG_LEDGER_CHAPTER_OUTPUTS.handoff, ...changes };
    const chapterOutputs = { characterState: "", handoff };
    // Version 1 has the fewest rules, so the single issue comes from the handoff itself. The
    // pattern accepts a dot or a colon after the field, as the issue may point at the list or at
    // an item in it.
    expect(issuesOf({ ...FIRST_RECORD, chapterOutputs })).toEqual([
      expect.stringMatching(`^chapterOutputs\\.handoff\\.${field}[.:]`),
    ]);
  });
});
