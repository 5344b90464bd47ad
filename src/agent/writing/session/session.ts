import { estimateFixedTokens, prepareContext } from "@/agent/context/prepare";
import { contextTaskKindForWritingSpec } from "@/agent/context/task-kind";
import type { Agent } from "@/agent/loop/agent";
import type { AgentMessage } from "@/agent/loop/messages";
import { createMobileAgent } from "@/agent/loop/mobile-agent";
import { attachmentHistory, attachmentUserMessage } from "@/agent/toolkit/attachment-messages";
import { KilnWritingAgentEventMapperV1 } from "@/agent/toolkit/event-mapper";
import { runGuardedTurns } from "@/agent/toolkit/guarded-turns";
import {
  createModelConnection,
  type ModelConnection,
  usableApiKey,
} from "@/agent/toolkit/model-connection";
import { retryNotice } from "@/agent/toolkit/retry-notice";
import { controllerFollowing } from "@/agent/transport/http/abort";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { logModelTransportDiagnostic } from "@/agent/transport/runtime/transport-diagnostics";
import { EventStream } from "@/agent/transport/stream/event-stream";
import type { WritingAgentRunContext, WritingAgentSessionPort } from "@/agent/writing/run-context";
import type { AgentQuestion } from "@/domain/agent/questions/questions";
import { isWritingAgentTerminalEvent, type WritingAgentEvent } from "@/domain/agent/run-events";
import { assertAttachmentModel } from "@/domain/conversation/attachments/history";
import { modelUsageObservation, recordModelUsage } from "@/domain/models/usage-records";
import { authorTextsOf } from "@/domain/web-search/named-addresses";
import { equipAgent } from "./equipment";
import type {
  ApiKeySource,
  RunReports,
  RunWebSearchHandle,
  SessionOptions,
  SessionServices,
} from "./services";

/** What has to be read before a run's agent can be built. */
interface RunInputs {
  readonly apiKey: string;
  readonly history: readonly AgentMessage[];
  readonly prompt: AgentMessage;
  readonly webSearch: RunWebSearchHandle;
}

export function createKilnMobileAgentSession(
  secrets: ApiKeySource,
  options: SessionOptions,
): WritingAgentSessionPort {
  const { onTransportDiagnostic = logModelTransportDiagnostic } = options;
  const services = { ...options, secrets, onTransportDiagnostic };
  return {
    async *run(spec, stop) {
      const controller = controllerFollowing(stop);
      const { signal } = controller;
      const { clock } = services.platform;
      const mapper = new KilnWritingAgentEventMapperV1(spec, clock, signal);
      try {
        const inputs = await loadInputs(spec, signal, services);
        if (inputs) {
          yield* new WritingRun(spec, inputs, mapper, services, signal).events();
          return;
        }
        yield* mapper.startIfNeeded();
        const end = mapper.terminalIfNeeded("cancelled");
        if (end) yield end;
      } finally {
        controller.abort();
      }
    },
  };
}

/** Gives up as soon as it notices a stop. */
async function loadInputs(
  spec: WritingAgentRunContext,
  signal: AbortSignal,
  { secrets, attachments: images, webSearch }: SessionServices,
): Promise<RunInputs | undefined> {
  const { model, attachments, history, contextCompaction, userMessage } = spec;
  if (signal.aborted) return undefined;
  assertAttachmentModel(model, attachments, history);
  const storedKey = await secrets.getApiKey(model.id);
  if (signal.aborted) return undefined;
  return {
    apiKey: usableApiKey(storedKey, model),
    // With compaction the run prepares its history itself.
    history: contextCompaction ? [] : await attachmentHistory(history, model, images),
    prompt: await attachmentUserMessage(userMessage, attachments, images),
    webSearch: await webSearch.openRunWebSearch({
      ...spec,
      authorTexts: authorTextsOf(spec),
      signal,
    }),
  };
}

/** One run, from its agent to its last event. Only its constructor can fail. */
class WritingRun {
  private readonly agent: Agent;
  private readonly connection: ModelConnection;
  /** Lets the loop and the tools go on while the consumer is busy. It closes at "run-end". */
  private readonly queue = new EventStream(isWritingAgentTerminalEvent, () => undefined);
  private replyCount = 0;

