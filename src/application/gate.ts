import { type AppError, toAppError } from "@/domain/core/app-error";
import { type Activity, isBlocked } from "./busy-flags";
import { BUSY, failed, type Outcome } from "./outcome";
import type { WorkspacePersistence } from "./saving/workspace-persistence";
import type { ObservableStore } from "./state";
import type { WorkspaceReload } from "./workspace/reload";

/**
 * Every change of the workspace passes here, so that no two overlap and none overwrites unsaved
 * text. A refusal changes nothing; a failure is returned and also shown as `lastError`.
 */
export class WorkspaceGate {
  constructor(
    private readonly store: ObservableStore,
    private readonly persistence: WorkspacePersistence,
    /** Shows what is on disk after a change. */
    readonly reload: WorkspaceReload,
  ) {}

  /** Runs a task while no other change, and no typing, can begin. It starts within this call. */
  run<T>(activity: Activity, task: () => Promise<T>): Promise<Outcome<T>> {
    return this.runHolding("isSwitchingWorkspace", activity, task);
  }

  /** Runs an operation on a library. It stops typing in the library, but not in a work. */
  runLibrary<T>(activity: Activity, task: () => Promise<T>): Promise<Outcome<T>> {
    return this.runHolding("libraryPending", activity, task);
  }

  changeCatalog<T>(task: () => Promise<T>): Promise<Outcome<T>> {
    return this.runHolding("isMutatingCatalog", "library-change", task);
  }

  /**
   * Runs an operation on the official service's models, or on the site's key. It may wait for the
   * network, so typing, prompts and works wait only from its `beginWriting` on.
   */
  manageModels<T>(task: (beginWriting: () => Promise<void>) => Promise<T>): Promise<Outcome<T>> {
    let isWriting = false;
    const beginWriting = async () => {
      while (isBlocked(this.store.get(), "model-write")) await this.whenFree("model-write");
      isWriting = true;
      this.store.set({ isSwitchingWorkspace: true });
    };
    return this.runHolding("modelManagementPending", "model-change", () =>
      task(beginWriting).finally(() => {
        if (isWriting) this.store.set({ isSwitchingWorkspace: false });
      }),
    );
  }

  /** Runs a change of the works, after saving what was typed and said. */
  change<T>(task: () => Promise<T>): Promise<Outcome<T>> {
    return this.run("work-change", async () => {
      await this.reload.retryLockedWork();
      await this.flush();
      return task();
    });
  }

  /** Runs a task that writes nothing, and so may overlap with a change. */
  async read<T>(task: () => Promise<T>): Promise<Outcome<T>> {
    return isBlocked(this.store.get(), "read") ? BUSY : this.attempt(task);
  }

  /** Runs an operation on the team catalog. It touches no work, so typing and runs go on. */
  async runTeamOperation<T>(task: () => Promise<T>): Promise<Outcome<T>> {
    if (isBlocked(this.store.get(), "team-operation")) return BUSY;
    this.store.set({ agentTeamPending: true });
    try {
      return await this.attempt(task);
    } finally {
      this.store.set({ agentTeamPending: false });
    }
  }

  /** The caller has checked that nothing blocks it. Analysis shows its errors on its own screen. */
  async whileAnalysisBusy<T>(task: () => Promise<T>): Promise<T> {
    this.store.set({ shortAnalysisBusy: true, shortAnalysisError: null });
    try {
      return await task();
    } finally {
      this.store.set({ shortAnalysisBusy: false });
    }
  }

  /** Resolves when nothing blocks an activity any more. */
  whenFree(activity: Activity): Promise<void> {
    return new Promise((resolve) => {
      if (!isBlocked(this.store.get(), activity)) return resolve();
      const unsubscribe = this.store.subscribe((state) => {
        if (isBlocked(state, activity)) return;
        unsubscribe();
        resolve();
      });
    });
  }

  /** The caller has checked that nothing blocks its run. */
  beginRun(runId: string): void {
    this.store.set({ activeRunId: runId, lastError: null });
  }

  beginTeamDraft(runId: string): void {
    this.store.set({ activeRunId: runId, agentTeamAuthoringRunId: runId, lastError: null });
  }

  endRun(): void {
    this.endRewrite();
    this.store.set({ activeRunId: null, libraryRunId: null, agentTeamAuthoringRunId: null });
  }

