// The loop for callers that want a stream in place of a callback. It does not wait for its reader.

import type { AgentContext, AgentLoopConfig, StreamFn } from "@/agent/loop/config";
import type { AgentEvent, EmitAgentEvent } from "@/agent/loop/events";
import { runFailureEvents } from "@/agent/loop/events";
import type { AgentMessage } from "@/agent/loop/messages";
import { assertContinuable, runAgentLoop, runAgentLoopContinue } from "@/agent/loop/run";
import { EventStream } from "@/agent/transport/stream/event-stream";

export type AgentEventStream = EventStream<AgentEvent, readonly AgentMessage[]>;

export function agentLoop(
  prompts: readonly AgentMessage[],
  context: AgentContext,
  config: AgentLoopConfig,
  signal?: AbortSignal,
  streamFn?: StreamFn,
): AgentEventStream {
  return streamOf(config, signal, (emit) =>
    runAgentLoop(prompts, context, config, emit, signal, streamFn),
  );
}

export function agentLoopContinue(
  context: AgentContext,
  config: AgentLoopConfig,
  signal?: AbortSignal,
  streamFn?: StreamFn,
): AgentEventStream {
  assertContinuable(context);
  return streamOf(config, signal, (emit) =>
    runAgentLoopContinue(context, config, emit, signal, streamFn),
  );
}

/** A run that throws is closed like an agent's, so that no reader waits for ever. */
function streamOf(
  { model }: AgentLoopConfig,
  signal: AbortSignal | undefined,
  run: (emit: EmitAgentEvent) => Promise<unknown>,
): AgentEventStream {
  const stream: AgentEventStream = new EventStream(
    (event) => event.type === "agent_end",
    (event) => (event.type === "agent_end" ? event.messages : []),
  );
  void run((event) => stream.push(event))
    .catch((failure) => {
      for (const event of runFailureEvents(failure, model, signal)) stream.push(event);
    })
    .then(() => stream.end());
  return stream;
}
