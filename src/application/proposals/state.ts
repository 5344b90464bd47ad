import {
  type AgentQuestionState,
  EMPTY_AGENT_QUESTION_STATE,
} from "@/domain/agent/questions/state";
import type {
  AgentResourceBindings,
  AgentResourceLibraryBinding,
} from "@/domain/catalog/resource-bindings";
import type { AgentResourceDescriptorResult } from "@/domain/catalog/resource-descriptors";
import { type AgentProposalState, EMPTY_AGENT_PROPOSAL_STATE } from "@/domain/proposals/state";

/** The store's copy of what agents have stored in the works. */
export interface AgentCentralState {
  readonly agentProposalState: AgentProposalState;
  readonly agentQuestionState: AgentQuestionState;
  readonly agentResourceState: AgentResourceViewState;
}

/** The libraries that one work's agents may use. */
export interface AgentResourceViewState {
  readonly projectId: string | null;
  readonly phase: "idle" | "loading" | "ready" | "saving" | "error";
  readonly bindings: AgentResourceBindings | null;
  readonly descriptors: AgentResourceDescriptorResult;
  readonly selectedBindings: readonly AgentResourceLibraryBinding[];
}

const EMPTY_AGENT_RESOURCE_DESCRIPTOR_RESULT: AgentResourceDescriptorResult = {
  complete: true,
  diagnostics: [],
  items: [],
  omittedCount: 0,
};

export const EMPTY_AGENT_RESOURCE_VIEW_STATE: AgentResourceViewState = {
  projectId: null,
  phase: "idle",
  bindings: null,
  descriptors: EMPTY_AGENT_RESOURCE_DESCRIPTOR_RESULT,
  selectedBindings: [],
};

export const EMPTY_AGENT_CENTRAL_STATE: AgentCentralState = {
  agentProposalState: EMPTY_AGENT_PROPOSAL_STATE,
  agentQuestionState: EMPTY_AGENT_QUESTION_STATE,
  agentResourceState: EMPTY_AGENT_RESOURCE_VIEW_STATE,
};
