// Replacing all of this device's works with what another device uploaded. Nothing is merged.
import { QuillmereError } from "@/domain/core/app-error";
import { syncEqual } from "@/domain/sync/canonical-json";
import { clockIncludes, mergeSyncClocks } from "@/domain/sync/clock";
import { syncDependencies } from "@/domain/sync/dependencies";
import { distinctlyNamedDevices } from "@/domain/sync/device-names";
import { checkCancelled, INITIALIZATION_REFUSALS as REFUSALS } from "@/domain/sync/errors";
import { isModelKey, type SyncItem, syncKey } from "@/domain/sync/item";
import type { SyncBaseline, SyncMetadata } from "@/domain/sync/metadata";
import { modelsChangedHere, movedModels } from "@/domain/sync/models/moves";
import type { SyncCommit, SyncDeviceCommit, SyncRevision } from "@/domain/sync/remote-records";
import type { SyncInitializationPreview } from "@/domain/sync/status";
import {
  connectedSyncRemote,
  joinedConfig,
  loadSyncMetadata,
  reportFileProgress,
} from "./connection";
import { DamagedSyncContentError, withoutCache } from "./contents";
import type { SyncEngineOptions, SyncRunState } from "./options";
import type { SyncRemote } from "./remote";

const PREVIEW_LIFETIME_MS = 600_000;

interface SourceContents {
  readonly items: readonly SyncItem[];
  readonly baselines: SyncMetadata["baselines"];
}

/** Everything downloaded and verified, and the state of both sides that the author saw. */
export interface PreparedSyncInitialization {
  readonly preview: SyncInitializationPreview;
  readonly downloaded: SourceContents;
  readonly devices: readonly SyncDeviceCommit[];
  readonly localFingerprint: string;
  readonly metadataFingerprint: ReturnType<typeof metadataFingerprint>;
}

/** Downloads all that the source device has published, and changes no work here. */
export async function prepareSyncInitialization(
  options: SyncEngineOptions,
  state: SyncRunState,
  deviceId: string,
  signal: AbortSignal,
): Promise<PreparedSyncInitialization> {
  const { workspace, runtime } = options;
  const metadata = await loadSyncMetadata(options);
  const config = joinedConfig(metadata);
  state.progress = { phase: "checking", completed: 0, total: 0, title: "检查初始化来源" };
  await workspace.recover();
  const local = await workspace.initialization.inspect();
  const remote = await connectedSyncRemote(options, config, signal);
  const devices = await remote.devices(config.spaceId);
  const named = distinctlyNamedDevices({ ...metadata, devices });
  const source = named.find(({ commit }) => commit.deviceId === deviceId);
  if (!source || deviceId === metadata.deviceId) throw new Error(REFUSALS.noSource);
  checkSource(source, devices);

  const { items, baselines } = await download(options, state, remote, source.commit);
  const published = { ...deletionsUnknownTo(source.commit, devices), ...baselines };
  const downloaded = { items, baselines: published };
  const replacement = await withoutOwnModelChanges(options, metadata, downloaded);
  checkCancelled(signal);
  const preview = {
    token: runtime.id(),
    deviceId,
    deviceName: source.commit.deviceName,
    remoteUpdatedAt: source.commit.createdAt,
    remoteHash: source.hash,
    itemCount: replacement.items.length,
    fileCount: replacement.items.reduce((count, { files }) => count + Object.keys(files).length, 0),
    localItemCount: local.itemCount,
    ...(replacement.moved.length > 0 && { movedModels: replacement.moved }),
    expiresAt: new Date(Date.parse(runtime.now()) + PREVIEW_LIFETIME_MS).toISOString(),
  };
  const title = "远端数据已下载并校验，请确认后初始化本机";
  state.progress = { phase: "idle", completed: items.length, total: items.length, title };
  return {
    preview,
    downloaded,
    devices,
    localFingerprint: local.fingerprint,
    metadataFingerprint: metadataFingerprint(metadata),
  };
}

/** Replaces the local data, unless either side has changed since the preview. */
export async function applySyncInitialization(
  options: SyncEngineOptions,
  state: SyncRunState,
  prepared: PreparedSyncInitialization | null,
  token: string,
  signal: AbortSignal,
): Promise<void> {
  const { runtime } = options;
  if (prepared?.preview.token !== token) throw new Error(REFUSALS.expired);
  const { preview, downloaded } = prepared;
  if (Date.parse(runtime.now()) >= Date.parse(preview.expiresAt)) throw new Error(REFUSALS.expired);
  const metadata = await loadSyncMetadata(options);
  if (!syncEqual(metadataFingerprint(metadata), prepared.metadataFingerprint)) {
    throw new Error(REFUSALS.localChanged);
  }
  const { items, baselines, moved } = await withoutOwnModelChanges(options, metadata, downloaded);
  if (!syncEqual(moved, preview.movedModels ?? [])) {
    throw new Error(REFUSALS.localChanged);
  }

  const total = items.length;
  state.progress = { phase: "checking", completed: 0, total, title: "再次核对远端版本" };
  const config = joinedConfig(metadata);
  const remote = await connectedSyncRemote(options, config, signal);
  const devices = await remote.devices(config.spaceId);
  if (!syncEqual(deviceVersions(devices), deviceVersions(prepared.devices))) {
    throw new Error(REFUSALS.remoteChanged);
  }
  checkCancelled(signal);

  const now = runtime.now();
  const next: SyncMetadata = {
    ...metadata,
    config: { ...config, excludedKeys: [] },
    baselines,
    ancestors: {},
    history: [],
    pendingIssues: [],
    devices,
    firstSyncConfirmed: true,
    lastCheckedAt: now,
    lastSuccessAt: now,
  };
  state.progress = {
    phase: "applying",
    completed: 0,
    total,
    title: "正在安全替换本机数据，请稍候",
  };
  try {
    await options.workspace.initialization.replace(items, next, prepared.localFingerprint, signal);
  } catch (failure) {
    if (syncEqual(metadata, next) || !(await isCompletedByRecovery(options, next))) throw failure;
  }
  await options.packs.retain(new Set()).catch(withoutCache);
  state.issues = [];
  const title = `本机已初始化，已与“${preview.deviceName}”本次上传的 ${total} 项内容一致`;
  state.progress = { phase: "complete", completed: total, total, title };
}

