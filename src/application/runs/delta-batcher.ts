import type { WritingAgentEvent } from "@/domain/agent/run-events";

const BATCH_INTERVAL_MS = 50;

export interface DeltaBatcher<Event> {
  push(event: Event): void;
  flush(): void;
  /** Drops what is still held. */
  dispose(): void;
}

interface DeltaRules<Event> {
  /** Nothing for an event that streams no text. Only neighbours of the same type are joined. */
  deltaOf(event: Event): { readonly type: string; readonly delta: string } | undefined;
  /** For a run in which several agents stream side by side. */
  agentOf?(event: Event): string;
  joined(first: Event, last: Event, delta: string): Event;
}

interface Batch<Event> {
  readonly first: Event;
  readonly type: string;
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
    const streamed = rules.deltaOf(event);
    if (!streamed) {
      flush();
      output(event);
      return;
    }
    const { type, delta } = streamed;
    if (delta === "") return;
    const agent = rules.agentOf?.(event) ?? "";
    if ((batchByAgent.get(agent)?.type ?? type) !== type) flush();
    const batch = batchByAgent.get(agent) ?? { first: event, last: event, type, texts: [] };
    // Moved to the end: batches go out in the order of their last events.
    batchByAgent.delete(agent);
    batchByAgent.set(agent, batch);
    batch.texts.push(delta);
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
      deltaOf(event) {
        const carrier = event.type === "subagent" ? event.activity : event;
        return "delta" in carrier ? carrier : undefined;
      },
      agentOf: (event) => (event.type === "subagent" ? event.childId : ""),
      joined: (first, { sequence }, delta) =>
        first.type === "subagent"
          ? { ...first, sequence, activity: { ...first.activity, delta } }
          : { ...first, sequence, delta },
    },
    output,
  );
}
