/*
 * The fields of a ledger record are declared once for versions 1 to 5. Fields that older records
 * lack are optional, most with a default, so parsing gives code the same shape whatever the
 * version. Texts may be empty at this level; `record-rules.ts` decides by version which of them
 * must be filled. The exported empty values double as those defaults and as starting points for
 * callers.
 */
import * as v from "valibot";
import { trimmedTextSchema } from "@/domain/core/field-schemas";
import { seenBefore } from "@/domain/core/lists/distinct";
import { type RecordOf, rules } from "@/domain/core/schema";
import { portablePath } from "@/domain/core/workspace-paths";
import {
  LongProjectRelativePathSchema,
  LongTimestampSchema,
} from "@/domain/novels/files/long-files";
import { LongForeshadowingStatusSchema } from "@/domain/novels/foreshadowing";
import {
  LongBookIdSchema,
  LongChapterCardIdSchema,
  LongFileIdSchema,
  LongForeshadowingBeatIdSchema,
  LongForeshadowingIdSchema,
  LongLedgerCommitIdSchema,
  LongNarrativePlacementIdSchema,
  positionSchema,
} from "@/domain/novels/long-ids";
import { LongExecutionStatusSchema } from "@/domain/novels/plot";
import { bodyEvidenceSchema } from "./commits";
import {
  LongContinuityFactSchema,
  LongContinuityHandoffSchema,
  LongContinuityKnowledgeSchema,
  LongContinuityOpenLoopSchema,
} from "./continuity";

const LedgerTimestampSchema = LongTimestampSchema;

// Old records may leave these texts empty.
const LedgerCommitMessageSchema = trimmedTextSchema(0, 4000);
/**
 * The minimum of 0 differs from the texts in `continuity.ts`, which need at least one character.
 */
const LedgerSummaryTextSchema = trimmedTextSchema(0, 200_000);
const LedgerEvidenceNoteSchema = trimmedTextSchema(0, 4000);

/**
 * The schema takes its keys from this list. The empty summary below spells them out, and its type
 * makes the compiler object when a name is added here but not there.
 */
const SUMMARY_FIELDS = [
  "timeline",
  "characterStates",
  "factionStates",
  "realmStates",
  "foreshadowingStates",
  "continuityNotes",
] as const;

export const LongChapterSummarySchema = v.strictObject(
  v.entriesFromList(SUMMARY_FIELDS, LedgerSummaryTextSchema),
);
export const EMPTY_LONG_CHAPTER_SUMMARY: RecordOf<typeof LongChapterSummarySchema> = {
  timeline: "",
  characterStates: "",
  factionStates: "",
  realmStates: "",
  foreshadowingStates: "",
  continuityNotes: "",
};

/** What a commit settled about a planned scene or beat. */
const LongLedgerExecutionDecisionSchema = v.strictObject({
  status: LongExecutionStatusSchema,
  commitId: v.nullable(LongLedgerCommitIdSchema),
});

/**
 * The note may be left out and then reads as an empty string, but an explicit `undefined` is
 * refused.
 */
const LongLedgerPlacementChangeSchema = v.strictObject({
  placementId: LongNarrativePlacementIdSchema,
  after: LongLedgerExecutionDecisionSchema,
  note: v.exactOptional(LedgerEvidenceNoteSchema, ""),
});

/**
 * `foreshadowingId` has no default, so it stays absent when not given. Identify a beat by
 * `beatId`.
 */
const LongLedgerForeshadowingBeatChangeSchema = v.strictObject({
  foreshadowingId: v.exactOptional(LongForeshadowingIdSchema),
  beatId: LongForeshadowingBeatIdSchema,
  after: LongLedgerExecutionDecisionSchema,
  note: v.exactOptional(LedgerEvidenceNoteSchema, ""),
});

/**
 * Here `after` is the bare status, not an object with a commit id as in the two changes above.
 */
const LongLedgerForeshadowingThreadChangeSchema = v.strictObject({
  foreshadowingId: LongForeshadowingIdSchema,
  after: LongForeshadowingStatusSchema,
});

const LongLedgerContinuityFileAuditSchema = v.strictObject({
  fileId: LongFileIdSchema,
  path: LongProjectRelativePathSchema,
});

const LongLedgerContinuityFilesAuditSchema = v.pipe(
  listOf(LongLedgerContinuityFileAuditSchema),
  rules((files, addIssue) => {
    // Ids and paths are tracked apart, so an entry that repeats both gets two issues.
    const fileIds = new Set<string>();
    const paths = new Set<string>();
    files.forEach(({ fileId, path }, i) => {
      if (seenBefore(fileIds, fileId)) {
        addIssue([i, "fileId"], "A continuity audit cannot contain the same file twice.");
      }
      // Paths are compared in portable form: `long/chapters/2/character-state.md` and the same
      // path with `Chapters` count as one file.
      if (seenBefore(paths, portablePath(path))) {
        addIssue([i, "path"], "A continuity audit cannot contain duplicate portable file paths.");
      }
    });
  }),
);

/**
 * Not the same set as the fact domains in `continuity.ts`: there is no `relationship`, while
 * `knowledge` and `openLoops` are added.
 */
const COVERAGE_DOMAINS = [
  "character",
  "plot",
  "foreshadowing",
  "world",
  "knowledge",
  "openLoops",
] as const;

