import type { WorkspaceType } from "@/domain/core/workspace-records";
import type { WorkCandidate } from "@/domain/proposals/candidate";
import type { AgentProposalDocumentWrite } from "@/domain/proposals/changes";
import type { AgentProposal } from "@/domain/proposals/proposal";
import type { ContentRevision } from "./revisions";
import type { AgentApprovalMode } from "./run-request";
import type { WritingAgentRuntimeContext } from "./runtime-context";
import type { WritingAgentTarget } from "./targets";
import type { WritingAgentToolIntent } from "./tools/intents";
import type { WritingAgentToolName } from "./tools/names";

/** All that a writing agent can see of a work, and its only way to change one: a proposal. */
export interface AgentWorkspacePort {
  loadRuntimeContext(request: RuntimeContextRequest): Promise<WritingAgentRuntimeContext>;
  capabilities(projectId: string, workspaceType: WorkspaceType): Promise<AgentCapabilities>;
  read(
    projectId: string,
    workspaceType: WorkspaceType,
    target: WritingAgentTarget,
    includeAllSections: boolean,
    signal: AbortSignal,
  ): Promise<AgentReadResult>;
  list(
    projectId: string,
    workspaceType: WorkspaceType,
    intent: ToolIntentOf<"list">,
    signal: AbortSignal,
  ): Promise<AgentListResult>;
  queryLinkedMaterials(
    projectId: string,
    workspaceType: WorkspaceType,
    intent: ToolIntentOf<"query_linked_material_entries">,
    signal: AbortSignal,
  ): Promise<AgentMaterialResult>;
  loadSkill(
    projectId: string,
    workspaceType: WorkspaceType,
    intent: ToolIntentOf<"load_skill">,
    signal: AbortSignal,
  ): Promise<AgentListResult>;
  /** Stores a pending proposal, planned on top of the run's earlier ones. */
  stageProposal(request: StageProposalRequest, signal: AbortSignal): Promise<AgentProposal>;
  /**
   * The work with a run's proposals that are not stored yet. The author decides on them while the
   * run goes on, so every answer may be another.
   */
  candidate(work: RunWork): Promise<WorkCandidate>;
  /** The run's proposals that the author refused, or accepted and that could not be saved. */
  withdrawnProposals(work: RunWork): Promise<readonly AgentProposal[]>;
}

export type ToolIntentOf<Tool extends WritingAgentToolName> = Extract<
  WritingAgentToolIntent,
  { readonly tool: Tool }
>;

/** The tool calls that end in a proposal. */
export type ProposalIntent = ToolIntentOf<
  "create" | "edit" | "delete" | "propose_continuity_commit"
>;

export interface RunWork {
  readonly runId: string;
  readonly projectId: string;
  readonly workspaceType: WorkspaceType;
}

export interface RuntimeContextRequest {
  readonly projectId: string;
  readonly workspaceType: WorkspaceType;
  readonly activeDocumentId: string;
}

export interface AgentCapabilities {
  readonly toolNames: readonly WritingAgentToolName[];
  /** Whether the novel can take continuity commits. */
  readonly longV2Complete: boolean;
  readonly diagnostics: readonly string[];
}

export interface AgentReadResult {
  readonly target: WritingAgentTarget;
  readonly title: string;
  readonly content: string;
  /** Only in a read of the whole draft: its sections in reading order. */
  readonly documents?: readonly AgentReadResult[];
  /** Only for a novel's index records and characters. */
  readonly metadataLines?: readonly string[];
  readonly revision: ContentRevision;
  readonly complete: boolean;
  readonly diagnostics: readonly string[];
}

/** A listing, a skill or materials, as text for the model. */
export interface AgentListResult {
  readonly content: string;
  readonly complete: boolean;
  readonly itemCount: number;
  readonly diagnostics: readonly string[];
}

export interface MaterialRevision {
  readonly runtimeId: string;
  readonly revision: string;
}

export interface AgentMaterialResult extends AgentListResult {
  readonly entryRevisions?: readonly MaterialRevision[];
}

export interface StageProposalRequest {
  readonly runId: string;
  readonly assistantMessageId: string;
  readonly toolCallId: string;
  readonly projectId: string;
  readonly workspaceType: WorkspaceType;
  readonly approvalMode: AgentApprovalMode;
  readonly intent: ProposalIntent;
  /** The run's complete reads, at most one for each target lane. */
  readonly evidence: readonly AgentReadResult[];
  readonly preparedDocumentWrites: readonly AgentProposalDocumentWrite[];
  /** Shown on the proposal's card. */
  readonly validationWarnings: readonly string[];
}
