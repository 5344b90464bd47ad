// What a sync does with one item key.
import {
  commonSyncAncestor,
  hasRemoteSyncChange,
  isNewTo,
  issueVersions,
  latestSyncCandidates,
  type ReadSyncCandidate,
  type SyncCandidate,
} from "./candidates";
import { stableSyncJson } from "./canonical-json";
import { clockIncludes, mergeSyncClocks, type SyncClock } from "./clock";
import { sameSyncContent } from "./content";
import { compareUnits } from "./conversations/order";
import type { SyncItem } from "./item";
import { ITEM_CONFLICT, mergeSyncItems } from "./merge/item";
import { type SyncBaseline, type SyncIssue, type SyncMetadata, syncIssue } from "./metadata";
import { syncModelAddress } from "./models/item";
import { movedModelAddresses } from "./models/moves";
import type { SyncAdoption, SyncDirection, SyncResolution } from "./requests";

export interface SyncPlan {
  /** What the key is to hold after the run; null for nothing. With an issue, the local item. */
  readonly item: SyncItem | null;
  readonly issue: SyncIssue | null;
  /** What all versions come to. With conflicts, it lacks the colliding changes. */
  readonly merged: SyncItem | null;
  /** Has seen the baseline and all candidates. */
  readonly clocks: SyncClock;
  /** Only the latest. */
  readonly candidates: readonly ReadSyncCandidate[];
}

export interface SyncPlanInput {
  readonly key: string;
  readonly local: SyncItem | null;
  readonly baseline: SyncBaseline | undefined;
  readonly candidates: readonly ReadSyncCandidate[];
  readonly ancestors: readonly SyncBaseline[];
  readonly resolutions: readonly SyncResolution[];
  /** Called only when there is an issue or a resolution. */
  readonly hash: (text: string) => Promise<string>;
  /** Called only for an item that is made of several versions. */
  readonly isValid: (item: SyncItem | null) => Promise<boolean>;
}

/** Merges the remote versions into the local item. Conflicts and deletions go to the author. */
export async function planSyncItem(input: SyncPlanInput): Promise<SyncPlan> {
  const { key, local, baseline, resolutions } = input;
  const candidates = latestSyncCandidates(input.candidates);
  const fresh = candidates.filter((candidate) => isFresh(baseline, candidate));
  const common = commonSyncAncestor(baseline, input.ancestors, fresh);
  const clocks = mergeSyncClocks([
    baseline?.revision.clock ?? {},
    ...input.ancestors.map(({ revision }) => revision.clock),
    ...candidates.map(({ revision }) => revision.clock),
  ]);
  const situation = { ...input, candidates, common };

  const answeredToken = resolutions.length > 0 ? await tokenOf(situation) : undefined;
  const resolution = resolutions.find(({ token }) => token === answeredToken);
  if (resolution) {
    const { item } = resolution;
    return { item, issue: null, merged: item, clocks, candidates };
  }

  const { item, conflicts } = mergeCandidates(situation);
  if (conflicts.length === 0 && !(await fitsTogether(item, situation))) {
    conflicts.push(...mergedPaths(item, situation));
  }
  const question = questionFor(local, item, conflicts);
  if (question === null) return { item, issue: null, merged: item, clocks, candidates };
  const titled = local ?? candidates.find((candidate) => candidate.item)?.item;
  const issue: SyncIssue = {
    key,
    title: (titled ?? baseline?.revision)?.title ?? key,
    token: answeredToken ?? (await tokenOf(situation)),
    ...question,
    local,
    base: common,
    versions: issueVersions(fresh),
  };
  return { item: local, issue, merged: item, clocks, candidates };
}

type Situation = SyncPlanInput & { readonly common: SyncItem | null };

function mergeCandidates({ local, baseline, common, candidates }: Situation) {
  let item = local;
  const conflicts: string[] = [];
  for (const candidate of candidates) {
    if (isNewTo(baseline, candidate.revision)) {
      const merge = mergeSyncItems(common, item, candidate.item);
      if (merge.conflicts.length === 0) item = merge.item;
      conflicts.push(...merge.conflicts);
    } else if (isFresh(baseline, candidate)) {
      conflicts.push(ITEM_CONFLICT); // two contents under one clock
    }
  }
  return { item, conflicts };
}

/**
 * Whether the baseline doesn't know this version. Another content can have its very clock, after a
 * commit has arrived on which its device had given up.
 */
function isFresh(
  baseline: SyncBaseline | undefined,
  { revision, item }: ReadSyncCandidate,
): boolean {
  if (baseline === undefined || isNewTo(baseline, revision)) return true;
  const hasSameClock = clockIncludes(revision.clock, baseline.revision.clock);
  return hasSameClock && !sameSyncContent(item, baseline.item);
}

/** A novel can be whole on both devices, and yet not hold the changes of both. */
async function fitsTogether(item: SyncItem | null, { local, candidates, isValid }: Situation) {
  const versions = [local, ...candidates.map((candidate) => candidate.item)];
  return versions.includes(item) || isValid(item);
}

/** The files that hold changes of several versions. */
function mergedPaths(item: SyncItem | null, { local, candidates }: Situation): readonly string[] {
  const versions = [local, ...candidates.map((candidate) => candidate.item)];
  const paths = Object.entries(item?.files ?? {})
    .filter(([path, text]) => versions.every((version) => version?.files[path] !== text))
    .map(([path]) => path);
  return paths.length > 0 ? paths : [ITEM_CONFLICT];
}

