import { usableApiKey } from "@/agent/toolkit/api-key";
import { attachmentHistory, attachmentUserMessage } from "@/agent/toolkit/attachment-messages";
import { KilnWritingAgentEventMapperV1 } from "@/agent/toolkit/event-mapper";
import { logModelTransportDiagnostic } from "@/agent/transport/runtime/transport-diagnostics";
import type { WritingAgentRunContext, WritingAgentSessionPort } from "@/agent/writing/run-context";
import type { AgentQuestionAnswer } from "@/domain/agent/questions/questions";
import type { WritingAgentEvent } from "@/domain/agent/run-events";
import { assertAttachmentModel } from "@/domain/models/image-support";
import { authorTextsOf } from "@/domain/web-search/named-addresses";
import { type RunInputs, WritingRun } from "./run";
import type { ApiKeySource, SessionOptions, SessionServices } from "./services";

/**
 * A run's stream either fails before its first event, or goes from one "run-start" to one
 * "run-end". A consumer that stops reading ends the run.
 */
export function createKilnMobileAgentSession(
  secrets: ApiKeySource,
  options: SessionOptions,
): WritingAgentSessionPort {
  const { onTransportDiagnostic = logModelTransportDiagnostic } = options;
  return new WritingAgentSession({ ...options, secrets, onTransportDiagnostic });
}

class WritingAgentSession implements WritingAgentSessionPort {
  private current: WritingRun | undefined;

  constructor(private readonly services: SessionServices) {}

  async *run(
    spec: WritingAgentRunContext,
    signal: AbortSignal,
  ): AsyncGenerator<WritingAgentEvent, void> {
    const { services } = this;
    const { clock } = services.platform;
    const { webToolEventSummary } = services.webSearch;
    const mapper = new KilnWritingAgentEventMapperV1(spec, clock, webToolEventSummary);
    let inputs: RunInputs | undefined;
    let run: WritingRun | undefined;
    try {
      inputs = await this.loadInputs(spec, signal);
      if (!inputs) {
        yield* mapper.startIfNeeded();
        const end = mapper.terminalIfNeeded("cancelled");
        if (end) yield end;
        return;
      }
      run = new WritingRun(spec, inputs, mapper, services, signal);
      this.current = run;
      yield* run.events();
    } finally {
      if (this.current === run) this.current = undefined;
      inputs?.webSearch.close();
    }
  }

  answerQuestion(runId: string, answer: AgentQuestionAnswer): boolean {
    const run = this.running(runId);
    const webSearch = run?.inputs.webSearch.session;
    // Only what the author typed: the options are the agent's.
    for (const { text } of answer.selections) webSearch?.addAuthorText(text ?? "");
    return run?.spec.toolExecutor?.answerQuestion(runId, answer) ?? false;
  }

  cancelQuestion(runId: string, questionId: string, reason: string): boolean {
    const executor = this.running(runId)?.spec.toolExecutor;
    return executor?.cancelQuestion(runId, questionId, reason) ?? false;
  }

  private running(runId: string): WritingRun | undefined {
    return this.current?.spec.runId === runId ? this.current : undefined;
  }

  /** Gives up as soon as it notices a stop. */
  private async loadInputs(
    spec: WritingAgentRunContext,
    signal: AbortSignal,
  ): Promise<RunInputs | undefined> {
    const { secrets, attachments: images, webSearch } = this.services;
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
        authorTexts: authorTextsOf(spec.prompt, attachments, history),
      }),
    };
  }
}
