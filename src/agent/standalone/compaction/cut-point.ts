import type { SessionEntry } from "@/agent/standalone/sessions/entries";
import { estimateTokens } from "./tokens";

type Entries = readonly SessionEntry[];

export interface CutPoint {
  readonly firstKeptEntryIndex: number;
  /** Where the turn that the cut splits began; -1 if it splits none. */
  readonly turnStartIndex: number;
  readonly isSplitTurn: boolean;
}

/** A kept part never begins with a tool result, which must stay with its call. */
const CUT_ROLES: readonly (string | undefined)[] = [
  "user",
  "assistant",
  "custom",
  "bashExecution",
  "branchSummary",
  "compactionSummary",
];

/** Where the last `keepRecentTokens` begin, among the entries from `start` up to before `end`. */
export function findCutPoint(
  entries: Entries,
  start: number,
  end: number,
  keepRecentTokens: number,
): CutPoint {
  const cutFrom = (from: number) =>
    entries.findIndex((entry, at) => at >= from && at < end && isValidCut(entry));
  const firstCut = cutFrom(start);
  if (firstCut < 0) return { firstKeptEntryIndex: start, turnStartIndex: -1, isSplitTurn: false };

  const recentCut = cutFrom(startOfRecent(entries, start, end, keepRecentTokens));
  let cut = recentCut < 0 ? firstCut : recentCut;
  while (cut > start && goesWithNextMessage(entries[cut - 1])) cut -= 1;
  const turnStartIndex =
    roleOf(entries[cut]) === "user" ? -1 : findTurnStartIndex(entries, cut, start);
  return { firstKeptEntryIndex: cut, turnStartIndex, isSplitTurn: turnStartIndex !== -1 };
}

export function findTurnStartIndex(entries: Entries, entryIndex: number, start: number): number {
  for (let at = entryIndex; at >= start; at -= 1) {
    const role = roleOf(entries[at]);
    if (entries[at]?.type === "branch_summary" || role === "user" || role === "bashExecution") {
      return at;
    }
  }
  return -1;
}

function startOfRecent(entries: Entries, start: number, end: number, wanted: number): number {
  let tokens = 0;
  for (let at = end - 1; at >= start; at -= 1) {
    const entry = entries[at];
    if (entry?.type !== "message") continue;
    tokens += estimateTokens(entry.message);
    if (tokens >= wanted) return at;
  }
  return start;
}

function isValidCut(entry: SessionEntry): boolean {
  return entry.type === "branch_summary" || CUT_ROLES.includes(roleOf(entry));
}

function goesWithNextMessage(entry: SessionEntry | undefined): boolean {
  return entry?.type !== "message" && entry?.type !== "compaction";
}

function roleOf(entry: SessionEntry | undefined): string | undefined {
  return entry?.type === "message" ? entry.message.role : undefined;
}
