/**
 * A workspace operation, with what the next start shows without it and with it. Tests crash each
 * one at every step, over the memory files and in a browser.
 */
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { createEmptyConversation } from "@/domain/conversation/conversation";
import type { Platform } from "@/platform/platform";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import type { NewProject } from "@/storage/workspace/projects/creation";
import { editableSelections } from "@/storage/workspace/session-recovery";
import { newScript, newStory } from "../storage/books";
import { storageOn } from "../storage/files";
import { appStorageOn, newNovel, workspaceOn } from "../storage/workspace";

/**
 * Tests call `before` on a device that runs freely, then `run` on one that may hang at a chosen
 * step, so the promise of `run` may never settle. Both get a new Platform over the same files, and
 * must find their project through the shared templates below.
 */
export interface CrashScenario {
  before(device: Platform): Promise<unknown>;
  run(device: Platform): Promise<unknown>;
  /** After a crash either state is allowed; once the operation has returned, only `done`. */
  readonly undone: Partial<Found>;
  readonly done: Partial<Found>;
}

/**
 * Derived from `foundOn`, so `undone` and `done` can name just the fields that it reports.
 */
export type Found = Awaited<ReturnType<typeof foundOn>>;

const THEN = "2026-01-01T08:00:00.000Z";
/**
 * `foundOn` searches the titles for this, so no other title in a scenario may contain it.
 */
const ADDED = "新添的";
/**
 * Made once for the module: `before` and `run` must agree on the project id and the initial
 * document, though they share no other state.
 */
const [STORY, NOVEL] = [newStory(), newNovel()];
const OLD_CONVERSATION = {
  schemaVersion: 1,
  messages: [{ id: "m", role: "user", content: "续写", status: "complete", createdAt: THEN }],
  updatedAt: THEN,
};
const OLD_TEXT = "她推开门。";
/**
 * The three things that the old files must turn into: a work, its text and its conversation.
 */
const IMPORTED = { works: ["旧版文稿"], hasOldText: true, messages: ["complete: 续写"] };

export const CRASH_SCENARIOS: Readonly<Record<string, CrashScenario>> = {
  "making a short story": making(STORY, "雨夜"),
  "making a script": making(newScript(), "雨夜"),
  "making a novel": making(NOVEL, "灯塔"),
  "saving a section": writing(STORY, "从前。", "从前有座山。"),
  "saving the first words of a chapter": writing(NOVEL, "", "灯亮了。"),
  "saving more of a chapter": writing(NOVEL, "灯亮了。", "灯亮了，又灭了。"),
  "adding a plot stage": {
    before: (device) => workspaceOn(device).createProject(STORY),
    async run(device) {
      const { changes } = appStorageOn(device);
      // The mutation takes the revision that was just loaded, so the load has to come first and
      // belongs to `run`. It moves and deletes nothing that the expected states mention.
      const { revision } = await changes.loadBookPlotStructure(STORY.projectId, "short");
      const stage = { type: "create", title: ADDED, description: "转折" } as const;
      await changes.mutateBookPlotStructure(STORY.projectId, "short", revision, stage);
    },
    undone: { works: ["雨夜"], isAdded: false },
    done: { works: ["雨夜"], isAdded: true },
  },
  "adding to a novel's world": {
    before: (device) => workspaceOn(device).createProject(NOVEL),
    async run(device) {
      const { changes } = appStorageOn(device);
      const { revision } = await changes.loadLongStructure(NOVEL.projectId);
      const category = { type: "create-worldbuilding", title: ADDED, format: "text" } as const;
      await changes.mutateLongStructure(NOVEL.projectId, revision, category);
    },
    undone: { works: ["灯塔"], isAdded: false },
    done: { works: ["灯塔"], isAdded: true },
  },
  "a reply that grows": {
    before: replyBegun,
    // Saved as "streaming" but expected as "cancelled", because `foundOn` starts the app anew and
    // nothing continues the reply there. Both states therefore differ in their text alone: "雨" or
    // "雨停了，".
    run: (device) => saveReply(device, "雨停了，", "streaming"),
    undone: { messages: ["cancelled: 雨"] },
    done: { messages: ["cancelled: 雨停了，"] },
  },
  "a reply that ends": {
    before: replyBegun,
    run: (device) => saveReply(device, "雨停了。", "complete"),
    undone: { messages: ["cancelled: 雨"] },
    done: { messages: ["complete: 雨停了。"] },
  },
  "importing what the first versions kept": {
    // Writes the two old files straight through the backend, with no project around them. The
    // import itself happens in `bootstrap`, which `foundOn` calls too; that is why even a crashed
    // import must look finished.
    async before(device) {
      const { backend } = storageOn(device);
      await backend.write("document.md", OLD_TEXT);
      await backend.write("conversation.json", JSON.stringify(OLD_CONVERSATION));
    },
    run: (device) => workspaceOn(device).bootstrap(),
    undone: IMPORTED, // by the next start
    done: IMPORTED,
  },
};

