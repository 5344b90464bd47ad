// Turns one branch of a session, given from its root to its leaf, into what a model call needs.
import { THINKING_OFF } from "@/agent/loop/config";
import type { AgentMessage } from "@/agent/loop/messages";
import {
  createBranchSummaryMessage,
  createCompactionSummaryMessage,
} from "@/agent/standalone/messages";
import type { SessionEntry } from "./entries";

type Entries = readonly SessionEntry[];

export interface SessionContext extends SessionSettings {
  readonly messages: AgentMessage[];
}

interface SessionSettings {
  thinkingLevel: string;
  model: { readonly provider: string; readonly modelId: string } | null;
  activeToolNames: string[] | null;
}

export type ContextEntryTransform = (entries: Entries) => Entries;

export type EntryProjector = (
  entry: Extract<SessionEntry, { type: "custom" }>,
  index: number,
  entries: Entries,
) => readonly AgentMessage[];

export interface SessionContextOptions {
  /** Applied in order, to the entries from the last compaction on. */
  readonly entryTransforms?: readonly ContextEntryTransform[];
  /** By `customType`. A custom entry without a projector gives no message. */
  readonly entryProjectors?: Readonly<Record<string, EntryProjector>>;
}

export function buildSessionContext(
  entries: Entries,
  options: SessionContextOptions = {},
): SessionContext {
  const messages = buildContextEntries(entries, options).flatMap((entry, index, all) =>
    sessionEntryToContextMessages(entry, index, all, options),
  );
  return { ...deriveSessionContextState(entries), messages };
}

/** The settings at the end of the branch; a compaction does not reset them. */
export function deriveSessionContextState(entries: Entries): SessionSettings {
  const last: SessionSettings = { thinkingLevel: THINKING_OFF, model: null, activeToolNames: null };
  for (const entry of entries) {
    if (entry.type === "thinking_level_change") {
      last.thinkingLevel = entry.thinkingLevel;
    } else if (entry.type === "active_tools_change") {
      last.activeToolNames = [...entry.activeToolNames];
    } else if (entry.type === "model_change") {
      last.model = { provider: entry.provider, modelId: entry.modelId };
    } else if (entry.type === "message" && entry.message.role === "assistant") {
      last.model = { provider: entry.message.provider, modelId: entry.message.model };
    }
  }
  return last;
}

export function buildContextEntries(
  entries: Entries,
  { entryTransforms = [] }: SessionContextOptions = {},
): Entries {
  const kept = defaultContextEntryTransform(entries);
  return entryTransforms.reduce((current, transform) => transform(current), kept);
}

/** The last compaction and all that follows it. */
export function defaultContextEntryTransform(entries: Entries): Entries {
  const lastCompaction = entries.findLastIndex(({ type }) => type === "compaction");
  return entries.slice(Math.max(0, lastCompaction));
}

export function sessionEntryToContextMessages(
  entry: SessionEntry,
  index: number,
  entries: Entries,
  { entryProjectors = {} }: SessionContextOptions = {},
): AgentMessage[] {
  switch (entry.type) {
    case "message": {
      const { message } = entry;
      return message.role === "assistant" && message.stopReason === "deferred" ? [] : [message];
    }
    case "compaction": {
      const { summary, tokensBefore, timestamp, retainedTail } = entry;
      return [createCompactionSummaryMessage(summary, tokensBefore, timestamp), ...retainedTail];
    }
    case "branch_summary": {
      const { summary, fromId, timestamp } = entry;
      return summary ? [createBranchSummaryMessage(summary, fromId, timestamp)] : [];
    }
    case "custom":
      if (!Object.hasOwn(entryProjectors, entry.customType)) return [];
      return [...(entryProjectors[entry.customType]?.(entry, index, entries) ?? [])];
    case "model_change":
    case "thinking_level_change":
    case "active_tools_change":
      return [];
  }
}
