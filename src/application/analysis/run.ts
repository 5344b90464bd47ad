/*
 * Runs the chosen presets over the chosen sources as one agent run, with a progress row for each
 * preset in the store. `run` first makes a plan, which may refuse, and then hands the coordinator
 * an `AnalysisRun` that takes one preset at a time. A delivered result goes into the store and the
 * repository at once, before the next preset starts. Failures and stops become the end status of a
 * row, and the rows and the returned value decide how the whole run is reported. One abort signal
 * serves all presets of a run.
 */
import { isBlocked } from "@/application/busy-flags";
import type { Outcome } from "@/application/outcome";
import type { AgentExecutionCoordinator } from "@/application/runs/execution/coordinator";
import type { AppState } from "@/application/state";
import type { AgentRunSettings } from "@/domain/agent/run-request";
import { defaultAgentRunSettings } from "@/domain/agent/run-settings";
import { assertAnalysisBudget } from "@/domain/analysis/budget";
import {
  type AnalysisProfile,
  type AnalysisSource,
  MAX_ANALYSIS_PROFILES,
} from "@/domain/analysis/records";
import { QuillmereError, toAppError } from "@/domain/core/app-error";
import { resolveModelCapabilities } from "@/domain/models/capabilities";
import { type CustomModelConfig, isSelectableModel } from "@/domain/models/settings";
import type { ExecutionResult } from "@/platform/platform";
import { type AnalysisContext, showAndCommit } from "./context";
import type { AnalysisTask } from "./state";

export interface AnalysisRunActions {
  /** Runs the presets one after another, as the app's one agent run. True when all completed. */
  run(
    sourceIds: readonly string[],
    profileIds: readonly string[],
    modelId: string,
    settings?: AgentRunSettings,
  ): Promise<boolean>;
  /** Results that have arrived stay. */
  stop(): void;
}

/** Sources and presets are in stored order. */
interface AnalysisPlan {
  readonly sources: readonly AnalysisSource[];
  readonly profiles: readonly AnalysisProfile[];
  readonly model: CustomModelConfig;
  readonly settings: AgentRunSettings;
}

type TaskProgress = Omit<AnalysisTask, "profileId">;

const WAITING: TaskProgress = { status: "waiting", message: "等待分析" };
const PREPARING: TaskProgress = { status: "running", message: "正在准备完整短篇…" };
const COMPLETE: TaskProgress = { status: "complete", message: "分析完成，待确认保存" };
const CANCELLED: TaskProgress = { status: "cancelled", message: "已停止" };

export function createAnalysisRunActions(
  context: AnalysisContext,
  execution: AgentExecutionCoordinator,
): AnalysisRunActions {
  const { store, gate, createId } = context;
  /** Stopping one that has ended changes nothing. */
  let latest: AnalysisRun | undefined;

  async function run(...choice: Parameters<AnalysisRunActions["run"]>): Promise<boolean> {
    const state = store.get();
    if (!state.shortAnalysisLoaded || isBlocked(state, "analysis-run")) return false;
    try {
      // `planRun` throws before the assignment, so after a refusal `latest` is still the earlier
      // run.
      latest = new AnalysisRun(context, createId(), planRun(state, ...choice));
    } catch (refusal) {
      store.set({ shortAnalysisError: toAppError(refusal) });
      return false;
    }
    const analysis = latest;
    const outcome = await gate.whileAnalysisBusy(() => {
      // `show` ignores a run that isn't `activeRunId`, so the run has to begin before its first
      // preset reports.
      gate.beginRun(analysis.runId);
      analysis.showForAll(WAITING);
      return execution.run({
        runId: analysis.runId,
        // A preset that fails makes the value false, not the outcome a failure: the work itself
        // ends as done.
        work: async () => ({ status: "done", value: await analysis.analyzeAll() }),
        // Rows left waiting would show a run that nothing can stop.
        startFailed: () =>
          analysis.showForAll({ status: "failed", message: store.get().lastError?.message ?? "" }),
        stop: () => analysis.stop(),
        status: () => "running",
        result: executionResult,
        recordInterruption: async () => {}, // each result is stored as it arrives
      });
    });
    return outcome.status === "done" && outcome.value;
  }

  return { run, stop: () => latest?.stop() };
}

