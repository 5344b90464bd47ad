/*
 * Runs a whole app against a scripted agent to check how plot stages appear in and vanish from the
 * workspace tree, once for a short work and once for a script. The agent writes a stage through a
 * read and an edit, and the resulting proposal is approved, applied or undone through the app's
 * state. The helpers reload the plot structure at each use, because every switch and every applied
 * text may change it. What the author sees is judged by the tree, and what can be typed into by
 * the open selection.
 */
import { describe, expect, test } from "vitest";
import { workspaceSelectionIsReadOnly } from "@/application/workspace/document-selection";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import { findAgentProposalTargetSelection } from "@/domain/proposals/target-selection";
import { type AgentApp, startAgentApp, toolCall } from "../../../tests/support/apps/agent";
import { doneValue } from "../../../tests/support/apps/outcome";
import { required } from "../../../tests/support/required";

const REVIEW = { approvalMode: "request-approval" } as const;

describe.each(["short", "script"] as const)("in a new %s work", (work) => {
  const structure = async ({ state, open }: AgentApp) =>
    doneValue(await state.loadWorkspacePlotStructure(open.projectId, work));

  async function stage(app: AgentApp, title: string) {
    const { stages } = await structure(app);
    return required(stages.find((one) => one.title === title));
  }

  // The revision is read right before the change and handed in with it, so a test can switch the
  // same stage several times without keeping a revision of its own.
  async function switchStage(app: AgentApp, title: string, enabled: boolean) {
    const { revision } = await structure(app);
    const { id: stageId } = await stage(app, title);
    const mutation = { type: "set-enabled", stageId, enabled } as const;
    doneValue(
      await app.state.mutateWorkspacePlotStructure(app.open.projectId, work, revision, mutation),
    );
  }

  // Without `run` the text is applied by itself; with REVIEW it stays a proposal until the test
  // decides. The last reply calls no tool and ends the run.
  async function write(app: AgentApp, title: string, content: string, run?: typeof REVIEW) {
    const target = { kind: "plot_stage", id: (await stage(app, title)).id };
    const edit = toolCall("edit", { ...target, content, allow_overwrite_existing: true });
    app.server.reply(toolCall("read", target), edit, "好。");
    await app.state.sendPrompt(`写${title}`, run);
  }

  // Walks down the trees until it meets a node labelled "剧情" and returns the labels of its
  // children; branches without such a node add nothing.
  const shownStages = ({ state }: AgentApp) => {
    const labels = ({ label, children }: WorkspaceTreeNode): readonly string[] =>
      label === "剧情" ? children.map((child) => child.label) : children.flatMap(labels);
    return state.workspaceTrees.flatMap(labels);
  };
  const isWritable = ({ state, open }: AgentApp) =>
    !workspaceSelectionIsReadOnly(state.workspaceTrees, open);
  const openTarget = async (app: AgentApp) => {
    const found = findAgentProposalTargetSelection(
      required(app.proposals.at(-1)),
      app.state.workspaceTrees,
    );
    doneValue(await app.state.selectWorkspaceDocument(required(found)));
  };

  test.each(["世界观", "叙事视角", "大纲"])(
    "a saved text shows the closed stage %s, until it is taken back",
    async (title) => {
      const app = await startAgentApp({ work });
      expect(shownStages(app)).not.toContain(title);
      await write(app, title, "雨从第一章下到最后一章。");
      expect(shownStages(app)).toContain(title);
      await openTarget(app);
      expect([app.open.title, app.state.document]).toEqual([title, "雨从第一章下到最后一章。"]);

      doneValue(await app.state.discardAgentProposal(app.reservation(-1)));
      expect(shownStages(app)).not.toContain(title);
      expect(isWritable(app)).toBe(true); // another text is open
      expect(app.state.lastError).toBeNull();
    },
  );

  test("a stage that the author closes is shown again by the text that they accept later", async () => {
    const app = await startAgentApp({ work });
    await write(app, "剧情设计", "雨夜相逢。", REVIEW);
    // The proposal is still waiting here, so the later approval meets a stage that was closed
    // after the text was proposed.
    await switchStage(app, "剧情设计", false);
    expect(shownStages(app)).not.toContain("剧情设计");
    doneValue(await app.state.approveAgentProposal(app.reservation()));
    expect(shownStages(app)).toContain("剧情设计");

    // Closed by hand once more, with the text applied: taking the text back must leave the stage
    // closed.
    await switchStage(app, "剧情设计", false);
    doneValue(await app.state.discardAgentProposal(app.reservation()));
    expect(await stage(app, "剧情设计")).toMatchObject({ enabled: false });
  });

  test("closing the stage that is open opens another text of the work, also at a start", async () => {
    const app = await startAgentApp({ work });
    await write(app, "剧情设计", "雨夜相逢。");
    await openTarget(app);
    // Typed without a flush, so closing the stage is what has to save it; the last lines find it
    // again once the stage is open.
    app.state.updateDocument("雨夜重逢。");
    const { projectId } = app.open;
    await switchStage(app, "剧情设计", false);
    expect([isWritable(app), app.open.projectId]).toEqual([true, projectId]);
    app.state.updateDocument("还能写。");
    await app.state.flushPending();
    expect(await app.storedText()).toBe("还能写。");

    await switchStage(app, "剧情设计", true);
    await openTarget(app);
    expect(app.state.document).toBe("雨夜重逢。");
  });
});
