import assert from "node:assert";
import { vi } from "vitest";
import { openLibrarySelection } from "@/application/libraries/state";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { isRead } from "@/domain/conversation/conversation";
import { conversationSessions } from "@/domain/conversation/sessions";
import type { BookType } from "@/domain/core/workspace-records";
import { isWorkKey } from "@/domain/sync/item";
import { asksForSide, type SyncIssue } from "@/domain/sync/metadata";
import type { SyncStatus } from "@/domain/sync/status";
import { editableSelections } from "@/storage/workspace/session-recovery";
import { modelConfig } from "../../models/configs";
import { MIXED_MATERIALS } from "../../storage/libraries";
import { appStorageOn } from "../../storage/workspace";
import type { Dice } from "../../walk/dice";
import { wordsIn } from "../../walk/inspection";
import { type SimulatedDevice, wordsOf } from "./device";
import type { Simulation } from "./simulation";

export interface SyncAction {
  readonly weight: number;
  /** Does nothing where it does not apply. */
  run(device: SimulatedDevice, simulation: Simulation): Promise<unknown>;
}

/** What the author does on one of the devices. */
export const SYNC_ACTIONS: Readonly<Record<string, SyncAction>> = {
  type: { weight: 12, run: type },
  "open a document and type": { weight: 16, run: openDocumentAndType },
  "open an entry and type": { weight: 8, run: openEntryAndType },
  "create a work": { weight: 1, run: createWork },
  "create a library": { weight: 1, run: createLibrary },
  "create an entry": { weight: 3, run: createEntry },
  "rename a work": { weight: 2, run: renameWork },
  "change a work's structure": { weight: 5, run: changeStructure },
  "delete a work": { weight: 2, run: deleteWork },
  "create a group": { weight: 1, run: createGroup },
  "bind libraries": { weight: 3, run: bindLibraries },
  "save a model": { weight: 3, run: saveModel },
  "delete a model": { weight: 1, run: deleteModel },
  "delete an entry or a library": { weight: 2, run: deleteOpenEntry },
  say: { weight: 10, run: say },
  "rewrite a prompt": { weight: 3, run: rewritePrompt },
  "start, open or delete a chat": { weight: 6, run: manageChats },
  "switch conversations on": { weight: 5, run: switchConversationsOn },
  "pause or resume items": { weight: 3, run: pauseItems },
  sync: { weight: 34, run: sync },
  "adopt a side": { weight: 10, run: adoptEitherSide },
  "restore from the history": { weight: 4, run: restore },
  "initialise from another device": { weight: 1, run: initialize },
  restart: { weight: 3, run: (device) => device.restart() },
};

/** Adds a line with a new word, anywhere in the open text. Gives the word, if the editor took it. */
export async function type(
  device: SimulatedDevice,
  simulation: Simulation,
): Promise<string | undefined> {
  if (device.isDead) return;
  const { app, state } = device;
  const { libraryWorkspace, activeDocument, updateLibraryDocument, updateDocument } = state;
  if (!libraryWorkspace && !activeDocument) return;
  const lines = device.shownText.split("\n");
  const word = simulation.newWord();
  lines.splice(simulation.dice.below(lines.length + 1), 0, word);
  (libraryWorkspace ? updateLibraryDocument : updateDocument)(lines.join("\n"));
  if (!device.shownText.includes(word)) {
    const isExplained = device.isReadOnly || device.state.lastError !== state.lastError;
    assert(state.phase !== "ready" || isExplained, `${device.name} takes no ${word}.`);
    return;
  }
  if (simulation.dice.chance(20)) return word; // whatever comes next finds it unsaved
  await vi.advanceTimersByTimeAsync(600);

  if (device.isDead || device.app !== app) return; // another step has ended the app meanwhile
  const { saveState, librarySaveState } = device.state;
  const isSaved = (libraryWorkspace ? librarySaveState : saveState) === "saved";
  if (!isSaved) return word;
  await simulation.look(device);
  const missing = wordsIn(device.shownText).filter((shown) => !device.words.has(shown));
  assert.deepEqual(missing, [], `${device.name} calls ${missing} saved, but has not stored it.`);
  return word;
}

