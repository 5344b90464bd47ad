/*
 * Works out how full one model's context is in the open conversation. The latest reading for that
 * model, its configuration and the author's token budget go into a single measurement, which the
 * ring, the labels and the sheet all read.
 */
import { openConversation } from "@/application/conversation/open-chat";
import type { AppState } from "@/application/state";
import { latestHistoryOmission } from "@/domain/conversation/compaction/notices";
import {
  type ContextUsageMeasurement,
  latestModelContextTokens,
  measureContextUsage,
} from "@/domain/models/context-usage";
import type { CustomModelConfig } from "@/domain/models/settings";
import { useAppStore } from "@/ui/app-store";

export interface ContextUsage {
  /** The author's preference. */
  readonly visible: boolean;
  /**
   * Undefined when no configured model has the id.
   */
  readonly model: CustomModelConfig | undefined;
  readonly measurement: ContextUsageMeasurement;
  /** Says how many earlier turns the last request left out. */
  readonly omission: string | null;
}

const CONTEXT_USAGE_TOOLBAR_MIN_WIDTH = 340;

/** How full the model's context was. It selects plain values, which streaming text leaves alone. */
export function useContextUsage(modelId: string): ContextUsage {
  // Used by two selectors that each take one field. Selecting the whole reading would cause a
  // render whenever it is a new object, even with equal values.
  const readingOf = (app: AppState) =>
    latestModelContextTokens(openConversation(app).messages, modelId);
  const visible = useAppStore((app) => app.preferences.showContextUsage);
  const budgetTokens = useAppStore((app) => app.preferences.contextCompaction.budgetTokens);
  const model = useAppStore((app) => app.modelSettings.models.find(({ id }) => id === modelId));
  const tokens = useAppStore((app) => readingOf(app)?.tokens);
  const source = useAppStore((app) => readingOf(app)?.source);
  const omission = useAppStore((app) => latestHistoryOmission(openConversation(app).messages));
  // A count of 0 is treated as no reading, so the usage then counts as not yet measured.
  const reading = tokens && source ? { tokens, source } : undefined;
  const measurement = measureContextUsage({ model, budgetTokens, reading });
  return { visible, model, measurement, omission };
}

/**
 * Larger text needs more room, so the width is divided by the font scale; a scale below 1 counts
 * as 1. A width of 360 fits at scale 1, but at 1.2 it counts as 300 and does not.
 */
export function contextUsageFitsToolbar(width: number, fontScale: number): boolean {
  return width / Math.max(1, fontScale) >= CONTEXT_USAGE_TOOLBAR_MIN_WIDTH;
}
