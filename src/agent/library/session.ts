import { estimateFixedTokens, prepareContext } from "@/agent/context/prepare";
import { resolveContextTaskKind } from "@/agent/context/task-kind";
import type { AgentMessage } from "@/agent/loop/messages";
import { createMobileAgent } from "@/agent/loop/mobile-agent";
import type { RetrySchedule, TurnRetryOptions, TurnState } from "@/agent/loop/retry/turn-retries";
import { childUsage } from "@/agent/team/projection";
import { attachmentHistory, attachmentUserMessage } from "@/agent/toolkit/attachment-messages";
import { runGuardedTurns } from "@/agent/toolkit/guarded-turns";
import { createModelConnection, usableApiKey } from "@/agent/toolkit/model-connection";
import { retryNotice } from "@/agent/toolkit/retry-notice";
import { controllerFollowing, throwIfAborted } from "@/agent/transport/http/abort";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { logModelTransportDiagnostic } from "@/agent/transport/runtime/transport-diagnostics";
import { EventStream } from "@/agent/transport/stream/event-stream";
import type { WebSearchSession } from "@/agent/web-search/session";
import type { AgentEquipment } from "@/agent/writing/session/equipment";
import type { ApiKeySource, SessionOptions } from "@/agent/writing/session/services";
import type { LibraryAgentEvent } from "@/domain/catalog/agent/events";
import { LibraryAgentProfileSchema } from "@/domain/catalog/agent/settings";
import { LibraryAgentWorkspaceSnapshotSchema } from "@/domain/catalog/agent/snapshot";
import { assertAttachmentModel } from "@/domain/conversation/attachments/history";
import type { SubagentActivity } from "@/domain/conversation/replies/subagent-events";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { modelUsageObservation, recordModelUsage } from "@/domain/models/usage-records";
import { authorTextsOf } from "@/domain/web-search/named-addresses";
import { equipLibraryAgent } from "./equipment";
import { LibraryAgentEventMapper } from "./event-mapper";
import type { LibraryAgentRunSpec, LibraryAgentSession } from "./run-spec";

export interface LibraryAgentSessionOptions
  extends Pick<
    SessionOptions,
    "platform" | "usage" | "onTransportDiagnostic" | "idleTimeoutMs" | "retryPolicy"
  > {
  /** A manager has neither: it takes its messages and its search session from the parent run. */
  readonly attachments?: SessionOptions["attachments"];
  readonly webSearch?: SessionOptions["webSearch"];
  /** In place of the run's history. */
  readonly initialMessages?: readonly AgentMessage[] | undefined;
  /** A parent run's, in place of one of the run's own. */
  readonly webSearchSession?: WebSearchSession | undefined;
  /** Gets the token counts of each reply. */
  readonly activity?: (usage: SubagentActivity) => void;
}

interface LibrarySessionServices extends LibraryAgentSessionOptions {
  readonly secrets: ApiKeySource;
}

export function createKilnLibraryAgentSession(
  secrets: ApiKeySource,
  options: LibraryAgentSessionOptions,
): LibraryAgentSession {
  let isRunning = false;
  return {
    async *run(spec, stop) {
      if (isRunning) throw new QuillmereError("busy", "已有一个资料库任务正在运行。");
      isRunning = true;
      const controller = controllerFollowing(stop);
      try {
        yield* new LibraryRun(spec, { ...options, secrets }, controller.signal).events();
      } finally {
        controller.abort();
        isRunning = false;
      }
    },
  };
}

type PreparedAgent = Pick<TurnRetryOptions, "agent" | "initialPrompt" | "classifyFailure">;

/** One run of a library agent, from "run-start" to "end". Its events never fail. */
class LibraryRun {
  private readonly mapper: LibraryAgentEventMapper;
  /** Lets the loop and the tools go on while the consumer stages a mutation. */
  private readonly queue = new EventStream(
    ({ type }: LibraryAgentEvent) => type === "end",
    () => undefined,
  );

  constructor(
    private readonly spec: LibraryAgentRunSpec,
    private readonly services: LibrarySessionServices,
    private readonly signal: AbortSignal,
  ) {
    this.mapper = new LibraryAgentEventMapper(spec, services.platform.clock, signal);
  }

  async *events(): AsyncGenerator<LibraryAgentEvent, void> {
    yield this.mapper.process({ type: "run-start" });
    try {
      void this.runTurns(yield* this.prepareAgent());
    } catch (failure) {
      this.emit(this.mapper.failure(failure));
    }
    for await (const event of this.queue) yield event;
  }

