/*
 * Defines the valibot schemas for the record that a ledger commit leaves of its chapters:
 * summaries, decisions on placements and beats, continuity changes, coverage and outputs for later
 * chapters. Many parts come in two strengths, a lenient one that accepts empty texts and a
 * `Required` one that does not; the commit record is built from the lenient ones. Small schemas
 * are composed into `ledgerRecordFieldsSchema`, whose defaults fill in fields that a stored record
 * lacks. The two functions at the end read a parsed record and hide the difference between records
 * of one chapter and of a batch.
 */
import * as v from "valibot";
import { seenBefore } from "@/domain/core/distinct";
import { trimmedTextSchema } from "@/domain/core/field-schemas";
import { type RecordOf, rules } from "@/domain/core/schema";
import { portablePath } from "@/domain/core/workspace-paths";
import {
  LongContinuityAudienceTypeSchema,
  LongContinuityDomainSchema,
  LongContinuityFactFieldSchema,
  LongContinuityFactSchema,
  LongContinuityHandoffSchema,
  LongContinuityKnowledgeLevelSchema,
  LongContinuityKnowledgeSchema,
  LongContinuityOpenLoopKindSchema,
  LongContinuityOpenLoopSchema,
  LongContinuityOpenLoopStatusSchema,
  validateKnowledgeAudience,
} from "./continuity";
import { LongForeshadowingStatusSchema } from "./foreshadowing";
import { bodyEvidenceSchema } from "./ledger-commits";
import { LongProjectRelativePathSchema, LongTimestampSchema } from "./long-files";
import {
  LongBookIdSchema,
  LongChapterCardIdSchema,
  LongContinuityFactIdSchema,
  LongContinuityOpenLoopIdSchema,
  LongFileIdSchema,
  LongForeshadowingBeatIdSchema,
  LongForeshadowingIdSchema,
  LongLedgerCommitIdSchema,
  LongNarrativePlacementIdSchema,
  LongStableIdSchema,
  positionSchema,
} from "./long-ids";
import { LongExecutionStatusSchema } from "./plot";

export const LedgerTimestampSchema = LongTimestampSchema;

/** A chapter's text inside a record, not trimmed. */
export const LedgerContentSchema = v.pipe(v.string(), v.maxLength(16_777_216));

// Old records may leave these texts empty; what is written now may not.
export const LedgerCommitMessageSchema = trimmedTextSchema(0, 4000);
export const LedgerSummaryTextSchema = trimmedTextSchema(0, 200_000);
export const LedgerEvidenceNoteSchema = trimmedTextSchema(0, 4000);
/**
 * The `Required` schemas share their upper limits with the lenient ones, so a text accepted here
 * also fits the stored record.
 */
export const RequiredLedgerCommitMessageSchema = trimmedTextSchema(1, 4000);
export const RequiredLedgerSummaryTextSchema = trimmedTextSchema(1, 200_000);
export const RequiredLedgerEvidenceNoteSchema = trimmedTextSchema(1, 4000);

/**
 * Both summary schemas are generated from this list, so a new name becomes a mandatory key in
 * each. `EMPTY_LONG_CHAPTER_SUMMARY` then needs it too, or its type no longer matches.
 */
const SUMMARY_FIELDS = [
  "timeline",
  "characterStates",
  "factionStates",
  "realmStates",
  "foreshadowingStates",
  "continuityNotes",
] as const;

/**
 * Strict objects refuse unknown keys, and every field must be present, even if its text is empty.
 */
export const LongChapterSummarySchema = v.strictObject(
  v.entriesFromList(SUMMARY_FIELDS, LedgerSummaryTextSchema),
);
export const LongRequiredChapterSummarySchema = v.strictObject(
  v.entriesFromList(SUMMARY_FIELDS, RequiredLedgerSummaryTextSchema),
);
/**
 * Serves as the default for a record without a summary. Valibot runs a default through the wrapped
 * schema, so it must satisfy the lenient one; the required one would refuse these empty texts.
 */
export const EMPTY_LONG_CHAPTER_SUMMARY: RecordOf<typeof LongChapterSummarySchema> = {
  timeline: "",
  characterStates: "",
  factionStates: "",
  realmStates: "",
  foreshadowingStates: "",
  continuityNotes: "",
};

