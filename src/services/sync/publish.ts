import { parse } from "@/domain/core/schema";
import { isNewTo } from "@/domain/sync/candidates";
import { stableSyncJsonSteps, syncEqual } from "@/domain/sync/canonical-json";
import { clockIncludes } from "@/domain/sync/clock";
import { sameSyncContent } from "@/domain/sync/content";
import { compareUnits } from "@/domain/sync/conversations/order";
import { compactSyncMetadata } from "@/domain/sync/history";
import { syncKey } from "@/domain/sync/item";
import type { SyncBaseline, SyncIssue, SyncMetadata } from "@/domain/sync/metadata";
import type { SyncInventory, SyncRuntime } from "@/domain/sync/ports";
import {
  type SyncCommit,
  type SyncDeviceCommit,
  syncCommitSchema,
} from "@/domain/sync/remote-records";
import { inSlices } from "@/storage/files/slices";
import type { SyncEngineOptions } from "./options";
import type { SyncRemote } from "./remote";
import { PREPARED_FOR_UPLOAD } from "./transfer";

export interface FinishedSyncRun {
  readonly options: SyncEngineOptions;
  readonly remote: SyncRemote;
  /** Its `devices` are those that the run read. */
  readonly metadata: SyncMetadata;
  readonly spaceId: string;
  /** Up to date for the keys that the run has not settled. */
  readonly inventory: SyncInventory;
  /** What the run settled for each key. */
  readonly accepted: ReadonlyMap<string, SyncBaseline>;
  readonly issues: readonly SyncIssue[];
  /** The devices of which the run found a text missing or damaged on the storage. */
  readonly damagedDevices: ReadonlySet<string>;
}

/** Publishes this device's commit, and only then moves the baselines. Returns the new metadata. */
export async function publishSync(run: FinishedSyncRun): Promise<SyncMetadata> {
  const { options, metadata, accepted, issues } = run;
  const own = await publishCommit(run);
  const others = metadata.devices.filter(({ commit }) => commit.deviceId !== metadata.deviceId);
  const advanced = {
    ...metadata,
    published: own.commit,
    // As the next check would read them, which then needn't download this device's own commit.
    devices: [...others, own].sort((a, b) => compareUnits(a.commit.deviceId, b.commit.deviceId)),
    ...withBaselines(metadata, accepted),
    history: metadata.history.map((entry) => {
      const published = accepted.get(entry.key);
      // A run that broke off leaves entries too, and what they hold may never have been published.
      const isPublished = published && sameSyncContent(entry.item, published.item);
      return entry.description === PREPARED_FOR_UPLOAD && isPublished
        ? { ...entry, description: "本机修改已同步到网盘" }
        : entry;
    }),
    pendingIssues: issues,
    lastSuccessAt: issues.length === 0 ? options.runtime.now() : metadata.lastSuccessAt,
  };
  const keys = metadata.history.map(({ key }) => key).filter((key) => !accepted.has(key));
  const locals = new Map(run.inventory.items.map((item) => [syncKey(item), item]));
  const unsettled = new Map(keys.map((key) => [key, locals.get(key) ?? null]));
  const unreadable = new Set(run.inventory.issues.map(({ key }) => key));
  const next = compactSyncMetadata(advanced, unsettled, unreadable);
  await options.metadata.write(next);
  return next;
}

/**
 * The hash of a commit's items, by which another device acknowledges them. Devices that agree have
 * the same items, and so share one.
 */
export async function receiptFor(
  { items }: SyncCommit,
  { devices }: SyncMetadata,
  runtime: SyncRuntime,
): Promise<string> {
  const equal = [items, ...devices.map(({ commit }) => commit.items)].find(
    (other) => receiptsByItems.has(other) && syncEqual(other, items),
  );
  const receipt =
    receiptsByItems.get(equal ?? items) ??
    (await runtime.hashNatively(await inSlices(stableSyncJsonSteps(items))));
  receiptsByItems.set(items, receipt);
  return receipt;
}

