import { expect, test } from "vitest";
import { overwrite, startAgentApp, toolCall } from "../../../tests/support/apps/agent";
import { doneValue } from "../../../tests/support/apps/outcome";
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

test("what has no text of its own leads to the page that shows it", async () => {
  const app = await startAgentApp({ work: "long" });
  const create = async (kind: string, meta: object) => {
    app.server.reply(toolCall("create", { kind, content: "说明", meta }), "好。");
    await app.state.sendPrompt("加一个");
    const proposal = required(app.proposals.at(-1));
    const found = findAgentProposalTargetSelection(proposal, app.state.workspaceTrees);
    if (found) doneValue(await app.state.selectWorkspaceDocument(found));
    return found && app.state.document;
  };
  const novel = doneValue(await app.state.loadWorkspaceLongStructure(app.open.projectId));
  const volume_id = novel.chapterCards[0]?.volumeId;

  expect(await create("arc", { title: "入京", volume_id })).toContain("# 入京");
  expect(await create("foreshadowing", { title: "断玉" })).toContain("# 断玉");
  const [thread] = app.proposals.at(-1)?.impactPreview.affectedTargets ?? [];
  const foreshadowing_id = thread?.target.id;
  expect(await create("foreshadowing_beat", { foreshadowing_id, type: "plant" })).toContain("说明");
  expect(await create("story_event", { title: "失火" })).toBeNull();
});