/** What a commit settled about a planned scene or beat. */
export const LongLedgerExecutionDecisionSchema = v.strictObject({
  status: LongExecutionStatusSchema,
  commitId: v.nullable(LongLedgerCommitIdSchema),
});

/**
 * `exactOptional` lets the key be left out but refuses an explicit undefined. A missing note is
 * read as an empty text.
 */
export const LongLedgerPlacementChangeSchema = v.strictObject({
  placementId: LongNarrativePlacementIdSchema,
  after: LongLedgerExecutionDecisionSchema,
  note: v.exactOptional(LedgerEvidenceNoteSchema, ""),
});

/**
 * The thread may be left out and has no default, so code that reads a change must be able to do
 * with the beat's id alone.
 */
export const LongLedgerForeshadowingBeatChangeSchema = v.strictObject({
  foreshadowingId: v.exactOptional(LongForeshadowingIdSchema),
  beatId: LongForeshadowingBeatIdSchema,
  after: LongLedgerExecutionDecisionSchema,
  note: v.exactOptional(LedgerEvidenceNoteSchema, ""),
});

export const LongLedgerForeshadowingThreadChangeSchema = v.strictObject({
  foreshadowingId: LongForeshadowingIdSchema,
  after: LongForeshadowingStatusSchema,
});

export const LongLedgerContinuityFileAuditSchema = v.strictObject({
  fileId: LongFileIdSchema,
  path: LongProjectRelativePathSchema,
});

/**
 * Accepts a list in which no file occurs twice, neither by id nor by path. The two are checked
 * apart, so one entry can bring two issues.
 */
export const LongLedgerContinuityFilesAuditSchema = v.pipe(
  listOf(LongLedgerContinuityFileAuditSchema),
  rules((files, addIssue) => {
    const fileIds = new Set<string>();
    const paths = new Set<string>();
    files.forEach(({ fileId, path }, i) => {
      // The first occurrence passes and the later one is reported: for the ids a, b, a the issue
      // points to index 2.
      if (seenBefore(fileIds, fileId)) {
        addIssue([i, "fileId"], "A continuity audit cannot contain the same file twice.");
      }
      // Paths are compared in their portable form, so two spellings that share this form count as
      // one file. The stored path stays as written.
      if (seenBefore(paths, portablePath(path))) {
        addIssue([i, "path"], "A continuity audit cannot contain duplicate portable file paths.");
      }
    });
  }),
);

/**
 * Each coverage schema demands an entry for all of these domains; what a commit did not touch must
 * be stated, not left out.
 */
const COVERAGE_DOMAINS = [
  "character",
  "plot",
  "foreshadowing",
  "world",
  "knowledge",
  "openLoops",
] as const;

export const LongLedgerCoverageStatusSchema = v.picklist([
  "changed",
  "unchanged",
  "not_applicable",
]);
export const LongLedgerCoverageItemSchema = v.strictObject({
  status: LongLedgerCoverageStatusSchema,
  note: LedgerEvidenceNoteSchema,
});
/**
 * Demands a note for each status, including "unchanged" and "not_applicable".
 */
export const LongRequiredLedgerCoverageItemSchema = v.strictObject({
  status: LongLedgerCoverageStatusSchema,
  note: RequiredLedgerEvidenceNoteSchema,
});
export const LongLedgerCoverageSchema = v.strictObject(
  v.entriesFromList(COVERAGE_DOMAINS, LongLedgerCoverageItemSchema),
);
export const LongRequiredLedgerCoverageSchema = v.strictObject(
  v.entriesFromList(COVERAGE_DOMAINS, LongRequiredLedgerCoverageItemSchema),
);

/**
 * One object stands for all domains of the empty coverage. Its empty note passes the lenient item
 * schema but not the required one.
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
 * The form of a chapter that hands nothing on. An empty strict tuple accepts the empty array
 * alone, so an empty summary cannot come with entries.
 */
const NoHandoffSchema = v.strictObject({
  summary: v.literal(""),
  mustCarry: v.strictTuple([]),
  nextChapterConstraints: v.strictTuple([]),
  openLoops: v.strictTuple([]),
});

/**
 * The test for the empty summary ignores other keys. `{ summary: "", mustCarry: ["x"] }` therefore
 * goes to `NoHandoffSchema` and fails at `mustCarry`, while any other summary is judged by the
 * full handoff schema.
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
 * Has no branch for an empty handoff: whatever is given must satisfy the full schema.
 */