/** One of a work's first two documents, so that the devices meet in them. */
async function openDocumentAndType(device: SimulatedDevice, simulation: Simulation) {
  const { dice } = simulation;
  const work = dice.pick(device.state.workspaceTrees);
  const selection = work && dice.pick([...editableSelections([work])].slice(0, 2));
  if (!selection) return;
  await device.unlessKilled(device.state.selectWorkspaceDocument(selection));
  await type(device, simulation);
}

async function openEntryAndType(device: SimulatedDevice, simulation: Simulation) {
  if (await openEntry(device, simulation)) await type(device, simulation);
}

async function openEntry(device: SimulatedDevice, { dice }: Simulation): Promise<boolean> {
  const library = dice.pick(device.state.catalogLibraries?.materials ?? []);
  if (!library) return false;
  const entryId = dice.pick([null, ...library.entries.map(({ id }) => id)]) ?? null;
  const selection = { domain: "material", libraryId: library.id, entryId } as const;
  return (await device.unlessKilled(device.state.openLibrary(selection)))?.status === "done";
}

function createWork(device: SimulatedDevice, simulation: Simulation) {
  const workspaceType = simulation.dice.pick(["short", "long"] as const) ?? "short";
  const title = simulation.newTitle();
  return device.unlessKilled(device.state.createWorkspace({ workspaceType, title }));
}

export function createLibrary(device: SimulatedDevice, simulation: Simulation) {
  const title = simulation.newTitle();
  return device.unlessKilled(device.state.createCatalogLibrary({ ...MIXED_MATERIALS, title }));
}

export async function createEntry(device: SimulatedDevice, simulation: Simulation) {
  if (!(await openEntry(device, simulation))) return;
  const change = { kind: "create-entry", title: simulation.newTitle(), stageId: "other" } as const;
  await device.unlessKilled(device.state.manageLibrary(change));
  await type(device, simulation);
}

async function renameWork(device: SimulatedDevice, simulation: Simulation) {
  const work = simulation.dice.pick(device.state.workspaceTrees);
  if (!work) return;
  const title = simulation.newTitle();
  await device.unlessKilled(
    device.state.renameWorkspaceProject(work.projectId, work.workspaceType, title),
  );
}

/** Adds a plot stage or a worldbuilding text, or renames or deletes one. */
async function changeStructure(device: SimulatedDevice, simulation: Simulation) {
  const { dice, log } = simulation;
  const work = dice.pick(device.state.workspaceTrees);
  if (!work) return;
  const { projectId, workspaceType } = work;
  const kind = dice.pick(["create", "create", "rename", "delete"] as const) ?? "create";
  log.push(`  ${kind}`);
  const change = { projectId, kind, title: simulation.newTitle() };
  if (workspaceType === "long") await changeWorldbuilding(device, dice, change);
  else await changePlot(device, dice, { ...change, workspaceType });
  if (kind === "delete") simulation.release(await device.look(true));
}

interface StructureChange {
  readonly projectId: string;
  readonly kind: "create" | "rename" | "delete";
  readonly title: string;
}

async function changeWorldbuilding(
  device: SimulatedDevice,
  dice: Dice,
  { projectId, kind, title }: StructureChange,
) {
  const { state } = device;
  const loaded = await device.unlessKilled(state.loadWorkspaceLongStructure(projectId));
  if (loaded?.status !== "done") return;
  const { revision, worldbuilding } = loaded.value;
  const category = dice.pick(worldbuilding);
  const { id: categoryId = "", format = "text" } = category ?? {};
  const mutation = {
    create: { type: "create-worldbuilding", title, format: "text" },
    rename: { type: "update-worldbuilding", categoryId, title, format },
    delete: { type: "delete-worldbuilding", categoryId },
  } as const;
  if (kind !== "create" && !category) return;
  await device.unlessKilled(
    state.mutateWorkspaceLongStructure(projectId, revision, mutation[kind]),
  );
}

