// Changes of a member's draw settings while they are edited. See `saving.ts` for their stored form.
import {
  SUBAGENT_DRAW_MAX_COUNT,
  SUBAGENT_DRAW_MIN_COUNT,
} from "@/domain/conversation/replies/subagent-events";
import {
  DEFAULT_SUBAGENT_DRAW_EVALUATOR_PROMPT,
  type SubagentDrawSettings as Draw,
  SUBAGENT_DRAW_DEFAULT_COUNT,
  type SubagentDrawEvaluator,
} from "@/domain/teams/draw-settings";
import { activeSubagentDraw, type SubagentDefinition } from "@/domain/teams/members";
import type { SubagentAgentMode } from "./labels";

/**
 * Used when drawing is first switched on. The evaluator has no `prompt`, which stands for the
 * default rules.
 */
export const DEFAULT_DRAW: Draw = {
  enabled: true,
  count: SUBAGENT_DRAW_DEFAULT_COUNT,
  selection: "manual",
  evaluator: { modelMode: "inherit" },
};

/**
 * Settings can be present and still not apply in this agent mode, so presence alone does not count
 * as on.
 */
export function drawSwitchOn(agentMode: SubagentAgentMode, draw: Draw | undefined): boolean {
  return draw !== undefined && activeSubagentDraw({ agentMode, draw }) !== undefined;
}

/**
 * Switching off keeps the count and the evaluator for the next time. Without settings, switching
 * off creates none.
 */
export function withDrawEnabled(draw: Draw | undefined, enabled: boolean): Draw | undefined {
  if (draw) return { ...draw, enabled };
  return enabled ? DEFAULT_DRAW : undefined;
}

export function withDrawCount(draw: Draw, count: number): Draw {
  // Rounds before clamping, so 2.6 becomes 3 and is then held within the limits.
  const atLeast = Math.max(SUBAGENT_DRAW_MIN_COUNT, Math.round(count));
  return { ...draw, count: Math.min(SUBAGENT_DRAW_MAX_COUNT, atLeast) };
}

/**
 * "fixed" is stored as a missing `countMode`. The count survives "auto" and is back on return.
 */
export function withDrawCountMode({ countMode: _, ...draw }: Draw, mode: "fixed" | "auto"): Draw {
  return mode === "auto" ? { ...draw, countMode: mode } : draw;
}

export function withDrawSelection(draw: Draw, selection: Draw["selection"]): Draw {
  return { ...draw, selection };
}

export function withEvaluator(draw: Draw, evaluator: SubagentDrawEvaluator): Draw {
  return { ...draw, evaluator };
}

export function evaluatorPromptText({ evaluator }: Draw): string {
  return evaluator.prompt ?? DEFAULT_SUBAGENT_DRAW_EVALUATOR_PROMPT;
}

/**
 * Trimmed, so a stray newline at the end does not count as customized.
 */
export function evaluatorPromptCustomized(draw: Draw): boolean {
  return evaluatorPromptText(draw).trim() !== DEFAULT_SUBAGENT_DRAW_EVALUATOR_PROMPT;
}

export function withEvaluatorPrompt(draw: Draw, prompt: string): Draw {
  return withEvaluator(draw, { ...draw.evaluator, prompt });
}

/**
 * Drops the key instead of storing the default text, so `evaluatorPromptText` falls back to the
 * default.
 */
export function withDefaultEvaluatorPrompt(draw: Draw): Draw {
  const { prompt: _, ...evaluator } = draw.evaluator;
  return withEvaluator(draw, evaluator);
}

/**
 * Leaves no `draw` key behind when there are no settings.
 */
export function withDraw(
  { draw: _, ...member }: SubagentDefinition,
  draw: Draw | undefined,
): SubagentDefinition {
  return draw ? { ...member, draw } : member;
}
