import type { WritingAgentEvent } from "@/domain/agent/run-events";

const BATCH_INTERVAL_MS = 50;

export interface DeltaBatcher<Event> {
  push(event: Event): void;
  flush(): void;
  /** Drops what is still held. */
  dispose(): void;
}

interface DeltaRules<Event> {
  /** Nothing for an event that streams no text. */
  deltaOf(event: Event): string | undefined;
  /** Only neighbours with the same key are joined. */
  keyOf(event: Event): string;
  /** For a run in which several agents stream side by side. */
  agentOf?(event: Event): string;
  joined(first: Event, last: Event, delta: string): Event;
}

interface Batch<Event> {
  readonly first: Event;
  readonly key: string;
  readonly texts: string[];
  last: Event;
}

/**
 * Joins the deltas of 50 ms into one event for each agent. Any other event flushes them first, so
 * each agent's order is kept. Subagents that stream side by side don't flush each other.
 */
export function createDeltaBatcher<Event>(
  rules: DeltaRules<Event>,
  output: (event: Event) => void,
): DeltaBatcher<Event> {
  const batchByAgent = new Map<string, Batch<Event>>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  function push(event: Event): void {
    const text = rules.deltaOf(event);
    if (text === "") return;
    if (text === undefined) {
      flush();
      output(event);
      return;
    }
    const key = rules.keyOf(event);
    const agent = rules.agentOf?.(event) ?? "";
    if ((batchByAgent.get(agent)?.key ?? key) !== key) flush();
    const batch = batchByAgent.get(agent) ?? { first: event, last: event, key, texts: [] };
    // Moved to the end: batches go out in the order of their last events.
    batchByAgent.delete(agent);
    batchByAgent.set(agent, batch);
    batch.texts.push(text);
    batch.last = event;
    timer ??= setTimeout(flush, BATCH_INTERVAL_MS);
  }

  function flush(): void {
    const batches = [...batchByAgent.values()];
    dispose();
    for (const { first, last, texts } of batches) output(rules.joined(first, last, texts.join("")));
  }

  function dispose(): void {
    clearTimeout(timer);
    timer = undefined;
    batchByAgent.clear();
  }

  return { push, flush, dispose };
}

export function createAgentDeltaBatcher(output: (event: WritingAgentEvent) => void) {
  return createDeltaBatcher<WritingAgentEvent>(
    {
      deltaOf,
      keyOf: batchKey,
      agentOf: (event) => (event.type === "subagent" ? event.childId : ""),
      joined: (first, { sequence }, delta) => ({ ...withDelta(first, delta), sequence }),
    },
    output,
  );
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
  const source = event.type === "subagent" ? [event.activity.type] : [];
  return [event.type, event.runId, event.projectId, event.workspaceType, ...source].join("\n");
}
