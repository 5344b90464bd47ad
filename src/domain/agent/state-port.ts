import type {
  AgentResourceBindings,
  AgentResourceLibraryBinding,
} from "@/domain/catalog/resource-bindings";
import type { AgentResourceDirectoryResult } from "@/domain/catalog/resource-descriptors";
import type { AgentProposal, AgentProposalReservation } from "@/domain/proposals/proposal";
import type { AgentQuestion, AgentQuestionAnswer } from "./questions/questions";

/** How the app reads and changes the stored agent state of its works. Every failure is thrown. */
export interface AgentStatePort extends AgentQuestionState {
  /** With a scope, only its proposals come. Without one, all do. */
  loadWorkspaceState(projectId: string, scope?: AgentWorkspaceScope): Promise<AgentWorkspaceState>;
  /** How many proposals of one session of the work's conversation wait for the author. */
  countReviewable(projectId: string, sessionId: string): Promise<number>;
  /**
   * Applies a pending proposal whole, and gives it as "applied". After a failure it is "conflict" or
   * "error" and the work is unchanged, or the work is locked until a reload has finished the change.
   */
  approveProposal(reservation: AgentProposalReservation): Promise<AgentProposal>;
  /** As `approveProposal`, from "error" or "conflict". Confirming a conflict replaces newer text. */
  retryProposal(reservation: AgentProposalReservation): Promise<AgentProposal>;
  /** Refused, as an undo is, while another waiting proposal needs what this one creates. */
  rejectProposal(reservation: AgentProposalReservation): Promise<AgentProposal>;
  /** Undoes an applied proposal, unless what it wrote has changed since. */
  discardProposal(reservation: AgentProposalReservation): Promise<AgentProposal>;
}

export interface AgentQuestionState {
  stageQuestion(question: AgentQuestion): Promise<AgentQuestion>;
  answerQuestion(answer: AgentQuestionAnswer): Promise<AgentQuestion>;
  cancelQuestion(questionId: string, reason: QuestionCancelReason): Promise<AgentQuestion>;
}

/** "unrecoverable" also takes back an answer whose run is no longer there to receive it. */
export type QuestionCancelReason = "user-cancelled" | "stopped" | "unrecoverable";

/** What a conversation shows. */
export interface AgentWorkspaceScope {
  readonly proposalIds: readonly string[];
  /**
   * The replies that may have more proposals, or a question. To find these, all that wait in the work
   * are opened; without such replies, no questions come.
   */
  readonly assistantMessageIds: readonly string[];
  /** The questions that the caller knows to be settled. They are left out. */
  readonly settledQuestionIds?: readonly string[];
}

export interface AgentWorkspaceState {
  readonly projectId: string;
  readonly proposals: readonly AgentProposal[];
  readonly questions: readonly AgentQuestion[];
  /** What was mended on the way, for the author. */
  readonly warnings: readonly string[];
}

/** The libraries that a work's agents may use. */
export interface AgentResourceStatePort {
  loadResourceState(projectId: string): Promise<AgentResourceSnapshot>;
  saveResourceBindings(request: SaveResourceBindingsRequest): Promise<AgentResourceSnapshot>;
}

export interface SaveResourceBindingsRequest {
  readonly projectId: string;
  readonly expectedRevision: number;
  readonly bindings: readonly AgentResourceLibraryBinding[];
}

export interface AgentResourceSnapshot {
  readonly projectId: string;
  readonly bindings: AgentResourceBindings;
  /** Every entry of every bound library, materials first. */
  readonly descriptors: AgentResourceDirectoryResult;
  readonly selectedBindings: readonly AgentResourceLibraryBinding[];
}
