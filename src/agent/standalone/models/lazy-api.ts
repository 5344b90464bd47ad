// For providers whose code is loaded on demand.
import { endWithError } from "@/agent/standalone/end-with-error";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { failedReply, type ModelIdentity } from "@/agent/transport/messages/model";
import {
  type AssistantMessageEvent,
  type AssistantMessageEventStream,
  createAssistantMessageEventStream,
} from "@/agent/transport/stream/assistant-stream";
import type { ModelApi } from "@/agent/transport/stream/model-api";

type Source = AsyncIterable<AssistantMessageEvent>;

/** Loads the real API on every call; the flags say which deferred operations are offered. */
export function lazyApi(
  load: () => Promise<ModelApi>,
  offers: { readonly fetchDeferred?: boolean; readonly cancelDeferred?: boolean } = {},
): ModelApi {
  const api: Required<ModelApi> = {
    stream: (model, ...rest) =>
      lazyStream(model, async () => (await load()).stream(model, ...rest)),
    streamSimple: (model, ...rest) =>
      lazyStream(model, async () => (await load()).streamSimple(model, ...rest)),
    fetchDeferred: (model, ...rest) =>
      lazyStream(model, async () => {
        const loaded = await load();
        if (!loaded.fetchDeferred) throw new Error("API does not support deferred responses");
        return loaded.fetchDeferred(model, ...rest);
      }),
    async cancelDeferred(...request) {
      const loaded = await load();
      if (!loaded.cancelDeferred) throw new Error("API cannot cancel deferred responses");
      await loaded.cancelDeferred(...request);
    },
  };
  const { fetchDeferred, cancelDeferred, ...streams } = api;
  return {
    ...streams,
    ...(offers.fetchDeferred && { fetchDeferred }),
    ...(offers.cancelDeferred && { cancelDeferred }),
  };
}

export function lazyStream(
  model: ModelIdentity,
  load: () => Promise<Source>,
): AssistantMessageEventStream {
  const startedAt = Date.now();
  const stream = createAssistantMessageEventStream();
  const forward = async () => forwardStream(stream, await load());
  forward().catch((failure) => endWithError(stream, failedReply(model, failure, startedAt)));
  return stream;
}

async function forwardStream(target: AssistantMessageEventStream, source: Source): Promise<void> {
  for await (const event of source) target.push(event);
  target.end(hasResult(source) ? await source.result() : undefined);
}

export function hasResult(
  source: Source,
): source is Source & { result(): Promise<AssistantMessage> } {
  return "result" in source && typeof source.result === "function";
}
