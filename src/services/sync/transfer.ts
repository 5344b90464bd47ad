import { newestOf, type ReadSyncCandidate, type SyncCandidate } from "@/domain/sync/candidates";
import { syncEqual } from "@/domain/sync/canonical-json";
import { sameSyncContent } from "@/domain/sync/content";
import {
  checkCancelled,
  SYNC_PENDING_WRITE_FALLBACK,
  SyncPendingWriteError,
  syncErrorMessage,
} from "@/domain/sync/errors";
import type { SyncItem } from "@/domain/sync/item";
import {
  type SyncBaseline,
  type SyncHistoryEntry,
  type SyncIssue,
  type SyncMetadata,
  syncIssue,
} from "@/domain/sync/metadata";
import type { SyncPlan } from "@/domain/sync/plan";
import { DamagedSyncContentError } from "./contents";
import type { SyncEngineOptions } from "./options";
import type { SyncIdentity, SyncRemote } from "./remote";

/** Describes a history entry until the commit with its version is published. */
export const PREPARED_FOR_UPLOAD = "已准备上传本机修改";

/** Downloads the versions of one key that no other version has replaced. */
export async function readSyncCandidates(
  remote: SyncRemote,
  all: readonly SyncCandidate[],
  spaceId: string,
  key: string,
  signal: AbortSignal,
): Promise<{ candidates: readonly ReadSyncCandidate[]; issues: readonly SyncIssue[] }> {
  const candidates: ReadSyncCandidate[] = [];
  const issues: SyncIssue[] = [];
  for (const candidate of newestOf(all)) {
    const { revision } = candidate;
    try {
      candidates.push({ ...candidate, item: await remote.item(spaceId, revision) });
    } catch (failure) {
      checkCancelled(signal);
      const message =
        failure instanceof DamagedSyncContentError
          ? "网盘中的作品未通过完整性校验，本次未改动该作品。"
          : syncErrorMessage(failure);
      issues.push(syncIssue({ key, title: revision.title, reason: "failed", message }));
    }
  }
  return { candidates, issues };
}

export interface SyncTransfer {
  readonly options: SyncEngineOptions;
  readonly remote: SyncRemote;
  readonly metadata: SyncMetadata;
  readonly key: string;
  /** The local item as it was listed at the start of the run. */
  readonly initial: SyncItem | null;
  readonly plan: SyncPlan;
  readonly spaceId: string;
  readonly identity: SyncIdentity;
  readonly signal: AbortSignal;
  /** Called before the local write. */
  readonly applying: () => void;
  /** Gets every change of the metadata at once, so that a failure loses none. */
  readonly track: (metadata: SyncMetadata) => void;
}

/** Uploads what the plan needs, and then writes it here. Returns the key's next baseline. */
export async function transferSyncItem(transfer: SyncTransfer): Promise<SyncBaseline> {
  const { options, key, initial, plan, track } = transfer;
  const { title } = transfer.identity;
  let { metadata } = transfer;
  const agreed = await agreedState(transfer);
  checkCancelled(transfer.signal);

  const changesLocal = !sameSyncContent(plan.item, initial);
  if (changesLocal) {
    // The version that is replaced is on disk before the write begins.
    const entry = { key, item: initial, title, description: "同步前的版本" };
    metadata =
      initial === null
        ? withSyncHistory(options, metadata, entry)
        : await preserveSync(options, metadata, entry);
    track(metadata);
    transfer.applying();
    await options.workspace.apply(key, initial, plan.item);
  }
  // A run that broke off has recorded it already, and each attempt would add a whole copy.
  const newest = metadata.history.find((entry) => entry.key === key);
  const isRecorded = newest !== undefined && sameSyncContent(newest.item, plan.item);
  if (!isRecorded && !sameSyncContent(plan.item, metadata.baselines[key]?.item ?? null)) {
    const description = changesLocal ? `从${sourceName(transfer)}取回修改` : PREPARED_FOR_UPLOAD;
    track(withSyncHistory(options, metadata, { key, item: plan.item, title, description }));
  }
  return agreed;
}

/** A published version that is the plan's outcome already, or else a new revision of this device. */
async function agreedState(transfer: SyncTransfer): Promise<SyncBaseline> {
  const { remote, spaceId, identity } = transfer;
  const { item, clocks, candidates } = transfer.plan;
  const published = candidates.find(
    (candidate) =>
      syncEqual(candidate.revision.clock, clocks) && sameSyncContent(candidate.item, item),
  );
  // Its own item, not the plan's: a baseline's texts are those that its revision names.
  if (published) return { revision: published.revision, item: published.item };
  const { deviceId } = transfer.metadata;
  const clock = { ...clocks, [deviceId]: (clocks[deviceId] ?? 0) + 1 };
  const previous = candidates.map(({ revision }) => revision);
  return { revision: await remote.revision(spaceId, item, identity, clock, previous), item };
}

function sourceName({ plan, initial }: SyncTransfer): string {
  return plan.candidates.find(({ item }) => !sameSyncContent(item, initial))?.deviceName ?? "网盘";
}

type NewHistoryEntry = Omit<SyncHistoryEntry, "id" | "at">;

function withSyncHistory(
  { runtime }: SyncEngineOptions,
  metadata: SyncMetadata,
  entry: NewHistoryEntry,
): SyncMetadata {
  const history = [{ id: runtime.id(), at: runtime.now(), ...entry }, ...metadata.history];
  return { ...metadata, history };
}

/** Adds the entry to the history, and stores it. */
export async function preserveSync(
  options: SyncEngineOptions,
  metadata: SyncMetadata,
  entry: NewHistoryEntry,
): Promise<SyncMetadata> {
  const next = withSyncHistory(options, metadata, entry);
  await options.metadata.write(next);
  return next;
}

/** Tries to finish an interrupted local write. Null when none is left. */
export async function unfinishedSyncWrite(
  options: SyncEngineOptions,
): Promise<SyncPendingWriteError | null> {
  try {
    await options.workspace.recover();
    return null;
  } catch (cause) {
    if (cause instanceof SyncPendingWriteError) return cause;
    return new SyncPendingWriteError(SYNC_PENDING_WRITE_FALLBACK, null, { cause });
  }
}
