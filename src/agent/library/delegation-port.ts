import type { CatalogDomain } from "@/domain/catalog/kinds";
import type { LibraryMutation } from "@/domain/catalog/library/mutation";
import type { LibraryProposal } from "@/domain/catalog/library/proposal";
import type { LibraryAgentRunSpec } from "./run-spec";

/** The library managers to which one writing run may delegate. */
export interface LibraryDelegation {
  readonly definitions: readonly LibraryManagerDefinition[];
  /** Tells the main agent when to call them. */
  readonly parentPrompt: string;
  /** Refuses a library that the manager may not write to. One task at a time. */
  prepare(task: ManagerTask): Promise<DelegatedRun>;
}

export interface LibraryManagerDefinition {
  readonly id: string;
  readonly name: string;
  readonly domain: CatalogDomain;
  readonly description: string;
}

export interface ManagerTask {
  readonly subagentId: string;
  readonly libraryId: string | undefined;
  readonly task: string;
  /** Unique within the writing run: the ids of proposals and usage records are made from it. */
  readonly callId: string;
  readonly signal: AbortSignal;
}

export interface DelegatedRun {
  readonly spec: LibraryAgentRunSpec;
  /** Files a change as a proposal of the writing run. Null when the run was stopped. */
  stage(mutation: LibraryMutation, toolCallId: string): Promise<LibraryProposal | null>;
}
