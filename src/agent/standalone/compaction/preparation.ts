import type { AgentMessage } from "@/agent/loop/messages";
import { createBranchSummaryMessage } from "@/agent/standalone/messages";
import { ok, type Result } from "@/agent/standalone/results/result";
import {
  buildSessionContext,
  defaultContextEntryTransform,
} from "@/agent/standalone/sessions/context";
import type { SessionEntry } from "@/agent/standalone/sessions/entries";
import { findCutPoint } from "./cut-point";
import {
  addFileLists,
  createFileOps,
  extractFileOpsFromMessage,
  type FileOperations,
} from "./file-operations";
import { estimateContextTokens } from "./tokens";

export interface CompactionSettings {
  readonly enabled: boolean;
  /** Kept free for the next reply; the summaries' output limits are shares of it. */
  readonly reserveTokens: number;
  /** About this much of the end of the transcript stays word for word. */
  readonly keepRecentTokens: number;
}

export const DEFAULT_COMPACTION_SETTINGS: CompactionSettings = {
  enabled: true,
  reserveTokens: 16_384,
  keepRecentTokens: 20_000,
};

/** The three lists follow each other in the transcript. */
export interface CompactionPreparation {
  readonly messagesToSummarize: readonly AgentMessage[];
  /** The start of the turn that the cut splits. */
  readonly turnPrefixMessages: readonly AgentMessage[];
  readonly retainedTail: readonly AgentMessage[];
  readonly isSplitTurn: boolean;
  readonly tokensBefore: number;
  readonly previousSummary: string | undefined;
  readonly fileOps: FileOperations;
  readonly settings: CompactionSettings;
}

export function shouldCompact(
  contextTokens: number,
  contextWindow: number,
  { enabled, reserveTokens }: CompactionSettings,
): boolean {
  return enabled && contextTokens > contextWindow - reserveTokens;
}

/** Takes one branch from its root to its leaf. Holds nothing when there is nothing to compact. */
export function prepareCompaction(
  entries: readonly SessionEntry[],
  settings: CompactionSettings,
): Result<CompactionPreparation | undefined, never> {
  if (entries.length === 0 || entries.at(-1)?.type === "compaction") return ok(undefined);
  const previous = entries.findLast((entry) => entry.type === "compaction");
  const working = defaultContextEntryTransform(entries).flatMap(withTailUnpacked);
  const cut = findCutPoint(working, 0, working.length, settings.keepRecentTokens);
  const { firstKeptEntryIndex, isSplitTurn } = cut;
  const historyEnd = isSplitTurn ? cut.turnStartIndex : firstKeptEntryIndex;
  const messagesToSummarize = working.slice(0, historyEnd).flatMap(messagesOf);
  const turnPrefixMessages = working.slice(historyEnd, firstKeptEntryIndex).flatMap(messagesOf);

  const fileOps = createFileOps();
  addFileLists(previous?.details, fileOps);
  for (const message of [...messagesToSummarize, ...turnPrefixMessages]) {
    extractFileOpsFromMessage(message, fileOps);
  }
  return ok({
    messagesToSummarize,
    turnPrefixMessages,
    retainedTail: working.slice(firstKeptEntryIndex).flatMap(messagesOf),
    isSplitTurn,
    tokensBefore: estimateContextTokens(buildSessionContext(entries).messages).tokens,
    previousSummary: previous?.summary,
    fileOps,
    settings,
  });
}

/** What an earlier compaction kept can be cut like any other messages. */
function withTailUnpacked(entry: SessionEntry): SessionEntry[] {
  if (entry.type !== "compaction") return [entry];
  const idOf = (index: number) => (index < 0 ? entry.id : `${entry.id}:retained:${index}`);
  return entry.retainedTail.map((message, index) => ({
    type: "message",
    id: idOf(index),
    parentId: idOf(index - 1),
    seq: entry.seq,
    timestamp: message.timestamp,
    message,
  }));
}

function messagesOf(entry: SessionEntry): AgentMessage[] {
  if (entry.type === "message") return [entry.message];
  if (entry.type !== "branch_summary") return [];
  return [createBranchSummaryMessage(entry.summary, entry.fromId, entry.timestamp)];
}
