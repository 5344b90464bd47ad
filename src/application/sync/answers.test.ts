/*
 * Checks which works two devices end up with when a deletion is answered by keeping, and when two
 * blank apps each start a text of their own. Contents are compared as plain snapshots from
 * `contentsOf`, which opens every text of an app in turn and so changes what that app has open.
 */
import { expect, test } from "vitest";
import { allConversationMessages } from "@/domain/conversation/sessions";
import { LEGACY_PROJECT_ID } from "@/domain/templates/book-template";
import { WORKSPACE_ROOT_DIRECTORY } from "@/storage/files/backend/device-file-tree-backend";
import { projectRootPath } from "@/storage/files/layout/project-paths";
import { SYNC_BOOK_IDENTITY } from "@/storage/sync/book-identity";
import { editableSelections } from "@/storage/workspace/session-recovery";
import { doneValue } from "../../../tests/support/apps/outcome";
import { modelConfig } from "../../../tests/support/models/configs";
import { required } from "../../../tests/support/required";
import { MIXED_MATERIALS } from "../../../tests/support/storage/libraries";
import { conversationWithReply } from "../../../tests/support/storage/stored-proposals";
import { type SyncApp, startSyncApps } from "../../../tests/support/sync/apps";

const WORK_TYPES = ["short", "script", "long"] as const;

/** Both devices hold a work of each type with a chat, a library and a model. */
async function syncedWorkspaces() {
  const { a, b } = await startSyncApps();
  doneValue(await a.state.createCatalogLibrary(MIXED_MATERIALS));
  doneValue(await a.state.saveModel(modelConfig("own"), "sk-own"));
  const { messages } = conversationWithReply();
  for (const type of WORK_TYPES) {
    await a.write(type, type, `${type}的正文`);
    // The messages are put straight into the store, past the usual way of sending, so the save is
    // asked for explicitly before the next work is written.
    a.store.setState({ conversation: { ...a.state.conversation, messages } });
    await a.state.retryConversationSave();
  }
  const { items } = await a.sync();
  const keys = items.map(({ key }) => key);
  const works = keys.filter((key) => key.includes("book:"));
  // Each device chooses its conversations itself. The second round lets each fetch what the other
  // uploaded in the first.
  for (const app of [a, b, a, b]) {
    await app.request({ operation: "configure-conversations", keys: works });
    await app.sync();
  }
  return { a, b, keys };
}

async function deleteAll(app: SyncApp) {
  const { state } = app;
  for (const { projectId, workspaceType } of state.workspaceTrees) {
    doneValue(await state.deleteWorkspaceProject(projectId, workspaceType));
  }
  const { id: libraryId } = required(state.catalogLibraries?.materials[0]);
  // `manageLibrary` takes no id and acts on the open library, so the library is opened before it
  // is deleted.
  doneValue(await state.openLibrary({ domain: "material", libraryId, entryId: null }));
  doneValue(await state.manageLibrary({ kind: "delete-library" }));
  doneValue(await state.deleteModel("own"));
}

/** The texts and the chat of each work, and what else there is. */
async function contentsOf(app: SyncApp) {
  const works: string[] = [];
  for (const tree of app.state.workspaceTrees) {
    const texts = [tree.label];
    for (const selection of editableSelections([tree])) {
      doneValue(await app.state.selectWorkspaceDocument(selection));
      if (app.state.document !== "") texts.push(app.state.document);
    }
    // Read after the loop has opened the work's texts, since the store holds the conversation of
    // the open work.
    const messages = allConversationMessages(app.state.conversation);
    // One string for each work: its label, its texts that aren't empty and its message ids, as in
    // "short,short的正文,run_1:assistant". They are sorted below, so the order in which a device
    // lists its works doesn't matter.
    works.push([...texts, ...messages.map(({ id }) => id)].join());
  }
  const { catalogLibraries, credentialConfiguredByModelId } = app.state;
  return {
    works: works.sort(),
    libraries: catalogLibraries?.materials.map(({ title }) => title),
    keys: credentialConfiguredByModelId,
  };
}

test("what another device has deleted comes back there when the author keeps it", {
  timeout: 60_000,
}, async () => {
  const { a, b, keys } = await syncedWorkspaces();
  const contents = await contentsOf(a);
  expect(contents.works).toContain("short,short的正文,run_1:assistant");
  await deleteAll(b);
  await b.sync();
  const { issues } = await a.sync();
  // Every synced item must be reported as an issue. A missing key would mean that its deletion was
  // applied or dropped without asking.
  expect(issues.map(({ key }) => key).sort()).toEqual([...keys].sort());
  expect((await a.sync({ adoption: { side: "local", keys } })).issues).toEqual([]);
  expect(await contentsOf(a)).toEqual(contents);
  for (const app of [a, b]) expect((await app.sync()).issues).toEqual([]);
  for (const app of [a, b]) expect(await contentsOf(app)).toEqual(contents);
});

test("two texts that began on two blank apps stay two works", { timeout: 60_000 }, async () => {
  // The restart makes a work out of the text typed into the blank app. Both apps do this before
  // they have ever synced, which is how two unrelated works come to start from the same place.
  const begin = async (app: SyncApp, text: string) => {
    app.state.updateDocument(text);
    await app.state.flushDocument();
    return app.restart();
  };
  const { a: first, b: second } = await startSyncApps();
  const a = await begin(first, "书房的开头");
  const b = await begin(second, "手机的开头");
  for (const app of [a, b, a]) expect((await app.sync()).issues).toEqual([]);
  const restarted = [await a.restart(), await b.restart()] as const;
  for (const app of restarted) {
    const works = ["旧版文稿,书房的开头", "旧版文稿,手机的开头"]; // nothing was imported once more
    expect((await contentsOf(app)).works).toEqual(works);
    expect((await app.sync()).progress.title).toBe("检查完成，没有需要传输的修改");
  }

  // One whose own id can't be read any more passes neither for the other nor for deleted.
  const [other, own] = restarted;
  const identity = `${projectRootPath("short", LEGACY_PROJECT_ID)}/${SYNC_BOOK_IDENTITY}`;
  // A lone brace isn't valid JSON, so the identity can't be parsed. The app is restarted
  // afterwards, so that it meets the damaged file afresh.
  await own.device.platform.files.writeText(`${WORKSPACE_ROOT_DIRECTORY}/${identity}`, "{");
  const { issues } = await (await own.restart()).sync();
  expect(issues).toMatchObject([{ key: expect.stringMatching(/^book:book_legacy_/) }]);
  // The other device must not be told that the unreadable work was deleted.
  expect((await other.sync()).issues).toEqual([]);
});
