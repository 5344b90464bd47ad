import type { ChatMessage } from "@/domain/conversation/chat-message";
import {
  type AgentProposal,
  type AgentProposalReservation,
  proposalMatchesReservation,
} from "./proposal";

export type ProposalReferenceLoad = "loading" | "ready" | "error";

/** The store's copy of the proposals it has loaded. An operation that changes nothing returns it. */
export interface AgentProposalState {
  /** For the ids that messages reference; an id that was never requested is absent. */
  readonly referenceLoadsById: Readonly<Record<string, ProposalReferenceLoad>>;
  readonly orderedProposalIds: readonly string[];
  readonly proposalsById: Readonly<Record<string, AgentProposal>>;
  /** The decisions in flight, at most one for a proposal. */
  readonly reservationsByProposalId: Readonly<Record<string, AgentProposalReservation>>;
}

export const EMPTY_AGENT_PROPOSAL_STATE: AgentProposalState = {
  referenceLoadsById: {},
  orderedProposalIds: [],
  proposalsById: {},
  reservationsByProposalId: {},
};

export type ReservationRefusal =
  "missing" | "revision-mismatch" | "status-not-reservable" | "already-reserved";

export type ReservationResult = { readonly state: AgentProposalState } & (
  | {
      readonly ok: true;
      readonly proposal: AgentProposal;
      readonly reservation: AgentProposalReservation;
    }
  | { readonly ok: false; readonly reason: ReservationRefusal }
);

/** An older revision never replaces a newer one, so late loads do no harm. */
export function upsertAgentProposals(
  state: AgentProposalState,
  proposals: readonly AgentProposal[],
): AgentProposalState {
  const stored = new Map<string, AgentProposal>();
  for (const proposal of proposals) {
    const known = stored.get(proposal.id) ?? state.proposalsById[proposal.id];
    if (known !== proposal && (known?.revision ?? 0) <= proposal.revision) {
      stored.set(proposal.id, proposal);
    }
  }
  if (stored.size === 0) return state;
  const newIds = [...stored.keys()].filter((id) => !state.proposalsById[id]);
  return {
    ...state,
    orderedProposalIds: [...state.orderedProposalIds, ...newIds],
    proposalsById: { ...state.proposalsById, ...Object.fromEntries(stored) },
  };
}

export function replaceProjectAgentProposals(
  state: AgentProposalState,
  projectId: string,
  loaded: readonly AgentProposal[],
): AgentProposalState {
  return upsertAgentProposals(
    state,
    loaded.filter((proposal) => proposal.projectId === projectId),
  );
}

export function markAgentProposalReferences(
  state: AgentProposalState,
  proposalIds: readonly string[],
  load: ProposalReferenceLoad,
): AgentProposalState {
  if (proposalIds.every((id) => state.referenceLoadsById[id] === load)) return state;
  const marks = Object.fromEntries(proposalIds.map((id) => [id, load]));
  return { ...state, referenceLoadsById: { ...state.referenceLoadsById, ...marks } };
}

/** For approving. */
export const reserveAgentProposal = reserving(({ status }) => status === "pending");
export const reserveAgentProposalRetry = reserving(hasFailed);
/** What could not be applied can always be dismissed, or its chat would wait for it for ever. */
export const reserveAgentProposalRejection = reserving(
  (proposal) => proposal.status === "pending" || hasFailed(proposal),
);
export const reserveAgentProposalDiscard = reserving(canDiscardAgentProposal);

function hasFailed({ status }: AgentProposal): boolean {
  return status === "conflict" || status === "error";
}

export function canDiscardAgentProposal(proposal: AgentProposal): boolean {
  return proposal.status === "applied" && !!proposal.undoSnapshot && !proposal.discardedAt;
}

function reserving(allows: (proposal: AgentProposal) => boolean) {
  return (state: AgentProposalState, reservation: AgentProposalReservation): ReservationResult => {
    const { proposalId } = reservation;
    const refuse = (reason: ReservationRefusal) => ({ ok: false, reason, state }) as const;
    const proposal = state.proposalsById[proposalId];
    if (!proposal) return refuse("missing");
    if (!proposalMatchesReservation(proposal, reservation)) return refuse("revision-mismatch");
    if (!allows(proposal)) return refuse("status-not-reservable");
    const held = state.reservationsByProposalId[proposalId];
    if (held && !isHeld(state, reservation)) return refuse("already-reserved");
    if (held) return { ok: true, proposal, reservation: held, state };
    const reservationsByProposalId = {
      ...state.reservationsByProposalId,
      [proposalId]: reservation,
    };
    return { ok: true, proposal, reservation, state: { ...state, reservationsByProposalId } };
  };
}

export function releaseAgentProposalReservation(
  state: AgentProposalState,
  reservation: AgentProposalReservation,
): AgentProposalState {
  if (!isHeld(state, reservation)) return state;
  const { [reservation.proposalId]: _, ...others } = state.reservationsByProposalId;
  return { ...state, reservationsByProposalId: others };
}

export function isHeld(state: AgentProposalState, reservation: AgentProposalReservation): boolean {
  const held = state.reservationsByProposalId[reservation.proposalId];
  return held?.proposalRevision === reservation.proposalRevision;
}

/** The fields that tie a message to its proposals. None of them changes with streamed text. */
export interface ProposingMessage extends Pick<ChatMessage, "id" | "role" | "proposalIds"> {
  readonly runId?: ChatMessage["runId"] | undefined;
  readonly generationTarget?: ChatMessage["generationTarget"] | undefined;
}

/** The proposals that a reply references, then those of its run that it does not reference yet. */
export function agentProposalsForMessage(
  state: AgentProposalState,
  message: ProposingMessage,
): { readonly proposals: readonly AgentProposal[]; readonly missingReferenceCount: number } {
  const matches = (proposal: AgentProposal) => proposalMatchesMessage(proposal, message);
  const isMissing = (id: string) => {
    const proposal = state.proposalsById[id];
    const load = state.referenceLoadsById[id];
    return load !== "loading" && (proposal ? !matches(proposal) : load !== undefined);
  };
  const ids = [...message.proposalIds, ...state.orderedProposalIds];
  return {
    proposals: [...new Set(agentProposalsForIds(state, ids).filter(matches))],
    missingReferenceCount: message.proposalIds.filter(isMissing).length,
  };
}

function proposalMatchesMessage(proposal: AgentProposal, message: ProposingMessage): boolean {
  const work = message.generationTarget ?? proposal; // a reply that stands in for a lost one has none
  return (
    message.role === "assistant" &&
    proposal.assistantMessageId === message.id &&
    proposal.runId === message.runId &&
    proposal.projectId === work.projectId &&
    proposal.workspaceType === work.workspaceType
  );
}

export function agentProposalsForIds(
  state: AgentProposalState,
  ids: readonly string[],
): readonly AgentProposal[] {
  return ids.flatMap((id) => state.proposalsById[id] ?? []);
}

export function projectAgentProposals(
  state: AgentProposalState,
  projectId: string,
): readonly AgentProposal[] {
  const all = agentProposalsForIds(state, state.orderedProposalIds);
  return all.filter((proposal) => proposal.projectId === projectId);
}
