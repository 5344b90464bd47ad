/*
 * Runs the actions on whole works: each change takes the workspace for itself, saves open text,
 * calls the service and then shows the result. Reads skip that lock and only need a ready app.
 * Changes of a novel's structure also carry a revision, which may have to be carried forward when
 * saving the open chapter gives the novel a new one. Failures end in `lastError`, and after many
 * of them the screen is refreshed as well, since part of the change may have been stored.
 */
import type {
  BookCharacterStructureMutation,
  BookCharacterStructureSnapshot,
} from "@/domain/books/character-mutations";
import type {
  BookPlotStructureMutation,
  BookPlotStructureSnapshot,
} from "@/domain/books/plot-mutations";
import { toAppError } from "@/domain/core/app-error";
import type { ReorderRequest } from "@/domain/core/reordering";
import type {
  BookType,
  WorkspaceDocumentSelection,
  WorkspaceType,
} from "@/domain/core/workspace-records";
import type {
  LongStructureMutation,
  LongStructureSnapshot,
} from "@/domain/novels/changes/structure-mutations";
import type { BookWritingContext } from "@/storage/books/writing-context";
import { sameWorkspaceDocument } from "./document-selection";
import type { WorkspacePersistence } from "./saving/workspace-persistence";
import type { QuillmereService, WorkspaceCreation } from "./service";
import { canChangeWorkspace, type StoreAccess } from "./state";
import { workspaceStateFromDocumentSwitch, workspaceStateFromLoad } from "./view-state";
import { createWorkspaceRefresh } from "./workspace-refresh";

/**
 * How works are created, opened, ordered, renamed, deleted and restructured. An action that may not
 * begin now does nothing; one that fails leaves its reason in `lastError`. Both give null or false.
 */
export interface WorkspaceActions {
  createWorkspace(creation: WorkspaceCreation): Promise<void>;
  selectWorkspaceDocument(selection: WorkspaceDocumentSelection): Promise<void>;
  reorderWorkspaceDocuments(
    projectId: string,
    workspaceType: WorkspaceType,
    request: ReorderRequest,
  ): Promise<boolean>;
  renameWorkspaceProject(
    projectId: string,
    workspaceType: WorkspaceType,
    title: string,
  ): Promise<boolean>;
  deleteWorkspaceProject(projectId: string, workspaceType: WorkspaceType): Promise<boolean>;

  loadWorkspacePlotStructure(
    projectId: string,
    workspaceType: BookType,
  ): Promise<BookPlotStructureSnapshot | null>;
  /**
   * The revision of a book is a number and goes to the service just as the caller gave it. Novels
   * use strings, which may be replaced by a newer one on the way.
   */
  mutateWorkspacePlotStructure(
    projectId: string,
    workspaceType: BookType,
    expectedRevision: number,
    mutation: BookPlotStructureMutation,
  ): Promise<BookPlotStructureSnapshot | null>;
  loadWorkspaceCharacterStructure(
    projectId: string,
    workspaceType: BookType,
  ): Promise<BookCharacterStructureSnapshot | null>;
  mutateWorkspaceCharacterStructure(
    projectId: string,
    workspaceType: BookType,
    expectedRevision: number,
    mutation: BookCharacterStructureMutation,
  ): Promise<BookCharacterStructureSnapshot | null>;
  loadWorkspaceWritingContext(
    projectId: string,
    workspaceType: BookType,
  ): Promise<BookWritingContext | null>;
  saveWorkspaceWritingContext(
    projectId: string,
    workspaceType: BookType,
    content: string,
  ): Promise<BookWritingContext | null>;

  loadWorkspaceLongStructure(projectId: string): Promise<LongStructureSnapshot | null>;
  /**
   * For the changes of a single chapter `expectedRevision` is not looked at; the present revision
   * is used.
   */
  mutateWorkspaceLongStructure(
    projectId: string,
    expectedRevision: string,
    mutation: LongStructureMutation,
  ): Promise<LongStructureSnapshot | null>;
  syncWorkspaceLongWorldbuilding(
    projectId: string,
    expectedRevision: string,
    sourceProjectId: string,
  ): Promise<LongStructureSnapshot | null>;
  saveWorkspaceLongAgentsMd(
    projectId: string,
    expectedRevision: string,
    text: string,
  ): Promise<LongStructureSnapshot | null>;
}

interface WorkspaceActionsOptions {
  readonly store: StoreAccess;
  readonly service: QuillmereService;
  readonly persistence: WorkspacePersistence;
}

/** Changes of a single chapter hold whatever else was changed in the novel since it was drawn. */
const CHAPTER_CHANGES = new Set<LongStructureMutation["type"]>([
  "set-chapter-primary-arc",
  "update-chapter",
  "delete-chapter",
]);

