/**
 * One rich workspace, made through the app and synced to a second device, of which each case damages one
 * file. Whatever that file doesn't hold must still open, take text and sync.
 */
import assert from "node:assert";
import { cp, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import type { MemoryDisk } from "@/platform/memory/files";
import type { HttpFetch } from "@/platform/platform";
import { selectionFilePath } from "@/storage/files/layout/project-paths";
import { editableSelections } from "@/storage/workspace/session-recovery";
import { startWebDavServer } from "../../../preview/webdav-server";
import { toolCall } from "../apps/agent";
import { doneValue } from "../apps/outcome";
import { modelConfig } from "../models/configs";
import { startModelServer } from "../models/server";
import { required } from "../required";
import { trustingFetch } from "../servers/trusting-fetch";
import { textsIn } from "../storage/files";
import { MIXED_MATERIALS } from "../storage/libraries";
import { SyncApp } from "../sync/apps";
import { wordsIn } from "../walk/inspection";
import { DAMAGES, type Damage, gone, lostFiles, storageOf } from "./damage";
import { FaultyDevice, failingReads } from "./faulty-device";

/**
 * The last three have no entry of their own in the imported table: `damageOf` handles "older" and
 * "gone", while "unreadable" leaves the file alone and makes its reads fail.
 */
export const TABLE_DAMAGES = [...Object.keys(DAMAGES), "older", "gone", "unreadable"];

/** What the app writes again from other files, so that no damaged copy is of use to anybody. */
const REBUILT = /proposal-index|\.bak$|device-sync-packs/;

/** Sync says that it can't read these, and waits until the device does. */
const WAITING = /^(?:model|config\/device-sync)\.json$/;
/** Their registry tells which folder is whose. */
const LIBRARIES = "catalog-projects/materials/";
/**
 * The group captures the folder that the structure describes: both "p/quillmere.json" and
 * "p/long/index.json" give "p/".
 */
const STRUCTURE = /^(.*\/)(?:quillmere\.json|long\/index\.json)$/;

/**
 * Builds the workspace once, which is slow, and keeps copies of both disks and of the server's
 * folder. `costs` then starts from these copies for each case. The caller has to call `close` at
 * the end.
 */
export async function startDamageTable() {
  const models = await startModelServer();
  const server = await startWebDavServer();
  const backup = await mkdtemp(join(tmpdir(), "damage-"));
  const fetchAny: HttpFetch = (url, init) =>
    url.startsWith("https:") ? trustingFetch(url, init) : fetch(url, init);
  const launch = (device: FaultyDevice) => new SyncApp(server, device, { fetch: fetchAny }).start();

  const a = await launch(new FaultyDevice());
  // Joining with null yields the id of the space, which the second device needs in order to join
  // the same one.
  const spaceId = await a.join("甲", null);
  const b = await launch(new FaultyDevice());
  await b.join("乙", spaceId);
  let older: MemoryDisk | null = null;
  let count = 0;
  // Gives 〔1〕, 〔2〕 and so on. As no word repeats, a missing one points to the text that was lost.
  const newWord = () => `〔${++count}〕`;
  const model = modelConfig("test-model", { baseUrl: models.baseUrl });
  doneValue(await a.state.saveModel(model, "test-key"));
  for (const workspaceType of ["short", "script", "long"] as const) {
    doneValue(await a.state.createWorkspace({ workspaceType, title: `作品${workspaceType}` }));
    const { projectId } = required(a.state.activeDocument);
    const trees = a.state.workspaceTrees.filter((tree) => tree.projectId === projectId);
    // Five texts of a work at most, each with a word of its own.
    for (const selection of [...editableSelections(trees)].slice(0, 5)) {
      await write(a, selection, newWord());
    }
    // The model's answers are lined up before the prompt that uses them. Starting a new
    // conversation afterwards turns this one into the earlier chat that `openEarlierChat` looks
    // for.
    models.reply("好。");
    doneValue(await a.state.sendPrompt("写吧"));
    doneValue(await a.state.startNewConversation());
    const section = { kind: "draft_section", meta: { title: "尾声" } };
    // Short works and scripts get a tool call first and the closing words second, so that prompt
    // takes two replies; a long work takes one.
    if (workspaceType !== "long") models.reply(toolCall("create", section));
    models.reply("好。");
    await a.state.sendPrompt("再写", { approvalMode: "request-approval" });
  }
  doneValue(await a.state.createCatalogLibrary(MIXED_MATERIALS));
  const libraryId = required(a.state.catalogLibraries?.materials[0]).id;
  doneValue(await a.state.openLibrary({ domain: "material", libraryId, entryId: null }));
  for (const title of ["条目一", "条目二"]) {
    doneValue(await a.state.manageLibrary({ kind: "create-entry", title, stageId: "other" }));
    a.state.updateLibraryDocument(newWord());
    doneValue(await a.state.flushLibrary());
  }
  // The source of the "older" damage. It has to be taken before the loop below adds a word to the
  // first text of each work, or no file would differ from its older self.
  older = a.device.disk.afterPowerCut();
  await a.state.loadAgentTeams();
  for (const tree of a.state.workspaceTrees) {
    const [first] = editableSelections([tree]);
    await write(a, required(first), newWord());
  }
  // The rounds come before the copies are taken, so that each case begins with devices that have
  // already exchanged their texts.
  await a.sync();
  await b.sync();
  await a.sync();

  const disk = a.device.restarted().disk;
  const otherDisk = b.device.restarted().disk;
  const texts = await readAll(disk);
  const olderTexts = await readAll(older);
  await cp(server.folder, backup, { recursive: true });

  /** Undefined for a file that this damage leaves as it is. */
  const damageOf = (path: string, name: string): Damage | undefined => {
    // Undefined also covers a file that did not exist at the earlier moment or has not changed
    // since; `costs` then has nothing to test.
    if (name === "gone") return gone;
    if (name !== "older") return DAMAGES[name as keyof typeof DAMAGES];
    const old = olderTexts[path];
    return old === undefined || old === texts[path] ? undefined : () => old;
  };

  return {
    paths: Object.keys(texts),
    async close() {
      await server.close();
      await models.close();
      await rm(backup, { recursive: true });
    },

    /** Gives what the damage cost beyond the file itself. */
    async costs(path: string, damageName: string): Promise<readonly string[]> {
      const text = required(texts[path] ?? null);
      const damage = damageOf(path, damageName);
      const isUnreadable = damageName === "unreadable";
      // An empty file has nothing to damage, but its reads can still fail.
      if (!isUnreadable && (damage === undefined || text === "")) return [];
      // The previous case has synced into this folder, so it is put back as it was.
      await rm(server.folder, { recursive: true });
      await cp(backup, server.folder, { recursive: true });
      const costs: string[] = [];
      // Turns a failure into a cost, so that one broken feature doesn't hide what the later checks
      // would find.
      const attempt = async (what: string, task: () => Promise<unknown>) => {
        await task().catch((failure) => costs.push(`${what}: ${failure.message}`));
      };

      const device = new FaultyDevice(disk.afterPowerCut());
      await device.platform.claimWorkspace();
      const { backend } = storageOf(device.disk);
      // Null from a damage means that the file is to be deleted. Without a damage the text is
      // written back unchanged.
      const left = damage ? damage(text) : text;
      if (left === null) await backend.delete(path);
      else await backend.write(path, left);
      // The faults are set before the launch, so that the very first read of the file fails. The
      // path is escaped because it becomes a pattern, in which a dot would match any character.
      const start = async (from: FaultyDevice) => {
        const next = from.restarted();
        const name = path.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");
        if (isUnreadable) next.faults = failingReads(new RegExp(`${name}$`));
        return launch(next);
      };
      // Starts twice: the second start has to cope with whatever the first one made of the damage.
      const app = await start((await start(device)).device);
      if (app.state.phase !== "ready") return [`no start: ${app.state.lastError?.message}`];
      // The app may move the damaged bytes elsewhere but not drop them, unless the file was
      // deleted or is one that gets rebuilt.
      if (left !== null && !REBUILT.test(path)) {
        const lost = await lostFiles(app.device.disk, [{ path, text: left }]);
        if (lost.length > 0) costs.push("the damaged bytes are gone");
      }

      // The device may read a structure again at the next start, so its texts are not copied meanwhile.
      const owned = path === "catalog-registry.json" ? LIBRARIES : STRUCTURE.exec(path)?.[1];
      const root = isUnreadable ? owned : undefined;
      const hidden = Object.entries(texts).filter(([other]) => root && other.startsWith(root));
      // Words of the damaged file, and of texts hidden with it, may be missing. If the file held
      // 〔3〕 alone, all the other words of the disk are still wanted.
      const own = new Set(wordsIn([text, ...hidden.map(([, one]) => one)].join()));
      const wanted = wordsIn(Object.values(texts).join()).filter((word) => !own.has(word));
      const read = await allTexts(app);
      const missing = [...new Set(wanted)].filter((word) => !read.includes(word));
      if (missing.length > 0) costs.push(`out of reach: ${missing.join()}`);
      // An older text can't be told from the author's edit. The history keeps the other.
      const isText = path.endsWith(".md");
      const isEdit = isText && damageName === "older";
      for (const tree of app.state.workspaceTrees) {
        await attempt(`typing into ${tree.label}`, () => typeSomewhere(app, tree, path));
        if (path.includes("conversation")) continue; // it may be the one that is damaged
        await attempt(`the earlier chat of ${tree.label}`, () => openEarlierChat(app));
      }

      await attempt("typing into an entry", () => typeIntoEntry(app, path));

      if (isUnreadable && WAITING.test(path)) return costs;
      await attempt("sync", async () => {
        // A damaged sync record is set aside, and the device joins the same space again. If reads
        // are what fails, the check ends here without a cost.
        const isUnread = await app.state.isRecordUnreadable("sync");
        if (isUnread && !isUnreadable) {
          doneValue(await app.state.setRecordAside("sync"));
          await app.join("甲", spaceId);
        } else if (isUnread) return;
        const { config } = await app.request({ operation: "status" });
        if (!config?.spaceId) return; // the author connects again
        const { issues } = await app.sync();
        const keys = new Set(issues.map(({ key }) => key));
        // Without the record of what was agreed, each text typed since is a question.
        const isRecord = path === "config/device-sync.json";
        // One key is allowed, as the damaged file may itself be an issue. Two issues under one key
        // pass; issues under two keys are a cost.
        if (keys.size > 1 && !isRecord)
          costs.push(`issues: ${issues.map(({ message }) => message).join()}`);
        // The second device starts from its state before the damage, so its sync shows what the
        // damaged one has passed on.
        const other = await launch(new FaultyDevice(otherDisk.afterPowerCut()));
        const asked = (await other.sync()).issues.map(({ message }) => message);
        // When an older text counts as an edit, a question about it is legitimate; otherwise the
        // other device should notice nothing.
        if (asked.length > 0 && !isEdit) costs.push(`asks the other device: ${asked.join()}`);
        const kept = await allTexts(other);
        const all = new Set(wordsIn(Object.values(await readAll(otherDisk)).join()));
        // Compares what the second device held before with what can be opened there now. After an
        // edit, the words of the edited file may have been replaced.
        const taken = [...all].filter((word) => !kept.includes(word) && !(isEdit && own.has(word)));
        if (taken.length > 0) costs.push(`lost on the other device: ${taken.join()}`);
      });
      return costs;
    },
  };
}

/**
 * `updateDocument` takes the whole text, so the document must be opened first and the word added
 * to what it holds: "A" becomes "A", a blank line and the word. The assertion catches a save that
 * ends in another state without throwing.
 */
async function write(app: SyncApp, selection: WorkspaceDocumentSelection, word: string) {
  doneValue(await app.state.selectWorkspaceDocument(selection));
  app.state.updateDocument(`${app.state.document}\n\n${word}`);
  await app.state.flushPending();
  assert.equal(app.state.saveState, "saved");
}

/** A start doesn't read it. A copy of the texts has none. */
async function openEarlierChat({ state }: SyncApp): Promise<void> {
  const [earlier] = state.conversation.history;
  if (earlier) doneValue(await state.selectConversation(earlier.id));
}

/** In the damaged text, if it is the work's, or else in the first that opens. */
async function typeSomewhere(app: SyncApp, tree: WorkspaceTreeNode, damaged: string) {
  const selections = [...editableSelections([tree])];
  const own = selections.filter((selection) => selectionFilePath(selection) === damaged);
  // The damaged text is tried first; its second turn in the list does no harm. Once a text opens,
  // a failure to save it is thrown and no other text is tried.
  for (const selection of [...own, ...selections]) {
    const { status } = await app.state.selectWorkspaceDocument(selection);
    if (status !== "done") continue;
    return write(app, selection, "新");
  }
  throw new Error("No text opens.");
}

/** If the damaged text is a library's. One that the device can't read takes none. */
async function typeIntoEntry({ state }: SyncApp, damaged: string): Promise<void> {
  for (const { id: libraryId, entries } of state.catalogLibraries?.materials ?? []) {
    // An entry's file is named after its id, which links the damaged path to it. For a path
    // outside the libraries no entry matches, and nothing is typed.
    const entry = entries.find(({ id }) => damaged.endsWith(`/${id}.md`));
    const selection = { domain: "material", libraryId, entryId: entry?.id ?? null } as const;
    if (!entry || (await state.openLibrary(selection)).status !== "done") continue;
    state.updateLibraryDocument("新");
    doneValue(await state.flushLibrary());
    doneValue(await state.closeLibrary());
  }
}

/** Everything that the author can open. */
async function allTexts({ state, store }: SyncApp): Promise<string> {
  const found: string[] = [];
  for (const selection of editableSelections(state.workspaceTrees)) {
    const { status } = await state.selectWorkspaceDocument(selection);
    // `state` was taken when the call began, so the text that has just been opened is read from
    // the store.
    if (status === "done") found.push(store.getState().document);
  }
  for (const { id: libraryId, entries } of state.catalogLibraries?.materials ?? []) {
    for (const { id: entryId } of entries) {
      const { status } = await state.openLibrary({ domain: "material", libraryId, entryId });
      if (status === "done") found.push(store.getState().libraryDraft);
    }
  }
  await state.closeLibrary();
  return found.join();
}

/**
 * Reads through a device of its own, which must claim the workspace first. The result maps each
 * path to its text.
 */
async function readAll(disk: MemoryDisk): Promise<Record<string, string>> {
  const device = new FaultyDevice(disk.afterPowerCut());
  await device.platform.claimWorkspace();
  return textsIn(storageOf(device.disk).backend);
}
