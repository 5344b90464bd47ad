// What the model is shown of a novel's tools.
import { Type } from "typebox";
import { kilnStringEnum, strictObject, textParameter } from "@/agent/toolkit/parameters";
import {
  writingAgentToolDescription,
  writingAgentToolLabel,
} from "@/agent/writing/prompts/tool-catalog";
import {
  WRITING_EDIT_CONTENT_DESCRIPTION,
  WRITING_EDIT_OVERWRITE_DESCRIPTION,
  WRITING_SUMMARY_PARAM_DESCRIPTION,
} from "@/agent/writing/prompts/tool-texts";
import { editSummaryParameter, replacementsParameter } from "@/agent/writing/tools/edits";
import type { ToolContract } from "@/agent/writing/tools/execution";
import { askUserQuestionParameters } from "@/agent/writing/tools/question";
import { loadSkillParameters, materialQueryParameters } from "@/agent/writing/tools/resources";
import { LONG_CREATE_KINDS } from "@/domain/agent/tools/long-vocabulary";
import type { WritingAgentToolName } from "@/domain/agent/tools/names";
import {
  chapterContextIdParameter,
  contentParameter,
  createMetaParameter,
  documentParameter,
  editMetaParameter,
  entityIdParameter,
  LONG_CONTENT_MAX_LENGTH,
  listScopeIdParameter,
  stableIdParameter,
  stageParameter,
} from "./fields";

const ENTRY_NAME_MAX_LENGTH = 240;

/**
 * Spread into read, edit and delete. The schema lets any combination of the three fields through;
 * normalizeLongAddress decides which of them go together.
 */
const address = {
  id: entityIdParameter,
  document: Type.Optional(documentParameter),
  chapter_id: Type.Optional(chapterContextIdParameter),
};

/**
 * At least one character, unlike the summary of an edit, which may be empty. A lone blank still
 * passes the length check, so longDeleteIntent trims before it chooses its default.
 */
const summaryParameter = textParameter(1, 1000, WRITING_SUMMARY_PARAM_DESCRIPTION);

/**
 * A decision names both the foreshadowing and the beat, and needs evidence for a missed beat just
 * as for a committed one.
 */
const touchpointDecisionParameter = strictObject({
  foreshadowing_id: stableIdParameter("foreshadow"),
  beat_id: stableIdParameter("beat"),
  status: kilnStringEnum(["committed", "missed"]),
  evidence: textParameter(1, 4000),
});

/**
 * `satisfies` makes a tool name without a schema a compile error, yet keeps the exact type of each
 * entry, from which the intent builders derive their argument types. Rules between fields are not
 * expressed here: that content excludes replacements, or that a commit takes one chapter id or a
 * list, is checked when the intent is built. A new rule of that sort belongs there, and so does
 * its refusal text.
 */
export const LONG_TOOL_PARAMETERS = {
  list: strictObject({ stage: stageParameter, scope_id: listScopeIdParameter }),
  read: strictObject(address),
  create: strictObject({
    kind: kilnStringEnum(LONG_CREATE_KINDS),
    meta: createMetaParameter,
    content: Type.Optional(contentParameter),
    summary: Type.Optional(summaryParameter),
  }),
  edit: strictObject({
    ...address,
    content: Type.Optional(
      textParameter(0, LONG_CONTENT_MAX_LENGTH, WRITING_EDIT_CONTENT_DESCRIPTION),
    ),
    replacements: Type.Optional(replacementsParameter),
    meta: Type.Optional(editMetaParameter),
    allow_overwrite_existing: Type.Optional(
      Type.Boolean({ description: WRITING_EDIT_OVERWRITE_DESCRIPTION }),
    ),
    summary: Type.Optional(editSummaryParameter),
  }),
  delete: strictObject({ ...address, summary: Type.Optional(summaryParameter) }),
  propose_continuity_commit: strictObject({
    chapter_card_id: Type.Optional(stableIdParameter("chapter")),
    chapter_card_ids: Type.Optional(
      Type.Array(stableIdParameter("chapter"), { minItems: 1, maxItems: 100_000 }),
    ),
    summary: textParameter(1, 1000),
    foreshadowing_touchpoint_decisions: Type.Array(touchpointDecisionParameter, {
      maxItems: 100_000,
    }),
  }),
  ask_user_question: askUserQuestionParameters,
  query_linked_material_entries: materialQueryParameters(ENTRY_NAME_MAX_LENGTH),
  load_skill: loadSkillParameters,
} satisfies Record<WritingAgentToolName, object>;

/**
 * Label and description are looked up for the "long" workspace, so the same tool name can read
 * differently in another type of work. Parameters come from the table above, so what the model is
 * shown and what the handlers are typed by can't drift apart. Reads are marked sequential just
 * like edits.
 */
export function longToolContract(name: WritingAgentToolName): ToolContract {
  return {
    name,
    label: writingAgentToolLabel("long", name),
    description: writingAgentToolDescription("long", name),
    parameters: LONG_TOOL_PARAMETERS[name],
    executionMode: "sequential",
  };
}
