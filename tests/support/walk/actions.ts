/*
 * Plays the author in a random walk through the app: each action takes the walker, picks its
 * target with the dice, and calls the app as a screen would. Beside the app runs a model of what
 * may be true afterwards. Actions with an uncertain end widen the model before the call and narrow
 * it once the app reports success, so a failure or a kill in between leaves every possible result
 * allowed. Actions that find nothing to act on return without a change.
 */
import assert from "node:assert";
import { openConversation as shownConversation } from "@/application/conversation/open-chat";
import { sameWorkspaceDocument } from "@/application/workspace/document-selection";
import { conversationSessions } from "@/domain/conversation/sessions";
import { WORKSPACE_TYPES } from "@/domain/core/workspace-records";
import { LEGACY_PROJECT_ID } from "@/domain/templates/book-template";
import { editableSelections } from "@/storage/workspace/session-recovery";
import { DAMAGES, storageOf } from "../disk/damage";
import { NO_FAULTS } from "../disk/faulty-device";
import { textsIn } from "../storage/files";
import { ROOT_DOCUMENT_ID, wordsIn } from "./inspection";
import { STRUCTURE_ACTIONS } from "./structure-actions";
import type { WalkAction, Walker } from "./walker";

/** What the author does. */
export const WALK_ACTIONS: Readonly<Record<string, WalkAction>> = {
  type: { weight: 24, run: type },
  erase: { weight: 2, run: erase },
  rest: { weight: 2, run: (walker) => walker.wait(70_000) },
  "open a document": { weight: 8, run: openDocument },
  "create a work": { weight: 6, run: createWork },
  "rename a work": { weight: 4, run: renameWork },
  "delete a work": { weight: 6, run: deleteWork },
  ...STRUCTURE_ACTIONS,
  say: { weight: 5, run: say },
  "start a conversation": {
    weight: 2,
    run: (walker) => walker.unlessKilled(walker.app.startNewConversation()),
  },
  "open a conversation": { weight: 1, run: openConversation },
  "delete a conversation": { weight: 2, run: deleteConversation },
  "set the font size": { weight: 1, run: setFontSize },
  "toggle auto-save": { weight: 1, run: toggleAutoSave },
  "leave and return": { weight: 3, run: leaveAndReturn },
  "type, leave and be killed": { weight: 4, run: leaveAndBeKilled },
  "find a damaged file": { weight: 2, run: findDamagedFile },
  restart: { weight: 8, run: (walker) => walker.restart(walker.device.faults) },
};

/**
 * Types at least once, and again with a chance of 30 in 100 after each wait. The waits differ, so
 * that typing goes on at different moments of a pending save.
 */
async function type(walker: Walker): Promise<void> {
  do {
    walker.type();
    await walker.wait(walker.dice.pick([0, 300, 600, 600]) ?? 0);
  } while (walker.dice.chance(30));
}

/** Records that hold no word, texts, and chats. A damaged structure gives the author a copy of the texts. */
const DAMAGED_FILES =
  /registry\.json$|workspace-session|proposal-index|agent-resources|questions\/|books\/.*(\.md|conversation\.json)$/;

async function findDamagedFile(walker: Walker): Promise<void> {
  const { dice, model, log } = walker;
  // The damage is done inside the restart, through the disk that it hands over, and the start
  // itself gets no faults. If no file matches, this is a plain restart.
  await walker.restart(NO_FAULTS, async (disk) => {
    const texts = Object.entries(await textsIn(storageOf(disk).backend));
    const found = dice.pick(texts.filter(([path]) => DAMAGED_FILES.test(path)));
    if (found === undefined) return;
    const [path, text] = found;
    const [name, damage] = dice.pick(Object.entries(DAMAGES)) ?? ["emptied", DAMAGES.emptied];
    log.push(`  ${name}: ${path}`);
    // A chat's words lie in files of their own, which nothing finds without it.
    const folder = path.replace(/\.json$/, "-data/");
    const chat = path.endsWith("conversation.json")
      ? texts.filter(([one]) => one.startsWith(folder))
      : [];
    // The words are given up before the file is damaged, since the app may be unable to show them
    // again. For books/a/conversation.json this takes in the files under
    // books/a/conversation-data/ too.
    model.release(wordsIn([text, ...chat.map(([, one]) => one)].join()));
    await storageOf(disk).backend.write(path, damage(text));
  });
}

async function erase(walker: Walker): Promise<void> {
  if (walker.app.libraryWorkspace) return;
  const { projectId = null, documentId = ROOT_DOCUMENT_ID } = walker.app.activeDocument ?? {};
  // Asked before the document is emptied, while its words can still be found in it.
  const words = await walker.wordsOnlyIn(
    (place) => place.projectId === projectId && place.id === documentId,
  );
  walker.app.updateDocument("");
  if (walker.app.document !== "") return; // the document is read-only
  // The model changes after the update is known to have taken, so a read-only document leaves no
  // word marked as erased.
  walker.model.hasUsedRoot ||= projectId === null;
  walker.model.mark(words, "erased");
  walker.model.beingErased = [...walker.model.beingErased, ...words];
  await walker.wait(600);
}

async function openDocument(walker: Walker): Promise<void> {
  const work = walker.dice.pick(walker.works);
  const selections = work ? [...editableSelections([work])] : [];
  // The first selection is favoured: with 7 to choose from, it comes up about 40 times in 100, 30
  // by the first roll and 10 by the pick.
  const selection = walker.dice.chance(30) ? selections[0] : walker.dice.pick(selections);
  if (selection) await walker.unlessKilled(walker.app.selectWorkspaceDocument(selection));
}

