/*
 * Rules that span several fields of a ledger record are added here to the plain field schema. The
 * version decides which texts, files or chapters must be present, and then the checks on
 * decisions, duplicates and sources run for every version. Each helper only reports issues and
 * returns nothing, so a problem found early does not stop the later checks. The call order sets
 * the order of the issues, which the tests compare exactly.
 */
import * as v from "valibot";
import { areDistinct } from "@/domain/core/lists/distinct";
import { type ReportIssue, rules } from "@/domain/core/schema";
import { validateBatchChapters } from "./commits";
import { type LongLedgerCommitRecord, ledgerRecordFieldsSchema } from "./record";

/** The full account of what one commit of the continuity ledger settled. */
export const LongLedgerCommitRecordSchema = v.pipe(
  ledgerRecordFieldsSchema,
  rules((record, addIssue) => validateLedgerRecord(record, addIssue)),
);

/** Newer record versions require more fields; the consistency rules hold for all. */
function validateLedgerRecord(record: LongLedgerCommitRecord, addIssue: ReportIssue): void {
  const { schemaVersion: version } = record;
  // An omitted message has already become an empty string through its default, so this catches
  // both an absent and a blank one. Version 1 is exempt.
  if (version >= 2 && record.commitMessage === "") {
    addIssue(["commitMessage"], "A current ledger record requires a non-empty commit message.");
  }
  // Versions 2 and 3 must carry their summaries in the record. From version 4 on, at least one
  // continuity file is demanded instead, and empty summaries pass.
  if (version === 2 || version === 3) validateStructuredTexts(record, addIssue);
  if (version >= 4 && record.continuityFiles.length === 0) {
    addIssue(
      ["continuityFiles"],
      "A text-file ledger record requires at least one continuity file.",
    );
  }
  // The chapter list is optional in the field schema, so its presence in a batch has to be
  // enforced here.
  if (version === 5) {
    validateBatchChapters(record, addIssue, {
      none: "A v5 ledger record requires at least one batch chapter.",
      repeated: "A batch ledger record cannot contain a chapter twice.",
    });
  }
  if (version === 3) validateCoverageAndOutputs(record, addIssue);
  validateDecisions(record, addIssue);
  validateUniqueChanges(record, addIssue);
  validateSources(record, addIssue);
}

function validateStructuredTexts(record: LongLedgerCommitRecord, addIssue: ReportIssue): void {
  // If the whole summary was left out, its default holds six empty texts and this loop reports six
  // issues, one per field.
  for (const [field, text] of Object.entries(record.chapterSummary)) {
    if (text === "") {
      addIssue(
        ["chapterSummary", field],
        "A structured ledger record requires all six continuity summaries.",
      );
    }
  }
  // The `as const` keeps the list names as literal types; as plain strings they could not index
  // the record.
  for (const [list, decision] of [
    ["placementChanges", "placement"],
    ["foreshadowingBeatChanges", "beat"],
  ] as const) {
    record[list].forEach(({ note }, i) => {
      if (note === "") {
        addIssue(
          [list, i, "note"],
          `A structured ledger ${decision} decision requires an evidence note.`,
        );
      }
    });
  }
}

function validateCoverageAndOutputs(record: LongLedgerCommitRecord, addIssue: ReportIssue): void {
  // The status plays no part: a domain marked `not_applicable` still needs a note.
  for (const [domain, { note }] of Object.entries(record.coverage)) {
    if (note === "") {
      addIssue(
        ["coverage", domain, "note"],
        "A v3 ledger record requires a non-empty note for every coverage domain.",
      );
    }
  }
  const { characterState, handoff } = record.chapterOutputs;
  // One issue covers both texts. An empty summary is how the field schema marks "no handoff", so
  // version 3 cannot do without a real one.
  if (characterState === "" || handoff.summary === "") {
    addIssue(
      ["chapterOutputs"],
      "A v3 ledger record requires non-empty character state and handoff outputs.",
    );
  }
}

function validateDecisions(record: LongLedgerCommitRecord, addIssue: ReportIssue): void {
  for (const [list, decisions] of [
    ["placementChanges", "placement"],
    ["foreshadowingBeatChanges", "foreshadowing"],
  ] as const) {
    record[list].forEach(({ after: { status, commitId } }, i) => {
      // Being decided is not enough: a `missed` decision that names `commit_2` inside the record
      // `commit_1` is refused as well.
      const decided = status === "committed" || status === "missed";
      if (!decided || commitId !== record.id) {
        addIssue(
          [list, i, "after"],
          `Committed ${decisions} decisions must reference this ledger commit.`,
        );
      }
    });
  }
}

function validateUniqueChanges(record: LongLedgerCommitRecord, addIssue: ReportIssue): void {
  // Reports once for the whole list, without saying which entry repeats, however many there are.
  const changedOnce = (list: keyof LongLedgerCommitRecord, ids: string[], change: string) => {
    if (!areDistinct(ids)) addIssue([list], `A ledger record cannot ${change} twice.`);
  };
  changedOnce(
    "placementChanges",
    record.placementChanges.map(({ placementId }) => placementId),
    "decide the same placement",
  );
  // The beat id alone identifies the change, because `foreshadowingId` may be absent.
  changedOnce(
    "foreshadowingBeatChanges",
    record.foreshadowingBeatChanges.map(({ beatId }) => beatId),
    "decide the same foreshadowing beat",
  );
  changedOnce(
    "foreshadowingThreadChanges",
    record.foreshadowingThreadChanges.map(({ foreshadowingId }) => foreshadowingId),
    "change the same foreshadowing thread",
  );
  changedOnce(
    "factChanges",
    record.factChanges.map(({ after }) => after.factId),
    "change the same fact",
  );
  // Built like the key of the knowledge list in the projection, so keep the two alike. Reader and
  // `character_1` may both change what they know of `fact_1`, but a second reader entry is a
  // repeat even at another level.
  changedOnce(
    "knowledgeChanges",
    record.knowledgeChanges.map(
      ({ after }) => `${after.factId}\0${after.audienceType}\0${after.audienceId ?? ""}`,
    ),
    "change the same knowledge key",
  );
  changedOnce(
    "openLoopChanges",
    record.openLoopChanges.map(({ after }) => after.loopId),
    "change the same open loop",
  );
}

function validateSources(record: LongLedgerCommitRecord, addIssue: ReportIssue): void {
  for (const [list, change] of [
    ["factChanges", "fact"],
    ["knowledgeChanges", "knowledge"],
    ["openLoopChanges", "open-loop"],
  ] as const) {
    record[list].forEach(({ after: { sourceCommitId, sourceChapterCardId } }, i) => {
      // The chapter is compared with `chapterCardId` alone. In a batch of `chapter_1` and
      // `chapter_2` whose card is `chapter_2`, a fact sourced from `chapter_1` is refused.
      if (sourceCommitId !== record.id || sourceChapterCardId !== record.chapterCardId) {
        addIssue(
          [list, i, "after"],
          `A ${change} change must carry this commit and chapter as its source.`,
        );
      }
    });
  }
}
