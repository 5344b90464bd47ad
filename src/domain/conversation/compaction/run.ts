/*
 * Puts together what a run needs to compact its context: the settings, the source messages and, if
 * one was chosen, either the summary model or a flag that the choice could not be used.
 */
import type { ContextCompactionRun } from "@/domain/agent/run-request";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { isModelReady } from "@/domain/models/readiness";
import type { CustomModelConfig } from "@/domain/models/settings";
import type { ContextCompactionSettings } from "./context-compaction";

/** Without a usable summary model, the run's own model writes the summaries. */
export function resolveContextCompactionRun(
  settings: ContextCompactionSettings,
  sourceMessages: readonly ChatMessage[],
  models: readonly CustomModelConfig[],
  hasKeyByModelId: Readonly<Record<string, boolean>>,
): ContextCompactionRun {
  const run = { settings, sourceMessages };
  // No choice is not a fallback, so the flag stays unset.
  if (settings.summaryModelId === undefined) return run;
  const summaryModel = models.find(({ id }) => id === settings.summaryModelId);
  // A model without an entry in the key map counts as having no key. A deleted model and one that
  // is not ready end in the same flag.
  return summaryModel && isModelReady(summaryModel, hasKeyByModelId[summaryModel.id] === true)
    ? { ...run, summaryModel }
    : { ...run, summaryModelFallback: true };
}
