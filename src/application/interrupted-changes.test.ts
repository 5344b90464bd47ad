// A change that a crash interrupts must lock nothing, even when one more file is damaged.
import { expect, test } from "vitest";
import type { MemoryDisk } from "@/platform/memory/files";
import { editableSelections } from "@/storage/workspace/session-recovery";
import { AgentApp, hookedFiles, startAgentApp, toolCall } from "../../tests/support/apps/agent";
import { appendToEntry, startLibraryApp } from "../../tests/support/apps/library";
import { doneValue } from "../../tests/support/apps/outcome";
import { DAMAGES, storageOf } from "../../tests/support/disk/damage";
import { FaultyDevice } from "../../tests/support/disk/faulty-device";
import { textsIn } from "../../tests/support/storage/files";

/**
 * Holds the agent's change back as a proposal, so that accepting it is a separate step that can be
 * interrupted.
 */
const ASK = { approvalMode: "request-approval" } as const;
const { hooks, device } = hookedFiles();

/**
 * Each entry prepares an app and returns the change without starting it, so the disk images hold
 * only moments of the change itself.
 */
const CHANGES: Record<string, () => Promise<{ app: AgentApp; change(): Promise<unknown> }>> = {
  "an accepted proposal": async () => {
    const app = await startAgentApp({ device });
    app.state.updateDocument("雨停了。");
    await app.state.flushPending();
    const section = { kind: "draft_section", meta: { title: "尾声" } };
    app.server.reply(toolCall("create", section), "好。");
    await app.state.sendPrompt("写吧", ASK);
    return { app, change: () => app.state.approveAgentProposal(app.reservation()) };
  },
  "the first words of a chapter": async () => {
    const app = await startAgentApp({ device, work: "long" });
    // Not flushed here: the first save of these words is the change under test.
    app.state.updateDocument("雨停了。");
    return { app, change: () => app.state.flushPending() };
  },
  "an accepted change of a library": async () => {
    const { app } = await startLibraryApp({ device });
    app.server.reply(...appendToEntry("又一句"), "请过目。");
    doneValue(await app.state.sendLibraryPrompt("补一句", ASK));
    const id = app.state.libraryWorkspace?.proposals[0]?.id ?? "";
    return { app, change: () => app.state.approveLibraryProposal(id) };
  },
};

test.each(Object.entries(CHANGES))("%s", async (_, prepare) => {
  const { app, change } = await prepare();
  const disks: MemoryDisk[] = [];
  // Keeps what a power cut would leave just before each move or delete, so one change yields a
  // series of half-finished disks.
  hooks.before = (method) =>
    /^(?:move|delete)$/.test(method) && disks.push(app.disk.afterPowerCut());
  await change();
  // Stops recording before the disks are examined.
  hooks.before = () => {};

  let cases = 0;
  for (const disk of disks) {
    const texts = await textsIn(storageOf((await claimed(disk)).disk).backend);
    const intent = Object.keys(texts).find((path) => /transactions\/.*intent\.json$/.test(path));
    // The folder that owns the transaction: `a/transactions/t/intent.json` gives `a/`. Without an
    // intent there is no root, and the loop below skips every file.
    const root = intent?.slice(0, intent.indexOf("transactions/"));
    for (const [path, text] of Object.entries(texts)) {
      if (!root || !path.startsWith(root) || text === "") continue;
      cases += 1;
      // A fresh copy for each file, so that exactly one is damaged at a time and the recorded disk
      // stays as it was.
      const next = await claimed(disk);
      await storageOf(next.disk).backend.write(path, DAMAGES.emptied());
      await expectWritable(
        await new AgentApp(app.server, next.disk.afterPowerCut(), {}).start(),
        path,
      );
    }
  }
  // Guards against an empty success: if no disk held an intent, nothing would have been damaged or
  // checked.
  expect(cases).toBeGreaterThan(10);
});

async function claimed(disk: MemoryDisk): Promise<FaultyDevice> {
  const copy = new FaultyDevice(disk.afterPowerCut());
  await copy.platform.claimWorkspace();
  return copy;
}

/**
 * Writes into the first editable document of each work, then into each material entry. The damaged
 * path serves as the message of a failed expectation.
 */
async function expectWritable({ state, store }: AgentApp, damaged: string): Promise<void> {
  expect(state.workspaceTrees, damaged).not.toEqual([]);
  for (const tree of state.workspaceTrees) {
    const [selection] = editableSelections([tree]);
    if (selection) doneValue(await state.selectWorkspaceDocument(selection));
    state.updateDocument("新");
    await state.flushPending();
    // `state` was taken once from the app, so the outcome of the save is read afresh from the
    // store.
    expect(store.getState().saveState, damaged).toBe("saved");
  }
  for (const { id: libraryId, entries } of store.getState().catalogLibraries?.materials ?? []) {
    for (const { id: entryId } of entries) {
      doneValue(await state.openLibrary({ domain: "material", libraryId, entryId }));
      state.updateLibraryDocument("新");
      doneValue(await state.flushLibrary());
    }
  }
}
