/*
 * Builds the actions that create, open, order, rename, delete and restructure works. Changes pass
 * through the gate, call a service with the revision they were planned on or one read just before,
 * and then usually show again what the disk holds, so the store isn't patched by hand. Plain loads
 * go through `gate.read` and hand their snapshot to the caller. Creating a work or opening a
 * document closes an open library first and stops when that isn't done.
 */
import type { WorkspaceGate } from "@/application/gate";
import { isLibraryOpen } from "@/application/libraries/state";
import { BUSY, DONE, failed, type Outcome } from "@/application/outcome";
import { EMPTY_RUN_STATE } from "@/application/runs/state";
import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import type {
  BookCharacterStructureMutation,
  BookCharacterStructureSnapshot,
} from "@/domain/books/character-mutations";
import type {
  BookPlotStructureMutation,
  BookPlotStructureSnapshot,
} from "@/domain/books/plot-mutations";
import type { ReorderRequest } from "@/domain/core/lists/in-order";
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
import type { WorkspaceCreation } from "./service";
import { workspaceStateFromDocumentSwitch, workspaceStateFromLoad } from "./view-state";

/** How works are created, opened, ordered, renamed, deleted and restructured. */
export interface WorkspaceActions {
  createWorkspace(creation: WorkspaceCreation): Promise<Outcome>;
  selectWorkspaceDocument(selection: WorkspaceDocumentSelection): Promise<Outcome>;
  reorderWorkspaceDocuments(
    projectId: string,
    workspaceType: WorkspaceType,
    request: ReorderRequest,
  ): Promise<Outcome>;
  renameWorkspaceProject(
    projectId: string,
    workspaceType: WorkspaceType,
    title: string,
  ): Promise<Outcome>;
  deleteWorkspaceProject(projectId: string, workspaceType: WorkspaceType): Promise<Outcome>;

  /** Keeps the open work's unreadable conversation under another name, and begins a new one. */
  setConversationAside(): Promise<Outcome>;

  loadWorkspacePlotStructure(
    projectId: string,
    workspaceType: BookType,
  ): Promise<Outcome<BookPlotStructureSnapshot>>;
  mutateWorkspacePlotStructure(
    projectId: string,
    workspaceType: BookType,
    expectedRevision: number,
    mutation: BookPlotStructureMutation,
  ): Promise<Outcome<BookPlotStructureSnapshot>>;
  loadWorkspaceCharacterStructure(
    projectId: string,
    workspaceType: BookType,
  ): Promise<Outcome<BookCharacterStructureSnapshot>>;
  mutateWorkspaceCharacterStructure(
    projectId: string,
    workspaceType: BookType,
    expectedRevision: number,
    mutation: BookCharacterStructureMutation,
  ): Promise<Outcome<BookCharacterStructureSnapshot>>;
  loadWorkspaceWritingContext(
    projectId: string,
    workspaceType: BookType,
  ): Promise<Outcome<BookWritingContext>>;
  saveWorkspaceWritingContext(
    projectId: string,
    workspaceType: BookType,
    content: string,
  ): Promise<Outcome<BookWritingContext>>;

  loadWorkspaceLongStructure(projectId: string): Promise<Outcome<LongStructureSnapshot>>;
  /**
   * `expectedRevision` has no effect for the mutation types in `CHAPTER_CHANGES`, which go to
   * whatever revision is stored when they run.
   */
  mutateWorkspaceLongStructure(
    projectId: string,
    expectedRevision: string,
    mutation: LongStructureMutation,
  ): Promise<Outcome<LongStructureSnapshot>>;
  syncWorkspaceLongWorldbuilding(
    projectId: string,
    expectedRevision: string,
    sourceProjectId: string,
  ): Promise<Outcome<LongStructureSnapshot>>;
  saveWorkspaceLongAgentsMd(
    projectId: string,
    expectedRevision: string,
    text: string,
  ): Promise<Outcome<LongStructureSnapshot>>;
}

interface WorkspaceActionsOptions {
  /**
   * Any outcome but "done" stops the creation or selection that asked for it and becomes its
   * result.
   */
  closeLibrary(): Promise<Outcome>;
  flushLibraryBeforeLeaving(): Promise<void>;
  readonly store: StoreAccess;
  readonly gate: WorkspaceGate;
  readonly service: Pick<QuillmereService, "workspace" | "documents" | "changes">;
}

/** A change of one chapter is applied to the novel's current revision, whichever the caller saw. */
const CHAPTER_CHANGES = new Set<LongStructureMutation["type"]>([
  "set-chapter-primary-arc",
  "update-chapter",
  "delete-chapter",
]);

