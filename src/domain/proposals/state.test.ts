import { expect, test } from "vitest";
import {
  groupAgentProposalsByProject,
  removeAgentProposal,
  reservedAgentProposal,
} from "@/domain/standalone/proposal-state";
import {
  sectionEditProposal as proposal,
  proposingReply,
} from "../../../tests/support/works/proposals";
import {
  agentProposalsForMessage,
  EMPTY_AGENT_PROPOSAL_STATE as EMPTY,
  markAgentProposalReferences,
  releaseAgentProposalReservation,
  reserveAgentProposal,
  reserveAgentProposalDiscard,
  reserveAgentProposalRetry,
  upsertAgentProposals,
} from "./state";

const at = (proposalRevision: number) => ({ proposalId: "proposal_1", proposalRevision });

test("a late load never brings back an older revision", () => {
  const newest = proposal({ revision: 3, status: "rejected" });
  const state = upsertAgentProposals(EMPTY, [newest, proposal({ id: "proposal_2" })]);
  expect(upsertAgentProposals(state, [proposal({ revision: 2 }), newest])).toBe(state);
  expect(groupAgentProposalsByProject(state)).toMatchObject([{ activeCount: 1 }]);
  expect(removeAgentProposal(state, "proposal_1").orderedProposalIds).toEqual(["proposal_2"]);
});

test("a reservation needs the exact revision and a fitting status, and holds until released", () => {
  const state = upsertAgentProposals(EMPTY, [proposal()]);
  expect(reserveAgentProposal(EMPTY, at(1))).toMatchObject({ reason: "missing" });
  expect(reserveAgentProposal(state, at(2))).toMatchObject({ reason: "revision-mismatch" });
  for (const reserve of [reserveAgentProposalRetry, reserveAgentProposalDiscard]) {
    expect(reserve(state, at(1))).toMatchObject({ reason: "status-not-reservable" });
  }
  const held = reserveAgentProposal(state, at(1)).state;
  expect(reservedAgentProposal(held, at(1))?.id).toBe("proposal_1");

  const failed = upsertAgentProposals(held, [proposal({ revision: 3, status: "error" })]);
  expect(reserveAgentProposalRetry(failed, at(3))).toMatchObject({ reason: "already-reserved" });
  expect(releaseAgentProposalReservation(failed, at(3))).toBe(failed);
  const released = releaseAgentProposalReservation(failed, at(1));
  expect(reserveAgentProposalRetry(released, at(3)).ok).toBe(true);
});

test("a reply shows the proposals of its run, and counts references that could not be loaded", () => {
  let state = upsertAgentProposals(EMPTY, [
    proposal({ id: "proposal_unlisted" }),
    proposal(),
    proposal({ id: "proposal_foreign", runId: "run_2" }),
  ]);
  state = markAgentProposalReferences(state, ["proposal_loading"], "loading");
  state = markAgentProposalReferences(state, ["proposal_gone"], "ready");
  const ids = ["1", "foreign", "loading", "gone", "unrequested"].map((name) => `proposal_${name}`);
  expect(agentProposalsForMessage(state, proposingReply(ids))).toMatchObject({
    proposals: [{ id: "proposal_1" }, { id: "proposal_unlisted" }],
    missingReferenceCount: 2,
  });
});
