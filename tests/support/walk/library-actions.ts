/*
 * Gives a walk its moves on material libraries, as a table that pairs each move with a weight and
 * a function acting on the app. Opening a document draws from the catalog, while renaming,
 * deleting and writing a header act on the page that is already open, so earlier moves decide what
 * later ones can reach. Deletions go through `deleting`, together with a test for the places they
 * cover; the other calls go through `unlessKilled`.
 */
import { openLibrarySelection } from "@/application/libraries/state";
import { MIXED_MATERIALS } from "../storage/libraries";
import type { WalkAction, Walker } from "./walker";

/** What the author does with libraries. Typing and leaving the app go to whichever page is open. */
export const LIBRARY_ACTIONS: Readonly<Record<string, WalkAction>> = {
  "create a library": { weight: 2, run: createLibrary },
  "open a library document": { weight: 14, run: openLibraryDocument },
  "create an entry": { weight: 6, run: createEntry },
  "rename a library": { weight: 2, run: renameLibrary },
  "delete an entry or a library": { weight: 4, run: deleteOpen },
  "write a header": { weight: 2, run: writeHeader },
  "start a library conversation": {
    weight: 2,
    run: (walker) => walker.unlessKilled(walker.app.newLibraryConversation()),
  },
};

export async function createLibrary(walker: Walker): Promise<void> {
  const title = walker.newTitle();
  await walker.unlessKilled(walker.app.createCatalogLibrary({ ...MIXED_MATERIALS, title }));
}

async function openLibraryDocument(walker: Walker): Promise<void> {
  // A catalog that is not loaded counts as empty, and the move then does nothing.
  const library = walker.dice.pick(walker.app.catalogLibraries?.materials ?? []);
  if (!library) return;
  // Null stands for the overview, so a library with two entries offers three pages.
  const entryId = walker.dice.pick([null, ...library.entries.map(({ id }) => id)]) ?? null;
  const selection = { domain: "material", libraryId: library.id, entryId } as const;
  await walker.unlessKilled(walker.app.openLibrary(selection));
}

function createEntry(walker: Walker) {
  const change = { kind: "create-entry", title: walker.newTitle(), stageId: "other" } as const;
  return walker.unlessKilled(walker.app.manageLibrary(change));
}

function renameLibrary(walker: Walker) {
  const change = { kind: "rename-library", title: walker.newTitle() } as const;
  return walker.unlessKilled(walker.app.manageLibrary(change));
}

async function deleteOpen(walker: Walker): Promise<void> {
  const open = openLibrarySelection(walker.app);
  if (!open) return;
  const { libraryId, entryId } = open;
  // A library's texts and sessions carry its id as `projectId`. With the overview open, the whole
  // library goes, sessions included; with an entry open, just the place with that entry's id
  // matches.
  await walker.deleting(
    (place) => place.projectId === libraryId && (entryId === null || place.id === entryId),
    () => walker.app.manageLibrary({ kind: entryId === null ? "delete-library" : "delete-entry" }),
  );
}

async function writeHeader(walker: Walker): Promise<void> {
  const open = openLibrarySelection(walker.app);
  if (!open) return;
  const metadata = { name: walker.newTitle(), description: "" };
  await walker.unlessKilled(
    walker.app.saveLibraryMetadata(open, walker.app.libraryDraft, metadata),
  );
}