  constructor(
    private readonly spec: WritingAgentRunContext,
    private readonly inputs: RunInputs,
    private readonly mapper: KilnWritingAgentEventMapperV1,
    private readonly services: SessionServices,
    private readonly signal: AbortSignal,
  ) {
    const { platform, idleTimeoutMs } = services;
    const { apiKey, history, webSearch } = inputs;
    this.connection = createModelConnection({
      platform,
      config: spec.model,
      apiKey,
      runSettings: spec.runSettings,
      timeouts: { firstContentTimeoutMs: idleTimeoutMs, idleTimeoutMs },
    });
    // Undefined only while the tools are being built.
    const getParentMessages = () => this.agent?.state.messages ?? [];
    this.agent = createMobileAgent({
      ...equipAgent(spec, { ...this.reports(), webSearch, getParentMessages }, services),
      model: this.connection.model,
      streamFn: this.connection.streamFn,
      messages: history,
      toolExecution: "sequential",
      sessionId: `${spec.projectId ?? "unbound"}:${spec.sessionId || spec.runId}`,
    });
  }

  async *events(): AsyncGenerator<WritingAgentEvent, void> {
    yield* this.mapper.startIfNeeded();
    try {
      yield* this.prepareHistory();
      void this.runTurns();
    } catch (failure) {
      this.end(failure);
    }
    for await (const event of this.queue) yield event;
  }

  /** Not through the queue: the consumer saves a checkpoint before it asks for the next event. */
  private async *prepareHistory(): AsyncGenerator<WritingAgentEvent, void> {
    const { spec, agent, mapper, signal } = this;
    if (!spec.contextCompaction || signal.aborted) return;
    const { secrets, platform, usage, attachments, onTransportDiagnostic } = this.services;
    const history = yield* prepareContext(
      {
        ...spec,
        secrets,
        signal,
        fixedTokens: estimateFixedTokens(agent.state, spec),
        task: contextTaskKindForWritingSpec(spec),
        module: "writing",
        platform,
        usage,
        diagnostic: onTransportDiagnostic,
      },
      (progress) => mapper.contextCompaction(progress),
    );
    const system = agent.state.messages.filter(({ role }) => role === "system");
    agent.state.messages = [
      ...system,
      ...(await attachmentHistory(history, spec.model, attachments)),
    ];
  }

  private async runTurns(): Promise<void> {
    const { mapper, emit } = this;
    try {
      await runGuardedTurns({
        agent: this.agent,
        initialPrompt: this.inputs.prompt,
        runId: this.spec.runId,
        signal: this.signal,
        retryPolicy: this.services.retryPolicy,
        classifyFailure: this.connection.classifyFailure,
        onEvent: (event) => mapper.map(event).forEach(emit),
        onGivenUp: (failure) => this.end(failure),
        onAssistantMessageEnded: (reply) => this.recordUsage(reply),
        onRetryScheduled: (schedule, failed) => {
          const notice = retryNotice(schedule, failed, "网络连接波动");
          mapper.retryScheduled(schedule, notice).forEach(emit);
        },
      });
      this.end();
    } catch (failure) {
      this.end(failure);
    }
  }

  private recordUsage(reply: AssistantMessage): void {
    const { usage, platform } = this.services;
    this.replyCount += 1;
    const record = modelUsageObservation(reply, this.spec.model, {
      id: `${this.spec.runId}:main:${this.replyCount}`,
      occurredAt: new Date(platform.clock.now()).toISOString(),
      module: "writing",
      actor: "main",
    });
    recordModelUsage(usage, record);
    this.mapper.contextUsage(reply).forEach(this.emit);
  }

  private reports(): RunReports {
    const { mapper, emit } = this;
    return {
      proposal: (proposal) => emit(mapper.proposal(proposal)),
      ask: (question, signal) => this.ask(question, signal),
      libraryProposal: (proposal) => emit(mapper.libraryProposal(proposal)),
      process: (event, idPrefix, label) =>
        mapper.libraryProcess(event, idPrefix, label).forEach(emit),
      transportDiagnostic: this.services.onTransportDiagnostic,
    };
  }

  /** What the author types may name web addresses that the agent may open. */
  private async ask(question: AgentQuestion, signal: AbortSignal) {
    const { questions } = this.services;
    const show = (stored: AgentQuestion) => this.emit(this.mapper.question(stored));
    const answer = await questions.ask(question, signal, show);
    const { session } = this.inputs.webSearch;
    for (const { text } of answer?.selections ?? []) session?.addAuthorText(text ?? "");
    return answer;
  }

  /** Adds the "run-end", unless the loop has made it. */
  private end(failure?: unknown): void {
    const end = this.mapper.terminalIfNeeded(this.signal.aborted ? "cancelled" : "failed", failure);
    if (end) this.emit(end);
    this.queue.end();
  }

  private readonly emit = (event: WritingAgentEvent): void => this.queue.push(event);
}
