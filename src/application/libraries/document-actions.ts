import { isBlocked } from "@/application/busy-flags";
import { BUSY, DONE, failureMessage, type Outcome } from "@/application/outcome";
import type { LibraryManualChange } from "@/domain/catalog/library/manual-change";
import { type LibrarySelection, sameLibrarySelection } from "@/domain/catalog/library/selection";
import type { MarkdownMetadata } from "@/domain/catalog/markdown-header";
import { updateMaterialMarkdownMetadata } from "@/domain/catalog/material-markdown";
import { updateSkillMarkdownMetadata } from "@/domain/catalog/skill-markdown";
import type { LibraryContext } from "./context";
import { isLibraryOpen } from "./state";

type WithoutRevision<Change> = Change extends unknown
  ? Omit<Change, "expectedProjectRevision">
  : never;

/** A change of the open library or entry; the store knows the revision that the author saw. */
export type LibraryChange = WithoutRevision<LibraryManualChange>;

export type LibraryMetadataResult =
  | { readonly saved: true; readonly content: string }
  /** With `content`, the new header is in the editor, and only its save has failed. */
  | { readonly saved: false; readonly content?: string; readonly message: string };

export interface LibraryDocumentActions {
  /** Saves what is open first. */
  openLibrary(selection: LibrarySelection): Promise<Outcome>;
  /** Done at once when none is open. */
  closeLibrary(): Promise<Outcome>;
  manageLibrary(change: LibraryChange): Promise<Outcome>;
  /** Takes what the author typed into the open library document. */
  updateLibraryDocument(text: string): void;
  /** Writes an entry's name and description into its header, unless the draft has moved on. */
  saveLibraryMetadata(
    selection: LibrarySelection,
    expectedText: string,
    metadata: MarkdownMetadata,
  ): Promise<LibraryMetadataResult>;
}

const UPDATE_HEADER = {
  skill: updateSkillMarkdownMetadata,
  material: updateMaterialMarkdownMetadata,
};

export function createLibraryDocumentActions({
  store: { get },
  gate,
  persistence,
  reload,
  service: { libraryManagement: libraries },
}: LibraryContext): LibraryDocumentActions {
  async function open(selection: LibrarySelection): Promise<void> {
    await persistence.flush();
    await gate.flush();
    const loaded = await libraries.load(selection, true);
    // The work's editor takes text until the library's replaces it.
    while (get().saveState !== "saved") await gate.flushDocument();
    reload.show(loaded);
  }

  async function manage(change: LibraryChange): Promise<void> {
    await persistence.flush();
    const document = get().libraryWorkspace?.document;
    if (!document) return;
    const { selection, projectRevision: expectedProjectRevision } = document;
    const next = await libraries
      .manage(selection, { ...change, expectedProjectRevision })
      .catch(async (failure) => {
        // The change may have reached the disk all the same.
        await showAfterChange(selection);
        throw failure;
      });
    await showAfterChange(next);
  }

  async function showAfterChange(selection: LibrarySelection | null): Promise<void> {
    if (selection) await reload.showOrClose(selection);
    await reload.refreshCatalog().catch((failure) => gate.report(failure));
    // Last, as the work's chat then comes back and reads the libraries that the catalog lists.
    if (!selection) reload.close();
  }

  async function saveLibraryMetadata(
    selection: LibrarySelection,
    expectedText: string,
    metadata: MarkdownMetadata,
  ): Promise<LibraryMetadataResult> {
    const state = get();
    const document = state.libraryWorkspace?.document;
    const isOpen = document && sameLibrarySelection(document.selection, selection);
    if (!isOpen || state.libraryDraft !== expectedText) {
      return { saved: false, message: "文本已经变化，请重新打开说明编辑。" };
    }
    if (document.readOnly || selection.entryId === null || isBlocked(state, "library-change")) {
      return { saved: false, message: "当前文本暂时不可编辑。" };
    }
    const update = UPDATE_HEADER[selection.domain](expectedText, metadata);
    if (!update.updated) return { saved: false, message: update.message };
    const { content } = update;
    persistence.documents.edit(content);
    const outcome = await gate.runLibrary("library-change", persistence.flush);
    if (outcome.status === "done") return { saved: true, content };
    return {
      saved: false,
      content,
      message: failureMessage(outcome, "保存失败，修改已保留在编辑器中。"),
    };
  }

  return {
    openLibrary: (selection) => gate.runLibrary("library-change", () => open(selection)),

    async closeLibrary() {
      if (!isLibraryOpen(get())) return DONE;
      return gate.runLibrary("library-change", () => persistence.flush().then(reload.close));
    },

    async manageLibrary(change) {
      if (!isLibraryOpen(get())) return BUSY;
      return gate.runLibrary("library-change", () => manage(change));
    },

    updateLibraryDocument(text) {
      const state = get();
      if (state.libraryWorkspace?.document.readOnly !== false) return;
      if (!isBlocked(state, "library-typing")) persistence.documents.edit(text);
    },

    saveLibraryMetadata,
  };
}
