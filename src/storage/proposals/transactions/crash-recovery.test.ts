/*
 * Proves that a decision on a proposal survives a fault at any of its file operations: after a
 * restart the work is wholly old or wholly new. Each work is paired with each decision and each
 * fault. The prepared disk is played once without a fault, which gives the list of calls and the
 * new state, and then once for each call with the fault at that call. This needs a decision to
 * make the same calls in the same order each time, since a call is known only by its number.
 */
import { describe, expect, test } from "vitest";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { type CallFault, FaultyDevice } from "../../../../tests/support/disk/faulty-device";
import { textsIn } from "../../../../tests/support/storage/files";
import {
  type ProposalStore,
  putSmallWorks,
  reservationOf,
  sectionProposal,
  startProposalStore,
  worldItemSwapProposal,
} from "../../../../tests/support/storage/stored-proposals";
import { STAGED_AT } from "../../../../tests/support/works/proposals";
import { smallNovel } from "../../../../tests/support/works/small-novel";

const WORKS: Record<string, (id: string) => AgentProposal> = {
  book: (id) => sectionProposal(id, "doc_body-1", "雨停了。"),
  novel: (id) => worldItemSwapProposal(id, smallNovel()),
};

interface Decision {
  /** Takes the staged proposal to where the decision is made. */
  prepare?(store: ProposalStore, staged: AgentProposal): Promise<AgentProposal>;
  run(store: ProposalStore, proposal: AgentProposal): Promise<unknown>;
  /** The statuses that the proposals may have while the work is the old one. */
  readonly undecided: readonly string[];
}

const DECISIONS: Record<string, Decision> = {
  accept: {
    run: ({ agentState }, proposal) => agentState.approveProposal(reservationOf(proposal)),
    undecided: ["pending", "error"],
  },
  retry: {
    // Puts the proposal in conflict through its stored status alone. No approval runs, so the
    // work's files are still those from before the proposal when the retry begins.
    async prepare({ agent: { proposals } }, staged) {
      const decision = { statusMessage: null, decidedAt: STAGED_AT };
      const accepting = await proposals.update(staged, { ...decision, status: "accepting" });
      return proposals.update(accepting, { ...decision, status: "conflict" });
    },
    run: ({ agentState }, proposal) => agentState.retryProposal(reservationOf(proposal)),
    undecided: ["conflict", "error"],
  },
  undo: {
    // An undo starts from an applied proposal, so here the old state is the work with the change
    // in it and the new one is the work without.
    prepare: ({ agentState }, staged) => agentState.approveProposal(reservationOf(staged)),
    run: ({ agentState }, proposal) => agentState.discardProposal(reservationOf(proposal)),
    undecided: ["applied"],
  },
  supersede: {
    run: ({ agent }, proposal) =>
      agent.supersedeProposal(proposal, { ...proposal, id: "proposal_2" }, STAGED_AT),
    undecided: ["pending"],
  },
};

const FAULTS: readonly CallFault[] = ["fails", "fails afterwards", "dies", "dies afterwards"];

