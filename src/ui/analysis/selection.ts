/*
 * Holds the selection rules of the analysis setup as pure functions. The ticked presets decide how
 * many sources may be ticked, and that number goes to toggleId as its limit. The two block-reason
 * functions answer with the text to show, or null when nothing stands in the way.
 */
import {
  type AnalysisOutput,
  type AnalysisProfile,
  MAX_ANALYSIS_PROFILES,
  MAX_ANALYSIS_SOURCES,
} from "@/domain/analysis/records";

/**
 * One ticked "single" preset is enough to bring the limit down to 1, whatever else is ticked. Ids
 * without a profile are passed over, and an empty selection gives MAX_ANALYSIS_SOURCES.
 */
export function sourceLimitFor(
  profiles: readonly AnalysisProfile[],
  selectedIds: readonly string[],
): number {
  const selected = profiles.filter(({ id }) => selectedIds.includes(id));
  return selected.some(({ selectionMode }) => selectionMode === "single")
    ? 1
    : MAX_ANALYSIS_SOURCES;
}

/** With a limit of 1 the tick moves; at any other limit a further tick is ignored. */
export function toggleId(ids: readonly string[], id: string, limit: number): readonly string[] {
  // Comes before the limit checks, so a ticked id can be unticked even when the selection is full.
  if (ids.includes(id)) return withoutId(ids, id);
  if (limit === 1) return [id];
  // A full selection returns the same array, so a React state set to it does not change: ["a",
  // "b"] with "c" and limit 2 stays as it is.
  return ids.length >= limit ? ids : [...ids, id];
}

export function withoutId(ids: readonly string[], id: string): readonly string[] {
  return ids.filter((other) => other !== id);
}

/** Why a preset that is not ticked can't be ticked now. */
export function profileBlockReason(
  { selectionMode }: AnalysisProfile,
  profileCount: number,
  sourceCount: number,
): string | null {
  // The full selection is reported first, even if the source count would block the preset too.
  if (profileCount >= MAX_ANALYSIS_PROFILES) return `最多同时选择 ${MAX_ANALYSIS_PROFILES} 个预设`;
  if (selectionMode === "single" && sourceCount > 1) {
    return `单本预设，当前已选 ${sourceCount} 本短篇`;
  }
  return null;
}

/**
 * Names the first thing missing, in the order models, chosen model, sources, presets, so the user
 * gets one step at a time.
 */
export function runBlockReason(choice: {
  readonly hasModels: boolean;
  readonly modelReady: boolean;
  readonly sourceCount: number;
  readonly profileCount: number;
}): string | null {
  if (!choice.hasModels) return "请先在设置中添加模型";
  if (!choice.modelReady) return "请选择分析模型";
  if (choice.sourceCount === 0) return "请选择要分析的短篇";
  return choice.profileCount === 0 ? "请至少选择一个分析预设" : null;
}

const OUTPUT_LABELS = { plot: "剧情素材", character: "人物素材", style: "文风技能" } as const;

export function outputLabel({ kind }: AnalysisOutput): string {
  return OUTPUT_LABELS[kind];
}
