import * as v from "valibot";
import { trimmedTextSchema } from "@/domain/core/field-schemas";
import { type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";
import { type SubagentDrawSettings, SubagentDrawSettingsSchema } from "./draw-settings";
import { modelChoiceFields, validateSubagentCustomModel } from "./model-choice";

export const SHORT_AGENT_SUBAGENT_MAX_COUNT = 60;
const SCRIPT_AGENT_SUBAGENT_MAX_COUNT = 60;
export const LONG_AGENT_SUBAGENT_MAX_COUNT = 60;
const SHORT_AGENT_SUBAGENT_ID_MAX_LENGTH = 120;
export const SHORT_AGENT_SUBAGENT_NAME_MAX_LENGTH = 80;
export const SHORT_AGENT_SUBAGENT_DESCRIPTION_MAX_LENGTH = 1000;
export const SHORT_AGENT_SUBAGENT_SYSTEM_PROMPT_MAX_LENGTH = 20_000;

const SubagentAgentModeSchema = v.picklist([
  "standard", // reads the work and proposes changes
  "pure-read", // reads the work and its materials
  "pure-bare", // knows nothing but its task
]);

export const SubagentWebSearchModeSchema = v.picklist(["inherit", "on", "off"]);
export type SubagentWebSearchMode = v.InferOutput<typeof SubagentWebSearchModeSchema>;

/** One member of an agent team. */
export const ShortAgentSubagentDefinitionSchema = v.pipe(
  v.strictObject({
    id: v.pipe(
      trimmedTextSchema(1, SHORT_AGENT_SUBAGENT_ID_MAX_LENGTH),
      v.regex(
        /^[A-Za-z0-9][A-Za-z0-9_-]*$/,
        "Subagent id may contain only letters, numbers, underscores, and hyphens.",
      ),
    ),
    name: trimmedTextSchema(1, SHORT_AGENT_SUBAGENT_NAME_MAX_LENGTH),
    // What the member is for, in the words that the parent agent reads.
    description: trimmedTextSchema(1, SHORT_AGENT_SUBAGENT_DESCRIPTION_MAX_LENGTH),
    systemPrompt: trimmedTextSchema(1, SHORT_AGENT_SUBAGENT_SYSTEM_PROMPT_MAX_LENGTH),
    enabled: v.boolean(),
    agentMode: v.exactOptional(SubagentAgentModeSchema, "standard"),
    ...modelChoiceFields,
    webSearchMode: v.exactOptional(SubagentWebSearchModeSchema),
    draw: v.exactOptional(SubagentDrawSettingsSchema),
  }),
  rules((member, report) => validateSubagentCustomModel(member, report)),
);
export type SubagentDefinition = RecordOf<typeof ShortAgentSubagentDefinitionSchema>;

export const ShortAgentSubagentDefinitionsSchema = membersSchema(SHORT_AGENT_SUBAGENT_MAX_COUNT);
export const ScriptAgentSubagentDefinitionsSchema = membersSchema(SCRIPT_AGENT_SUBAGENT_MAX_COUNT);
export const LongAgentSubagentDefinitionsSchema = membersSchema(LONG_AGENT_SUBAGENT_MAX_COUNT);

function membersSchema(most: number) {
  return v.pipe(
    v.array(ShortAgentSubagentDefinitionSchema),
    v.maxLength(most),
    rules((members, report) => validateUniqueSubagents(members, report)),
  );
}

/** Ids and names tell members apart, whatever their letter case and the language of the device. */
function validateUniqueSubagents(
  members: readonly SubagentDefinition[],
  report: ReportIssue,
): void {
  const ids = new Set<string>();
  const names = new Set<string>();
  members.forEach(({ id, name }, place) => {
    const [caselessId, caselessName] = [id.toLowerCase(), name.toLowerCase()];
    if (ids.has(caselessId)) report([place, "id"], `Duplicate subagent id: ${id}`);
    if (names.has(caselessName)) report([place, "name"], `Duplicate subagent name: ${name}`);
    ids.add(caselessId);
    names.add(caselessName);
  });
}

/** The draw settings that count: a member that changes the work never does so several times over. */
export function activeSubagentDraw({
  agentMode = "standard",
  draw,
}: Partial<Pick<SubagentDefinition, "agentMode" | "draw">>): SubagentDrawSettings | undefined {
  return agentMode !== "standard" && draw?.enabled ? draw : undefined;
}

/** The models that a team needs besides its parent agent's. */
export function subagentCustomModelIds(members: readonly SubagentDefinition[]): readonly string[] {
  const choices = members.flatMap((member) => {
    const draw = activeSubagentDraw(member);
    return draw?.selection === "auto" ? [member, draw.evaluator] : [member];
  });
  const modelIds = choices.flatMap(({ modelMode, modelId }) =>
    modelMode === "custom" && modelId !== undefined ? [modelId] : [],
  );
  return [...new Set(modelIds)];
}

/** Whether a member may search the web in a run whose parent agent may or may not. */
export function subagentWebSearchAllowed(
  mode: SubagentWebSearchMode | undefined,
  parentMay: boolean,
): boolean {
  return mode === "on" || (mode !== "off" && parentMay);
}

/** Whether some member searches the web even when the parent agent doesn't. */
export function subagentsNeedWebSearch(members: readonly SubagentDefinition[] = []): boolean {
  return members.some(
    ({ webSearchMode, enabled, agentMode }) =>
      webSearchMode === "on" && enabled && agentMode !== "pure-bare",
  );
}

/** The stored form of a mode: "inherit" is stored as absent. */
export function savedSubagentWebSearchMode(
  mode: SubagentWebSearchMode | undefined,
): "on" | "off" | undefined {
  return mode === "inherit" ? undefined : mode;
}

export function withSubagentWebSearchMode(
  { webSearchMode: _former, ...member }: SubagentDefinition,
  mode: SubagentWebSearchMode | undefined,
): SubagentDefinition {
  const saved = savedSubagentWebSearchMode(mode);
  return saved === undefined ? member : { ...member, webSearchMode: saved };
}