async function createWork(walker: Walker): Promise<void> {
  const workspaceType = walker.dice.pick(WORKSPACE_TYPES) ?? "short";
  const title = walker.newTitle();
  const outcome = await walker.unlessKilled(walker.app.createWorkspace({ workspaceType, title }));
  // With any other outcome no title is recorded. After a success the new work is taken to be the
  // open one, so its id comes from the active document.
  if (outcome?.status !== "done") return;
  walker.model.titles.set(walker.app.activeDocument?.projectId ?? "no open work", [title]);
}

async function renameWork(walker: Walker): Promise<void> {
  const work = walker.pickWork();
  if (!work) return;
  const { projectId, workspaceType, label } = work;
  const { titles } = walker.model;
  const title = walker.newTitle();
  const before = walker.app;
  // Both titles are allowed while the rename is underway: ["题1"] becomes ["题1", "题2"], and a
  // success leaves ["题2"]. Otherwise the longer list stays, since either title may be on the disk.
  titles.set(projectId, [...(titles.get(projectId) ?? [label]), title]);
  const outcome = await walker.unlessKilled(
    before.renameWorkspaceProject(projectId, workspaceType, title),
  );
  if (outcome?.status === "done") titles.set(projectId, [title]);

  // This holds for a failed rename as well: compared with the state from before the call, the same
  // document is open and no tree is missing.
  const { activeDocument, workspaceTrees } = walker.app;
  assert(sameWorkspaceDocument(activeDocument, before.activeDocument), "Another document is open.");
  for (const tree of before.workspaceTrees) {
    const isShown = workspaceTrees.some((shown) => shown.projectId === tree.projectId);
    assert(isShown, `${tree.projectId} has left the drawer.`);
  }
}

async function deleteWork(walker: Walker): Promise<void> {
  const work = walker.pickWork();
  if (!work) return;
  const { projectId, workspaceType, label } = work;
  const { titles } = walker.model;
  // Here undefined stands for a work that is gone. It joins the possible titles before the call
  // and replaces them once the deletion is done.
  titles.set(projectId, [...(titles.get(projectId) ?? [label]), undefined]);
  const outcome = await walker.deleting(
    (place) => place.projectId === projectId,
    () => walker.app.deleteWorkspaceProject(projectId, workspaceType),
  );
  if (outcome?.status === "done") titles.set(projectId, [undefined]);
  // If the import marker could never be written, new root text is imported under this id again.
  if (projectId === LEGACY_PROJECT_ID) titles.delete(projectId);
}

/** Stands in for a run of an agent, by adding a message to the state. */
async function say(walker: Walker): Promise<void> {
  const { libraryWorkspace: library } = walker.app;
  const before = shownConversation(walker.app);
  const content = walker.newWord();
  const createdAt = new Date().toISOString();
  // The new word is also the id, so a message is as unique as its word.
  const message = { id: content, role: "user", content, status: "complete", createdAt } as const;
  const conversation = {
    ...before,
    messages: [...before.messages, { ...message, proposalIds: [] }],
  };
  if (library) {
    const libraryWorkspace = { ...library, conversation };
    walker.store.setState({ libraryWorkspace, libraryConversationSaveState: "unsaved" });
    await walker.unlessKilled(walker.app.retryLibraryConversationSave());
  } else {
    // The retry takes no arguments, so the message and the unsaved mark must be in the store
    // before it is called.
    walker.store.setState({ conversation, conversationSaveState: "unsaved" });
    await walker.unlessKilled(walker.app.retryConversationSave());
  }
}

async function openConversation(walker: Walker): Promise<void> {
  const session = walker.dice.pick(walker.app.conversation.history);
  if (session) await walker.unlessKilled(walker.app.selectConversation(session.id));
}

async function deleteConversation(walker: Walker): Promise<void> {
  const session = walker.dice.pick(conversationSessions(walker.app.conversation));
  if (!session) return;
  const projectId = walker.app.activeDocument?.projectId ?? null;
  await walker.deleting(
    (place) => place.projectId === projectId && place.id === session.id,
    () => walker.app.deleteConversation(session.id),
  );
}

async function setFontSize(walker: Walker): Promise<void> {
  const editorFontSize = walker.dice.pick([16, 18, 20]) ?? 16;
  // The new size may reach the disk from the moment of the call, so it joins the list first: [16]
  // becomes [16, 20], and a successful save narrows that to [20].
  walker.model.fontSizes = [...walker.model.fontSizes, editorFontSize];
  // A rejected save turns into false, so a failed write does not end the walk and both sizes stay
  // possible.
  const isSaved = walker.app.updatePreferences({ editorFontSize }).then(
    () => true,
    () => false,
  );
  if (await walker.unlessKilled(isSaved)) walker.model.fontSizes = [editorFontSize];
}

async function toggleAutoSave(walker: Walker): Promise<void> {
  const saving = walker.app.updatePreferences({ autoSave: !walker.app.preferences.autoSave });
  await walker.unlessKilled(saving.catch(() => {})); // either value will do
}

async function leaveAndReturn(walker: Walker): Promise<void> {
  walker.device.platform.lifecycle.become("background");
  // Gives whatever leaving has set off a turn before the app is active again.
  await walker.wait(0);
  walker.device.platform.lifecycle.become("active");
}

/** What was on the screen when the author left is there after a start without faults. */
async function leaveAndBeKilled(walker: Walker): Promise<void> {
  walker.type();
  // Read before the restart, as the app may show another text after it.
  const words = wordsIn(walker.shownText);
  walker.device.platform.lifecycle.become("background");
  // In about half of the runs the restart follows without this wait, so the words must last even
  // if the app gets no extra turn after leaving.
  if (walker.dice.chance(50)) await walker.wait(0);
  await walker.restart(NO_FAULTS);
  walker.model.mark(words, "saved");
}