async function changePlot(
  device: SimulatedDevice,
  dice: Dice,
  change: StructureChange & { readonly workspaceType: BookType },
) {
  const { projectId, workspaceType, kind, title } = change;
  const { state } = device;
  const loading = state.loadWorkspacePlotStructure(projectId, workspaceType);
  const loaded = await device.unlessKilled(loading);
  if (loaded?.status !== "done") return;
  const { revision, stages } = loaded.value;
  const stageId = dice.pick(stages)?.id ?? "";
  const mutation = {
    create: { type: "create", title, description: "转折" },
    rename: { type: "update", stageId, title, description: "转折" },
    delete: { type: "delete", stageId },
  } as const;
  await device.unlessKilled(
    state.mutateWorkspacePlotStructure(projectId, workspaceType, revision, mutation[kind]),
  );
}

async function deleteWork(device: SimulatedDevice, simulation: Simulation) {
  const work = simulation.dice.pick(device.state.workspaceTrees);
  if (!work) return;
  await device.unlessKilled(
    device.state.deleteWorkspaceProject(work.projectId, work.workspaceType),
  );
  simulation.release(await device.look(true));
}

async function deleteOpenEntry(device: SimulatedDevice, simulation: Simulation) {
  if (!(await openEntry(device, simulation))) return;
  const kind = openLibrarySelection(device.state)?.entryId ? "delete-entry" : "delete-library";
  await device.unlessKilled(device.state.manageLibrary({ kind }));
  simulation.release(await device.look(true));
}

function createGroup(device: SimulatedDevice, simulation: Simulation) {
  const library = simulation.dice.pick(device.state.catalogLibraries?.materials ?? []);
  const members = library ? { other: library.id } : {};
  const group = { domain: "material", title: simulation.newTitle(), members } as const;
  return device.unlessKilled(device.state.createCatalogGroup(group));
}

async function bindLibraries(device: SimulatedDevice, { dice }: Simulation) {
  const work = dice.pick(device.state.workspaceTrees);
  const libraries = device.state.catalogLibraries?.materials ?? [];
  if (work) await bind(device, work.projectId, () => libraries.filter(() => dice.chance(50)));
}

/** Follows the advice about a library that was deleted: to untick it in all works. */
export async function untickLibraries(device: SimulatedDevice, isGone: (id: string) => boolean) {
  for (const { projectId } of device.state.workspaceTrees ?? []) {
    await bind(device, projectId, (bound) => bound.filter(({ id }) => !isGone(id)));
  }
}

type Libraries = readonly { readonly id: string }[];

async function bind(
  device: SimulatedDevice,
  projectId: string,
  choose: (bound: Libraries) => Libraries,
): Promise<void> {
  await device.unlessKilled(device.state.loadAgentResourceState(projectId));
  const { bindings: current, selectedBindings } = device.state.agentResourceState;
  if (device.isDead || !current) return;
  const bound = selectedBindings.map(({ libraryId }) => ({ id: libraryId }));
  const bindings = choose(bound).map(
    ({ id }) => ({ domain: "material", kind: "other", libraryId: id }) as const,
  );
  const request = { projectId, expectedRevision: current.revision, bindings };
  await device.unlessKilled(device.state.saveAgentResourceBindings(request));
}

/** A new one, or another key for one that is there. */
async function saveModel(device: SimulatedDevice, simulation: Simulation) {
  const { modelSettings, createModelConfigId } = device.state;
  const own = simulation.dice.pick([...modelSettings.models.filter((m) => !m.managed), null]);
  const config = own ?? modelConfig(createModelConfigId(), { label: simulation.newTitle() });
  await device.unlessKilled(device.state.saveModel(config, `sk-${simulation.newWord()}`));
  simulation.release(await device.look(true));
}

async function deleteModel(device: SimulatedDevice, simulation: Simulation) {
  const own = simulation.dice.pick(device.state.modelSettings.models.filter((m) => !m.managed));
  if (!own) return;
  await device.unlessKilled(device.state.deleteModel(own.id));
  simulation.release(await device.look(true));
}

