import { MOBILE_FIRST_CONTENT_TIMEOUT_MS } from "@/agent/transport/http/request-lifetime";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { contentText } from "@/agent/transport/messages/system-messages";
import { mobileRequestOptions } from "@/agent/transport/providers/request-options";
import { QuillmereError } from "@/domain/core/app-error";
import { alwaysThinks, resolveModelCapabilities } from "@/domain/models/capabilities";
import type { CustomModelConfig } from "@/domain/models/settings";
import {
  type ModelUsageRecorder,
  modelUsageObservation,
  recordModelUsage,
} from "@/domain/models/usage-records";
import type { Platform } from "@/platform/platform";
import { safeAgentMessageError } from "./error-mapping";
import { createMobileModelRuntime } from "./model-runtime";
import {
  classifyTransportResponse,
  type TransportDiagnosticSink,
  type TransportResponseKind,
} from "./transport-diagnostics";

export interface ConnectionTest {
  readonly platform: Pick<Platform, "fetch" | "random" | "clock">;
  readonly model: CustomModelConfig;
  /** May be empty for a provider that needs none. */
  readonly apiKey: string;
  readonly diagnostic: TransportDiagnosticSink;
  readonly usage?: ModelUsageRecorder | undefined;
}

/** How far the request got; filled in as it goes. */
interface Progress {
  responseKind: TransportResponseKind;
  eventCount: number;
  responseStatus?: number;
  firstEvent?: string;
}

/** Every run sends tools, and some models refuse a request that has any. */
const TOOL = {
  name: "read",
  description: "Reads a document of the author's work.",
  parameters: { type: "object", properties: { id: { type: "string" } }, required: ["id"] },
};

const QUICK_FIRST_CONTENT_TIMEOUT_MS = 15_000;
/** Longer than the wait for the first content, whose failure has the more helpful text. */
const TIMEOUT_MS = MOBILE_FIRST_CONTENT_TIMEOUT_MS + 30_000;

/** Asks the model for one word. Fails with a `QuillmereError` unless a whole reply comes back. */
export async function testMobileModelConnection(test: ConnectionTest): Promise<void> {
  const { platform, model, diagnostic } = test;
  const startedAt = platform.clock.elapsed();
  const progress: Progress = { responseKind: "unavailable", eventCount: 0 };
  const report = (outcome: object) => {
    const elapsedMs = Math.round(platform.clock.elapsed() - startedAt);
    try {
      diagnostic({ operation: "connection-test", elapsedMs, ...progress, ...outcome });
    } catch {
      // A log that fails says nothing about the connection.
    }
  };

  try {
    assertCompleteReply(await requestReply(test, progress), model);
  } catch (failure) {
    const error = failure instanceof QuillmereError ? failure : safeError(failure, model);
    report({ outcome: "failed", failurePhase: phaseOf(progress), errorCode: error.detail.code });
    throw error;
  }
  report({ outcome: "succeeded" });
}

/** A model that isn't asked to think begins soon. It may think all the same, and take its time. */
export function firstContentTimeoutMs(model: CustomModelConfig): number {
  const thinks = model.reasoning || alwaysThinks(resolveModelCapabilities(model));
  // The official site may try several sources before it answers.
  const isSlow = thinks || model.managed?.source === "site";
  return isSlow ? MOBILE_FIRST_CONTENT_TIMEOUT_MS : QUICK_FIRST_CONTENT_TIMEOUT_MS;
}

/** The final message of the stream, whether it succeeded or not. Its usage is recorded. */
async function requestReply(
  { platform, model, apiKey, usage }: ConnectionTest,
  progress: Progress,
): Promise<AssistantMessage | undefined> {
  const timestamp = platform.clock.now();
  const timeouts = { firstContentTimeoutMs: firstContentTimeoutMs(model) };
  const runtime = createMobileModelRuntime(platform, model, apiKey, timeouts);
  const stream = runtime.stream(
    runtime.model,
    { messages: [{ role: "user", content: "Reply with OK.", timestamp }], tools: [TOOL] },
    {
      // What a run sends, so that a request which passes here passes there too.
      ...mobileRequestOptions(model),
      timeoutMs: TIMEOUT_MS,
      onResponse: ({ status, headers }) => {
        progress.responseStatus = status;
        progress.responseKind = classifyTransportResponse(headers);
      },
    },
  );
  for await (const event of stream) {
    progress.eventCount += 1;
    progress.firstEvent ??= event.type;
    if (event.type !== "done" && event.type !== "error") continue;
    const reply = event.type === "done" ? event.message : event.error;
    const observation = modelUsageObservation(reply, model, {
      id: `${timestamp}:connection:1`,
      module: "model-test",
      actor: "connection-test",
      occurredAt: new Date(platform.clock.now()).toISOString(),
    });
    recordModelUsage(usage, observation);
    return reply;
  }
  return undefined;
}

function assertCompleteReply(reply: AssistantMessage | undefined, model: CustomModelConfig): void {
  if (!reply) throw new QuillmereError("protocol", "连接已建立，但没有收到完整的流式结束事件。");
  if (reply.stopReason === "error" || reply.stopReason === "aborted") throw safeError(reply, model);
  if (reply.stopReason === "length") {
    throw new QuillmereError(
      "protocol",
      "连接已建立，但测试回复被输出上限截断，请提高输出上限后重试。",
    );
  }
  const hasCall = reply.content.some(({ type }) => type === "toolCall");
  if (!hasCall && contentText(reply.content).trim() === "") {
    throw new QuillmereError(
      "protocol",
      "连接已建立，但模型没有返回测试正文，请检查模型配置后重试。",
    );
  }
}

/** Without the failure as its cause, which may quote the request. */
function safeError(failure: unknown, model: CustomModelConfig): QuillmereError {
  const { code, message, status } = safeAgentMessageError(failure, model);
  return new QuillmereError(code, message, status);
}

function phaseOf({ responseStatus }: Progress): "request" | "http" | "stream" {
  if (responseStatus === undefined) return "request";
  return responseStatus >= 400 ? "http" : "stream";
}
