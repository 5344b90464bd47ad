import type { WritingAgentEvent } from "@/domain/agent/run-events";

const BATCH_INTERVAL_MS = 50;

export interface AgentDeltaBatcher {
  push(event: WritingAgentEvent): void;
  flush(): void;
  /** Drops what is still held. */
  dispose(): void;
}

/** Joins the deltas of 50 ms into one event. Any other event flushes them first, so order is kept. */
export function createAgentDeltaBatcher(
  output: (event: WritingAgentEvent) => void,
): AgentDeltaBatcher {
  let batch: { first: WritingAgentEvent; key: string; texts: string[]; sequence: number } | null =
    null;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function push(event: WritingAgentEvent): void {
    const text = deltaOf(event);
    if (text === "") return;
    if (text === undefined) {
      flush();
      output(event);
      return;
    }
    const key = batchKey(event);
    if (batch?.key !== key) flush();
    batch ??= { first: event, key, texts: [], sequence: event.sequence };
    batch.texts.push(text);
    batch.sequence = event.sequence;
    timer ??= setTimeout(flush, BATCH_INTERVAL_MS);
  }

  function flush(): void {
    const full = batch;
    dispose();
    if (full) output({ ...withDelta(full.first, full.texts.join("")), sequence: full.sequence });
  }

  function dispose(): void {
    clearTimeout(timer);
    timer = undefined;
    batch = null;
  }

  return { push, flush, dispose };
}

function deltaOf(event: WritingAgentEvent): string | undefined {
  const carrier = event.type === "subagent" ? event.activity : event;
  return "delta" in carrier ? carrier.delta : undefined;
}

function withDelta(event: WritingAgentEvent, delta: string): WritingAgentEvent {
  if (event.type !== "subagent") return "delta" in event ? { ...event, delta } : event;
  return "delta" in event.activity ? { ...event, activity: { ...event.activity, delta } } : event;
}

function batchKey(event: WritingAgentEvent): string {
  const source = event.type === "subagent" ? [event.childId, event.activity.type] : [];
  return [event.type, event.runId, event.projectId, event.workspaceType, ...source].join("\n");
}
