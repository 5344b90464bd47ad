import { isBlocked } from "@/application/busy-flags";
import type { WorkspaceGate } from "@/application/gate";
import { BUSY, type Outcome } from "@/application/outcome";
import type { AgentExecutionCoordinator } from "@/application/runs/execution/coordinator";
import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import type {
  ReportDraftProgress,
  SubagentAuthoringDraft,
  SubagentDraftRequest,
} from "@/domain/teams/authoring";

/** The value is null when the run was stopped. */
type DraftOutcome = Outcome<SubagentAuthoringDraft | null>;

export interface AgentTeamAuthoringActions {
  /** An agent run of its own, so no other run can go on beside it. */
  generateAgentTeamDraft(
    request: SubagentDraftRequest,
    onProgress: ReportDraftProgress,
  ): Promise<DraftOutcome>;
  /** Ends the run at once, and drops whatever the model still sends. */
  stopAgentTeamAuthoring(): void;
}

interface AuthoringOptions {
  readonly store: StoreAccess;
  readonly gate: WorkspaceGate;
  readonly execution: AgentExecutionCoordinator;
  readonly service: Pick<QuillmereService, "agentTeams">;
  createId(): string;
}

const STOPPED: DraftOutcome = { status: "done", value: null };

export function createAgentTeamAuthoring({
  store,
  gate,
  execution,
  service: { agentTeams },
  createId,
}: AuthoringOptions): AgentTeamAuthoringActions {
  /** Of the latest run. Aborting one that has ended changes nothing. */
  let latest: AbortController | undefined;

  async function generateAgentTeamDraft(
    request: SubagentDraftRequest,
    onProgress: ReportDraftProgress,
  ): Promise<DraftOutcome> {
    if (isBlocked(store.get(), "team-draft")) return BUSY;
    const runId = createId();
    const controller = new AbortController();
    const stop = () => controller.abort();
    latest = controller;
    gate.beginTeamDraft(runId);
    const outcome = await execution.run({
      runId,
      work: () => draft(request, controller.signal, onProgress),
      startFailed: stop,
      stop,
      status: () => "running",
      // A draft waits for the author's review.
      result: (_, outcome) =>
        outcome.status === "done" && outcome.value ? "needs-attention" : "failed",
      recordInterruption: async () => {}, // nothing of a draft is stored
    });
    // A stop counts until the host has finished, though the draft may be there by then.
    return controller.signal.aborted && outcome.status === "done" ? STOPPED : outcome;
  }

  async function draft(
    request: SubagentDraftRequest,
    signal: AbortSignal,
    onProgress: ReportDraftProgress,
  ): Promise<DraftOutcome> {
    if (signal.aborted) return STOPPED;
    const stopped = new Promise<null>((resolve) => {
      signal.addEventListener("abort", () => resolve(null));
    });
    const generating = agentTeams.authoring.generate(request, signal, (text) => {
      if (!signal.aborted) onProgress(text);
    });
    try {
      return { status: "done", value: await Promise.race([generating, stopped]) };
    } catch (failure) {
      return signal.aborted ? STOPPED : gate.report(failure);
    }
  }

  return { generateAgentTeamDraft, stopAgentTeamAuthoring: () => latest?.abort() };
}