/** What replaces this device's data. The next sync compares the models that stay, as any other. */
async function withoutOwnModelChanges(
  { workspace }: SyncEngineOptions,
  { baselines: synced }: SyncMetadata,
  { items, baselines }: SourceContents,
) {
  const inventory = await workspace.list();
  const kept = modelsChangedHere(inventory, synced, items);
  const replaced = items.filter((item) => !kept.has(syncKey(item)));
  const replacedKeys = new Set(replaced.map(syncKey));
  // Also one that the source has deleted: without its baseline, it would go back there as a new one.
  const isKept = ([key]: readonly [string, SyncBaseline]) =>
    isModelKey(key) && !replacedKeys.has(key);
  return {
    items: replaced,
    baselines: Object.fromEntries([
      ...Object.entries(baselines).filter((entry) => !isKept(entry)),
      ...Object.entries(synced).filter(isKept),
    ]),
    moved: movedModels(inventory.items, replaced),
  };
}

/** Refuses a source that lacks a version which any device has published. */
function checkSource(source: SyncDeviceCommit, devices: readonly SyncDeviceCommit[]): void {
  const isHeld = ([key, revision]: [string, SyncRevision]) => {
    const held = source.commit.items[key];
    if (held === undefined) return revision.files === null;
    if (!clockIncludes(held.clock, revision.clock)) return false;
    if (!syncEqual(held.clock, revision.clock)) return true;
    return syncEqual(fileHashes(held), fileHashes(revision));
  };
  const published = devices.flatMap(({ commit }) => Object.entries(commit.items));
  const missing = published.find((entry) => !isHeld(entry));
  if (!missing) return;
  const [, { title }] = missing;
  const advice = `来源设备缺少“${title}”的最新版本；如果它在那里暂停了同步，请先在“同步范围”中打开它。`;
  throw new QuillmereError("configuration", REFUSALS.unmerged + advice);
}

async function download(
  { workspace }: SyncEngineOptions,
  state: SyncRunState,
  remote: SyncRemote,
  source: SyncCommit,
) {
  const total = Object.values(source.items).filter(({ files }) => files !== null).length;
  if (total === 0) throw new Error(REFUSALS.emptySource);
  const incomplete = (cause: unknown): never => {
    checkCancelled(remote.signal);
    throw new Error(REFUSALS.incomplete, { cause });
  };
  reportFileProgress(remote, state);
  const items: SyncItem[] = [];
  const baselines: Record<string, SyncBaseline> = {};
  for (const [key, revision] of Object.entries(source.items)) {
    checkCancelled(remote.signal);
    const title = `下载并校验：${revision.title}`;
    state.progress = { phase: "transferring", completed: items.length, total, title };
    const item = await remote.item(source.spaceId, revision).catch((failure: unknown) => {
      if (failure instanceof DamagedSyncContentError) return incomplete(failure);
      throw failure; // the transport's own error says what to do
    });
    baselines[key] = { revision, item };
    if (item === null) continue;
    await workspace.validate(item).catch(incomplete);
    items.push(item);
  }
  if (items.flatMap((item) => syncDependencies(item)).some((key) => !baselines[key]?.item)) {
    throw new Error(REFUSALS.missingLibraries);
  }
  return { items, baselines };
}

/** Baselines for what only other devices have deleted, so that the first sync doesn't offer it. */
function deletionsUnknownTo(source: SyncCommit, devices: readonly SyncDeviceCommit[]) {
  const baselines: Record<string, SyncBaseline> = {};
  for (const [key, revision] of devices.flatMap(({ commit }) => Object.entries(commit.items))) {
    if (revision.files !== null || source.items[key]) continue;
    const clock = mergeSyncClocks([baselines[key]?.revision.clock ?? {}, revision.clock]);
    baselines[key] = { revision: { ...revision, clock }, item: null };
  }
  return baselines;
}

/** A replacement that fails after its commit point is finished by the recovery, and did succeed. */
async function isCompletedByRecovery(options: SyncEngineOptions, next: SyncMetadata) {
  try {
    await options.workspace.recover();
    return syncEqual(await options.metadata.read(), next);
  } catch {
    return false; // the replacement's own failure is reported
  }
}

/** Compared as records, since their text would hold every work. */
function metadataFingerprint({ config, deviceId, published, baselines, history }: SyncMetadata) {
  return { config, deviceId, published, baselines, history };
}

function deviceVersions(devices: readonly SyncDeviceCommit[]) {
  return Object.fromEntries(devices.map(({ commit, hash }) => [commit.deviceId, hash]));
}

function fileHashes({ files }: SyncRevision) {
  return files && Object.fromEntries(Object.entries(files).map(([path, { hash }]) => [path, hash]));
}
