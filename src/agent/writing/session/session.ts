import { attachmentHistory, attachmentUserMessage } from "@/agent/toolkit/attachment-messages";
import { KilnWritingAgentEventMapperV1 } from "@/agent/toolkit/event-mapper";
import { usableApiKey } from "@/agent/toolkit/model-connection";
import { controllerFollowing } from "@/agent/transport/http/abort";
import { logModelTransportDiagnostic } from "@/agent/transport/runtime/transport-diagnostics";
import type { WritingAgentRunContext, WritingAgentSessionPort } from "@/agent/writing/run-context";
import type { WritingAgentEvent } from "@/domain/agent/run-events";
import { assertAttachmentModel } from "@/domain/models/image-support";
import { authorTextsOf } from "@/domain/web-search/named-addresses";
import { type RunInputs, WritingRun } from "./run";
import type { ApiKeySource, SessionOptions, SessionServices } from "./services";

export function createKilnMobileAgentSession(
  secrets: ApiKeySource,
  options: SessionOptions,
): WritingAgentSessionPort {
  const { onTransportDiagnostic = logModelTransportDiagnostic } = options;
  const services = { ...options, secrets, onTransportDiagnostic };
  return { run: (spec, stop) => runSession(spec, stop, services) };
}

async function* runSession(
  spec: WritingAgentRunContext,
  stop: AbortSignal,
  services: SessionServices,
): AsyncGenerator<WritingAgentEvent, void> {
  const controller = controllerFollowing(stop);
  const { signal } = controller;
  const { clock } = services.platform;
  const { webToolEventSummary } = services.webSearch;
  const mapper = new KilnWritingAgentEventMapperV1(spec, clock, webToolEventSummary, signal);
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
      authorTexts: authorTextsOf(spec.prompt, attachments, history),
      signal,
    }),
  };
}
