import { isBlocked } from "@/application/busy-flags";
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

/**
 * The way through the gate for a writer that may change anything: sync, or an install from the
 * community. It stops all editing, saves what was typed, lets the work write, and then shows the
 * whole workspace as it is on disk.
 */
export class SyncWriteGate {
  /** The open batch. `entered` is its one hold and flush, begun by its first write. */
  private openBatch: { entered?: Promise<void> } | null = null;

  constructor(private readonly options: SyncWriteGateOptions) {}

  /** Fails with the refusal, or with the failure of the flush, the work or the reload. */
  async run(work: () => Promise<void>): Promise<void> {
    const batch = this.openBatch;
    if (batch === null) return this.runAlone(work);
    batch.entered ??= this.enter();
    await batch.entered;
    await work();
  }

  /** All writes during the task share one hold, flush and reload. Without a write there is none. */
  async batch<T>(task: () => Promise<T>): Promise<T> {
    const batch: { entered?: Promise<void> } = {};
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

  private async runAlone(work: () => Promise<void>): Promise<void> {
    await this.enter();
    try {
      await work();
    } finally {
      await this.leave();
    }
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

  private async leave(): Promise<void> {
    const { gate, service, libraries } = this.options;
    try {
      await this.show(() => service.workspace.reload()).catch(() => this.showAsAtStart());
      await libraries.reloadLibraryAfterSync();
    } finally {
      gate.endSyncWrite();
    }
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
