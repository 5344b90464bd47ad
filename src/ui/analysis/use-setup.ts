/*
 * Keeps the ticked sources, the ticked presets and the model choice in local state, and joins them
 * with what the store knows about profiles and running work. From these it derives the source
 * limit and the hint on each render, so neither can get out of step with the selection.
 */
import { useState } from "react";
import { isAnalysisRunning } from "@/application/analysis/state";
import { isAnalysisBlocked } from "@/application/busy-flags";
import { MAX_ANALYSIS_PROFILES } from "@/domain/analysis/records";
import { useAppStore } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { type AnalysisModelChoice, useAnalysisModel } from "./run/use-model";
import { runBlockReason, sourceLimitFor, toggleId, withoutId } from "./selection";

/** What the author has chosen during this visit, and starting and stopping a run with it. */
export function useAnalysisSetup() {
  const { showSuccess } = useAppToast();
  const actions = useAppStore((app) => app.shortAnalysisActions);
  const profiles = useAppStore((app) => app.shortAnalysisData.profiles);
  const defaultModelId = useAppStore((app) => app.modelSettings.defaultModelId);
  const running = useAppStore(isAnalysisRunning);
  // Becomes a hint only while no analysis is running; otherwise the hint is the reason computed
  // below.
  const blocked = useAppStore(isAnalysisBlocked);
  const [sourceIds, setSourceIds] = useState<readonly string[]>([]);
  // If no profile has this id, the filter below drops it and the selection starts empty.
  const [tickedProfileIds, setTickedProfileIds] = useState<readonly string[]>(["plot-structure"]);
  // The default model is read at the first render only; a later change of the default does not
  // alter the choice.
  const [choice, setChoice] = useState<AnalysisModelChoice>({ modelId: defaultModelId ?? "" });
  const [stopRequested, setStopRequested] = useState(false);
  const { models, model, settings } = useAnalysisModel(choice);

  // A deleted preset leaves the selection.
  const profileIds = tickedProfileIds.filter((id) => profiles.some((one) => one.id === id));
  const sourceLimit = sourceLimitFor(profiles, profileIds);
  const reason = runBlockReason({
    hasModels: models.length > 0,
    modelReady: model !== undefined,
    sourceCount: sourceIds.length,
    profileCount: profileIds.length,
  });

  // Runs the preset ids it is given, not necessarily the ticked ones. The success message appears
  // only if the run reports that it was completed.
  async function start(ids: readonly string[]) {
    if (!model) return;
    // Without this reset, a stop from an earlier run would make the new one show as stopping at
    // once.
    setStopRequested(false);
    const complete = await actions.run(sourceIds, ids, model.id, settings);
    if (complete) showSuccess("分析完成，结果待确认保存");
  }

  function stop() {
    setStopRequested(true);
    actions.stop();
  }

  return {
    sourceIds,
    sourceLimit,
    profileIds,
    choice,
    hint: blocked && !running ? "其他智能体或同步正在进行，结束后再开始分析" : reason,
    running,
    stopping: stopRequested && running,
    toggleSource: (id: string) => setSourceIds(toggleId(sourceIds, id, sourceLimit)),
    // Works on the latest state, unlike the toggles, because a removal is reported after an
    // `await`, when the `sourceIds` of the calling render may be out of date.
    dropSource: (id: string) => setSourceIds((ids) => withoutId(ids, id)),
    // Starts from the filtered ids, so a deleted preset takes up no place under the limit.
    toggleProfile: (id: string) =>
      setTickedProfileIds(toggleId(profileIds, id, MAX_ANALYSIS_PROFILES)),
    setChoice,
    start,
    stop,
  };
}
