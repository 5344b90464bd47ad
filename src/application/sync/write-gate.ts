import { isBlocked, isOpenDocumentStale } from "@/application/busy-flags";
import type { WorkspaceGate } from "@/application/gate";
import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import { catalogViewState } from "@/application/workspace/view-state";
import { QuillmereError, wrapStorageError } from "@/domain/core/app-error";
import type { WorkspaceBootstrap } from "@/storage/workspace/loads";

export interface SyncWriteGateOptions {
  readonly store: StoreAccess;
  readonly gate: WorkspaceGate;
  readonly service: Pick<QuillmereService, "workspace" | "models">;
  readonly libraries: {
    flushLibraryBeforeSync(): Promise<void>;
    reloadLibraryAfterSync(): Promise<void>;
  };
}

interface Batch {
  /** The open text goes too, and takes no more words. */
  readonly replacesAll: boolean;
  /** The one hold, begun by the first write. */
  entered?: Promise<void>;
}

/**
 * The way through the gate for a writer that may change anything: sync, or an install from the
 * community. It keeps out all but typing from the first write on, and in the end shows the whole
 * workspace as it is on disk.
 *
 * The author types on, since a sync waits for the network between its writes. Each write finds all
 * earlier words saved, and what is typed during it is carried over to the text that it leaves.
 */
export class SyncWriteGate {
  private openBatch: Batch | null = null;

  constructor(private readonly options: SyncWriteGateOptions) {}

  /** Fails with the refusal, or with the failure of the flush, the work or the reload. */
  async run(work: () => Promise<void>): Promise<void> {
    const batch = this.openBatch;
    if (batch === null) return this.batch(() => this.run(work));
    batch.entered ??= this.enter();
    await batch.entered;
    await this.protectOpenText(batch);
    try {
      await work();
    } finally {
      await this.showOpenText();
    }
  }

  /** All writes during the task share one hold and one reload. Without a write there is none. */
  async batch<T>(task: () => Promise<T>, { replacesAll } = { replacesAll: false }): Promise<T> {
    const batch: Batch = { replacesAll };
    this.openBatch = batch;
    try {
      return await task();
    } finally {
      this.openBatch = null;
      await batch.entered?.then(
        () => this.leave(),
        () => {}, // nothing is held, and each write has reported why
      );
    }
  }

  /** Saves all that was typed, for a reader of the files. It refuses while they are being changed. */
  async flushForReading(): Promise<void> {
    if (isBlocked(this.options.store.get(), "sync")) throw refusal();
    await this.flush();
  }

  private async enter(): Promise<void> {
    const { store, gate } = this.options;
    const isSavingBindings = store.get().agentResourceState.phase === "saving";
    if (isSavingBindings || !gate.beginSyncWrite()) throw refusal();
    try {
      await this.flush();
    } catch (failure) {
      // No reload: the editor holds the only copy of the text that could not be saved.
      gate.endSyncWrite();
      throw failure;
    }
  }

  private async flush(): Promise<void> {
    await this.options.gate.flushWithIndexTimes();
    await this.options.libraries.flushLibraryBeforeSync();
  }

  private async protectOpenText({ replacesAll }: Batch): Promise<void> {
    const { store, gate, libraries } = this.options;
    await libraries.flushLibraryBeforeSync();
    const isWaiting = () => store.get().saveState !== "saved" && !isOpenDocumentStale(store.get());
    while (isWaiting()) await gate.flushDocument();
    // The root text belongs to no item, and is saved as ever.
    if (store.get().activeDocument || replacesAll) gate.markOpenDocumentStale(replacesAll);
  }

  private async showOpenText(): Promise<void> {
    const { gate, libraries } = this.options;
    // Its document may be gone: the whole reload then opens another.
    await gate.reload.refreshOpenDocument().catch(() => this.showWorkspace());
    await libraries.reloadLibraryAfterSync();
  }

  private async leave(): Promise<void> {
    const { store, gate, libraries } = this.options;
    try {
      await this.showWorkspace();
      // A write that got stuck keeps its work from taking text until the next sync.
      if (isOpenDocumentStale(store.get())) {
        gate.reload.setTypedTextAside();
        await this.showWorkspace();
      }
      await libraries.reloadLibraryAfterSync();
    } finally {
      gate.endSyncWrite();
    }
  }

  private showWorkspace(): Promise<void> {
    const { workspace } = this.options.service;
    return this.show(() => workspace.reload()).catch(() => this.showAsAtStart());
  }

  /** Opens another document if need be. When that fails too, old texts must not be edited further. */
  private async showAsAtStart(): Promise<void> {
    const { gate, service } = this.options;
    try {
      await this.show(() => service.workspace.bootstrap());
    } catch (failure) {
      gate.report(wrapStorageError(failure, "本地工作区初始化失败，请重试。"));
      gate.enterErrorPhase();
      throw failure;
    }
  }

  private show(load: () => Promise<WorkspaceBootstrap>): Promise<void> {
    const { store, gate, service } = this.options;
    return gate.reload.refreshWorkspace(async () => {
      const loaded = await load();
      const { modelSettings, catalogLibraries } = loaded;
      const { configured } = await service.models.loadCredentials(modelSettings);
      // Sync changes no other preference, and the author may have changed one meanwhile.
      const { workspaceCreationDefaults } = loaded.preferences;
      store.set({
        ...catalogViewState(catalogLibraries),
        modelSettings,
        credentialConfiguredByModelId: configured,
        preferences: { ...store.get().preferences, workspaceCreationDefaults },
      });
      return loaded;
    });
  }
}

function refusal(): QuillmereError {
  return new QuillmereError("busy", "作品正在生成或保存，请完成后再同步。");
}