/** Opens a work, if another one is chosen than the open one. */
async function openWork(device: SimulatedDevice, { dice }: Simulation): Promise<boolean> {
  const work = dice.pick(device.state.workspaceTrees);
  const selection = work && [...editableSelections([work])][0];
  if (!selection) return false;
  await device.unlessKilled(device.state.selectWorkspaceDocument(selection));
  const { activeDocument, libraryWorkspace } = device.state;
  return !device.isDead && !libraryWorkspace && activeDocument?.projectId === selection.projectId;
}

/** Stands in for a run of an agent, by adding a message to the state. */
async function say(device: SimulatedDevice, simulation: Simulation): Promise<void> {
  if (!(await openWork(device, simulation))) return;
  const { conversation, retryConversationSave } = device.state;
  const messages = [...conversation.messages, newMessage("user", simulation)];
  const next = { ...conversation, messages, updatedAt: new Date().toISOString() };
  device.app.store.setState({ conversation: next, conversationSaveState: "unsaved" });
  await device.unlessKilled(retryConversationSave());
}

function newMessage(role: ChatMessage["role"], simulation: Simulation): ChatMessage {
  const content = simulation.newWord();
  const createdAt = new Date().toISOString();
  const id = `message-${content.slice(1, -1)}`;
  return { id, role, content, createdAt, status: "complete", proposalIds: [] };
}

/** Edits an earlier prompt: it and all that follows give way to a new prompt and its reply. */
async function rewritePrompt(device: SimulatedDevice, simulation: Simulation): Promise<void> {
  if (!(await openWork(device, simulation))) return;
  const { conversation: expected, activeDocument } = device.state;
  const prompts = expected.messages.filter(({ role }) => role === "user");
  const edited = simulation.dice.pick(prompts);
  if (!edited || !activeDocument) return;
  const at = expected.messages.indexOf(edited);
  simulation.release(expected.messages.slice(at).map(({ content }) => content));
  const added = [newMessage("user", simulation), newMessage("assistant", simulation)];
  const messages = [...expected.messages.slice(0, at), ...added];
  const conversation = { ...expected, messages, updatedAt: new Date().toISOString() };
  // Only a run of an agent does this in the app, and none runs here.
  const { documents } = appStorageOn(device.app.device.platform).workspace.projects;
  const rewrite = { mode: "rewrite", expected, messageId: edited.id } as const;
  const saving = documents.saveConversation(activeDocument.projectId, conversation, rewrite);
  await device.unlessKilled(saving.catch(() => {}));
  await device.restart();
}

async function manageChats(device: SimulatedDevice, simulation: Simulation): Promise<void> {
  if (!(await openWork(device, simulation))) return;
  const { state } = device;
  const { dice } = simulation;
  const session = dice.pick(conversationSessions(state.conversation));
  if (!session || dice.chance(40)) await device.unlessKilled(state.startNewConversation());
  else if (dice.chance(50)) await device.unlessKilled(state.selectConversation(session.id));
  else {
    const key = [...device.chats.keys()].find((one) => one.endsWith(` ${session.id}`));
    const stored = (key && device.chats.get(key)) || [];
    const shown = isRead(session) ? session.messages.map(({ content }) => content) : [];
    simulation.release([...stored, ...shown]);
    await device.unlessKilled(state.deleteConversation(session.id));
  }
}

/** For each work that is on the device. */
export function switchConversationsOn(device: SimulatedDevice, { log }: Simulation) {
  const keys = [...device.items.keys()].filter(isWorkKey);
  const request = { operation: "configure-conversations", keys } as const;
  return attempt(device, log, device.app.request(request));
}

function pauseItems(device: SimulatedDevice, simulation: Simulation) {
  const { dice } = simulation;
  const key = dice.pick([...device.items.keys()]);
  return pauseOnly(device, simulation, key && dice.chance(60) ? [key] : []);
}

export async function pauseOnly(
  device: SimulatedDevice,
  { log }: Simulation,
  excludedKeys: readonly string[],
): Promise<void> {
  const config = device.metadata?.config;
  if (!config) return;
  log.push(`  pauses ${excludedKeys}`);
  const request = { operation: "configure", config: { ...config, excludedKeys } } as const;
  await attempt(device, log, device.app.request(request));
}