function questionFor(
  local: SyncItem | null,
  merged: SyncItem | null,
  conflicts: readonly string[],
): Pick<SyncIssue, "reason" | "message" | "paths"> | null {
  if (conflicts.length > 0) {
    const message = "两端修改需要确认，其他作品将继续同步。";
    return { reason: "conflict", message, paths: [...new Set(conflicts)] };
  }
  if (local === null || local === merged) return null;
  if (merged !== null && syncModelAddress(merged) !== syncModelAddress(local)) {
    const message = "另一端改了此模型的接口地址，请先核对：采用后，对话和作品内容会发往新地址。";
    return { reason: "conflict", message, paths: [] };
  }
  const paths = Object.keys(local.files).filter((path) => merged?.files[path] === undefined);
  if (merged !== null && paths.length === 0) return null;
  return { reason: "delete", message: "另一端删除了内容，请确认后应用。", paths };
}

/** Changes with every side. Files count by their hashes, or its text would hold four novels. */
async function tokenOf({ key, local, baseline, common, candidates, hash }: Situation) {
  const hashed = async (item: SyncItem | null) => {
    if (item === null) return null;
    const files: Record<string, string> = {};
    for (const [path, text] of Object.entries(item.files)) files[path] = await hash(text);
    return { ...item, files };
  };
  return hash(
    stableSyncJson({
      key,
      local: await hashed(local),
      baseline: baseline?.revision,
      common: await hashed(common),
      candidates: candidates.map(({ item: _, ...candidate }) => candidate),
    }),
  );
}

export interface SyncItemDirection {
  /** Changed here since the baseline. */
  readonly upload: boolean;
  /** Changed elsewhere. */
  readonly download: boolean;
  /** Changed only in the direction that wasn't asked for. */
  readonly skip: boolean;
}

export function syncItemDirection(
  asked: SyncDirection,
  local: SyncItem | null,
  baseline: SyncBaseline | undefined,
  candidates: readonly SyncCandidate[],
): SyncItemDirection {
  const upload = !sameSyncContent(baseline?.item ?? null, local);
  const revisions = candidates.map(({ revision }) => revision);
  const download = hasRemoteSyncChange(baseline, revisions);
  const skip = upload !== download && asked === (upload ? "download" : "upload");
  return { upload, download, skip };
}

/** For a one-way run that would have to change both sides. */
export function directionConflict(
  key: string,
  local: SyncItem | null,
  candidates: readonly SyncCandidate[],
): SyncIssue {
  return syncIssue({
    key,
    title: titleOf(key, local, candidates),
    reason: "conflict",
    message: "本机和远端都有修改，请先合并两端修改；本次未覆盖任一端。",
    local,
  });
}

export function titleOf(key: string, local: SyncItem | null, candidates: readonly SyncCandidate[]) {
  return (local ?? candidates[0]?.revision)?.title ?? key;
}

export interface SyncAdoptionInput {
  readonly side: SyncAdoption["side"];
  readonly key: string;
  readonly local: SyncItem | null;
  readonly metadata: SyncMetadata;
  readonly plan: SyncPlan;
}

/** Whether a model would get an address that no issue has shown yet. */
function isUnseenMove({ issue }: SyncPlan, { pendingIssues }: SyncMetadata): boolean {
  if (issue === null || movedModelAddresses(issue).length === 0) return false;
  return pendingIssues.every(({ token }) => token !== issue.token);
}

/** Replaces a plan's outcome with one side's whole content. */
export function adoptSyncItem({ side, key, local, metadata, plan }: SyncAdoptionInput): SyncPlan {
  if (side === "remote" && isUnseenMove(plan, metadata)) return plan;
  const baseline = metadata.baselines[key];
  // Without a baseline, a missing item was never here, and so it wasn't deleted here either.
  if (side === "local" && (local ?? baseline)) return { ...plan, item: local, issue: null };

  const remotes = latestSyncCandidates(
    plan.candidates.filter(({ deviceId }) => deviceId !== metadata.deviceId),
  );
  const [first] = remotes;
  const isOneVersion = remotes.every(({ item }) => sameSyncContent(item, first?.item ?? null));
  if (side === "remote" && first && (isOneVersion || local === null)) {
    // A device without the item has no side of its own to fall back on, so it takes the latest.
    const item = isOneVersion ? first.item : lastUploaded(remotes, metadata);
    return { ...plan, item, issue: null };
  }
  const remoteRefusal = first
    ? "多台远端设备的版本仍不一致，请先在来源设备同步，或采用本地版本。"
    : "远端没有可采用的版本，请先在另一端上传后重试。";
  const issue = syncIssue({
    key,
    title: (local ?? first?.revision ?? baseline?.revision)?.title ?? key,
    reason: "conflict",
    message: side === "local" ? "本机没有可采用的版本，未将缺失内容作为删除同步。" : remoteRefusal,
    local,
    versions: issueVersions(remotes),
  });
  return { ...plan, item: local, issue };
}

function lastUploaded(remotes: readonly ReadSyncCandidate[], { devices }: SyncMetadata) {
  const timeOf = ({ deviceId }: ReadSyncCandidate) =>
    devices.find(({ commit }) => commit.deviceId === deviceId)?.commit.createdAt ?? "";
  const existing = remotes.filter(({ item }) => item !== null);
  return existing.toSorted((a, b) => compareUnits(timeOf(b), timeOf(a)))[0]?.item ?? null;
}