/**
 * Stands in place of a receipt, and asks the device to upload again what the storage has lost. An
 * edition that doesn't know it sees that its commit wasn't taken in.
 */
function damageReport(receipt: string, { hash }: SyncRuntime): string {
  return hash(`damaged:${receipt}`);
}

/** The commits of the devices that found a text of this one missing or damaged. */
export async function damageReporters(
  metadata: SyncMetadata,
  runtime: SyncRuntime,
): Promise<readonly SyncCommit[]> {
  const { deviceId } = metadata;
  const commits = metadata.devices.map(({ commit }) => commit);
  const own = commits.find((commit) => commit.deviceId === deviceId);
  if (own === undefined) return [];
  const report = damageReport(await receiptFor(own, metadata, runtime), runtime);
  return commits.filter(({ receipts }) => receipts[deviceId] === report);
}

/** Whether one of these devices lacks the version, and has found the storage's copy damaged. */
export function isReportedDamaged(
  key: string,
  { item, revision }: SyncBaseline,
  reporters: readonly SyncCommit[],
): boolean {
  if (item === null) return false;
  return reporters.some(({ items }) => !clockIncludes(items[key]?.clock ?? {}, revision.clock));
}

/** Every status needs one, and a novel's file list is megabytes long. */
const receiptsByItems = new WeakMap<SyncCommit["items"], string>();

async function publishCommit(run: FinishedSyncRun): Promise<SyncDeviceCommit> {
  const { options, metadata, spaceId } = run;
  const { deviceId, published } = metadata;
  const own = metadata.devices.find(({ commit }) => commit.deviceId === deviceId);
  const stored = own?.commit;
  // Not those of `published`: a storage that has lost the commit may have lost its packs too.
  const items = { ...stored?.items };
  for (const [key, { revision }] of run.accepted) items[key] = revision;
  const receipts = await receiptsOf(run);
  const deviceName = metadata.config?.deviceName ?? "设备";
  if (own && syncEqual(stored, { ...stored, items, receipts, deviceName })) return own;

  const commit = parse(syncCommitSchema, {
    schemaVersion: 1,
    spaceId,
    deviceId,
    deviceName,
    sequence: Math.max(published?.sequence ?? 0, stored?.sequence ?? 0) + 1,
    createdAt: options.runtime.now(),
    items,
    receipts,
  } satisfies SyncCommit);
  return { hash: await run.remote.publish(commit), commit };
}

async function receiptsOf(run: FinishedSyncRun) {
  const { options, metadata, accepted } = run;
  const receipts = { ...metadata.published?.receipts };
  for (const { commit } of metadata.devices) {
    const isTakenIn = Object.entries(commit.items).every(
      ([key, revision]) => !isNewTo(accepted.get(key), revision),
    );
    const isDamaged = run.damagedDevices.has(commit.deviceId);
    if (commit.deviceId === metadata.deviceId || !(isTakenIn || isDamaged)) continue;
    const receipt = await receiptFor(commit, metadata, options.runtime);
    receipts[commit.deviceId] = isTakenIn ? receipt : damageReport(receipt, options.runtime);
  }
  return receipts;
}

/** Moves the baselines. Those that they replace stay as ancestors. */
export function withBaselines(
  metadata: SyncMetadata,
  accepted: ReadonlyMap<string, SyncBaseline>,
): Pick<SyncMetadata, "baselines" | "ancestors"> {
  const ancestors = { ...metadata.ancestors };
  for (const key of accepted.keys()) {
    const replaced = metadata.baselines[key];
    const known = ancestors[key] ?? [];
    if (replaced && !known.some(({ revision }) => syncEqual(revision, replaced.revision))) {
      ancestors[key] = [...known, replaced];
    }
  }
  return { ancestors, baselines: { ...metadata.baselines, ...Object.fromEntries(accepted) } };
}