  beginRewrite(): void {
    this.store.set({
      isSwitchingWorkspace: true,
      conversationRewritePending: true,
      lastError: null,
    });
  }

  endRewrite(): void {
    if (!this.store.get().conversationRewritePending) return;
    this.store.set({ isSwitchingWorkspace: false, conversationRewritePending: false });
  }

  /** Keeps out runs and changes while a sync request is under way, but not typing. */
  async whileSyncing<T>(task: () => Promise<T>): Promise<T> {
    this.store.set({ syncPending: true });
    try {
      return await task();
    } finally {
      this.store.set({ syncPending: false });
    }
  }

  /** Keeps out all but typing, from a sync's first write until its reload. False when it must wait. */
  beginSyncWrite(): boolean {
    if (isBlocked(this.store.get(), "sync-write")) return false;
    this.store.set({ isSyncWriting: true });
    return true;
  }

  endSyncWrite(): void {
    this.store.set({ isSyncWriting: false });
  }

  /** Marks one proposal or question as busy while the task runs. */
  async whileReviewing<T>(
    flag: "agentProposalActionIds" | "agentQuestionActionIds",
    id: string,
    task: () => Promise<T>,
  ): Promise<T> {
    const { get, set } = this.store;
    set({ [flag]: [...get()[flag], id] });
    try {
      return await task();
    } finally {
      set({ [flag]: get()[flag].filter((other) => other !== id) });
    }
  }

  /** Keeps out every other change, but not typing. */
  async whileApplyingProposal<T>(task: () => Promise<T>): Promise<T> {
    this.store.set({ isApplyingProposal: true });
    try {
      return await task();
    } finally {
      this.store.set({ isApplyingProposal: false });
    }
  }

  /** Until a reload has shown the stored text, or another document. Typing stops only if it moves. */
  markOpenDocumentStale(isMoving: boolean): void {
    const isOpenDocumentMoving = isMoving || this.store.get().isOpenDocumentMoving;
    this.store.set({ isOpenDocumentStale: true, isOpenDocumentMoving });
  }

  /** What is shown may differ from the disk: the start-up surface takes over and offers a reload. */
  enterErrorPhase(): void {
    this.store.set({ phase: "error" });
  }

  /** Shows why an action was not carried out. */
  refuse(error: AppError): Outcome<never> {
    this.store.set({ lastError: error });
    return failed(error);
  }

  report(failure: unknown): Outcome<never> {
    return this.refuse(toAppError(failure));
  }

  /** Saves the open document and its conversation, where they differ from the disk. */
  async flush(): Promise<void> {
    await this.flushDocument();
    await this.persistence.conversations.flushConversation();
  }

  /**
   * Also writes the pending document times into the novels' indexes. For whoever relies on a novel's
   * revision or reads its index from disk; too slow for every switch of chapters.
   */
  async flushWithIndexTimes(): Promise<void> {
    await this.flush();
    await this.flushIndexTimes();
  }

  flushIndexTimes(): Promise<void> {
    return this.persistence.indexTimes.flush();
  }

  /** Whether a flush may give a novel a new revision. */
  get hasPendingWrites(): boolean {
    return this.store.get().saveState !== "saved" || this.persistence.indexTimes.isPending;
  }

  async flushDocument(): Promise<void> {
    const { saveState, isApplyingProposal, isSyncWriting, isOpenDocumentStale } = this.store.get();
    if (saveState === "saved") return;
    if (isOpenDocumentStale) {
      // It would be saved over the change; the reload carries it over.
      if (isApplyingProposal || isSyncWriting) return;
      await this.reload.refreshOpenDocument();
    }
    await this.persistence.documents.flushDocument();
  }

  private async runHolding<T>(
    flag:
      | "isSwitchingWorkspace"
      | "libraryPending"
      | "isMutatingCatalog"
      | "modelManagementPending",
    activity: Activity,
    task: () => Promise<T>,
  ): Promise<Outcome<T>> {
    if (isBlocked(this.store.get(), activity)) return BUSY;
    this.store.set({ [flag]: true, lastError: null });
    try {
      return await this.attempt(task);
    } finally {
      this.store.set({ [flag]: false });
    }
  }

  private async attempt<T>(task: () => Promise<T>): Promise<Outcome<T>> {
    try {
      return { status: "done", value: await task() };
    } catch (failure) {
      return this.report(failure);
    }
  }
}
