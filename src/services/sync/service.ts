import type { SyncConfig } from "@/domain/sync/config";
import { checkCancelled, syncErrorMessage } from "@/domain/sync/errors";
import { hasTextOfItsOwn } from "@/domain/sync/history";
import { isWorkKey } from "@/domain/sync/item";
import { type SyncMetadata, UNSYNCED_STATE } from "@/domain/sync/metadata";
import type { SyncWorkspace } from "@/domain/sync/ports";
import type { SyncSpace } from "@/domain/sync/remote-records";
import type { SyncAdoption, SyncDirection, SyncResolution } from "@/domain/sync/requests";
import {
  IDLE_SYNC_PROGRESS,
  type SyncInitializationPreview,
  type SyncProgress,
  type SyncStatus,
} from "@/domain/sync/status";
import {
  configureSync,
  connectedSyncRemote,
  connectSync,
  loadSyncMetadata,
  syncJoinCode,
} from "./connection";
import type { ConversationSync } from "./conversation-port";
import {
  applySyncInitialization,
  type PreparedSyncInitialization,
  prepareSyncInitialization,
} from "./initialization";
import type { SyncEngineOptions, SyncRunState } from "./options";
import { runSync } from "./run";
import { itemsByKey, readSyncStatus } from "./status";
import { preserveSync } from "./transfer";

/**
 * The entry point of device sync. One operation runs at a time, and a second one is refused;
 * `status`, `joinCode` and `cancel` work beside it.
 */
export class DeviceSyncService {
  private readonly options: SyncEngineOptions;
  private readonly state: SyncRunState = { progress: IDLE_SYNC_PROGRESS, issues: [] };
  private running = false;
  private controller: AbortController | null = null;
  /** Shared by the first callers, so that the device gets only one id. */
  private firstLoad: Promise<unknown> | null = null;
  private lastStatus: SyncStatus | null = null;
  private prepared: PreparedSyncInitialization | null = null;

  constructor(
    options: SyncEngineOptions,
    private readonly conversations: ConversationSync,
  ) {
    this.options = { ...options, workspace: this.guardingConversations(options.workspace) };
  }

  async metadata(): Promise<SyncMetadata> {
    this.firstLoad ??= loadSyncMetadata(this.options).then(
      () => {},
      (failure: unknown) => {
        this.firstLoad = null;
        throw failure;
      },
    );
    await this.firstLoad;
    return loadSyncMetadata(this.options);
  }

  /** While an operation runs, this reads nothing: it is the last status with the live progress. */
  async status(): Promise<SyncStatus> {
    if (!this.running || this.lastStatus === null) return this.readStatus();
    return { ...this.lastStatus, progress: this.state.progress };
  }

  async readStatus(): Promise<SyncStatus> {
    const metadata = await this.metadata();
    const status = await readSyncStatus(this.options, metadata, this.state.progress);
    const conversations = await this.conversations.conversationStatus(spaceIdOf(metadata));
    this.lastStatus = { ...status, conversations };
    return this.lastStatus;
  }

  /** Reads what the other devices have published, and transfers nothing. */
  check(): Promise<SyncStatus> {
    return this.cancellable(async (signal) => {
      const metadata = await this.metadata();
      const { config } = metadata;
      if (!config?.spaceId) return this.readStatus();
      this.report("checking", "检查远端更新");
      try {
        const remote = await connectedSyncRemote(this.options, config, signal);
        const devices = await remote.devices(config.spaceId, metadata.devices);
        checkCancelled(signal);
        const lastCheckedAt = this.options.runtime.now();
        await this.options.metadata.write({ ...metadata, devices, lastCheckedAt });
        await this.conversations.refreshConversationRemote(
          remote,
          config.spaceId,
          metadata.deviceId,
        );
        this.report("idle", "已检查远端更新，尚未上传或下载内容");
      } catch (failure) {
        this.report(failurePhase(signal), "未完成远端检查，当前显示上次检查记录");
        if (!signal.aborted) throw failure;
      }
      return this.readStatus();
    });
  }

  connect(config: SyncConfig, password: string): Promise<readonly SyncSpace[]> {
    return this.exclusive(async () => {
      await this.metadata();
      return connectSync(this.options, config, password);
    });
  }

  /** Joins a space, or creates one when no id is given. */
  join(spaceId: string | null, name = "我的写作空间"): Promise<SyncStatus> {
    return this.exclusive(async () => {
      const metadata = await this.metadata();
      const config = connectionOf(metadata);
      const remote = await connectedSyncRemote(this.options, config);
      const spaces = await remote.spaces();
      const space = spaceId
        ? spaces.find(({ id }) => id === spaceId)
        : await remote.createSpace(name);
      if (!space) throw new Error("同步空间不存在，请重新选择。");
      await this.options.metadata.write({
        ...metadata,
        ...(space.id !== config.spaceId && UNSYNCED_STATE),
        config: { ...config, spaceId: space.id },
      });
      this.state.issues = [];
      return this.readStatus();
    });
  }

  configure(input: SyncConfig): Promise<SyncStatus> {
    return this.exclusive(async () => {
      const config = await configureSync(this.options, await this.metadata(), input);
      const excluded = new Set(config.excludedKeys);
      return this.patchStatus(({ items }) => ({
        config,
        items: items.map((item) => ({ ...item, included: !excluded.has(item.key) })),
      }));
    });
  }

