/*
 * Assembles the system prompt of a writing run from fixed texts, the run's tools and its approval
 * mode. For a short story or script, buildWritingAgentPromptLayers makes the layers, and those
 * that are not null are joined by blank lines. A novel takes a shorter path: its profile, adjusted
 * to the number of tools, and then the approval boundary.
 */
import {
  toolsAreSupportedByProfile,
  writingAgentProfileForWorkspace,
} from "@/domain/agent/profiles";
import type { WritingAgentToolName } from "@/domain/agent/tools/names";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import { renderApprovalContract, type WriteApprovalMode, writeApprovalBoundary } from "./approval";
import {
  PLATFORM_SAFETY_V1,
  SCRIPT_PROFILE_V1,
  SCRIPT_SCREENPLAY_FORMAT_REQUIREMENTS_V1,
  SHORT_PROFILE_V1,
  WRITING_BASE_V1,
} from "./book-profiles";
import { type BookPromptSnapshot, renderBookRuntimeSystemRequirements } from "./book-snapshot";
import { LONG_NINE_TOOLS_SENTENCE, LONG_PROFILE_V1 } from "./long-profile";
import {
  type ToolDescriptionOptions,
  writingAgentTargetContract,
  writingAgentToolDescription,
} from "./tool-catalog";

export interface WritingAgentPromptInput {
  readonly agentId: WorkspaceType;
  readonly tools: readonly WritingAgentToolName[];
  readonly approvalMode: WriteApprovalMode;
  readonly bookRuntime?: BookPromptSnapshot | undefined;
  /** The author's own preferences, in free text. */
  readonly customSoftProfile?: string;
}

/** In the order of the prompt; null is a layer that this run lacks. */
export interface WritingAgentPromptLayers {
  readonly platformSafety: string;
  readonly writingBase: string;
  readonly builtinProfile: string;
  readonly customSoftProfile: string | null;
  readonly runtimeWorkspaceRequirements: string | null;
  readonly runtimeToolContract: string;
  readonly approvalContract: string;
  readonly finalHardRequirements: string | null;
}

export function renderWritingAgentSystemPrompt(input: WritingAgentPromptInput): string {
  // This path reads neither bookRuntime nor customSoftProfile, and does not go through
  // buildRuntimeToolContract.
  if (input.agentId === "long") {
    const profile = longProfile(
      input.tools,
      "Use only the tools that are actually available in this round.",
    );
    return `${profile}\n\n${writeApprovalBoundary(input.approvalMode)}`;
  }
  // Object.values follows the order in which the returned literal writes its keys, so moving a key
  // there moves its layer in the prompt.
  const layers = Object.values(buildWritingAgentPromptLayers(input));
  return layers.filter((layer) => layer !== null).join("\n\n");
}

export function buildWritingAgentPromptLayers(
  input: WritingAgentPromptInput,
): WritingAgentPromptLayers {
  const { agentId, tools, bookRuntime } = input;
  // Preferences of nothing but spaces trim to an empty text and give null, so no bare heading
  // appears.
  const preferences = input.customSoftProfile?.trim();
  return {
    platformSafety: PLATFORM_SAFETY_V1,
    writingBase: WRITING_BASE_V1,
    builtinProfile: builtinProfile(input),
    customSoftProfile: preferences ? `【可定制创作偏好 · 软约束】\n${preferences}` : null,
    runtimeWorkspaceRequirements: bookRuntime
      ? renderBookRuntimeSystemRequirements(bookRuntime)
      : null,
    runtimeToolContract: buildRuntimeToolContract(agentId, tools, bookRuntime),
    approvalContract: renderApprovalContract(input.approvalMode),
    finalHardRequirements: agentId === "script" ? SCRIPT_SCREENPLAY_FORMAT_REQUIREMENTS_V1 : null,
  };
}

/**
 * A missing bookRuntime arrives as undefined and becomes the empty options, which describe
 * characters in the text format.
 */
export function buildRuntimeToolContract(
  agentId: WorkspaceType,
  tools: readonly WritingAgentToolName[],
  options: ToolDescriptionOptions = {},
): string {
  if (!toolsAreSupportedByProfile(writingAgentProfileForWorkspace(agentId), tools)) {
    throw new Error("Runtime tools must be unique and supported by the selected profile.");
  }
  // No tools join to an empty text, and the fallback sentence below then takes the place of the
  // list.
  const toolLines = tools.map(
    (tool) => `- ${tool}：${writingAgentToolDescription(agentId, tool, options)}`,
  );
  return [
    "【本轮实际工具契约 · v1】",
    writingAgentTargetContract(agentId),
    toolLines.join("\n") || "本轮没有装配领域工具；只能提供文本建议，不能伪造读取或写回。",
    "本提示各处都没有列出的工具，在本轮不存在。工具结果中的提案仍不是作品事实。",
  ].join("\n");
}

function builtinProfile({ agentId, tools }: WritingAgentPromptInput): string {
  if (agentId === "long") {
    // The wording points below because the layered prompt has a tool contract after the profile.
    // The direct path for novels has none, so it passes another sentence.
    return longProfile(tools, "Use only the tools enabled in the runtime tool contract below.");
  }
  return agentId === "script" ? SCRIPT_PROFILE_V1 : SHORT_PROFILE_V1;
}

function longProfile(tools: readonly WritingAgentToolName[], otherToolsSentence: string): string {
  // Nine is the count that the replaced sentence states, and only the length is compared.
  if (tools.length === 9) return LONG_PROFILE_V1;
  // The function form inserts the sentence literally. In a plain string, a $ sequence would be
  // read as a replacement pattern.
  return LONG_PROFILE_V1.replace(LONG_NINE_TOOLS_SENTENCE, () => otherToolsSentence);
}
