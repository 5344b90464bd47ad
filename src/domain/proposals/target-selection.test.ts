import { expect, test } from "vitest";
import { overwrite, startAgentApp } from "../../../tests/support/apps/agent";
import { required } from "../../../tests/support/required";
import { findAgentProposalTargetSelection } from "./target-selection";

test.each(["short", "long"] as const)(
  "a proposal in a %s work leads to the document that it writes, while the work is there",
  async (work) => {
    const app = await startAgentApp({ work });
    const chapter = await app.chapter(0);
    app.server.reply(...overwrite(chapter, "下雨了。"), { text: "好。" });
    await app.state.sendPrompt("写吧", { approvalMode: "request-approval" });
    const proposal = required(app.proposals[0]);

    const found = findAgentProposalTargetSelection(proposal, app.state.workspaceTrees);
    expect(found).toEqual(chapter.selection);
    expect(findAgentProposalTargetSelection(proposal, [])).toBeNull();
  },
);
