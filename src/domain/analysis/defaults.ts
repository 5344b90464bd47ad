/*
 * Supplies the presets and the empty state that new analysis data starts from. Each preset joins a
 * prompt to the kind of library and the stage for its results.
 */
import { CHARACTER_PROMPT } from "./prompts/character";
import { PLOT_STRUCTURE_PROMPT } from "./prompts/plot-structure";
import { STYLE_PROMPT } from "./prompts/style";
import type { AnalysisData, AnalysisProfile } from "./records";

/** New data starts with these. From then on the stored copies run, and the author may edit them. */
export const DEFAULT_ANALYSIS_PROFILES: readonly AnalysisProfile[] = [
  {
    id: "plot-structure",
    name: "剧情结构",
    description: "逆向拆解短篇核心梗、情绪曲线与可复用剧情蓝图。",
    systemPrompt: PLOT_STRUCTURE_PROMPT,
    selectionMode: "single",
    output: { domain: "material", kind: "plot", stageId: "pacing" },
  },
  {
    id: "character",
    name: "人物",
    description: "逆向拆解短篇人物的欲望、恐惧、关系压制与情绪反噬。",
    systemPrompt: CHARACTER_PROMPT,
    selectionMode: "single",
    output: { domain: "material", kind: "character", stageId: "character" },
  },
  {
    id: "style",
    name: "文风",
    description: "逆向提取短篇语言指纹、情绪节奏与可复用文风技能。",
    systemPrompt: STYLE_PROMPT,
    selectionMode: "single",
    output: { domain: "skill", kind: "style", stageId: "expert_section_writer" },
  },
];

/**
 * The presets must be there from the start, because analysisDataSchema refuses data without a
 * profile. The array is shared and not copied, so a change must build a new one and leave this one
 * alone.
 */
export function emptyAnalysisData(): AnalysisData {
  return { schemaVersion: 1, sources: [], profiles: DEFAULT_ANALYSIS_PROFILES, results: [] };
}
