import { BUSY, type Outcome } from "@/application/outcome";
import type { AppState } from "@/application/state";
import { isLibraryGone } from "@/domain/catalog/library/presence";
import type { LibraryProposal } from "@/domain/catalog/library/proposal";
import type { ChatMessage, LibraryProposalReference } from "@/domain/conversation/chat-message";
import type { LibraryContext } from "./context";
import { DECISION_OPERATIONS, type LibraryDecision, runDecision } from "./decisions";
import { delegatedProposalOf } from "./state";

type References = readonly LibraryProposalReference[];

/** The library proposals that the writing agent's delegates made, decided in the work's chat. */
export interface DelegatedLibraryActions {
  /** Never fails; a failure shows as `lastError`. */
  loadDelegatedLibraryProposals(references: References): Promise<void>;
  decideDelegatedLibraryProposal(
    reference: LibraryProposalReference,
    decision: LibraryDecision,
  ): Promise<Outcome>;
}

export function createDelegatedLibraryActions({
  store: { get, set },
  gate,
  reload,
  service: { libraryManagement: libraries },
}: LibraryContext): DelegatedLibraryActions {
  /**
   * Asked for since the last load began. A run may change a proposal while it is being read, so a
   * second request is not dropped but served by the next load, together with those of other rows.
   */
  const waiting = new Map<string, LibraryProposalReference>();
  let lastLoad = Promise.resolve();

  function loadDelegatedLibraryProposals(references: References): Promise<void> {
    const sources = sourceMessages(get());
    const known = references.filter(
      (reference) =>
        sources.has(keyOf(reference)) && !isLibraryGone(get().catalogLibraries, reference),
    );
    if (known.length === 0) return Promise.resolve();
    for (const reference of known) waiting.set(keyOf(reference), reference);
    const ids = [...get().delegatedLibraryLoadingIds, ...known.map(({ id }) => id)];
    set({ delegatedLibraryLoadingIds: [...new Set(ids)] });
    lastLoad = lastLoad.then(loadWaiting);
    return lastLoad;
  }

  async function loadWaiting(): Promise<void> {
    const references = [...waiting.values()];
    waiting.clear();
    const start = get();
    const isCurrent = () => isSameSession(start, get());
    const byLibrary = new Map(references.map((reference) => [reference.libraryId, reference]));
    for (const library of byLibrary.values()) {
      try {
        const loaded = await libraries.loadProposals(library, start.conversation.activeSessionId);
        if (!isCurrent()) break;
        set({ delegatedLibraryProposals: withLoaded(get(), start, loaded) });
      } catch (failure) {
        // A library that can't be read must not hide the proposals of the others.
        if (isCurrent()) gate.report(failure);
      }
    }
    set({ delegatedLibraryLoadingIds: [...waiting.values()].map(({ id }) => id) });
  }

  async function decideDelegatedLibraryProposal(
    reference: LibraryProposalReference,
    decision: LibraryDecision,
  ): Promise<Outcome> {
    const source = sourceMessages(get()).get(keyOf(reference));
    const { delegatedLibraryProposals: known } = get();
    if (!source || !delegatedProposalOf(known, source, reference.id)) return BUSY;
    return runDecision(gate, decision, async () => {
      await gate.flush();
      const proposal = await libraries[DECISION_OPERATIONS[decision]](reference, reference.id);
      const others = get().delegatedLibraryProposals;
      set({ delegatedLibraryProposals: { ...others, [reference.id]: proposal } });
      await reload.refreshCatalog().catch((failure) => gate.report(failure));
      return proposal;
    });
  }

  return { loadDelegatedLibraryProposals, decideDelegatedLibraryProposal };
}

/** Keeps only what the session refers to, and what a decision has stored since the load began. */
function withLoaded(state: AppState, start: AppState, loaded: readonly LibraryProposal[]) {
  const { delegatedLibraryProposals: known, conversation } = state;
  const loadedById = Object.fromEntries(loaded.map((proposal) => [proposal.id, proposal]));
  const entries = conversation.messages.flatMap((message) =>
    (message.libraryProposalRefs ?? []).flatMap(({ id }) => {
      const wasDecided = known[id] !== start.delegatedLibraryProposals[id];
      const proposal = (!wasDecided && delegatedProposalOf(loadedById, message, id)) || known[id];
      return proposal ? [[id, proposal] as const] : [];
    }),
  );
  return Object.fromEntries(entries);
}

/** For each reference, the first message that holds it. */
function sourceMessages({ conversation }: AppState): ReadonlyMap<string, ChatMessage> {
  return new Map(
    conversation.messages
      .flatMap((message) =>
        (message.libraryProposalRefs ?? []).map((one) => [keyOf(one), message] as const),
      )
      .reverse(),
  );
}

function keyOf({ domain, libraryId, id }: LibraryProposalReference): string {
  return JSON.stringify([domain, libraryId, id]);
}

function isSameSession(one: AppState, other: AppState): boolean {
  return (
    one.activeDocument?.projectId === other.activeDocument?.projectId &&
    one.conversation.activeSessionId === other.conversation.activeSessionId
  );
}