describe.each(Object.entries(WORKS))("in a %s", (_work, proposalOf) => {
  describe.each(Object.entries(DECISIONS))("%s is all or nothing", (_name, decision) => {
    test.each(FAULTS)(
      "when each file operation in turn %s",
      { timeout: 120_000 },
      async (fault) => {
        const prepared = new FaultyDevice();
        await putSmallWorks(prepared.platform);
        const first = await startProposalStore(prepared.platform);
        const staged = await first.agent.createProposal(proposalOf("proposal_1"));
        const proposal = (await decision.prepare?.(first, staged)) ?? staged;
        const old = await stateOf(first, proposal);

        // Without a number no call is faulty, since no count equals undefined.
        async function play(faultyCall?: number) {
          const device = new FaultyDevice(prepared.disk.afterPowerCut());
          const store = await startProposalStore(device.platform);
          const calls: string[] = [];
          // Set after the store has started, so the calls of the start are neither counted nor
          // broken. `push` returns the new length, which numbers the calls from 1. Reads that are
          // skipped for the "afterwards" faults are not counted either.
          device.faults = ({ name, path, isRead }) => {
            if (isRead && fault.endsWith("afterwards")) return undefined; // a read leaves nothing behind
            return calls.push(`${name} ${path}`) === faultyCall ? fault : undefined;
          };
          const done = decision.run(store, proposal).then(() => true);
          // On a dead device the decision may never settle, so its death ends the wait as well. A
          // failure becomes false here instead of failing the test.
          const confirmed = await Promise.race([done.catch(() => false), device.death]);
          // While the work is still locked nobody can write to it, so an intent may remain for the
          // restart to deal with. Once it is unlocked, a leftover intent could overwrite newer
          // text.
          if (!device.isDead && !store.agent.locks.isLocked(proposal.projectId)) {
            // The author may go on writing, so nothing may be left for a later start to replay.
            device.faults = () => undefined;
            const running = await stateOf(store, proposal);
            // The last call serves as the message, to show where the play stopped.
            expect([running.intents, running.status], calls.at(-1)).toEqual([
              [],
              expect.not.stringContaining("accepting"),
            ]);
          }
          // Starting on the same disk is what lets recovery run. No work may still be locked
          // afterwards.
          const restarted = await startProposalStore(device.restarted().platform);
          expect(restarted.agent.locks.lockedProjectIds()).toEqual([]);
          await restarted.agentState.loadWorkspaceState(proposal.projectId); // as its card does
          return { calls, confirmed, state: await stateOf(restarted, proposal) };
        }

        const whole = await play();
        expect(whole.confirmed).toBe(true);
        // With the status made equal, the texts or references must still differ. Otherwise old and
        // new would look alike and the comparisons below would prove nothing.
        expect({ ...whole.state, status: old.status }).not.toEqual(old);
        // A decision with 5 calls is thus played 6 times: once whole, then with faults at 1 to 5.
        for (const [at, call] of whole.calls.entries()) {
          const { confirmed, state } = await play(at + 1);
          // A confirmed decision may never be lost, so only an unconfirmed one may leave the old
          // state. If an accept fails and leaves "pending", the texts must be the old ones; if it
          // leaves "applied", they must be the new ones in full.
          const isOld = !confirmed && decision.undecided.includes(state.status);
          const expected = isOld ? { ...old, status: state.status } : whole.state;
          expect(state, `${at + 1}. ${call}`).toEqual(expected);
        }
      },
    );
  });
});

/** The work's documents and structure without times, and what is stored of its proposals. */
async function stateOf(store: ProposalStore, { workspaceType, projectId }: AgentProposal) {
  // Times are cut out of the texts because they differ between plays. A proposal with discardedAt
  // counts as "undone", so it can't pass for "applied". Several statuses are joined by commas, so
  // a supersede is undecided only while a single pending proposal is stored.
  const all = await textsIn(store.files.backend, "catalog-projects");
  const files = Object.entries(all).filter(([path]) => path.includes(`/${projectId}/`));
  const { proposals } = await store.agent.proposals.select(workspaceType, projectId, () => true);
  const { conversation } = await store.conversations.readCurrent(workspaceType, projectId);
  return {
    texts: Object.fromEntries(
      files
        .filter(([path]) => /(\.md|quillmere\.json|long\/index\.json)$/.test(path))
        .map(([path, text]) => [path, text.replace(/"updatedAt": "[^"]+"/g, "")]),
    ),
    intents: files.map(([path]) => path).filter((path) => path.endsWith("intent.json")),
    references: conversation.messages.flatMap(({ proposalIds }) => proposalIds),
    status: proposals.map(({ status, discardedAt }) => (discardedAt ? "undone" : status)).join(),
  };
}
