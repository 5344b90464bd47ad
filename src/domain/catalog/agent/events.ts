// What a run of a library agent reports.
import type { CatalogDomain } from "@/domain/catalog/kinds";
import type { LibraryMutation } from "@/domain/catalog/library/mutation";
import type { LibraryProposal } from "@/domain/catalog/library/proposal";
import type { ContextCompactionEvent } from "@/domain/conversation/compaction/records";
import type { AgentProcessEvent } from "@/domain/conversation/replies/process-record";
import type { AppError } from "@/domain/core/app-error";

/** An event of the session. A run begins with the process event "run-start" and ends with "end". */
export type LibraryAgentEvent = LibraryEventPayload & LibraryEventTags;

/** An event as the store gets it: each mutation has been staged, or has given a warning. */
export type LibraryRunEvent = LibraryEventTags &
  (
    | Exclude<LibraryEventPayload, { readonly type: "mutation" }>
    | { readonly type: "proposal"; readonly proposal: LibraryProposal }
    | { readonly type: "warning"; readonly message: string }
  );

export interface LibraryEventTags {
  readonly runId: string;
  readonly domain: CatalogDomain;
  readonly libraryId: string;
}

export type LibraryEventPayload =
  | { readonly type: "process"; readonly event: LibraryProcessEvent }
  | { readonly type: "text-delta"; readonly delta: string }
  | { readonly type: "mutation"; readonly toolCallId: string; readonly mutation: LibraryMutation }
  | { readonly type: "context-usage"; readonly contextTokens: number }
  /** The reader takes back this much of the reply: the attempt that wrote it has failed. */
  | { readonly type: "retry-rollback"; readonly discardedTextLength: number }
  | ({ readonly type: "context-compaction"; readonly occurredAt: string } & ContextCompactionEvent)
  | { readonly type: "end"; readonly status: LibraryRunStatus; readonly error?: AppError };

export type LibraryRunStatus = "completed" | "cancelled" | "failed";

/** Numbered from 1, and ready for a chat message's `agentEvents`. */
export type LibraryProcessEvent = Extract<
  AgentProcessEvent,
  {
    readonly type:
      | "run-start"
      | "thinking-delta"
      | "tool-start"
      | "tool-end"
      | "retry-scheduled"
      | "run-end";
  }
>;
