import { newestOf, type ReadSyncCandidate, type SyncCandidate } from "@/domain/sync/candidates";
import { syncEqual } from "@/domain/sync/canonical-json";
import { nextSyncClock } from "@/domain/sync/clock";
import { sameSyncContent } from "@/domain/sync/content";
import {
  checkCancelled,
  SYNC_PENDING_WRITE_FALLBACK,
  SyncPendingWriteError,
  syncErrorMessage,
} from "@/domain/sync/errors";
import { hasTextOfItsOwn } from "@/domain/sync/history";
import type { SyncItem } from "@/domain/sync/item";
import {
  type SyncBaseline,
  type SyncHistoryEntry,
  type SyncIssue,
  type SyncMetadata,
  syncIssue,
} from "@/domain/sync/metadata";
import type { SyncPlan } from "@/domain/sync/plan";
import type { SyncRevision } from "@/domain/sync/remote-records";
import { DamagedSyncContentError } from "./contents";
import type { SyncEngineOptions } from "./options";
import type { SyncIdentity, SyncRemote } from "./remote";

/** Describes a history entry until the commit with its version is published. */
export const PREPARED_FOR_UPLOAD = "已准备上传本机修改";

export interface SyncCandidatesRead {
  readonly candidates: readonly ReadSyncCandidate[];
  /** Those of which the storage has lost or damaged a text. */
  readonly damaged: readonly SyncCandidate[];
  /** For the others that couldn't be read. */
  readonly issues: readonly SyncIssue[];
}

/** Downloads the versions of one key that no other version has replaced. */
export async function readSyncCandidates(
  remote: SyncRemote,
  all: readonly SyncCandidate[],
  spaceId: string,
  key: string,
  signal: AbortSignal,
): Promise<SyncCandidatesRead> {
  const candidates: ReadSyncCandidate[] = [];
  const damaged: SyncCandidate[] = [];
  const issues: SyncIssue[] = [];
  for (const candidate of newestOf(all)) {
    const { revision } = candidate;
    try {
      candidates.push({ ...candidate, item: await remote.item(spaceId, revision) });
    } catch (failure) {
      checkCancelled(signal);
      if (failure instanceof DamagedSyncContentError) {
        damaged.push(candidate);
        continue;
      }
      const message = syncErrorMessage(failure);
      issues.push(syncIssue({ key, title: revision.title, reason: "failed", message }));
    }
  }
  return { candidates, damaged, issues };
}

/** Its device uploads the texts again when it next syncs, unless it is gone for good. */
export function damagedIssue(
  key: string,
  { revision, deviceName }: SyncCandidate,
  local: SyncItem | null,
): SyncIssue {
  const advice = `请先在“${deviceName}”上同步一次，它会重新上传`;
  const choice = local ? "可采用本地版本" : "可在“同步范围”中关闭此项";
  const message = `网盘中的作品未通过完整性校验，本次未改动该作品。${advice}；如果该设备已不再使用，${choice}。`;
  const reason = local ? "conflict" : "failed";
  return syncIssue({ key, title: revision.title, reason, message, local });
}

export interface SyncTransfer {
  readonly options: SyncEngineOptions;
  readonly remote: SyncRemote;
  readonly metadata: SyncMetadata;
  readonly key: string;
  /** The local item as it was listed at the start of the run. */
  readonly initial: SyncItem | null;
  readonly plan: SyncPlan;
  /** The published revisions whose texts needn't be uploaded again. */
  readonly previous: readonly SyncRevision[];
  /** Whether the author chose a side, so that the other's text goes on purpose. */
  readonly isAdoption: boolean;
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
  const agreed = await agreedState(transfer);
  checkCancelled(transfer.signal);

  let metadata = transfer.isAdoption ? withRejectedVersions(transfer) : transfer.metadata;
  const synced = metadata.baselines[key]?.item ?? null;
  const changesLocal = !sameSyncContent(plan.item, initial);
  if (changesLocal) {
    const description = "同步前的版本";
    if (initial === null) {
      metadata = withSyncHistory(options, metadata, { key, item: null, title, description });
    } else {
      const published = plan.candidates.map(({ item }) => item);
      const isOnlyCopy = hasTextOfItsOwn(initial, [synced, plan.item, ...published]);
      const entry = { key, item: initial, title, description, isOnlyCopy };
      // The version that is replaced is on disk before the write begins.
      metadata = await preserveSync(options, metadata, entry);
    }
    track(metadata);
    transfer.applying();
    await options.workspace.apply(key, initial, plan.item);
  }
  // A run that broke off has recorded it already, and each attempt would add a whole copy.
  const newest = metadata.history.find((entry) => entry.key === key);
  const isRecorded = newest !== undefined && sameSyncContent(newest.item, plan.item);
  // A copy of what was fetched must not push out the version that it has just replaced.
  const hasReplaced = changesLocal && initial !== null;
  if (!isRecorded && !hasReplaced && !sameSyncContent(plan.item, synced)) {
    const description = changesLocal ? `从${sourceName(transfer)}取回修改` : PREPARED_FOR_UPLOAD;
    metadata = withSyncHistory(options, metadata, { key, item: plan.item, title, description });
  }
  track(metadata);
  return agreed;
}

/** Keeps in the history what the author gave up of the other devices' text by choosing a side. */
function withRejectedVersions({ options, metadata, key, plan, identity }: SyncTransfer) {
  const { history, baselines } = metadata;
  const kept = history.filter((entry) => entry.key === key && entry.isOnlyCopy);
  const known = [plan.item, baselines[key]?.item ?? null, ...kept.map(({ item }) => item)];
  return plan.candidates.reduce((next, { item, deviceName }) => {
    if (item === null || !hasTextOfItsOwn(item, known)) return next;
    const description = `未采用的版本（${deviceName}）`;
    const entry = { key, item, title: identity.title, description, isOnlyCopy: true };
    return withSyncHistory(options, next, entry);
  }, metadata);
}

/** A published version that is the plan's outcome already, or else a new revision of this device. */
async function agreedState(transfer: SyncTransfer): Promise<SyncBaseline> {
  const { remote, spaceId, identity, previous } = transfer;
  const { item, clocks, candidates } = transfer.plan;
  const published = candidates.find(
    ({ revision, item: other }) =>
      previous.includes(revision) &&
      syncEqual(revision.clock, clocks) &&
      sameSyncContent(other, item),
  );
  // Its own item, not the plan's: a baseline's texts are those that its revision names.
  if (published) return { revision: published.revision, item: published.item };
  const clock = nextSyncClock(clocks, transfer.metadata.deviceId);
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