  private async *prepareAgent(): AsyncGenerator<LibraryAgentEvent, PreparedAgent> {
    const { secrets, platform, attachments: images, idleTimeoutMs } = this.services;
    const { signal } = this;
    const { model, runSettings, attachments = [], history, userMessage, sessionId } = this.spec;
    const workspace = parse(LibraryAgentWorkspaceSnapshotSchema, this.spec.workspace);
    const profile = parse(LibraryAgentProfileSchema, this.spec.profile);
    assertAttachmentModel(model, attachments, history);
    const apiKey = usableApiKey(await secrets.getApiKey(model.id), model);
    throwIfAborted(signal);
    const initialPrompt = await attachmentUserMessage(userMessage, attachments, images);
    const webSearch = await this.openWebSearch();
    throwIfAborted(signal);

    const timeouts = { firstContentTimeoutMs: idleTimeoutMs, idleTimeoutMs };
    const connection = { platform, config: model, apiKey, runSettings, timeouts };
    const { classifyFailure, ...transport } = createModelConnection(connection);
    const equipment = equipLibraryAgent({ ...this.spec, workspace, profile }, webSearch);
    const agent = createMobileAgent({
      ...equipment,
      ...transport,
      messages: yield* this.startingMessages(equipment),
      toolExecution: "sequential",
      sessionId: `${workspace.domain}:${workspace.libraryId}:${sessionId}`,
    });
    return { agent, initialPrompt, classifyFailure };
  }

  private async openWebSearch(): Promise<WebSearchSession | undefined> {
    const { webSearchSession: shared, webSearch } = this.services;
    if (shared || !webSearch || !this.spec.webSearchEnabled) return shared;
    const { signal } = this;
    const authorTexts = authorTextsOf(this.spec);
    const run = { webSearchEnabled: true, authorTexts, signal } as const;
    return (await webSearch.openRunWebSearch(run)).mainSession;
  }

  /** Not through the queue: the consumer saves a checkpoint before it asks for the next event. */
  private async *startingMessages(
    equipment: AgentEquipment,
  ): AsyncGenerator<LibraryAgentEvent, readonly AgentMessage[]> {
    const { spec, mapper } = this;
    const { secrets, platform, usage, attachments: images, initialMessages } = this.services;
    if (spec.delegatedMember || !spec.contextCompaction) {
      return initialMessages ?? attachmentHistory(spec.history, spec.model, images);
    }
    const { domain } = spec.workspace;
    const history = yield* prepareContext(
      {
        ...spec,
        secrets,
        signal: this.signal,
        fixedTokens: estimateFixedTokens(equipment, spec),
        task: resolveContextTaskKind({ kind: "library", domain }),
        module: `${domain}-library`,
        platform,
        usage,
        diagnostic: this.services.onTransportDiagnostic ?? logModelTransportDiagnostic,
      },
      (progress) => mapper.contextCompaction(progress),
    );
    return attachmentHistory(history, spec.model, images);
  }

  private async runTurns(prepared: PreparedAgent): Promise<void> {
    const { mapper, signal } = this;
    try {
      await runGuardedTurns({
        ...prepared,
        runId: this.spec.runId,
        signal,
        retryPolicy: this.services.retryPolicy,
        onEvent: (event) => this.emit(mapper.map(event)),
        onGivenUp: (failure) => this.emit(mapper.failure(failure)),
        onAssistantMessageEnded: (reply, turn) => this.reportUsage(reply, turn),
        onRetryRollback: (_turn, failed) => this.emit(mapper.retryRollback(failed)),
        onRetryScheduled: (schedule, failed) => this.announceRetry(schedule, failed),
      });
      this.emit(mapper.failure());
    } catch (failure) {
      this.emit(mapper.failure(failure));
    }
  }

  private reportUsage(reply: AssistantMessage, turn: TurnState): void {
    const { runId, model, workspace, delegatedMember } = this.spec;
    const { usage, activity, platform } = this.services;
    const counts = childUsage(reply, turn, model.id);
    if (counts && !this.signal.aborted) activity?.(counts);
    const record = modelUsageObservation(reply, model, {
      id: `${runId}:${turn.turnId}:attempt:${turn.attempt}`,
      occurredAt: new Date(platform.clock.now()).toISOString(),
      module: `${workspace.domain}-library`,
      actor: delegatedMember ? "subagent" : "main",
    });
    recordModelUsage(usage, record);
    if (!delegatedMember) this.emit(this.mapper.contextUsage(reply));
  }

  private announceRetry(schedule: RetrySchedule, failed: AssistantMessage): void {
    const { nextAttempt, maxAttempts, retryAt } = schedule;
    const who = this.spec.delegatedMember ? "子智能体" : "资料库模型";
    const summary = retryNotice(schedule, failed, `${who}连接暂时不可用`);
    const retry = { type: "retry-scheduled", nextAttempt, maxAttempts, retryAt, summary } as const;
    this.emit([this.mapper.process(retry)]);
  }

  private emit(events: readonly LibraryAgentEvent[]): void {
    for (const event of events) this.queue.push(event);
  }
}