function sync(device: SimulatedDevice, { dice, log }: Simulation) {
  const direction = dice.pick(["both", "both", "upload", "download"] as const) ?? "both";
  log.push(`  ${direction}`);
  return attempt(device, log, device.app.sync({ direction }));
}

async function adoptEitherSide(device: SimulatedDevice, simulation: Simulation) {
  const { dice } = simulation;
  const open = device.metadata?.pendingIssues ?? [];
  const issue = dice.pick(open);
  const issues = dice.chance(40) ? open : issue ? [issue] : [];
  if (issues.length > 0)
    await adopt(device, simulation, dice.chance(50) ? "local" : "remote", ...issues);
}

/** The author gives up the other side's words, but only those that it had uploaded. */
export async function adopt(
  device: SimulatedDevice,
  simulation: Simulation,
  side: "local" | "remote",
  ...issues: readonly SyncIssue[]
) {
  const { log } = simulation;
  const keys = [...new Set(issues.map(({ key }) => key))];
  log.push(`  ${side} for ${keys}`);
  const asked = issues.map((issue) => wordsAskedAbout(issue, device));
  const isGivenUp = (word: string) => asked.some((is) => is(word));
  const run = async () => {
    await attempt(device, log, device.app.sync({ adoption: { side, keys } }));
    const kept = device.words;
    const uploaded = keys.flatMap((key) => simulation.uploadedWordsOf(key)).filter(isGivenUp);
    simulation.release(uploaded.filter((word) => !kept.has(word)));
  };
  await choose(device, simulation, run, isGivenUp);
}

/** A card that names no version of another device asks about all that collides. */
function wordsAskedAbout(issue: SyncIssue, { saidWords }: SimulatedDevice) {
  const { local, versions } = issue;
  if (!asksForSide(issue) || versions.length === 0) return () => true;
  const items = [local, ...versions.map(({ item }) => item)];
  const words = new Set(items.flatMap((item) => (item ? wordsOf(item) : [])));
  const isDeletion = versions.every(({ item }) => item === null);
  return (word: string) => words.has(word) || (isDeletion && saidWords.has(word));
}

async function restore(device: SimulatedDevice, simulation: Simulation) {
  const entry = simulation.dice.pick(device.metadata?.history.filter(({ item }) => item) ?? []);
  if (!entry) return;
  simulation.log.push(`  ${entry.description} of ${entry.key}`);
  const request = { operation: "restore", historyId: entry.id } as const;
  await choose(device, simulation, () =>
    attempt(device, simulation.log, device.app.request(request)),
  );
}

/** A choice that replaces an item: what it takes away here may go from the other devices too. */
async function choose(
  device: SimulatedDevice,
  simulation: Simulation,
  run: () => Promise<void>,
  isGivenUp = (_word: string) => true,
) {
  simulation.choosing.set(device, isGivenUp);
  await run();
  await simulation.look(device);
  simulation.choosing.delete(device);
}

async function initialize(device: SimulatedDevice, simulation: Simulation) {
  const source = simulation.dice.pick(simulation.devices.filter((other) => other !== device));
  const deviceId = source?.metadata?.deviceId ?? "";
  const confirmed = async () => {
    const request = { operation: "preview-initialization", deviceId } as const;
    const response = await device.state.deviceSyncRequest(request);
    assert(response.kind === "initialization-preview");
    return device.app.request({ operation: "initialize", token: response.preview.token });
  };
  await attempt(device, simulation.log, confirmed());
  device.forgetHistory();
  simulation.release(await device.look(true));
}

/** Under faults a request may end in any way. What it leaves behind is checked. */
async function attempt(device: SimulatedDevice, log: string[], request: Promise<SyncStatus>) {
  const summary = ({ progress, issues }: SyncStatus) =>
    [progress.title, ...issues.map(({ key, message }) => `${key} ${message}`)].join(" | ");
  const outcome = request.then(summary, ({ message, cause }: Error) => `${message} (${cause})`);
  log.push(`  ${device.name}: ${(await device.unlessKilled(outcome)) ?? "killed"}`);
}