export function createWorkspaceActions({
  store: { get, set },
  gate,
  service: { workspace, documents, changes },
  closeLibrary,
  flushLibraryBeforeLeaving,
}: WorkspaceActionsOptions): WorkspaceActions {
  const { show, refreshWorkspace, refreshLongProject, refreshWork } = gate.reload;

  /**
   * Runs a change that was planned on one revision of a novel. Saving the open chapter first may
   * give the novel a new revision; that is no conflict, so the change goes on with the new one.
   */
  function changeFromRevision(
    projectId: string,
    expectedRevision: string,
    steps: (revision: string) => Promise<LongStructureSnapshot>,
  ): Promise<Outcome<LongStructureSnapshot>> {
    // A function, not a value, because the revision is read once before the flush and perhaps
    // again after it.
    const revision = async () => (await changes.loadLongStructure(projectId)).revision;
    return gate.run("work-change", async () => {
      // Must be worked out before the flush. With "r1" expected and "r1" stored, a flush that
      // makes "r2" lets the steps run on "r2". If "r2" was stored already, the steps get "r1" as
      // the caller gave it, so another writer's change isn't passed over. Without pending writes
      // the revision isn't read here at all.
      const followsFlush = gate.hasPendingWrites && (await revision()) === expectedRevision;
      // If this rejects, the steps don't run and nothing is reloaded, since the reloading sits
      // inside the steps.
      await gate.flushWithIndexTimes();
      return steps(followsFlush ? await revision() : expectedRevision);
    });
  }

  /**
   * Changes a work and reloads it. It reloads after a failure too: the change may have reached the
   * disk all the same, and the open document may be gone or hold another text.
   */
  async function changeWork<T>(
    mutate: () => Promise<T>,
    reload: () => Promise<void>,
    reloadAfterFailure = orErrorPhase(reload),
  ): Promise<T> {
    try {
      const result = await mutate();
      // Inside the `try` on purpose: a reload that fails after a successful change also ends in
      // the `catch`, which reads once more.
      await reload();
      // Reached only when both the change and its reload succeeded; a failed change leaves the run
      // state to the reload.
      set(EMPTY_RUN_STATE);
      return result;
    } catch (failure) {
      // If this rejects as well, its error reaches the caller instead of `failure`.
      await reloadAfterFailure();
      throw failure;
    }
  }

  /** What is shown may no longer exist, so it must not stay editable: the start-up surface takes over. */
  function orErrorPhase(read: () => Promise<void>): () => Promise<void> {
    // Returns a function, so that nothing is read before the recovery is needed. A read that
    // succeeds leaves the phase alone; one that fails passes on its own error after the phase has
    // changed.
    return () =>
      read().catch(async (unreadable) => {
        await flushLibraryBeforeLeaving(); // the new start closes an open library
        gate.enterErrorPhase();
        throw unreadable;
      });
  }

  return {
    async createWorkspace(creation) {
      // A title of "  雨夜 " is stored as "雨夜", while one of spaces alone fails here, before the
      // library is closed or the gate entered.
      const title = creation.title.trim();
      if (title === "") return failed({ code: "configuration", message: "作品名称不能为空。" });
      // Closing comes before `gate.change`, not within it, and its outcome is returned unchanged
      // when it isn't "done".
      const closed = isLibraryOpen(get()) ? await closeLibrary() : DONE;
      if (closed.status !== "done") return closed;
      return gate.change(async () => {
        const created = await workspace
          .createWorkspace({ ...creation, title })
          .catch(async (failure) => {
            // The root text may have been imported on the way, and the work may exist after all.
            await orErrorPhase(refreshWorkspace)();
            // Reached only when the recovery read worked; otherwise that read's error has already
            // been thrown.
            throw failure;
          });
        // The creation returns a whole load, so the new work is shown without a second read.
        show(workspaceStateFromLoad(created));
      });
    },

    async selectWorkspaceDocument(selection) {
      const closed = isLibraryOpen(get()) ? await closeLibrary() : DONE;
      if (closed.status !== "done") return closed;
      // Checked after the library is closed: choosing the document that is already open still
      // leaves the library, but reads nothing and doesn't enter the gate.
      if (sameWorkspaceDocument(selection, get().activeDocument)) return DONE;
      return gate.change(async () => {
        const selected = await documents.select(selection);
        // The store is read again after the `await`, so the switch builds on the state of this
        // moment and not on that of the click.
        show(workspaceStateFromDocumentSwitch(selected, get()));
      });
    },

    async reorderWorkspaceDocuments(projectId, workspaceType, request) {
      // Turned away before the gate, so an order isn't changed while agent resources are being
      // saved.
      if (get().agentResourceState.phase === "saving") return BUSY;
      return gate.change(async () => {
        if (workspaceType === "long") {
          // The caller passes no revision, so the current one is read inside the gate, right
          // before the mutation that needs it.
          const { revision } = await changes.loadLongStructure(projectId);
          const mutation = { type: "reorder-chapters", ...request } as const;
          // Success reads only this novel again. After a failure the whole workspace is read, and
          // only if that fails too does the error phase begin.
          await changeWork(
            () => changes.mutateLongStructure(projectId, revision, mutation),
            () => refreshLongProject(projectId),
            orErrorPhase(refreshWorkspace),
          );
        } else {
          // Types other than "long" keep their order in the plot structure, which has its own
          // revision and mutation name.
          const { revision } = await changes.loadBookPlotStructure(projectId, workspaceType);
          const mutation = { type: "reorder-draft", ...request } as const;
          await changeWork(
            () => changes.mutateBookPlotStructure(projectId, workspaceType, revision, mutation),
            refreshWorkspace,
          );
        }
      });
    },

    renameWorkspaceProject: (projectId, workspaceType, title) =>
      gate.change(async () => {
        // Shared by both paths: a novel is reloaded alone where possible, other works with the
        // whole workspace.
        const reload = () => refreshWork(projectId, workspaceType);
        // The recovery read swallows its own failure, so the caller gets the error that came first
        // and the error phase isn't entered.
        await changeWork(
          () => workspace.renameWorkspaceProject(projectId, workspaceType, title),
          reload,
          () => reload().catch(() => {}), // at worst the drawer keeps the old title
        );
      }),

    deleteWorkspaceProject: (projectId, workspaceType) =>
      gate.change(async () => {
        // Everything is read again whatever the type, because the open document may belong to the
        // deleted work and the load then decides what is shown.
        await changeWork(
          () => workspace.deleteWorkspaceProject(projectId, workspaceType),
          refreshWorkspace,
        );
      }),

    setConversationAside: () =>
      gate.change(async () => {
        // Without `changeWork`, a failure here skips the refresh and leaves what is shown as it
        // was.
        await workspace.setConversationAside(get().activeDocument);
        await refreshWorkspace();
      }),

    loadWorkspacePlotStructure: (...of) => gate.read(() => changes.loadBookPlotStructure(...of)),
    loadWorkspaceCharacterStructure: (...of) =>
      gate.read(() => changes.loadBookCharacterStructure(...of)),
    loadWorkspaceWritingContext: (...of) => gate.read(() => changes.loadBookWritingContext(...of)),

    // The revision goes through as the caller gave it; unlike the reordering above, it isn't read
    // anew.
    mutateWorkspacePlotStructure: (...mutation) =>
      gate.change(() =>
        changeWork(() => changes.mutateBookPlotStructure(...mutation), refreshWorkspace),
      ),

    mutateWorkspaceCharacterStructure: (...mutation) =>
      gate.change(() =>
        changeWork(() => changes.mutateBookCharacterStructure(...mutation), refreshWorkspace),
      ),

    // Nothing is reloaded: the saved context goes back to the caller as the result.
    saveWorkspaceWritingContext: (...context) =>
      gate.change(() => changes.saveBookWritingContext(...context)),

    loadWorkspaceLongStructure: (projectId) =>
      gate.read(async () => {
        // A later save, as when the app leaves the foreground, would make this revision stale.
        await gate.flushDocument().catch(() => {}); // the save state shows the failure
        // Both flushes come before the load, so that the returned revision includes their writes.
        // A failure here isn't swallowed and ends the load.
        await gate.flushIndexTimes();
        return changes.loadLongStructure(projectId);
      }),

    mutateWorkspaceLongStructure(projectId, expectedRevision, mutation) {
      const reloadNovel = () => refreshLongProject(projectId);
      const mutate = (revision: string) =>
        changes.mutateLongStructure(projectId, revision, mutation);
      // The two kinds of change part here. A structure change planned on "r1" stays bound to "r1"
      // unless our own flush moved it on, while a "delete-chapter" planned on "r1" runs on "r3" if
      // that is what is stored.
      if (!CHAPTER_CHANGES.has(mutation.type)) {
        return changeFromRevision(projectId, expectedRevision, (revision) =>
          changeWork(() => mutate(revision), reloadNovel),
        );
      }
      return gate.change(async () => {
        // Read inside the gate, as late as possible, so that little can come between this revision
        // and the mutation using it.
        const { revision } = await changes.loadLongStructure(projectId);
        return changeWork(() => mutate(revision), reloadNovel);
      });
    },

    // Only `projectId` has its revision checked and is reloaded; the source is just named to the
    // service.
    syncWorkspaceLongWorldbuilding: (projectId, expectedRevision, sourceProjectId) =>
      changeFromRevision(projectId, expectedRevision, (revision) =>
        changeWork(
          () => changes.syncLongWorldbuilding(projectId, revision, sourceProjectId),
          () => refreshLongProject(projectId),
        ),
      ),

    // Saves without `changeWork`, so the store isn't reloaded on success or failure and the caller
    // works on with the returned snapshot.
    saveWorkspaceLongAgentsMd: (projectId, expectedRevision, text) =>
      changeFromRevision(projectId, expectedRevision, (revision) =>
        changes.saveLongAgentsMd(projectId, revision, text),
      ),
  };
}
