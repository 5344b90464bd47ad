/*
 * Checks what becomes of typed text when the disk fails in the midst of a change: an approval, an
 * undo or a deletion. A hook that runs before the device's file calls makes chosen ones fail; it
 * is later lifted, and the tests look at the editor, the stored text or a restarted app. Some
 * hooks also type into the app themselves, so that text arrives at an exact point of a write or a
 * reload. What each test shows therefore depends on when its hook is set, replaced and lifted.
 */
import { describe, expect, test } from "vitest";
import { isBlocked } from "@/application/busy-flags";
import { PROJECT_AGENT_PROPOSAL_INTENT_FILE } from "@/storage/files/layout/project-paths";
import {
  type AgentApp,
  failDisk,
  hookedFiles,
  overwrite,
  startAgentApp,
} from "../../../tests/support/apps/agent";
import { required } from "../../../tests/support/required";
import { MIXED_MATERIALS } from "../../../tests/support/storage/libraries";

const LOCKED = "作品的智能体事务尚未恢复，编辑已锁定。";

/** Types, and waits for the recovery that a refused text starts. */
async function type(app: AgentApp, text: string): Promise<void> {
  app.state.updateDocument(text);
  await app.until((state) => !isBlocked(state, "typing"));
}

describe("an approval that the disk keeps from finishing", () => {
  /** The first section is open. The author goes on typing in it while the approval writes. */
  async function stuckApproval(sectionIndex: number) {
    const { hooks, device } = hookedFiles();
    const app = await startAgentApp({ device });
    await app.state.selectWorkspaceDocument((await app.chapter(0)).selection);
    await type(app, "旧文。");
    const section = await app.chapter(sectionIndex);
    app.server.reply(...overwrite(section, "新文。"), "好。");
    await app.state.sendPrompt("改吧", { approvalMode: "request-approval" });
    const mendDisk = () => {
      hooks.before = () => {};
    };
    const failSectionWrite: typeof hooks.before = (method, _from, to) =>
      method === "move" && to?.endsWith(section.selection.documentPath) && failDisk();
    // Waits for the move that puts the new text into the section's file, and types just before
    // that move fails. The failing hook is put in place first, so the typing happens once, and
    // later tries at the same move go on failing until mendDisk.
    hooks.before = (method, from, to) => {
      if (method !== "move" || !to?.endsWith(section.selection.documentPath)) return;
      hooks.before = failSectionWrite;
      app.state.updateDocument("旧文。我写的。");
      failSectionWrite(method, from, to);
    };
    await app.state.approveAgentProposal(app.reservation());
    return { app, section, hooks, mendDisk };
  }

  test("refuses more text, and saves what it took once the disk works again", async () => {
    const { app, section, mendDisk } = await stuckApproval(1);
    // The approval is stuck by now, so this text is refused: the document stays at 旧文。我写的。, which
    // was typed while the approval was still writing, and the error tells of the lock.
    await type(app, "旧文。我写的。无处可存。");
    expect([app.state.document, app.state.lastError?.message]).toEqual(["旧文。我写的。", LOCKED]);

    mendDisk();
    await type(app, "旧文。我写的。再试。");
    expect(await app.storedText()).toBe("旧文。我写的。");
    expect(await app.storedText(section.selection)).toBe("新文。");
    expect(app.proposals).toMatchObject([{ status: "applied" }]);

    await type(app, "旧文。我写的。继续。");
    await app.state.flushDocument();
    expect(await app.storedText()).toBe("旧文。我写的。继续。");
  });

  test("keeps what it took for the next start", async () => {
    const { app, mendDisk } = await stuckApproval(1);
    await app.state.flushPending();
    mendDisk();
    expect((await app.restart()).state.document).toBe("旧文。我写的。");
  });

  test("carries what it took over to the section that it was going to change", async () => {
    const { app, mendDisk } = await stuckApproval(0);
    await type(app, "旧文。我写的。无处可存。");
    expect([app.state.document, app.state.lastError?.message]).toEqual(["旧文。我写的。", LOCKED]);
    expect(
      await app.state.createWorkspace({ workspaceType: "short", title: "另一篇" }),
    ).toMatchObject({
      status: "failed", // the text would leave the editor unsaved
    });

    mendDisk();
    await type(app, "旧文。我写的。再试。");
    // The author added 我写的。 to 旧文。 while the approval was turning 旧文。 into 新文。, so the finished
    // approval has to join the two: 新文。 followed by 我写的。
    const both = "新文。我写的。";
    expect([app.state.document, await app.storedText()]).toEqual([both, both]);
  });

  test("does not leave the replaced text editable when the reload after its replay fails", async () => {
    const { app, hooks } = await stuckApproval(0);
    let isReplayed = false;
    // The flag is set by the delete of the intent file, after the check for reads. Reads up to
    // that point work and the replay gets done; each readText afterwards fails, which breaks just
    // the reload.
    hooks.before = (method, path) => {
      if (isReplayed && method === "readText") failDisk();
      isReplayed ||= method === "delete" && path.endsWith(PROJECT_AGENT_PROPOSAL_INTENT_FILE);
    };
    app.state.updateDocument("旧文。无处可存。");
    await app.until(({ isSwitchingWorkspace }) => !isSwitchingWorkspace);
    expect([await app.storedText(), app.state.phase]).toEqual(["新文。", "error"]);

    hooks.before = () => {};
    await app.state.initialize();
    expect(JSON.stringify(app.state.recoveryWarnings)).toContain("另存为");
  });
});

