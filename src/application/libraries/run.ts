/*
 * Drives a single agent run from saved prompt to saved reply. Events that the agent yields go
 * through a delta batcher into `apply`, which folds them into the reply held by the exchange and
 * schedules a save of the conversation. The agent is handed a callback that writes pending work
 * before it changes a library. A stop, an error or a stream that just runs out each settle the
 * reply; then reply and document are saved and the library is read again.
 */
import type { LibraryRunInput } from "@/agent/library/service";
import { DONE, type Outcome } from "@/application/outcome";
import { noticeOfCompaction } from "@/application/runs/attachment-notice";
import { createDeltaBatcher } from "@/application/runs/delta-batcher";
import { Exchange } from "@/application/runs/exchange";
import type { ExchangePlan } from "@/application/runs/plan";
import type { ChatRun } from "@/application/runs/prompt-actions";
import type { AppState } from "@/application/state";
import type { LibraryRunEvent } from "@/domain/catalog/agent/events";
import { libraryEventDeltas, projectLibraryEvent } from "@/domain/catalog/agent/reply-events";
import type { LibraryProposal } from "@/domain/catalog/library/proposal";
import { endedReply } from "@/domain/conversation/replies/events";
import { type AppError, QuillmereError, toAppError } from "@/domain/core/app-error";
import type { ExecutionResult, ExecutionStatus } from "@/platform/platform";
import type { LibraryContext } from "./context";

const ENDED_EARLY: AppError = { code: "protocol", message: "运行未收到完整结束状态，请重试。" };

/** One run of the open library's agent: saves the prompt, streams the reply, saves the reply. */
export class LibraryRun implements ChatRun {
  readonly runId: string;
  private readonly exchange: Exchange;
  private readonly batcher = createDeltaBatcher(libraryEventDeltas, (event) => this.apply(event));
  /**
   * Raised before use, so the first event has number 1. It counts what the batcher hands to
   * `apply`, not what the agent yields.
   */
  private sequence = 0;
  /**
   * Set by `stop` and never reset. `work` reads it once the prompt is saved, so a stop during that
   * save keeps the agent from being started at all.
   */
  private isStopped = false;

  constructor(
    plan: ExchangePlan,
    private readonly request: Omit<LibraryRunInput, "beforeMutation">,
    rewrittenMessageId: string | null,
    private readonly context: LibraryContext,
  ) {
    const { gate, persistence, now } = context;
    this.runId = request.runId;
    const { conversations } = persistence;
    this.exchange = new Exchange(plan, rewrittenMessageId, { gate, conversations, now });
  }

  async work(): Promise<Outcome> {
    const { gate, persistence, reload } = this.context;
    // A failure here ends the work: the agent is not asked, and neither reply nor document is
    // saved.
    const failure = await this.exchange.savePrompt(persistence.flush);
    if (failure) return failure;
    if (this.isStopped) this.exchange.updateReply((reply) => endedReply(reply, "cancelled"));
    else await this.readReply();
    const report = (error: unknown) => gate.report(error);
    // Each step catches its own failure, so a reply that can't be saved still lets the document be
    // written and the library be read. The document goes before the refresh, because `refresh`
    // keeps the editor's text for as long as the save state isn't "saved".
    await this.exchange.saveReply().catch(report);
    await persistence.flushDocument().catch(report);
    // A stop may swallow the event of a proposal that was stored.
    await reload.refresh().catch(report);
    return DONE;
  }

  startFailed(): void {
    this.exchange.takePromptBack();
  }

  stop(): void {
    this.isStopped = true;
    // What already arrived is applied before the agent is told to stop, so the reply keeps it.
    this.batcher.flush();
    this.context.service.libraryAgent.stop(this.runId);
  }

  flushDeltas(): void {
    this.batcher.flush();
  }

  status(): ExecutionStatus {
    return this.exchange.status;
  }

  result(state: AppState, outcome: Outcome): ExecutionResult {
    const isUnsaved =
      state.libraryConversationSaveError !== null ||
      state.librarySaveState === "error" ||
      state.lastError?.code === "storage";
    // A pending proposal of an earlier run doesn't make this one wait, nor does one of this run
    // that is already decided. Without an open library the list is empty, and nothing waits.
    const waitsForAuthor = (state.libraryWorkspace?.proposals ?? []).some(
      (proposal) => proposal.runId === this.runId && proposal.status === "pending",
    );
    return this.exchange.result(outcome, { isUnsaved, waitsForAuthor });
  }

  recordInterruption(): Promise<void> {
    return this.exchange.recordInterruption();
  }

  /** Never fails: a failure becomes the reply's error. */
  private async readReply(): Promise<void> {
    const beforeMutation = () => this.saveBeforeMutation();
    try {
      const events = this.context.service.libraryAgent.run({ ...this.request, beforeMutation });
      for await (const event of events) {
        this.batcher.push(event);
        if (event.type === "context-compaction") {
          this.context.store.set(noticeOfCompaction(event, this.request));
          // Awaited inside the loop, so no further event is read until the checkpoint is stored. A
          // failure leaves the loop and ends the reply with its message.
          await this.saveCheckpoint();
        }
        if (event.type === "proposal") await this.showProposal(event.proposal);
      }
      // Runs after every stream that finishes without throwing, a complete one too. `fail` leaves
      // a settled reply alone, so this error shows only if no event ended it.
      this.fail(ENDED_EARLY);
    } catch (failure) {
      this.fail(toAppError(failure));
    }
  }

  private apply(event: LibraryRunEvent): void {
    const { gate, persistence, now } = this.context;
    const at = { sequence: ++this.sequence, occurredAt: now() };
    this.exchange.updateReply((reply) => projectLibraryEvent(reply, event, at));
    persistence.conversations.scheduleConversation();
    if (event.type === "warning") gate.refuse({ code: "storage", message: event.message });
    if (event.type === "end" && event.error) gate.refuse(event.error);
  }

  /** The agent's change is checked against the stored text, which must hold the author's edits. */
  private async saveBeforeMutation(): Promise<void> {
    // Held deltas go first, so that the flush stores the reply as far as it was received.
    this.batcher.flush();
    await this.context.persistence.flush().catch((cause) => {
      throw new QuillmereError("storage", "当前编辑未保存，智能体变更暂未进入审阅。", { cause });
    });
  }

  /** A summary costs a request to the model, so it must survive a kill. */
  private async saveCheckpoint(): Promise<void> {
    await this.context.persistence.conversations.flushConversation().catch((cause) => {
      const message = "上下文检查点未能保存，本轮已停止。原会话已保留，请重试保存。";
      throw new QuillmereError("storage", message, { cause });
    });
  }

  private async showProposal(proposal: LibraryProposal): Promise<void> {
    const { store, reload } = this.context;
    const workspace = store.get().libraryWorkspace;
    if (!workspace) return;
    // A proposal with a known id replaces its older copy and moves to the end: a, b and then a new
    // a give b, a. It is in the store before the refresh, which falls back on these proposals when
    // the stored conversation can't be read.
    const proposals = [...workspace.proposals.filter(({ id }) => id !== proposal.id), proposal];
    store.set({ libraryWorkspace: { ...workspace, proposals } });
    await reload.refresh();
  }

  private fail(error: AppError): void {
    this.batcher.flush();
    // Comes after the flush, since a held event may be the one that ends the reply. A reply that
    // was cancelled or completed keeps its status.
    if (this.exchange.reply?.status !== "streaming") return;
    this.exchange.updateReply((reply) => endedReply(reply, "error", error));
    this.context.gate.refuse(error);
  }
}
