/*
 * Defines the calls that a writing agent can make and refuses those whose fields contradict each
 * other. The outer union picks a shape by `tool`; an edit goes on to one by `mode`, a create to
 * one by `entity`. Rules inside the parts compare fields of the same part, while those for a
 * create run at the end, on the whole intent. The objects are strict, so an unknown key is an
 * error. A separate function tells whether a parsed intent fits a kind of work.
 */
import * as v from "valibot";
import { agentDocumentTextSchema } from "@/domain/agent/fields";
import { targetBelongsToWorkspace, writingAgentTargetSchema } from "@/domain/agent/targets";
import { resourceRuntimeIdSchema } from "@/domain/catalog/resource-ids";
import {
  textSchema,
  trimmedTextSchema,
  wholeNumberSchema,
  workspaceTitleSchema,
} from "@/domain/core/field-schemas";
import { areDistinct } from "@/domain/core/lists/distinct";
import { type RecordOf, rules } from "@/domain/core/schema";
import { prefixedWorkspaceIdSchema } from "@/domain/core/workspace-ids";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import { createIntentByEntitySchema, validateCreateIntent } from "./create-intents";
import {
  LONG_STAGE_ROOTS,
  longEditMetaSchema,
  longTouchpointDecisionsSchema,
} from "./long-vocabulary";

const summarySchema = trimmedTextSchema(1, 10_000);

/**
 * The original needs at least one character, as an empty passage would match anywhere; an empty
 * replacement deletes the passage.
 */
const agentTextReplacementSchema = v.strictObject({
  originalText: textSchema(1, 200_000),
  replacementText: textSchema(0, 200_000),
});
export type AgentTextReplacement = RecordOf<typeof agentTextReplacementSchema>;

/**
 * An empty `content` is valid and empties the text. In `metadata` mode the keys are counted to see
 * whether anything changes: `mode` itself is one, so `{ mode: "metadata" }` gives 1 and is
 * refused, while adding `move` gives 2. This works because an absent option leaves no key behind.
 */
const agentEditChangeSchema = v.variant("mode", [
  v.strictObject({ mode: v.literal("rewrite"), content: agentDocumentTextSchema }),
  v.pipe(
    v.strictObject({
      mode: v.literal("replace"),
      replacements: v.pipe(v.array(agentTextReplacementSchema), v.minLength(1), v.maxLength(100)),
    }),
    rules(({ replacements }, report) => {
      // The same passage given twice would leave open which replacement applies. Whole strings are
      // compared, so `雪` and `雪夜` may stand together.
      if (!areDistinct(replacements.map(({ originalText }) => originalText))) {
        report(["replacements"], "Duplicate original text.");
      }
    }),
  ),
  v.pipe(
    v.strictObject({
      mode: v.literal("metadata"),
      title: v.exactOptional(workspaceTitleSchema),
      description: v.exactOptional(trimmedTextSchema(1, 20_000)),
      // One place among the siblings.
      move: v.exactOptional(v.picklist(["up", "down"])),
      summary: v.exactOptional(textSchema(0, 100_000)),
      order: v.exactOptional(wholeNumberSchema(1)),
      status: v.exactOptional(trimmedTextSchema(1, 128)),
    }),
    v.check((change) => Object.keys(change).length > 1, "No metadata change was provided."),
  ),
]);
export type AgentEditChange = RecordOf<typeof agentEditChangeSchema>;

const readIntentSchema = v.pipe(
  v.strictObject({
    tool: v.literal("read"),
    target: writingAgentTargetSchema,
    includeAllSections: v.boolean(),
  }),
  rules(({ target, includeAllSections }, report) => {
    // The flag itself is required, but true goes only with the draft root, not with a single
    // section.
    if (includeAllSections && target.kind !== "draft") {
      report(["includeAllSections"], "Only the draft root supports all sections.");
    }
  }),
);

const materialQueryIntentSchema = v.pipe(
  v.strictObject({
    tool: v.literal("query_linked_material_entries"),
    mode: v.picklist(["list", "search", "read"]),
    query: v.nullable(textSchema(0, 1200)),
    runtimeId: v.nullable(resourceRuntimeIdSchema),
    materialKind: v.exactOptional(trimmedTextSchema(1, 128)),
    cursor: v.exactOptional(wholeNumberSchema(0)),
    expectedRevision: v.exactOptional(textSchema(1, 256)),
  }),
  rules(({ mode, query, runtimeId }, report) => {
    // Null and empty differ here: a list refuses even an empty query.
    if (mode === "list" && (query !== null || runtimeId !== null)) {
      report([], "List mode takes no query.");
    }
    // Search works from text alone; an id points at one entry and belongs to read mode.
    if (mode === "search" && (query === null || runtimeId !== null)) {
      report([], "Search mode needs query only.");
    }
    // A title in `query` or a `runtimeId` is enough, and both together are accepted.
    if (mode === "read" && query === null && runtimeId === null) {
      report([], "Read mode needs a reference.");
    }
  }),
);

/**
 * The minimum length alone would let a space and a line break through, so one visible character is
 * demanded as well. The check looks for it without trimming the text.
 */
const checkpointTextSchema = v.pipe(
  textSchema(1, 10_000_000),
  v.check((text) => /\S/.test(text), "Expected more than white space."),
);