/** The state to expect: `undone` if an unconfirmed operation left no trace, else `done`. */
export function expectedOf({ undone, done }: CrashScenario, found: Found, confirmed: boolean) {
  // Laying `undone` over `found` changes nothing exactly when all its fields already match, and
  // overwritten keys keep their place, so the JSON texts can be compared. With `undone` as {
  // works: [] }, a found `works` of [] gives equal texts, and ["雨夜"] gives different ones.
  const isUndone = JSON.stringify({ ...found, ...undone }) === JSON.stringify(found);
  // A state that matches neither side gets `done`, so the comparison with it fails. Leftovers must
  // be empty in both cases.
  return { ...(isUndone && !confirmed ? undone : done), leftovers: [] };
}

/**
 * The start in `before` keeps the first-time setup out of the steps at which `run` is stopped.
 */
function making(template: NewProject, title: string): CrashScenario {
  return {
    before: (device) => workspaceOn(device).bootstrap(),
    run: (device) => workspaceOn(device).createProject(template),
    undone: { works: [] },
    done: { works: [title] },
  };
}

function writing(template: NewProject, old: string, text: string): CrashScenario {
  const save = (device: Platform, content: string) =>
    workspaceOn(device).projects.documents.save(template.initialDocument, content);
  // The old text is saved even when it is empty, so `run` is always a second save of the same
  // document. The `text` that `foundOn` gives is that of the document open after a start, here the
  // initial one.
  return {
    async before(device) {
      await workspaceOn(device).createProject(template);
      await save(device, old);
    },
    run: (device) => save(device, text),
    undone: { text: old },
    done: { text },
  };
}

async function replyBegun(device: Platform): Promise<void> {
  await workspaceOn(device).createProject(STORY);
  await saveReply(device, "雨", "streaming");
}

/**
 * The reply has the same id each time and is the sole message of the conversation, so a later save
 * replaces the earlier text instead of adding a message.
 */
function saveReply(device: Platform, content: string, status: ChatMessage["status"]) {
  const reply = { id: "r", role: "assistant", content, status, createdAt: THEN } as const;
  const conversation = {
    ...createEmptyConversation(THEN),
    messages: [{ ...reply, proposalIds: [] }],
  };
  return workspaceOn(device).projects.documents.saveConversation(STORY.projectId, conversation);
}

/** Starts the app, and opens every document that the drawer shows. */
export async function foundOn(device: Platform) {
  // Builds the workspace anew from the device's files, so nothing that the interrupted operation
  // held in memory can hide a loss.
  const workspace = workspaceOn(device);
  const { workspace: view, document, conversation } = await workspace.bootstrap();
  const trees = view?.trees ?? [];
  const shown = [...editableSelections(trees)];
  const { documents } = workspace.projects;
  // One document that can't be read rejects the whole call, so a broken file fails the scenario
  // even if no expected field mentions it. The leftovers are listed after these reads, when the
  // start has had its chance to tidy up.
  const opened = await Promise.all(shown.map((selection) => documents.read(selection)));
  return {
    works: trees.map(({ label }) => label),
    text: document,
    messages: conversation.messages.map(({ status, content }) => `${status}: ${content}`),
    isAdded: shown.some(({ title }) => title.includes(ADDED)),
    hasOldText: opened.some(({ content }) => content === OLD_TEXT),
    leftovers: await leftoversIn(storageOn(device).backend, ""),
  };
}

/** The files left by an unfinished change, and those that a start set aside as corrupt. */
async function leftoversIn(backend: FileTreeBackend, folder: string): Promise<readonly string[]> {
  // Entries map to an array or, for a folder, to a promise of one; `Promise.all` accepts both. The
  // test of the path has to come before that of the name, which would report the same temporary
  // files.
  const found = (await backend.listStrict(folder)).map(({ name, path, kind }) => {
    if (/\/(long\/.+\/.+|conversation-data)\/.+\.tmp-/.test(path)) return []; // these are swept when the app is idle
    // A folder with such a name is reported as a single path and not searched further.
    if (/\.(creating|deleting|tmp|corrupt)-|intent\.json|staged/.test(name)) return [path];
    return kind === "directory" ? leftoversIn(backend, path) : [];
  });
  return (await Promise.all(found)).flat();
}
