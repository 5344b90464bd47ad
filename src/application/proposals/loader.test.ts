import { expect, test } from "vitest";
import type { AgentStatePort } from "@/domain/agent/state-port";
import { composeWith } from "../../../tests/support/agent/scripted-agent";
import { startAgentApp } from "../../../tests/support/apps/agent";
import { proposingReply, sectionEditProposal } from "../../../tests/support/works/proposals";

/** An app whose storage answers every load with one proposal for each requested id. */
async function appLoading(projectOf: (requested: string) => string) {
  const loadWorkspaceState: AgentStatePort["loadWorkspaceState"] = async (projectId, scope) => ({
    projectId,
    questions: [],
    warnings: [],
    proposals: (scope?.proposalIds ?? []).map((id) =>
      sectionEditProposal({ id, projectId: projectOf(projectId) }),
    ),
  });
  const app = await startAgentApp({
    compose: composeWith(({ agentState }) => ({
      agentState: Object.assign(agentState, { loadWorkspaceState }),
    })),
  });
  const loadFor = (...ids: string[]) => {
    const messages = [proposingReply(ids)];
    app.store.setState({ conversation: { ...app.state.conversation, messages } });
    return app.state.loadAgentWorkspaceState();
  };
  return { app, loadFor };
}

test("a load that joins another one resolves only when its own proposals are there", async () => {
  const { app, loadFor } = await appLoading((requested) => requested);
  void loadFor("proposal_1");
  await loadFor("proposal_2");
  expect(app.state.agentProposalState).toMatchObject({
    orderedProposalIds: ["proposal_1", "proposal_2"],
    referenceLoadsById: { proposal_1: "ready", proposal_2: "ready" },
  });
});

test("another work's proposal is refused, and its card is told so", async () => {
  const { app, loadFor } = await appLoading(() => "book_other");
  await loadFor("proposal_1");
  expect(app.state).toMatchObject({
    lastError: { message: "智能体状态与请求作品不匹配。" },
    agentProposalState: { orderedProposalIds: [], referenceLoadsById: { proposal_1: "error" } },
  });
});