const LongLedgerCoverageStatusSchema = v.picklist(["changed", "unchanged", "not_applicable"]);
/**
 * The `note` key must be present even when its text is empty.
 */
const LongLedgerCoverageItemSchema = v.strictObject({
  status: LongLedgerCoverageStatusSchema,
  note: LedgerEvidenceNoteSchema,
});
export const LongLedgerCoverageSchema = v.strictObject(
  v.entriesFromList(COVERAGE_DOMAINS, LongLedgerCoverageItemSchema),
);

/**
 * All six domains below share this one object, so changing it through one of them would change
 * them all. The `as const` makes the compiler refuse that.
 */
const NOT_COVERED = { status: "not_applicable", note: "" } as const;
export const EMPTY_LONG_LEDGER_COVERAGE: RecordOf<typeof LongLedgerCoverageSchema> = {
  character: NOT_COVERED,
  plot: NOT_COVERED,
  foreshadowing: NOT_COVERED,
  world: NOT_COVERED,
  knowledge: NOT_COVERED,
  openLoops: NOT_COVERED,
};

/**
 * The empty tuples accept only empty lists, so content without a summary is refused rather than
 * dropped.
 */
const NoHandoffSchema = v.strictObject({
  summary: v.literal(""),
  mustCarry: v.strictTuple([]),
  nextChapterConstraints: v.strictTuple([]),
  openLoops: v.strictTuple([]),
});

/**
 * The test looks at the raw summary and ignores the other keys. An absent summary, or one of white
 * space, therefore goes to the full handoff schema, which reports it.
 */
export const LongLedgerChapterOutputsSchema = v.strictObject({
  characterState: LedgerSummaryTextSchema,
  // Discriminated by the summary, so that an invalid handoff reports its invalid field.
  handoff: v.lazy((handoff) =>
    v.is(v.object({ summary: v.literal("") }), handoff)
      ? NoHandoffSchema
      : LongContinuityHandoffSchema,
  ),
});
/**
 * Has an empty summary and empty lists, so it matches the variant for no handoff.
 */
export const EMPTY_LONG_LEDGER_CHAPTER_OUTPUTS: RecordOf<typeof LongLedgerChapterOutputsSchema> = {
  characterState: "",
  handoff: { summary: "", mustCarry: [], nextChapterConstraints: [], openLoops: [] },
};

/**
 * A change stores only the resulting fact, not the one it replaced.
 */
const LongLedgerFactChangeSchema = v.strictObject({ after: LongContinuityFactSchema });
const LongLedgerKnowledgeChangeSchema = v.strictObject({
  after: LongContinuityKnowledgeSchema,
});
const LongLedgerOpenLoopChangeSchema = v.strictObject({
  after: LongContinuityOpenLoopSchema,
});

/** The fields alone; `LongLedgerCommitRecordSchema` adds the rules between them. */
export const ledgerRecordFieldsSchema = v.strictObject({
  schemaVersion: v.picklist([1, 2, 3, 4, 5]),
  id: LongLedgerCommitIdSchema,
  bookId: LongBookIdSchema,
  sequence: positionSchema,
  chapterCardId: LongChapterCardIdSchema,
  chapterCardIds: v.exactOptional(listOf(LongChapterCardIdSchema)),
  checkpointChapterCardId: v.exactOptional(LongChapterCardIdSchema),
  committedAt: LedgerTimestampSchema,
  bodyEvidence: v.exactOptional(bodyEvidenceSchema),
  commitMessage: v.exactOptional(LedgerCommitMessageSchema, ""),
  chapterSummary: v.exactOptional(LongChapterSummarySchema, EMPTY_LONG_CHAPTER_SUMMARY),
  committedThroughChapterId: v.nullable(LongChapterCardIdSchema),
  placementChanges: listOf(LongLedgerPlacementChangeSchema),
  foreshadowingBeatChanges: listOf(LongLedgerForeshadowingBeatChangeSchema),
  foreshadowingThreadChanges: v.exactOptional(
    listOf(LongLedgerForeshadowingThreadChangeSchema),
    [],
  ),
  continuityFiles: v.exactOptional(LongLedgerContinuityFilesAuditSchema, []),
  coverage: v.exactOptional(LongLedgerCoverageSchema, EMPTY_LONG_LEDGER_COVERAGE),
  factChanges: v.exactOptional(listOf(LongLedgerFactChangeSchema, 200_000), []),
  knowledgeChanges: v.exactOptional(listOf(LongLedgerKnowledgeChangeSchema, 400_000), []),
  openLoopChanges: v.exactOptional(listOf(LongLedgerOpenLoopChangeSchema, 200_000), []),
  chapterOutputs: v.exactOptional(
    LongLedgerChapterOutputsSchema,
    EMPTY_LONG_LEDGER_CHAPTER_OUTPUTS,
  ),
});

/**
 * This is the type after parsing: fields with a default are present, but `chapterCardIds`,
 * `checkpointChapterCardId` and `bodyEvidence` may still be absent and need a check before use.
 */
export type LongLedgerCommitRecord = RecordOf<typeof ledgerRecordFieldsSchema>;

/**
 * Must stay a function declaration, since schemas above call it while the module loads and only
 * hoisting makes that work. The fact, knowledge and loop changes pass higher caps, equal to those
 * of the projection lists.
 */
function listOf<Entry extends v.GenericSchema>(entry: Entry, most = 100_000) {
  return v.pipe(v.array(entry), v.maxLength(most));
}
