/*
 * Defines the steps and document writes that make up a change to a novel, and works out which
 * documents those steps touch. Everything is keyed by lanes, strings derived from targets:
 * `primaryLane` finds steps that collide, and `longOperationEffects` merges the effects of all
 * steps. A continuity commit has no target of its own, so `checkpointDocuments` turns its outputs
 * into targets with contents, from which its effects are taken.
 */
import * as v from "valibot";
import { contentRevisionSchema } from "@/domain/agent/revisions";
import { agentTargetLane } from "@/domain/agent/targets";
import { agentContinuityCheckpointOutputsSchema } from "@/domain/agent/tools/intents";
import { trimmedTextSchema, workspaceTitleSchema } from "@/domain/core/field-schemas";
import { areDistinct } from "@/domain/core/lists/distinct";
import { type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";
import { prefixedWorkspaceIdSchema, workspaceStableIdSchema } from "@/domain/core/workspace-ids";
import { LONG_BUILTIN_CHARACTER_TYPE_IDS } from "@/domain/novels/characters";
import { LongLedgerCommitRecordSchema } from "@/domain/novels/ledger/record-rules";
import { type LongTarget, longTargetSchema } from "./novel-targets";

const MOST_TARGETS = 100_000;
export const targetLaneSchema = trimmedTextSchema(1, 512);

/** The chapters of one commit, in reading order. */
export const committedChapterIdsSchema = v.pipe(
  v.array(prefixedWorkspaceIdSchema("chapter")),
  v.minLength(1),
  v.maxLength(1000),
);
/**
 * Unlike the chapters of a commit, this list may be empty: a commit need not verify a beat.
 */
export const verifiedBeatIdsSchema = v.pipe(
  v.array(prefixedWorkspaceIdSchema("beat")),
  v.maxLength(MOST_TARGETS),
);

/**
 * Kept apart from the variant below so that its type can be named, as the commit checks take this
 * operation alone.
 */
const continuityCommitSchema = v.strictObject({
  kind: v.literal("continuity-commit"),
  commitId: prefixedWorkspaceIdSchema("commit"),
  batchId: prefixedWorkspaceIdSchema("batch"),
  chapterIds: committedChapterIdsSchema,
  checkpointChapterId: prefixedWorkspaceIdSchema("chapter"),
  verifiedForeshadowBeatIds: verifiedBeatIdsSchema,
  checkpointOutputs: agentContinuityCheckpointOutputsSchema,
  ledgerRecord: LongLedgerCommitRecordSchema,
});
export type ContinuityCommitOperation = RecordOf<typeof continuityCommitSchema>;

/** One step of a change that an agent proposes to a novel. */
export const longWorkspaceOperationSchema = v.variant("kind", [
  v.strictObject({
    kind: v.literal("create"),
    target: longTargetSchema,
    // A character's parent is its type, and the built-in types have plain names.
    parentId: v.nullable(
      v.union([workspaceStableIdSchema, v.picklist(LONG_BUILTIN_CHARACTER_TYPE_IDS)]),
    ),
  }),
  v.strictObject({
    kind: v.literal("edit"),
    target: longTargetSchema,
    changedFields: v.pipe(v.array(trimmedTextSchema(1, 128)), v.minLength(1), v.maxLength(64)),
  }),
  v.strictObject({
    kind: v.literal("delete"),
    target: longTargetSchema,
    cascadeTargets: v.pipe(v.array(longTargetSchema), v.maxLength(MOST_TARGETS)),
  }),
  continuityCommitSchema,
]);
export type LongWorkspaceOperation = RecordOf<typeof longWorkspaceOperationSchema>;

/** The whole new text of one document; without a base, the document is new as well. */
export const longWorkspaceDocumentWriteSchema = v.pipe(
  v.strictObject({
    target: longTargetSchema,
    targetLane: targetLaneSchema,
    title: workspaceTitleSchema,
    baseRevision: v.nullable(contentRevisionSchema),
    beforeContent: v.nullable(v.string()),
    finalContent: v.string(),
  }),
  rules(({ target, targetLane, baseRevision, beforeContent }, addIssue) => {
    // The stored lane must be the one derived from the target, so code that looks writes up by
    // lane can rely on it.
    if (targetLane !== agentTargetLane(target)) addIssue(["targetLane"], "Target lane mismatch.");
    // Revision and old text come together: both null for a new document, both set for an existing
    // one.
    if ((baseRevision === null) !== (beforeContent === null)) {
      addIssue(["beforeContent"], "Create/base mismatch.");
    }
  }),
);
export type LongWorkspaceDocumentWrite = RecordOf<typeof longWorkspaceDocumentWriteSchema>;

export function validateLongOperationLanes(
  operations: readonly LongWorkspaceOperation[],
  addIssue: ReportIssue,
): void {
  // Only primary lanes are compared. A create and an edit of the same document collide, but a
  // cascade target may coincide with another step's target; `longOperationEffects` then settles on
  // one effect.
  if (!areDistinct(operations.map(primaryLane))) {
    addIssue(["operations"], "Each primary target may change once.");
  }
}

/**
 * A commit is identified by its own id under a separate prefix, so it can stand beside an edit of
 * a chapter that it covers.
 */
export function primaryLane(operation: LongWorkspaceOperation): string {
  return operation.kind === "continuity-commit"
    ? `continuity:${operation.commitId}`
    : agentTargetLane(operation.target);
}

export interface OperationEffect {
  readonly target: LongTarget;
  readonly effect: "create" | "update" | "delete";
}

/** What the operations do to each lane. A lane keeps its first place and takes its last effect. */
export function longOperationEffects(
  operations: readonly LongWorkspaceOperation[],
): ReadonlyMap<string, OperationEffect> {
  // Setting a key again in a `Map` replaces the value but not the position. If a card is edited
  // first and then falls to a cascade, it stays first in the list and its effect becomes `delete`.
  return new Map(
    operations
      .flatMap(effectsOf)
      .map((affected) => [agentTargetLane(affected.target), affected] as const),
  );
}

function effectsOf(operation: LongWorkspaceOperation): readonly OperationEffect[] {
  // There is no default case, so the declared return type makes a new operation kind a type error
  // until it is handled here.
  switch (operation.kind) {
    case "create":
      return [{ target: operation.target, effect: "create" }];
    case "edit":
      return [{ target: operation.target, effect: "update" }];
    case "delete":
      // The target precedes its cascade. Should the cascade name the target again, the map in
      // `longOperationEffects` folds the two into one entry.
      return [operation.target, ...operation.cascadeTargets].map((target) => ({
        target,
        effect: "delete",
      }));
    case "continuity-commit":
      // Reported as updates even where a document has no earlier text, so a commit adds nothing to
      // the created targets.
      return checkpointDocuments(operation).map(({ target }) => ({ target, effect: "update" }));
  }
}

export interface CheckpointDocument {
  readonly target: LongTarget;
  readonly content: string;
}

/** The documents that a continuity commit writes for its last chapter. */
export function checkpointDocuments({
  checkpointChapterId: chapterId,
  checkpointOutputs: outputs,
}: Pick<
  ContinuityCommitOperation,
  "checkpointChapterId" | "checkpointOutputs"
>): CheckpointDocument[] {
  // Only undefined means that the commit leaves a document out. An empty text is still a document
  // and gets written.
  const ofChapter = (
    document: Extract<LongTarget, { readonly kind: "chapter" }>["document"],
    content: string | undefined,
  ): CheckpointDocument[] =>
    content === undefined
      ? []
      : [{ target: { workspaceType: "long", kind: "chapter", id: chapterId, document }, content }];
  // The `chapterId` ties the text to the checkpoint chapter, so the same character has separate
  // documents for different chapters.
  const ofCharacter = (
    id: string,
    document: "current_state" | "history",
    content: string,
  ): CheckpointDocument => ({
    target: { workspaceType: "long", kind: "character", id, document, chapterId },
    content,
  });
  // The order here carries over to the effects of a commit. With a character state, a handoff and
  // two characters it gives six documents: the two of the chapter, then a current state and a
  // history for each character.
  return [
    ...ofChapter("character_state", outputs.characterStateContent),
    ...ofChapter("handoff", outputs.handoffContent),
    ...ofChapter("foreshadowing_changes", outputs.foreshadowingChangesContent),
    ...ofChapter("world_reveals", outputs.worldRevealsContent),
    ...outputs.characterContinuity.flatMap((character) => [
      ofCharacter(character.characterId, "current_state", character.currentStateContent),
      ofCharacter(character.characterId, "history", character.historyContent),
    ]),
  ];
}
