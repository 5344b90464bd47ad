// Messages that an agent's owner may put into a transcript. The loop carries them untouched, and
// the default `convertToLlm` hides them from the model.
import type { ImageContent, TextContent } from "@/agent/transport/messages/message";

export type HostMessage =
  CompactionSummaryMessage | BranchSummaryMessage | CustomMessage | BashExecutionMessage;

export interface CompactionSummaryMessage {
  readonly role: "compactionSummary";
  readonly summary: string;
  /** The estimated size of the context that the summary replaced. */
  readonly tokensBefore: number;
  readonly timestamp: number;
}

export interface BranchSummaryMessage {
  readonly role: "branchSummary";
  readonly summary: string;
  readonly fromId: string;
  readonly timestamp: number;
}

export interface CustomMessage {
  readonly role: "custom";
  readonly customType: string;
  readonly content: string | readonly (TextContent | ImageContent)[];
  /** Only their producer reads these two. */
  readonly display?: unknown;
  readonly details?: unknown;
  readonly timestamp: number;
}

export interface BashExecutionMessage {
  readonly role: "bashExecution";
  readonly command: string;
  readonly output: string;
  readonly exitCode?: number | null;
  readonly cancelled: boolean;
  readonly truncated: boolean;
  readonly fullOutputPath?: string;
  readonly excludeFromContext?: boolean;
  readonly timestamp: number;
}
