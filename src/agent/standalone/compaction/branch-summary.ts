// Keeps the gist of a branch that a host leaves for another point of the session's tree.
import type { AgentMessage } from "@/agent/loop/messages";
import {
  createBranchSummaryMessage,
  createCompactionSummaryMessage,
} from "@/agent/standalone/messages";
import { BranchSummaryError } from "@/agent/standalone/results/errors";
import { ok, type Result } from "@/agent/standalone/results/result";
import type { FileLists, SessionEntry } from "@/agent/standalone/sessions/entries";
import { SessionError } from "@/agent/standalone/sessions/errors";
import type { SessionView } from "@/agent/standalone/sessions/session";
import {
  addFileLists,
  computeFileLists,
  createFileOps,
  extractFileOpsFromMessage,
  type FileOperations,
  formatFileOperations,
} from "./file-operations";
import { DEFAULT_COMPACTION_SETTINGS } from "./preparation";
import { BRANCH_SUMMARY_PROMPT, withFocus } from "./prompts";
import { requestSummary, type Summarizer } from "./summary-request";
import { estimateTokens } from "./tokens";
import type { SummaryUsage } from "./usage";

export interface CollectedBranch {
  /** Oldest first, from below the common ancestor. */
  readonly entries: SessionEntry[];
  readonly commonAncestorId: string | null;
}

export interface PreparedBranch {
  readonly messages: AgentMessage[];
  readonly fileOps: FileOperations;
  readonly totalTokens: number;
}

export interface BranchSummaryOptions extends Summarizer {
  readonly customInstructions?: string;
  /** The custom instructions stand in for the prompt, instead of adding to it. */
  readonly replaceInstructions?: boolean;
  readonly reserveTokens?: number;
}

export interface BranchSummaryResult extends FileLists {
  readonly summary: string;
  /** Absent when no request was made. */
  readonly usage?: SummaryUsage;
}

const DEFAULT_CONTEXT_WINDOW = 128_000;
const MAX_SUMMARY_TOKENS = 2048;
const OPENING =
  "The user explored a different conversation branch before returning here.\nSummary of that exploration:\n\n";

export async function collectEntriesForBranchSummary(
  session: Pick<SessionView, "findEntriesOnBranch" | "getEntry">,
  oldLeafId: string | null | undefined,
  targetId: string,
): Promise<CollectedBranch> {
  if (!oldLeafId) return { entries: [], commonAncestorId: null };
  const oldBranch = await session.findEntriesOnBranch({ start: oldLeafId });
  const oldIds = new Set(oldBranch.map(({ id }) => id));
  const targetBranch = await session.findEntriesOnBranch({ start: targetId });
  const commonAncestorId = targetBranch.find(({ id }) => oldIds.has(id))?.id ?? null;

  const entries: SessionEntry[] = [];
  let id: string | null = oldLeafId;
  while (id !== null && id !== commonAncestorId) {
    const entry = await session.getEntry(id);
    if (!entry) throw new SessionError("invalid_entry", `Entry ${id} not found`);
    entries.push(entry);
    id = entry.parentId;
  }
  return { entries: entries.reverse(), commonAncestorId };
}

export async function generateBranchSummary(
  entries: readonly SessionEntry[],
  options: BranchSummaryOptions,
): Promise<Result<BranchSummaryResult, BranchSummaryError>> {
  const { model, customInstructions, replaceInstructions } = options;
  const { reserveTokens = DEFAULT_COMPACTION_SETTINGS.reserveTokens } = options;
  const budget = (model.contextWindow || DEFAULT_CONTEXT_WINDOW) - reserveTokens;
  const { messages, fileOps } = prepareBranchEntries(entries, budget);
  if (messages.length === 0) {
    return ok({ summary: "No content to summarize", readFiles: [], modifiedFiles: [] });
  }
  const written = await requestSummary(options, {
    messages,
    instructions:
      replaceInstructions && customInstructions
        ? customInstructions
        : withFocus(BRANCH_SUMMARY_PROMPT, customInstructions),
    options: { maxTokens: MAX_SUMMARY_TOKENS },
    name: "Branch summary",
    errorKind: BranchSummaryError,
  });
  if (!written.ok) return written;
  const { text, usage } = written.value;
  const files = computeFileLists(fileOps);
  const summary = OPENING + text + formatFileOperations(files.readFiles, files.modifiedFiles);
  return ok({ summary, usage, ...files });
}

/** The newest messages that fit. A budget of 0 or less is no limit. */
export function prepareBranchEntries(
  entries: readonly SessionEntry[],
  tokenBudget = 0,
): PreparedBranch {
  const fileOps = createFileOps();
  for (const entry of entries) {
    if (entry.type === "branch_summary") addFileLists(entry.details, fileOps);
  }
  const newestFirst: AgentMessage[] = [];
  let totalTokens = 0;
  for (const entry of entries.toReversed()) {
    const message = messageOf(entry);
    if (!message) continue;
    extractFileOpsFromMessage(message, fileOps);
    const tokens = estimateTokens(message);
    const fits = tokenBudget <= 0 || totalTokens + tokens <= tokenBudget;
    // A summary stands for so much that it may overrun a budget that is not nearly spent.
    if (fits || (entry.type !== "message" && totalTokens < 0.9 * tokenBudget)) {
      newestFirst.push(message);
      totalTokens += tokens;
    }
    if (!fits) break;
  }
  return { messages: newestFirst.reverse(), fileOps, totalTokens };
}

function messageOf(entry: SessionEntry): AgentMessage | undefined {
  switch (entry.type) {
    case "message":
      return entry.message.role === "toolResult" ? undefined : entry.message;
    case "branch_summary":
      return createBranchSummaryMessage(entry.summary, entry.fromId, entry.timestamp);
    case "compaction":
      return createCompactionSummaryMessage(entry.summary, entry.tokensBefore, entry.timestamp);
    default:
      return undefined;
  }
}
