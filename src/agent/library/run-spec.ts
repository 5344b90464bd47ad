import type { AgentRunSettings, ContextCompactionRun } from "@/domain/agent/run-request";
import type { LibraryAgentEvent } from "@/domain/catalog/agent/events";
import type { LibraryAgentProfile } from "@/domain/catalog/agent/settings";
import type { LibraryAgentWorkspaceSnapshot } from "@/domain/catalog/agent/snapshot";
import type { LibraryWriteApprovalMode } from "@/domain/catalog/library/proposal";
import type { PromptAttachment } from "@/domain/conversation/attachments/attachments";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import type { CustomModelConfig } from "@/domain/models/settings";
import type { FailedLibraryChange, LibraryToolState } from "./tools/state";

/** One run of a library agent, with its prompts rendered. */
export interface LibraryAgentRunSpec {
  readonly runId: string;
  readonly sessionId: string;
  readonly workspace: LibraryAgentWorkspaceSnapshot;
  readonly profile: LibraryAgentProfile;
  readonly model: CustomModelConfig;
  readonly runSettings: AgentRunSettings;
  readonly history: readonly ChatMessage[];
  readonly attachments?: readonly PromptAttachment[] | undefined;
  /** What the author typed. Absent in a delegated run, which shares its parent's web search. */
  readonly prompt?: string;
  readonly userMessage: string;
  readonly systemPrompt: string;
  readonly webSearchEnabled?: boolean | undefined;
  /** A delegated run ignores it. */
  readonly contextCompaction?: ContextCompactionRun | undefined;
  readonly writeApprovalMode: LibraryWriteApprovalMode;
  /** What `load_skill` may load. */
  readonly attachedSkills?: readonly AttachedSkill[];
  /** Present exactly when the run works for a writing agent. */
  readonly delegatedMember?: { readonly id: string; readonly name: string };
  /** Goes in front of the call ids that the tools get, but not of those in events. */
  readonly toolCallPrefix?: string;
  /** Lets the delegated runs of one writing run see each other's changes. */
  readonly sharedState?: LibraryToolState;
  /** Gives each change once. Absent in a delegated run, which ends when one can't be staged. */
  readonly takeFailedChanges?: () => readonly FailedLibraryChange[];
}

export interface AttachedSkill {
  readonly id: string;
  readonly title: string;
  readonly content: string;
  readonly kind?: string;
}

/** Runs one library agent at a time. It touches no file: changes leave it as "mutation" events. */
export interface LibraryAgentSession {
  /**
   * Lazy. It fails only when another run is active; any other failure is told by its "end" event.
   * A consumer that stops reading ends the run, and so does the signal.
   */
  run(spec: LibraryAgentRunSpec, signal: AbortSignal): AsyncIterable<LibraryAgentEvent>;
}