/** What a continuity commit records of its last chapter. */
export const agentContinuityCheckpointOutputsSchema = v.pipe(
  v.strictObject({
    checkpointChapterId: prefixedWorkspaceIdSchema("chapter"),
    characterStateContent: checkpointTextSchema,
    handoffContent: checkpointTextSchema,
    foreshadowingChangesContent: v.exactOptional(checkpointTextSchema),
    worldRevealsContent: v.exactOptional(checkpointTextSchema),
    characterContinuity: v.pipe(
      v.array(
        v.strictObject({
          characterId: prefixedWorkspaceIdSchema("character"),
          currentStateContent: checkpointTextSchema,
          historyContent: checkpointTextSchema,
        }),
      ),
      v.maxLength(100_000),
    ),
  }),
  rules(({ characterContinuity }, report) => {
    // One entry per character, as two could state different current states.
    if (!areDistinct(characterContinuity.map(({ characterId }) => characterId))) {
      report(["characterContinuity"], "Duplicate character continuity output.");
    }
  }),
);
export type ContinuityCheckpointOutputs = RecordOf<typeof agentContinuityCheckpointOutputsSchema>;

/** A commit with everything it records, ready to be planned. */
const fullCommitIntentSchema = v.pipe(
  v.strictObject({
    tool: v.literal("propose_continuity_commit"),
    chapterIds: v.pipe(
      v.array(prefixedWorkspaceIdSchema("chapter")),
      v.minLength(1),
      v.maxLength(1000),
    ),
    verifiedForeshadowBeatIds: v.pipe(
      v.array(prefixedWorkspaceIdSchema("beat")),
      v.maxLength(10_000),
    ),
    summary: summarySchema,
    checkpointOutputs: agentContinuityCheckpointOutputsSchema,
    foreshadowingDecisions: v.exactOptional(longTouchpointDecisionsSchema),
  }),
  rules(({ chapterIds, verifiedForeshadowBeatIds, checkpointOutputs }, report) => {
    if (!areDistinct(chapterIds)) report(["chapterIds"], "Duplicate chapter id.");
    if (!areDistinct(verifiedForeshadowBeatIds)) {
      report(["verifiedForeshadowBeatIds"], "Duplicate beat id.");
    }
    // Position counts, not the number in the id: `chapter_1`, `chapter_2` in this order need
    // outputs for `chapter_2`, and outputs for another chapter are refused.
    if (chapterIds.at(-1) !== checkpointOutputs.checkpointChapterId) {
      const message = "Checkpoint outputs must belong to the final batch chapter.";
      report(["checkpointOutputs"], message);
    }
  }),
);

/** A commit as the tool asks for it: the rest is read from the work. */
const requestedCommitIntentSchema = v.strictObject({
  tool: v.literal("propose_continuity_commit"),
  chapterIds: v.pipe(
    v.array(prefixedWorkspaceIdSchema("chapter")),
    v.minLength(1),
    v.maxLength(100_000),
  ),
  summary: trimmedTextSchema(1, 1000),
  foreshadowingDecisions: longTouchpointDecisionsSchema,
});

/** One tool call of a writing agent, in the only form that reads and proposals accept. */
export const writingAgentToolIntentSchema = v.pipe(
  v.variant("tool", [
    readIntentSchema,
    v.strictObject({
      tool: v.literal("list"),
      stage: v.picklist(Object.values(LONG_STAGE_ROOTS)),
      scopeId: trimmedTextSchema(1, 160),
    }),
    createIntentByEntitySchema,
    v.strictObject({
      tool: v.literal("edit"),
      target: writingAgentTargetSchema,
      summary: summarySchema,
      change: agentEditChangeSchema,
      // The agent knows that the target has content, and means to replace it.
      allowOverwrite: v.exactOptional(v.boolean()),
      longMeta: v.exactOptional(longEditMetaSchema),
    }),
    v.strictObject({
      tool: v.literal("delete"),
      target: writingAgentTargetSchema,
      summary: summarySchema,
    }),
    materialQueryIntentSchema,
    v.strictObject({ tool: v.literal("load_skill"), reference: trimmedTextSchema(1, 240) }),
    fullCommitIntentSchema,
    requestedCommitIntentSchema,
  ]),
  rules((intent, report) => {
    // The nested create shape carries no cross-field rules. Without this call a volume with
    // `parentId` `volume_2` would parse.
    if (intent.tool === "create") validateCreateIntent(intent, report);
  }),
);
/**
 * The two commit shapes share a tool name, so code that handles a commit has to tell them apart by
 * a field such as `checkpointOutputs`, which only the full form has.
 */
export type WritingAgentToolIntent = RecordOf<typeof writingAgentToolIntentSchema>;

export function toolIntentBelongsToWorkspace(
  intent: WritingAgentToolIntent,
  workspaceType: WorkspaceType,
): boolean {
  switch (intent.tool) {
    case "read":
    case "edit":
    case "delete":
      return targetBelongsToWorkspace(intent.target, workspaceType);
    case "create":
      return intent.workspaceType === workspaceType;
    // Lists, material queries, skills and commits name no kind of work, so they pass for both. A
    // new tool with a target needs its own case above, or it passes here without a look at that
    // target.
    default:
      return true;
  }
}