export function createWorkspaceActions({
  store,
  service,
  persistence: { documents, conversations },
}: WorkspaceActionsOptions): WorkspaceActions {
  const { get, set } = store;
  const { changes } = service;
  const { show, refreshWorkspace, refreshLongProject } = createWorkspaceRefresh({
    store,
    service,
    conversations,
  });

  /** The frame of every change: nothing else begins meanwhile, and what was typed is safe first. */
  function change<T>(refused: T, steps: () => Promise<T>): Promise<T> {
    // If the flush fails, the steps never run: the change is given up rather than made over
    // unsaved text.
    return alone(refused, () => flush().then(steps));
  }

  /**
   * The same for a change that was planned on one revision of a novel. Saving the open chapter may
   * give the novel a new one; the change is still good then, and goes on with that.
   */
  function changeFromRevision(
    projectId: string,
    expectedRevision: string,
    steps: (revision: string) => Promise<LongStructureSnapshot>,
  ): Promise<LongStructureSnapshot | null> {
    // A function, because the revision is read twice: once before the flush and once after it.
    const revision = async () => (await changes.loadLongStructure(projectId)).revision;
    return alone(null, async () => {
      const isUnsaved = get().saveState !== "saved";
      // Say the change was planned on "r1" with unsaved text. If "r1" is still stored, the flush
      // may make it "r2", and the steps get "r2". If "r2" was stored already, somebody else
      // changed the novel, and the steps get the old "r1". The comparison must come before the
      // flush, which would blur the two cases.
      const keepsUp = isUnsaved && (await revision()) === expectedRevision;
      await flush();
      return steps(keepsUp ? await revision() : expectedRevision);
    });
  }

  async function alone<T>(refused: T, steps: () => Promise<T>): Promise<T> {
    // No await lies between this check and the flag below, so no other call can slip in between. A
    // refused call leaves `lastError` as it was.
    if (!canChangeWorkspace(get())) return refused;
    set({ isSwitchingWorkspace: true, lastError: null });
    try {
      return await steps();
    } catch (failure) {
      // The caller gets the same value as for a change that never began; only `lastError` tells
      // the two apart.
      set({ lastError: toAppError(failure) });
      return refused;
    } finally {
      // Also runs after a failure, so the workspace is not left locked.
      set({ isSwitchingWorkspace: false });
    }
  }

  async function load<T>(read: () => Promise<T>): Promise<T | null> {
    // Reads take no lock and may run during a change; only a phase other than "ready" stops them.
    if (get().phase !== "ready") return null;
    try {
      return await read();
    } catch (failure) {
      set({ lastError: toAppError(failure) });
      return null;
    }
  }

  async function flush(): Promise<void> {
    // The document goes first, and if it can't be saved the conversation is not flushed either.
    // The conversation is flushed even when the document has nothing to save.
    if (get().saveState !== "saved") await documents.flushDocument();
    await conversations.flushConversation();
  }

  function refresh(projectId: string, workspaceType: WorkspaceType): Promise<void> {
    // For a novel only that project is read anew; other works refresh the whole workspace.
    return workspaceType === "long" ? refreshLongProject(projectId) : refreshWorkspace();
  }

  /**
   * Changes a work and shows it anew. A change that failed may have reached the disk all the same, and
   * a document that is gone takes no text, so what is there now is shown then, too.
   */
  async function changeWork<T>(
    mutate: () => Promise<T>,
    showAgain: () => Promise<void>,
    showPresent = () => showAgain().catch(() => {}), // what failed first is the news
  ): Promise<T> {
    try {
      const result = await mutate();
      // If this refresh fails after a change that worked, the catch below treats it like a failed
      // change, so the action reports failure although the change is stored.
      await showAgain();
      return result;
    } catch (failure) {
      // The default swallows its own errors, so the first failure is the one thrown on. With
      // `orStop`, an error here takes its place and is what reaches `lastError`.
      await showPresent();
      throw failure;
    }
  }

  /** When not even the present state can be read, the start-up surface takes over. */
  function orStop(read: () => Promise<void>): () => Promise<void> {
    return () =>
      read().catch((unreadable) => {
        // From here on `load` gives null as well, since it asks for the phase "ready".
        set({ phase: "error" });
        throw unreadable;
      });
  }

  return {
    async createWorkspace(creation) {
      const title = creation.title.trim();
      // A blank title ends the action before the lock and the flush, and leaves no error.
      if (title === "") return;
      await change(undefined, async () => {
        const created = await service
          .createWorkspace({ ...creation, title })
          .catch(async (failure) => {
            // The text from before the first work may have become a work of its own on the way.
            await refreshWorkspace().catch(() => {});
            // Thrown on so that the line that shows the new work is not reached and the failure
            // gets into `lastError`.
            throw failure;
          });
        show(workspaceStateFromLoad(created));
      });
    },

    async selectWorkspaceDocument(selection) {
      // Choosing the document that is already open saves nothing and switches nothing.
      if (sameWorkspaceDocument(selection, get().activeDocument)) return;
      await change(undefined, async () => {
        const selected = await service.selectWorkspaceDocument(selection);
        // The state is read after the service has answered, so changes made while waiting are not
        // lost.
        show(workspaceStateFromDocumentSwitch(selected, get()));
      });
    },

    reorderWorkspaceDocuments: (projectId, workspaceType, request) =>
      change(false, async () => {
        if (workspaceType === "long") {
          // The caller gives no revision, so the present one is read here. By then the open text
          // has been flushed, and a revision that the flush created is already included.
          const { revision } = await changes.loadLongStructure(projectId);
          const mutation = { type: "reorder-chapters", ...request } as const;
          await changeWork(
            () => changes.mutateLongStructure(projectId, revision, mutation),
            () => refreshLongProject(projectId),
            orStop(refreshWorkspace),
          );
        } else {
          // Works other than novels keep this order in their plot structure, hence the other
          // mutation and revision. Their refresh is the same after success and failure, but a
          // failed read after a failure stops the app.
          const { revision } = await changes.loadBookPlotStructure(projectId, workspaceType);
          const mutation = { type: "reorder-draft", ...request } as const;
          await changeWork(
            () => changes.mutateBookPlotStructure(projectId, workspaceType, revision, mutation),
            refreshWorkspace,
            orStop(refreshWorkspace),
          );
        }
        return true;
      }),

    renameWorkspaceProject: (projectId, workspaceType, title) =>
      change(false, async () => {
        // Renaming needs no revision. After a failure the same refresh is tried once more, and an
        // error in it is ignored.
        await changeWork(
          () => service.renameWorkspaceProject(projectId, workspaceType, title),
          () => refresh(projectId, workspaceType),
        );
        return true;
      }),

    deleteWorkspaceProject: (projectId, workspaceType) =>
      change(false, async () => {
        // The whole workspace is refreshed even for a novel, because the project to read anew
        // would be the deleted one.
        await changeWork(() => changes.deleteProject(projectId, workspaceType), refreshWorkspace);
        return true;
      }),

    loadWorkspacePlotStructure: (...of) => load(() => changes.loadBookPlotStructure(...of)),
    loadWorkspaceCharacterStructure: (...of) =>
      load(() => changes.loadBookCharacterStructure(...of)),
    loadWorkspaceWritingContext: (...of) => load(() => changes.loadBookWritingContext(...of)),

    // The revision is passed on as it came, even if the flush has just saved something.
    mutateWorkspacePlotStructure: (...mutation) =>
      change(null, () =>
        changeWork(() => changes.mutateBookPlotStructure(...mutation), refreshWorkspace),
      ),

    mutateWorkspaceCharacterStructure: (...mutation) =>
      change(null, () =>
        changeWork(() => changes.mutateBookCharacterStructure(...mutation), refreshWorkspace),
      ),

    // Nothing is shown anew here; the caller gets the stored context back and can show it.
    saveWorkspaceWritingContext: (...context) =>
      change(null, () => changes.saveBookWritingContext(...context)),

    loadWorkspaceLongStructure: (projectId) =>
      load(async () => {
        // A save later on, as when the app leaves the foreground, would make this revision an old one.
        if (get().saveState !== "saved") {
          await documents.flushDocument().catch(() => {}); // the save state shows it
        }
        // Read after the flush, so the snapshot has the revision that the flush may have made. If
        // the flush failed, the stored structure is still returned.
        return changes.loadLongStructure(projectId);
      }),

    mutateWorkspaceLongStructure(projectId, expectedRevision, mutation) {
      const showNovel = () => refreshLongProject(projectId);
      const mutate = (revision: string) =>
        changes.mutateLongStructure(projectId, revision, mutation);
      // Other changes rest on the structure the caller saw, so they go on with that revision,
      // carried past the flush if need be.
      if (!CHAPTER_CHANGES.has(mutation.type)) {
        return changeFromRevision(projectId, expectedRevision, (revision) =>
          changeWork(() => mutate(revision), showNovel),
        );
      }
      return change(null, async () => {
        // An "update-chapter" drawn on "r1" goes out with "r5" if the novel has got that far,
        // because such a change doesn't depend on the rest.
        const { revision } = await changes.loadLongStructure(projectId);
        // After a failed chapter change the novel has to be readable, or the app goes to its error
        // phase; the changes above ignore a failed read.
        return changeWork(() => mutate(revision), showNovel, orStop(showNovel));
      });
    },

    syncWorkspaceLongWorldbuilding: (projectId, expectedRevision, sourceProjectId) =>
      changeFromRevision(projectId, expectedRevision, (revision) =>
        changeWork(
          () => changes.syncLongWorldbuilding(projectId, revision, sourceProjectId),
          () => refreshLongProject(projectId),
        ),
      ),

    // Saves the text without a refresh, so after a success the returned snapshot is the caller's
    // only source for the new revision.
    saveWorkspaceLongAgentsMd: (projectId, expectedRevision, text) =>
      changeFromRevision(projectId, expectedRevision, (revision) =>
        changes.saveLongAgentsMd(projectId, revision, text),
      ),
  };
}
