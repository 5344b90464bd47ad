/*
 * Loads, changes and tests the web search settings and turns each result or failure into an
 * outcome. Changes share one path that marks them as pending and shows the view the service
 * returns. A counter shared by loads and changes keeps a slow load from covering newer settings.
 */
import { failed, type Outcome } from "@/application/outcome";
import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import { toAppError } from "@/domain/core/app-error";
import type { WebSearchKeyImportOffer } from "@/domain/web-search/key-import";
import type { WebSearchProviderId } from "@/domain/web-search/providers";
import type { WebSearchTestRequest, WebSearchTestResult } from "@/domain/web-search/results";
import {
  isWebSearchUsable,
  type WebSearchSettingsInput,
  type WebSearchSettingsState,
  type WebSearchSettingsView,
} from "@/domain/web-search/settings";

/** None of these rejects or sets `lastError`. They touch no work, so they pass no gate. */
export interface WebSearchActions {
  load(): Promise<Outcome>;
  save(input: WebSearchSettingsInput): Promise<Outcome>;
  resetCorrupt(): Promise<Outcome>;
  importKey(providerId: WebSearchProviderId, modelId: string): Promise<Outcome>;
  /** Shows the new value at once, and the stored one again when saving fails. */
  setEnabled(enabled: boolean): Promise<Outcome>;
  test(request: WebSearchTestRequest): Promise<Outcome<WebSearchTestResult>>;
  listCandidates(providerId: WebSearchProviderId): Promise<Outcome<WebSearchKeyImportOffer>>;
}

interface WebSearchActionsOptions {
  readonly store: StoreAccess;
  readonly service: Pick<QuillmereService, "webSearch">;
}

const UNAVAILABLE = failed({ code: "configuration", message: "联网搜索设置不可用。" });

export function createWebSearchActions({
  store: { get, set },
  service: { webSearch },
}: WebSearchActionsOptions): WebSearchActions {
  /** Raised when a change starts and when it ends: a load from before either is out of date. */
  let generation = 0;
  // A count, not a flag, since changes may overlap: when the first of two ends, 1 is left and the
  // settings stay pending.
  let changesInFlight = 0;

  function show(state: WebSearchSettingsState): void {
    const webSearchUsable = state.status === "ready" && isWebSearchUsable(state.view);
    // Both fields are set in one step, so the usable flag can't lag behind the settings it is
    // worked out from.
    set({ webSearchSettings: state, webSearchUsable });
  }

  function load(): Promise<Outcome> {
    const startedAt = generation;
    return outcomeOf(
      webSearch.getSettings().then((state) => {
        // A load that began at 0 finds 1 here once a change has started. Its result is dropped,
        // though the outcome is still "done".
        if (generation === startedAt) show(state);
      }),
    );
  }

  async function change(saving: Promise<WebSearchSettingsView>): Promise<Outcome> {
    generation += 1;
    changesInFlight += 1;
    set({ webSearchPending: true });
    // This never rejects, so the lines below also run after a failed save and the pending mark
    // can't get stuck.
    const outcome = await outcomeOf(saving.then((view) => show({ status: "ready", view })));
    // A load begun during the save may have read the settings from before it, so it is made out of
    // date as well.
    generation += 1;
    changesInFlight -= 1;
    set({ webSearchPending: changesInFlight > 0 });
    return outcome;
  }

  return {
    load,
    save: (input) => change(webSearch.saveSettings(input)),
    resetCorrupt: () => change(webSearch.resetCorrupt()),
    importKey: (providerId, modelId) => change(webSearch.importKey(providerId, modelId)),

    async setEnabled(enabled) {
      const before = get().webSearchSettings;
      if (before?.status !== "ready") return UNAVAILABLE;
      show({ status: "ready", view: { ...before.view, enabled } });
      const outcome = await change(webSearch.setEnabled(enabled));
      // The load comes after the change has raised the counter for the last time, so its result
      // counts unless another change has begun. Only if it fails too is the remembered state
      // shown.
      if (outcome.status === "failed" && (await load()).status === "failed") show(before);
      return outcome;
    },

    test: (request) => outcomeOf(webSearch.test(request)),
    listCandidates: (providerId) => outcomeOf(webSearch.listKeyImportCandidates(providerId)),
  };
}

function outcomeOf<T>(task: Promise<T>): Promise<Outcome<T>> {
  // An error thrown while a result is being shown ends up here as well, as it is part of the task.
  return task.then(
    (value) => ({ status: "done", value }),
    (failure) => failed(toAppError(failure)),
  );
}