/** Refuses the whole run, before any request, if one of its presets can't be run. */
function planRun(
  { shortAnalysisData: data, modelSettings }: AppState,
  ...[sourceIds, profileIds, modelId, settings]: Parameters<AnalysisRunActions["run"]>
): AnalysisPlan {
  const model = modelSettings.models.find((one) => one.id === modelId && isSelectableModel(one));
  const sources = chosenAmong(data.sources, sourceIds);
  const profiles = chosenAmong(data.profiles, profileIds);
  if (!model || !sources || !profiles || profiles.length > MAX_ANALYSIS_PROFILES) {
    throw new QuillmereError("configuration", "请选择模型、短篇和 1–6 个预设。");
  }
  const capabilities = resolveModelCapabilities(model);
  for (const profile of profiles) assertAnalysisBudget(sources, profile, capabilities);
  return { sources, profiles, model, settings: settings ?? defaultAgentRunSettings(model) };
}

/** Null for no ids, or for an unknown or a repeated one. */
function chosenAmong<T extends { readonly id: string }>(
  stored: readonly T[],
  ids: readonly string[],
): readonly T[] | null {
  // The result follows the stored order: of stored a, b, c, the ids c, a give a, c. A repeated a,
  // a finds one item for two ids, and an unknown id finds none, so the lengths differ.
  const chosen = stored.filter(({ id }) => ids.includes(id));
  return chosen.length > 0 && chosen.length === ids.length ? chosen : null;
}

function executionResult(state: AppState, outcome: Outcome<boolean>): ExecutionResult {
  // Looked at first, because a stopped run also ends as done with the value false, which would
  // read as failed.
  if (state.shortAnalysisTasks.some(({ status }) => status === "cancelled")) return "cancelled";
  // Results wait for the author to save them.
  return outcome.status === "done" && outcome.value ? "needs-attention" : "failed";
}

/** One run, and its task rows. */
class AnalysisRun {
  private readonly controller = new AbortController();

  constructor(
    private readonly context: AnalysisContext,
    readonly runId: string,
    private readonly plan: AnalysisPlan,
  ) {}

  /** A preset that fails does not keep the later ones from running. */
  async analyzeAll(): Promise<boolean> {
    let allComplete = true;
    for (const profile of this.plan.profiles) {
      // Once the run is stopped, a rejection counts as cancelled and sets no error, whatever its
      // cause.
      const end = await this.analyze(profile).catch((failure) =>
        this.controller.signal.aborted ? CANCELLED : this.reportFailure(failure),
      );
      this.show(profile, end);
      // Stays false after the first preset that doesn't complete: complete, failed, complete gives
      // false, though all three have run.
      allComplete &&= end.status === "complete";
    }
    return allComplete;
  }

  stop(): void {
    this.controller.abort();
  }

  showForAll(progress: TaskProgress): void {
    const tasks = this.plan.profiles.map(({ id }) => ({ profileId: id, ...progress }));
    this.context.store.set({ shortAnalysisTasks: tasks });
  }

  private async analyze(profile: AnalysisProfile): Promise<TaskProgress> {
    const { context, runId } = this;
    const { store, service, createId, now } = context;
    const { sources, model, settings } = this.plan;
    const { signal } = this.controller;
    // The loop goes on after a stop, so each remaining preset passes here and its row ends as
    // cancelled, not waiting, with no request made.
    if (signal.aborted) return CANCELLED;
    this.show(profile, PREPARING);
    const result = await service.shortAnalysis.analyze(
      { runId, sources, profile, model, settings },
      signal,
      (message) => this.show(profile, { message }),
    );
    // A result that arrives in spite of the stop is dropped here, before it is stored.
    if (signal.aborted) return CANCELLED;
    // The record carries the titles and the preset itself, so it stays complete when a source is
    // removed or the presets change; saving it to a library reads `profile.output`.
    const sourceTitles = sources.map(({ title }) => title);
    const record = {
      id: createId(),
      profile,
      sourceTitles,
      result,
      createdAt: now(),
      saved: false,
    };
    // Reported even after a stop: the result is listed, but the next start would not find it.
    return showAndCommit(context, [...store.get().shortAnalysisData.results, record]).then(
      () => COMPLETE,
      (failure) => this.reportFailure(failure),
    );
  }

  /**
   * Each row keeps its own message, while `shortAnalysisError` holds just the latest failure.
   */
  private reportFailure(failure: unknown): TaskProgress {
    const error = toAppError(failure);
    this.context.store.set({ shortAnalysisError: error });
    return { status: "failed", message: error.message };
  }

  private show({ id }: AnalysisProfile, progress: Partial<TaskProgress>): void {
    const { get, set } = this.context.store;
    // A message that comes late, after this run has ended, would otherwise land in the rows of the
    // next run, which may have the same preset ids.
    if (get().activeRunId !== this.runId) return;
    set({
      shortAnalysisTasks: get().shortAnalysisTasks.map((task) =>
        task.profileId === id ? { ...task, ...progress } : task,
      ),
    });
  }
}
