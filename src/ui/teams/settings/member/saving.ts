/*
 * Brings a member's draft into its stored form and tells whether a draft differs from an earlier
 * member. For saving, model choices are checked first, then the draw settings are reduced and the
 * schema parses the result, which ends in either a member or one message. For comparing, each
 * member becomes an array of the values that have an effect, and the arrays are compared as JSON.
 * The reduction of the draw uses such arrays as well, to recognise settings that equal the
 * defaults.
 */
import { safeParse, type ValidationIssue } from "@/domain/core/schema";
import type { CustomModelConfig } from "@/domain/models/settings";
import {
  DEFAULT_SUBAGENT_DRAW_EVALUATOR_PROMPT,
  type SubagentDrawEvaluator,
  type SubagentDrawSettings,
} from "@/domain/teams/draw-settings";
import {
  activeSubagentDraw,
  ShortAgentSubagentDefinitionSchema,
  type SubagentDefinition,
  savedSubagentWebSearchMode,
  withSubagentWebSearchMode,
} from "@/domain/teams/members";
import type { ModelChoice } from "@/domain/teams/model-choice";
import { DEFAULT_DRAW, withDraw } from "./draw-changes";
import { modelChoiceProblem } from "./model-changes";

export type PreparedMember =
  | { readonly ok: true; readonly member: SubagentDefinition }
  | { readonly ok: false; readonly message: string };

/** The draft in its stored form, or the first reason why it can't be stored. */
export function prepareMemberSave(
  draft: SubagentDefinition,
  models: readonly CustomModelConfig[],
): PreparedMember {
  // The member's own model comes before the evaluator's, and ?? stops at the first message. Both
  // come before the schema, so an unknown model is reported ahead of an empty name.
  const message = modelChoiceProblem(draft, models) ?? evaluatorProblem(draft, models);
  if (message !== undefined) return { ok: false, message };
  // The draw is reduced before parsing, so the schema sees an evaluator without a model already
  // turned back to "inherit".
  const parsed = safeParse(ShortAgentSubagentDefinitionSchema, withSavedDraw(draft));
  if (!parsed.success) return { ok: false, message: issueText(parsed.error.issues[0]) };
  const member = parsed.output;
  return { ok: true, member: withSubagentWebSearchMode(member, member.webSearchMode) };
}

function evaluatorProblem(draft: SubagentDefinition, models: readonly CustomModelConfig[]) {
  // An evaluator's model matters just for an active draw with "auto" selection. In other cases an
  // unfinished evaluator doesn't block saving, and savedEvaluator makes it inherit.
  const draw = activeSubagentDraw(draft);
  return draw?.selection === "auto"
    ? modelChoiceProblem(draw.evaluator, models, "评估助手")
    : undefined;
}

/**
 * Keyed by the first step of an issue's path, so an empty name with the path ["name"] finds its
 * text.
 */
const EMPTY_FIELD_TEXTS = new Map<unknown, string>([
  ["name", "请填写成员名称。"],
  ["description", "请填写何时调用此成员。"],
  ["systemPrompt", "请填写职责与工作方法。"],
]);

/** The schema words only its own rules for the author. */
function issueText(issue: ValidationIssue | undefined): string {
  if (issue?.code === "custom") return issue.message;
  // This is false for another code and undefined for a field outside the map. Both fall through to
  // the general text below.
  const emptyField = issue?.code === "min_length" && EMPTY_FIELD_TEXTS.get(issue.path[0]);
  return emptyField || "请检查成员配置。";
}

export function withSavedDraw(member: SubagentDefinition): SubagentDefinition {
  return withDraw(member, savedSubagentDraw(member.draw));
}

/** Settings that were only switched on and off again are not stored. */
function savedSubagentDraw(
  draw: SubagentDrawSettings | undefined,
): SubagentDrawSettings | undefined {
  if (!draw) return undefined;
  const { enabled, countMode, count, selection, evaluator } = draw;
  // countMode is written just for "auto", so a missing mode and any other one are stored alike.
  const saved = {
    enabled,
    ...(countMode === "auto" && { countMode }),
    count,
    selection,
    evaluator: savedEvaluator(evaluator),
  };
  // An enabled draw can't match this, since enabled is part of the signature. A draw that is off
  // with a count of 5 doesn't match either when the default count differs, and is kept for later.
  const untouched = { ...DEFAULT_DRAW, enabled: false };
  return sameValues(drawSignature(saved), drawSignature(untouched)) ? undefined : saved;
}

function savedEvaluator(evaluator: SubagentDrawEvaluator): SubagentDrawEvaluator {
  const { modelMode, thinkingLevel, temperature } = evaluator;
  const prompt = evaluator.prompt?.trim();
  // Blank rules and a copy of the built-in prompt both count as no rules of one's own, whatever
  // space surrounds them.
  const rules = prompt && prompt !== DEFAULT_SUBAGENT_DRAW_EVALUATOR_PROMPT ? { prompt } : {};
  const modelId = evaluator.modelId?.trim();
  // "custom" without a model id can't be carried out, so it becomes "inherit". Level and
  // temperature go too, unlike in a member, which keeps its own model's settings while inheriting.
  if (modelMode !== "custom" || !modelId) return { ...rules, modelMode: "inherit" };
  return {
    ...rules,
    modelMode,
    modelId,
    ...(thinkingLevel !== undefined && { thinkingLevel }),
    ...(thinkingLevel === "off" && temperature !== undefined && { temperature }),
  };
}

/** Settings that a member keeps but doesn't use make no difference. */
export function memberDraftChanged(before: SubagentDefinition, after: SubagentDefinition): boolean {
  return !sameValues(signature(before), signature(after));
}

function signature(member: SubagentDefinition) {
  const { id, name, description, systemPrompt, enabled, agentMode, webSearchMode, draw } = member;
  // The web search mode is normalised here, but the draw is taken as it is. An untouched draw
  // therefore differs from none at all, unless withSavedDraw has removed it beforehand.
  return [
    [id, name, description, systemPrompt, enabled, agentMode],
    savedSubagentWebSearchMode(webSearchMode),
    modelSignature(member),
    draw && drawSignature(draw),
  ];
}

function drawSignature({ enabled, countMode, count, selection, evaluator }: SubagentDrawSettings) {
  return [
    enabled,
    countMode === "auto",
    count,
    selection,
    evaluator.prompt,
    modelSignature(evaluator),
  ];
}

function modelSignature({ modelMode, modelId, thinkingLevel, temperature }: ModelChoice) {
  // While a choice inherits, its kept model settings have no effect, so any two inheriting choices
  // compare equal.
  if (modelMode !== "custom") return null;
  // With "high", temperatures of 1 and 0.1 both give null here; with "off" they stay and make a
  // difference.
  return [modelId, thinkingLevel, thinkingLevel === "off" ? temperature : null];
}

function sameValues(one: readonly unknown[], other: readonly unknown[]): boolean {
  // Arrays have a fixed order, so the order of an object's keys can't matter. JSON writes
  // undefined in an array as null, which makes a missing value equal to null.
  return JSON.stringify(one) === JSON.stringify(other);
}
