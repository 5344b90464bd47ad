import { syncEqual } from "./canonical-json";
import { clockIncludes, isStrictlyNewer } from "./clock";
import { sameSyncContent } from "./content";
import type { SyncItem } from "./item";
import type { SyncBaseline, SyncIssue } from "./metadata";
import type { SyncDeviceCommit, SyncRevision } from "./remote-records";

/** One device's published version of an item. This device is among them. */
export interface SyncCandidate {
  readonly revision: SyncRevision;
  readonly deviceId: string;
  readonly deviceName: string;
}

export interface ReadSyncCandidate extends SyncCandidate {
  /** Null for a deletion. */
  readonly item: SyncItem | null;
}

export function indexSyncCandidates(
  devices: readonly SyncDeviceCommit[],
  excludedKeys: readonly string[] = [],
): ReadonlyMap<string, readonly SyncCandidate[]> {
  const index = new Map<string, readonly SyncCandidate[]>();
  for (const { commit } of devices) {
    const { deviceId, deviceName } = commit;
    for (const [key, revision] of Object.entries(commit.items)) {
      index.set(key, [...(index.get(key) ?? []), { revision, deviceId, deviceName }]);
    }
  }
  for (const key of excludedKeys) index.delete(key);
  return index;
}

/** Whether some revision is new to the baseline. */
export function hasRemoteSyncChange(
  baseline: SyncBaseline | undefined,
  revisions: readonly SyncRevision[],
): boolean {
  return revisions.some((revision) => isNewTo(baseline, revision));
}

export function isNewTo(baseline: SyncBaseline | undefined, revision: SyncRevision): boolean {
  return baseline === undefined || !clockIncludes(baseline.revision.clock, revision.clock);
}

/**
 * False when the storage has lost the baseline's version, or holds another under its clock. The
 * latter comes of a commit that arrived after its device had given up on it.
 */
export function isBaselinePublished(
  { revision, item }: SyncBaseline,
  candidates: readonly SyncCandidate[],
): boolean {
  const copies = candidates.filter((other) => syncEqual(other.revision.clock, revision.clock));
  if (copies.length === 0) return item === null;
  return copies.every((copy) => syncEqual(copy.revision, revision));
}

/** Drops the versions that another has replaced, and all but the first of equal ones. */
export function latestSyncCandidates(
  candidates: readonly ReadSyncCandidate[],
): readonly ReadSyncCandidate[] {
  return newestOf(candidates).filter(
    ({ revision, item }, position, newest) =>
      !newest
        .slice(0, position)
        .some(
          (earlier) =>
            clockIncludes(earlier.revision.clock, revision.clock) &&
            sameSyncContent(earlier.item, item),
        ),
  );
}

/** Those versions that no other is strictly newer than. */
export function newestOf<Version extends { readonly revision: SyncRevision }>(
  versions: readonly Version[],
): readonly Version[] {
  return versions.filter(
    ({ revision }) =>
      !versions.some((other) => isStrictlyNewer(other.revision.clock, revision.clock)),
  );
}

/** Whether the devices have published the item's deletion, and nothing that is newer. */
export function isDeletionPublished(
  candidates: readonly Pick<SyncCandidate, "revision">[],
): boolean {
  const newest = newestOf(candidates);
  return newest.length > 0 && newest.every(({ revision }) => revision.files === null);
}

/** The newest state that this device and all fresh candidates have seen, if there is just one. */
export function commonSyncAncestor(
  baseline: SyncBaseline | undefined,
  ancestors: readonly SyncBaseline[],
  fresh: readonly SyncCandidate[],
): SyncItem | null {
  if (baseline === undefined) return null;
  const seenByAll = [...ancestors, baseline].filter(({ revision }) =>
    [baseline, ...fresh].every((side) => clockIncludes(side.revision.clock, revision.clock)),
  );
  const [first, ...others] = newestOf(seenByAll);
  return first && others.every(({ item }) => sameSyncContent(item, first.item)) ? first.item : null;
}

/** The candidates as an issue lists them. */
export function issueVersions(candidates: readonly ReadSyncCandidate[]): SyncIssue["versions"] {
  return candidates.map(({ deviceName, item, revision }) => ({
    deviceName,
    item,
    clock: revision.clock,
  }));
}