export const LongRequiredLedgerChapterOutputsSchema = v.strictObject({
  characterState: RequiredLedgerSummaryTextSchema,
  handoff: LongContinuityHandoffSchema,
});
export const EMPTY_LONG_LEDGER_CHAPTER_OUTPUTS: RecordOf<typeof LongLedgerChapterOutputsSchema> = {
  characterState: "",
  handoff: { summary: "", mustCarry: [], nextChapterConstraints: [], openLoops: [] },
};

/**
 * This change and the two below hold the state after the commit and not the one before, so a
 * record alone cannot tell what was replaced.
 */
export const LongLedgerFactChangeSchema = v.strictObject({ after: LongContinuityFactSchema });
export const LongLedgerKnowledgeChangeSchema = v.strictObject({
  after: LongContinuityKnowledgeSchema,
});
export const LongLedgerOpenLoopChangeSchema = v.strictObject({
  after: LongContinuityOpenLoopSchema,
});

/** The same changes as their author states them: the commit supplies the source. */
export const LongLedgerFactMutationSchema = v.strictObject({
  factId: LongContinuityFactIdSchema,
  domain: LongContinuityDomainSchema,
  subjectId: LongStableIdSchema,
  field: LongContinuityFactFieldSchema,
  value: RequiredLedgerSummaryTextSchema,
  evidence: RequiredLedgerEvidenceNoteSchema,
});
/**
 * The fields are checked one by one first; the rule then looks at the entry as a whole, because
 * whether `audienceId` may be null cannot be judged from that field alone.
 */
export const LongLedgerKnowledgeMutationSchema = v.pipe(
  v.strictObject({
    factId: LongContinuityFactIdSchema,
    audienceType: LongContinuityAudienceTypeSchema,
    audienceId: v.nullable(LongStableIdSchema),
    level: LongContinuityKnowledgeLevelSchema,
    evidence: RequiredLedgerEvidenceNoteSchema,
  }),
  rules((knowledge, addIssue) => validateKnowledgeAudience(knowledge, addIssue)),
);
/**
 * `subjectId` and `factId` may be left out or null, and both come out as null, so readers have one
 * case to handle.
 */
export const LongLedgerOpenLoopMutationSchema = v.strictObject({
  loopId: LongContinuityOpenLoopIdSchema,
  kind: LongContinuityOpenLoopKindSchema,
  status: LongContinuityOpenLoopStatusSchema,
  detail: RequiredLedgerSummaryTextSchema,
  subjectId: v.exactOptional(v.nullable(LongStableIdSchema), null),
  factId: v.exactOptional(v.nullable(LongContinuityFactIdSchema), null),
  evidence: RequiredLedgerEvidenceNoteSchema,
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

export type LongLedgerCommitRecord = RecordOf<typeof ledgerRecordFieldsSchema>;

/** The chapters that a commit settled, in reading order. */
export function longLedgerRecordChapterIds(record: LongLedgerCommitRecord): string[] {
  // The list counts from version 5 on only; one in an older record is ignored. A version 5 record
  // with chapters 4, 5 and 6 gives all three, and a version 4 record gives its single
  // `chapterCardId`.
  const ofBatch = record.schemaVersion === 5 ? record.chapterCardIds : undefined;
  // Returns a new array, so a caller may change it without touching the record.
  return [...(ofBatch ?? [record.chapterCardId])];
}

/** The chapter after which the settled state holds. */
export function longLedgerRecordCheckpointChapterId(record: LongLedgerCommitRecord): string {
  // Read under the same version test as the chapter list, so that both functions speak of the same
  // chapters. A version 5 record without a checkpoint uses `chapterCardId`.
  const ofBatch = record.schemaVersion === 5 ? record.checkpointChapterCardId : undefined;
  return ofBatch ?? record.chapterCardId;
}

/**
 * Must stay a function declaration: the schemas above call it while the module loads, and a
 * constant defined here would not be initialized yet. The length is checked after the array has
 * been parsed, so the limit bounds what is accepted, not the work of parsing a long list.
 */
function listOf<Entry extends v.GenericSchema>(entry: Entry, most = 100_000) {
  return v.pipe(v.array(entry), v.maxLength(most));
}
