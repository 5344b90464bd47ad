// The records of drafting a team member from skills.
import * as v from "valibot";
import { QuillmereError } from "@/domain/core/app-error";
import { textSchema, trimmedTextSchema } from "@/domain/core/field-schemas";
import type { RecordOf } from "@/domain/core/schema";
import { workspaceTypeSchema } from "@/domain/core/workspace-records";
import {
  SHORT_AGENT_SUBAGENT_DESCRIPTION_MAX_LENGTH,
  SHORT_AGENT_SUBAGENT_MAX_COUNT,
  SHORT_AGENT_SUBAGENT_NAME_MAX_LENGTH,
  SHORT_AGENT_SUBAGENT_SYSTEM_PROMPT_MAX_LENGTH,
} from "./members";

/**
 * The runtime context needs at least one skill and takes no more than this. `SubagentDraftRequest`
 * has no such check of its own.
 */
export const SUBAGENT_AUTHORING_MAX_SKILLS = 4;
/**
 * Limits the body in a skill snapshot. An empty body is accepted.
 */
export const SUBAGENT_AUTHORING_SKILL_BODY_MAX_LENGTH = 20_000;

/** Whether the new member changes the work itself, or only reports to its parent agent. */
export const SUBAGENT_AUTHORING_OUTPUT_MODES = ["write", "handoff"] as const;
const SubagentAuthoringOutputModeSchema = v.picklist(SUBAGENT_AUTHORING_OUTPUT_MODES);
export type SubagentAuthoringOutputMode = (typeof SUBAGENT_AUTHORING_OUTPUT_MODES)[number];
/**
 * Looked up by mode, so a mode added to the list above needs a label here under the same key.
 */
export const SUBAGENT_AUTHORING_OUTPUT_MODE_LABELS = {
  write: "直接写入文档",
  handoff: "只交回结论",
} as const;

/**
 * Carries only ids and the mode. The skills' texts belong to the snapshots in the runtime context.
 */
export interface SubagentDraftRequest {
  readonly teamId: string;
  /** The model that writes the draft. */
  readonly modelId: string;
  readonly outputMode: SubagentAuthoringOutputMode;
  readonly skills: readonly { readonly libraryId: string; readonly entryId: string }[];
}

/**
 * `libraryId` and `entryId` may be absent but not undefined, while `id` is required. The titles go
 * through a trimming schema, the body doesn't.
 */
const SubagentAuthoringSkillSnapshotSchema = v.strictObject({
  id: trimmedTextSchema(1, 240),
  libraryId: v.exactOptional(trimmedTextSchema(1, 512)),
  entryId: v.exactOptional(trimmedTextSchema(1, 512)),
  title: trimmedTextSchema(1, 240),
  libraryTitle: trimmedTextSchema(1, 240),
  body: textSchema(0, SUBAGENT_AUTHORING_SKILL_BODY_MAX_LENGTH),
});
export type SubagentAuthoringSkillSnapshot = RecordOf<typeof SubagentAuthoringSkillSnapshotSchema>;

/**
 * The parent agent is identified by a type of work, so it takes the same values as a team's
 * `workspaceType`.
 */
const SubagentAuthoringParentAgentIdSchema = workspaceTypeSchema;

/**
 * Shared by the draft and the list of existing names, so that both have the same form and limit.
 */
const memberNameSchema = trimmedTextSchema(1, SHORT_AGENT_SUBAGENT_NAME_MAX_LENGTH);

/**
 * `existingSubagentNames` may be empty, for a team without members, but must be present.
 */
export const SubagentAuthoringRuntimeContextSchema = v.strictObject({
  parentAgentId: SubagentAuthoringParentAgentIdSchema,
  parentAgentLabel: trimmedTextSchema(1, 80),
  outputMode: SubagentAuthoringOutputModeSchema,
  skills: v.pipe(
    v.array(SubagentAuthoringSkillSnapshotSchema),
    v.minLength(1),
    v.maxLength(SUBAGENT_AUTHORING_MAX_SKILLS),
  ),
  existingSubagentNames: v.pipe(
    v.array(memberNameSchema),
    v.maxLength(SHORT_AGENT_SUBAGENT_MAX_COUNT),
  ),
});
export type SubagentAuthoringRuntimeContext = RecordOf<
  typeof SubagentAuthoringRuntimeContextSchema
>;

/**
 * A repeated name passes here, since the draft isn't compared with `existingSubagentNames`. Saving
 * a team with two such members is refused by `applyAgentTeamChange`. The draft has no id and no
 * `enabled`, and being strict it refuses them.
 */
export const SubagentAuthoringDraftSchema = v.strictObject({
  name: memberNameSchema,
  description: trimmedTextSchema(1, SHORT_AGENT_SUBAGENT_DESCRIPTION_MAX_LENGTH),
  systemPrompt: trimmedTextSchema(1, SHORT_AGENT_SUBAGENT_SYSTEM_PROMPT_MAX_LENGTH),
});
export type SubagentAuthoringDraft = RecordOf<typeof SubagentAuthoringDraftSchema>;

/** Receives a short text for the author at each step. */
export type ReportDraftProgress = (text: string) => void;

/**
 * Looks at the signal only at the moment of the call and interrupts nothing, so work of several
 * steps has to call it between them. An `AbortSignal` fits the parameter.
 */
export function assertDraftNotStopped(signal: { readonly aborted: boolean }): void {
  if (signal.aborted) throw new QuillmereError("busy", "生成已停止。");
}
