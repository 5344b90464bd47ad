/*
 * Joins the stored metadata with a fresh listing of the workspace into one status. Issues come
 * from the pending ones in the metadata and from what the listing couldn't read. Item rows come
 * from comparing, key by key, the local item, the baseline and the devices' candidates. The
 * metadata passed in is read and not changed.
 */
import {
  indexSyncCandidates,
  isBaselinePublished,
  isDeletionPublished,
} from "@/domain/sync/candidates";
import { distinctlyNamedDevices } from "@/domain/sync/device-names";
import { type SyncItem, syncKey } from "@/domain/sync/item";
import { type SyncIssue, type SyncMetadata, syncIssue } from "@/domain/sync/metadata";
import { redactSyncIssue } from "@/domain/sync/models/secrets";
import { syncItemDirection } from "@/domain/sync/plan";
import type { SyncInventory, SyncInventoryIssue } from "@/domain/sync/ports";
import type { SyncCommit } from "@/domain/sync/remote-records";
import type { SyncProgress, SyncStatus } from "@/domain/sync/status";
import { readablePassword } from "./connection";
import type { SyncEngineOptions } from "./options";
import { damageReporters, isReportedDamaged, receiptFor } from "./publish";

/** The status without its conversations, from this device's files alone. */
export async function readSyncStatus(
  options: SyncEngineOptions,
  metadata: SyncMetadata,
  progress: SyncProgress,
): Promise<SyncStatus> {
  const { config, deviceId, published, pendingIssues } = metadata;
  const inventory = await options.workspace.list();
  // A device counts as having received the current state when its commit holds this same receipt
  // under this device's id.
  const receipt = published && (await receiptFor(published, metadata, options.runtime));
  // For a key with a pending issue, the listing's issue is left out, so the author doesn't read
  // about the same item from both sources.
  const pendingKeys = new Set(pendingIssues.map(({ key }) => key));
  return {
    config,
    credentialSaved: Boolean(await readablePassword(options)),
    deviceId,
    lastSuccessAt: metadata.lastSuccessAt,
    lastCheckedAt: metadata.lastCheckedAt,
    firstSyncConfirmed: metadata.firstSyncConfirmed,
    progress,
    items: itemRows(metadata, inventory, await damageReporters(metadata, options.runtime)),
    issues: [
      ...pendingIssues.map(redactSyncIssue),
      ...inventory.issues
        .filter(({ key }) => !pendingKeys.has(key))
        .map((issue) => unreadableIssue(issue, metadata)),
    ],
    devices: distinctlyNamedDevices(metadata).map(({ commit }) => ({
      id: commit.deviceId,
      name: commit.deviceName,
      updatedAt: commit.createdAt,
      receivedCurrent: commit.receipts[deviceId] === receipt,
    })),
    history: metadata.history.map(({ item, isOnlyCopy: _, ...entry }) => ({
      ...entry,
      canRestore: item !== null,
    })),
  };
}

/** A damaged item that the storage has can be adopted from there. */
export function unreadableIssue(
  { key, title, message, isDamaged }: SyncInventoryIssue,
  metadata: SyncMetadata,
): SyncIssue {
  // The listing may have no title for what it can't read. The baseline's title comes next, and the
  // fixed text serves when there is no baseline either.
  const named = title ?? metadata.baselines[key]?.revision.title ?? "无法读取的作品或资料库";
  // Damage becomes a conflict, with the advice to adopt the remote side, only if there is a
  // version to adopt. Otherwise the listing's own message stands.
  if (!isDamaged || !isStored(key, metadata)) {
    return syncIssue({ key, title: named, message, reason: "unsupported" });
  }
  const advice =
    "本机的文件已损坏，其他内容照常同步。点“采用远端”可从网盘取回结构和缺少的文件，本机完好的正文会保留。";
  return syncIssue({ key, title: named, message: advice, reason: "conflict" });
}

/** Whether the storage or this device's own records have a version of the item. */
export function isStored(key: string, { baselines, devices }: SyncMetadata): boolean {
  // A baseline whose item is null, as after an agreed deletion, doesn't count, and neither does a
  // commit's entry without files.
  return Boolean(baselines[key]?.item) || devices.some(({ commit }) => commit.items[key]?.files);
}

export function itemsByKey(items: readonly SyncItem[]): ReadonlyMap<string, SyncItem> {
  return new Map(items.map((item) => [syncKey(item), item]));
}

function itemRows(
  metadata: SyncMetadata,
  { items, issues }: SyncInventory,
  reporters: readonly SyncCommit[],
): SyncStatus["items"] {
  const locals = itemsByKey(items);
  const unreadable = new Set(issues.map(({ key }) => key));
  const index = indexSyncCandidates(metadata.devices);
  const excluded = new Set(metadata.config?.excludedKeys);
  // A key deleted here is missing from the locals, and one that is new elsewhere may be in the
  // index alone, so all three sources are needed. The set drops duplicates and keeps the local
  // items first.
  const keys = new Set([...locals.keys(), ...Object.keys(metadata.baselines), ...index.keys()]);
  return [...keys].flatMap((key) => {
    const local = locals.get(key) ?? null;
    const baseline = metadata.baselines[key];
    const candidates = index.get(key) ?? [];
    // A baseline with a null item falls through to the first candidate, so a row can still get its
    // title and kind.
    const shown = local ?? baseline?.item ?? candidates[0]?.revision;
    const { upload, download } = syncItemDirection("both", local, baseline, candidates);
    // A key that is absent here and has nothing to move either way gets no row.
    if (!shown || !(local || upload || download)) return [];
    const { title, kind } = shown;
    const row = { key, title, kind, included: !excluded.has(key) };
    // No run moves what can't be read here: its issue says so.
    if (unreadable.has(key)) return { ...row, dirty: false, remoteDirty: false };
    // Only this device may be able to upload again what the storage has lost.
    const isLost =
      baseline !== undefined &&
      (!isBaselinePublished(baseline, candidates) || isReportedDamaged(key, baseline, reporters));
    // An upload with no local item can only pass on a deletion.
    const isDeletedHere = upload && local === null;
    const isDeletedThere = download && isDeletionPublished(candidates);
    // Names a side only when exactly one of them deleted the item. If both flags are true or both
    // false they are equal, the spread adds nothing, and the row has no deletedOn.
    return {
      ...row,
      dirty: upload || isLost,
      remoteDirty: download,
      ...(isDeletedHere !== isDeletedThere && { deletedOn: isDeletedHere ? "local" : "remote" }),
    };
  });
}