  configureConversations(keys: readonly string[]): Promise<SyncStatus> {
    return this.exclusive(async () => {
      const metadata = await this.metadata();
      await this.conversations.configureConversations(metadata, keys);
      const conversations = await this.conversations.conversationStatus(spaceIdOf(metadata));
      return this.patchStatus(() => ({ conversations }));
    });
  }

  async joinCode(): Promise<string> {
    return syncJoinCode(connectionOf(await this.metadata()));
  }

  cancel(): void {
    this.controller?.abort();
  }

  previewInitialization(deviceId: string): Promise<SyncInitializationPreview> {
    return this.cancellable(async (signal) => {
      this.prepared = null;
      try {
        await this.metadata();
        this.prepared = await prepareSyncInitialization(this.options, this.state, deviceId, signal);
        return this.prepared.preview;
      } catch (failure) {
        this.report(failurePhase(signal), "初始化预览未完成，本机数据保持不变");
        throw failure;
      }
    });
  }

  /** A preview serves for one attempt. */
  initializeFromRemote(token: string): Promise<SyncStatus> {
    return this.cancellable(async (signal) => {
      try {
        await applySyncInitialization(this.options, this.state, this.prepared, token, signal);
        await this.conversations.forgetLocalConversations(spaceIdOf(await this.metadata()));
      } catch (failure) {
        this.report(failurePhase(signal), "初始化未完成，请检查提示后重试");
        throw failure;
      } finally {
        this.prepared = null;
      }
      return this.readStatus();
    });
  }

  /** Syncs the works, and then the conversations. When cancelled, it ends without an error. */
  sync(
    resolutions: readonly SyncResolution[] = [],
    confirmFirst = false,
    direction: SyncDirection = "both",
    adoption?: SyncAdoption,
  ): Promise<SyncStatus> {
    return this.cancellable(async (signal) => {
      const { options, state } = this;
      try {
        await this.metadata();
        const request = { resolutions, confirmFirst, direction, adoption, signal };
        const { works } = await runSync(options, state, request);
        if (!adoption) {
          const metadata = await this.metadata();
          const run = { options, metadata, direction, works, signal, state };
          await this.conversations.syncConversationsAfterWorks(run);
        }
      } catch (failure) {
        const title = signal.aborted ? "同步已取消，已保存内容不受影响" : syncErrorMessage(failure);
        state.progress = { ...state.progress, phase: failurePhase(signal), title };
        if (!signal.aborted) throw failure;
      }
      return this.readStatus();
    });
  }

  /** Writes an earlier version back. The next sync takes it for a change made here. */
  restore(historyId: string): Promise<SyncStatus> {
    return this.exclusive(async () => {
      const { workspace } = this.options;
      const metadata = await this.metadata();
      const entry = metadata.history.find(({ id }) => id === historyId);
      if (!entry?.item) throw new Error("该记录没有可恢复的作品内容。");
      const { key, title, item } = entry;
      const current = itemsByKey((await workspace.list()).items).get(key) ?? null;
      await workspace.validate(item);
      const published = metadata.baselines[key]?.item ?? null;
      const isOnlyCopy = current !== null && hasTextOfItsOwn(current, [published]);
      const description = "恢复历史前的版本";
      const replaced = { key, title, item: current, description, isOnlyCopy };
      await preserveSync(this.options, metadata, replaced);
      await workspace.apply(key, current, item);
      this.report("idle", "已恢复到本机，下次手动同步时上传");
      return this.readStatus();
    });
  }

  private async exclusive<T>(operation: () => Promise<T>): Promise<T> {
    if (this.running) throw new Error("同步正在进行，请稍候。");
    this.running = true;
    try {
      return await operation();
    } finally {
      this.running = false;
      this.controller = null;
    }
  }

  private cancellable<T>(operation: (signal: AbortSignal) => Promise<T>): Promise<T> {
    return this.exclusive(() => {
      this.controller = new AbortController();
      return operation(this.controller.signal);
    });
  }

  private report(phase: SyncProgress["phase"], title: string): void {
    this.state.progress = { ...IDLE_SYNC_PROGRESS, phase, title };
  }

  /** Answers a change of settings without listing the workspace again. */
  private async patchStatus(patch: (last: SyncStatus) => Partial<SyncStatus>): Promise<SyncStatus> {
    const last = this.lastStatus;
    if (last === null) return this.readStatus();
    this.lastStatus = { ...last, ...patch(last), progress: this.state.progress };
    return this.lastStatus;
  }

  /** Tells conversation sync before a work is written that isn't on this device. */
  private guardingConversations(workspace: SyncWorkspace): SyncWorkspace {
    return {
      recover: () => workspace.recover(),
      list: () => workspace.list(),
      validate: (item) => workspace.validate(item),
      separate: (key) => workspace.separate(key),
      initialization: workspace.initialization,
      apply: async (key, expected, next) => {
        if (expected === null && isWorkKey(key)) {
          await this.conversations.forgetWorkConversations(spaceIdOf(await this.metadata()), key);
        }
        await workspace.apply(key, expected, next);
      },
    };
  }
}

function connectionOf({ config }: SyncMetadata): SyncConfig {
  if (config === null) throw new Error("请先连接网盘。");
  return config;
}

function spaceIdOf({ config }: SyncMetadata): string | null {
  return config?.spaceId ?? null;
}

function failurePhase(signal: AbortSignal): SyncProgress["phase"] {
  return signal.aborted ? "cancelled" : "failed";
}
