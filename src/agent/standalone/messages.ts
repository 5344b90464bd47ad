// Builds the messages that only a host adds to a transcript, and shows them to a model.
import type {
  BashExecutionMessage,
  BranchSummaryMessage,
  CompactionSummaryMessage,
  CustomMessage,
} from "@/agent/loop/host-messages";
import { type AgentMessage, isModelMessage } from "@/agent/loop/messages";
import type { Message } from "@/agent/transport/messages/message";

export const COMPACTION_SUMMARY_PREFIX =
  "The conversation history before this point was compacted into the following summary:\n\n<summary>\n";
export const COMPACTION_SUMMARY_SUFFIX = "\n</summary>";
export const BRANCH_SUMMARY_PREFIX =
  "The following is a summary of a branch that this conversation came back from:\n\n<summary>\n";
export const BRANCH_SUMMARY_SUFFIX = "</summary>";

/** Milliseconds since 1970, or an ISO 8601 text. */
type Time = number | string;

export function createCompactionSummaryMessage(
  summary: string,
  tokensBefore: number,
  time: Time,
): CompactionSummaryMessage {
  return { role: "compactionSummary", summary, tokensBefore, timestamp: timestampOf(time) };
}

export function createBranchSummaryMessage(
  summary: string,
  fromId: string,
  time: Time,
): BranchSummaryMessage {
  return { role: "branchSummary", summary, fromId, timestamp: timestampOf(time) };
}

export function createCustomMessage(
  customType: string,
  content: CustomMessage["content"],
  display: unknown,
  details: unknown,
  time: Time,
): CustomMessage {
  return {
    role: "custom",
    customType,
    content,
    // A session refuses undefined members.
    ...(display !== undefined && { display }),
    ...(details !== undefined && { details }),
    timestamp: timestampOf(time),
  };
}

function timestampOf(time: Time): number {
  return typeof time === "number" ? time : Date.parse(time);
}

/** For an agent whose transcript may hold summaries: its default conversion drops them. */
export function convertToLlm(messages: readonly AgentMessage[]): Message[] {
  return messages.flatMap((message): Message[] => {
    if (isModelMessage(message)) return [message];
    const shown = userContentOf(message);
    if (shown === undefined) return [];
    const content = typeof shown === "string" ? [{ type: "text", text: shown } as const] : shown;
    return [{ role: "user", content, timestamp: message.timestamp }];
  });
}

function userContentOf(message: AgentMessage): CustomMessage["content"] | undefined {
  switch (message.role) {
    case "bashExecution":
      return message.excludeFromContext ? undefined : bashExecutionToText(message);
    case "custom":
      return message.content;
    case "branchSummary":
      return BRANCH_SUMMARY_PREFIX + message.summary + BRANCH_SUMMARY_SUFFIX;
    case "compactionSummary":
      return COMPACTION_SUMMARY_PREFIX + message.summary + COMPACTION_SUMMARY_SUFFIX;
    default:
      return undefined;
  }
}

export function bashExecutionToText(message: BashExecutionMessage): string {
  const { command, output, exitCode, cancelled, truncated, fullOutputPath } = message;
  const shownOutput = output ? ["```", output, "```"].join("\n") : "(no output)";
  const paragraphs = [`Ran \`${command}\`\n${shownOutput}`];
  if (cancelled) paragraphs.push("(command cancelled)");
  else if (exitCode) paragraphs.push(`Command exited with code ${exitCode}`);
  if (truncated && fullOutputPath) {
    paragraphs.push(`[Output truncated. Full output: ${fullOutputPath}]`);
  }
  return paragraphs.join("\n\n");
}