test("what is typed just as a stuck undo is finished brings back nothing of the undone text", async () => {
  const { hooks, device } = hookedFiles();
  const app = await startAgentApp({ device });
  const section = await app.chapter(0);
  await app.state.selectWorkspaceDocument(section.selection);
  await type(app, "旧文。");
  app.server.reply(...overwrite(section, "新文。"), "好。");
  await app.state.sendPrompt("改吧", { approvalMode: "request-approval" });
  await app.state.approveAgentProposal(app.reservation());
  hooks.before = (method, _from, to) =>
    method === "move" && to?.endsWith(section.selection.documentPath) && failDisk();
  await app.state.discardAgentProposal(app.reservation());
  expect(app.state.document).toBe("新文。");

  let isFinished = false;
  // Once the intent file is being deleted, the next readText types into the app, from inside the
  // reload that follows the undo. The hook takes itself off first, so that this happens only once.
  hooks.before = (method, path) => {
    if (isFinished && method === "readText") {
      hooks.before = () => {};
      app.state.updateDocument("新文。\n\n我写的。");
      void app.state.flushPending(); // a slow load outlasts the delay of the automatic save
    }
    isFinished ||= method === "delete" && path.endsWith(PROJECT_AGENT_PROPOSAL_INTENT_FILE);
  };
  app.server.reply("好。");
  await app.state.sendPrompt("继续", { approvalMode: "request-approval" }); // which first finishes the undo
  await app.state.flushDocument();
  // The paragraph was typed below 新文。, but only the addition may survive: the undone 新文。 gives way
  // to 旧文。
  const both = "旧文。\n\n我写的。";
  expect([app.state.document, await app.storedText()]).toEqual([both, both]);
});

test("a library's unsaved text survives the restart after a failed change of a work", async () => {
  const { hooks, device } = hookedFiles();
  const app = await startAgentApp({ device });
  // With automatic saving off, the library's text is still unsaved when the deletion fails, so it
  // has to outlast the error and the second initialize.
  await app.state.updatePreferences({ autoSave: false });
  await app.state.createCatalogLibrary(MIXED_MATERIALS);
  const libraryId = required(app.state.catalogLibraries?.materials[0]).id;
  const overview = { domain: "material", libraryId, entryId: null } as const;
  await app.state.openLibrary(overview);
  app.state.updateLibraryDocument("还没保存。");

  hooks.before = failDisk;
  await app.state.deleteWorkspaceProject(app.open.projectId, "short");
  expect(app.state.phase).toBe("error");
  hooks.before = () => {};
  await app.state.initialize();
  await app.state.openLibrary(overview);
  expect(app.state.libraryDraft).toBe("还没保存。");
});
