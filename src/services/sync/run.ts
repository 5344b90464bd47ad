import { SchemaValidationError } from "@/domain/core/schema";
import {
  indexSyncCandidates,
  isBaselinePublished,
  isDeletionPublished,
  isNewTo,
  newestOf,
  type SyncCandidate,
} from "@/domain/sync/candidates";
import { syncEqual } from "@/domain/sync/canonical-json";
import { mergeSyncClocks } from "@/domain/sync/clock";
import { sameSyncContent } from "@/domain/sync/content";
import { damagedTexts, damagedTextsIssue, withSyncedTexts } from "@/domain/sync/damaged-texts";
import {
  type SyncItemAbsence,
  syncDependencyIssue,
  syncDependencyOrder,
  withoutGoneMembers,
} from "@/domain/sync/dependencies";
import { distinctlyNamedDevices } from "@/domain/sync/device-names";
import { checkCancelled, SyncItemValidationError, syncErrorMessage } from "@/domain/sync/errors";
import { hasTextOfItsOwn } from "@/domain/sync/history";
import { isWorkKey, type SyncItem, syncKey } from "@/domain/sync/item";
import { checkedSyncItem } from "@/domain/sync/item-checks";
import {
  FIRST_SYNC_KEY,
  type SyncBaseline,
  type SyncIssue,
  type SyncMetadata,
  syncIssue,
} from "@/domain/sync/metadata";
import {
  directionConflict,
  planSyncItem,
  type SyncItemDirection,
  type SyncPlan,
  syncItemDirection,
  titleOf,
} from "@/domain/sync/plan";
import { bookCreationTime } from "@/domain/sync/portable-book";
import type { SyncInventory, SyncInventoryIssue } from "@/domain/sync/ports";
import type { SyncCommit } from "@/domain/sync/remote-records";
import type { SyncAdoption, SyncDirection, SyncResolution } from "@/domain/sync/requests";
import { IDLE_SYNC_PROGRESS, type SyncProgress } from "@/domain/sync/status";
import { LEGACY_PROJECT_ID } from "@/domain/templates/book-template";
import { pauseAfterMany } from "@/storage/files/slices";
import { adoptSide, withWholeSides } from "./adoption";
import {
  connectedSyncRemote,
  joinedConfig,
  loadSyncMetadata,
  reportFileProgress,
} from "./connection";
import { withoutCache } from "./contents";
import type { SyncEngineOptions, SyncRunState, SyncWork } from "./options";
import { damageReporters, isReportedDamaged, publishSync, withBaselines } from "./publish";
import type { SyncRemote } from "./remote";
import { isStored, itemsByKey, unreadableIssue } from "./status";
import {
  damagedIssue,
  preserveSync,
  readSyncCandidates,
  transferSyncItem,
  unfinishedSyncWrite,
} from "./transfer";

export interface SyncRunRequest {
  readonly resolutions: readonly SyncResolution[];
  readonly confirmFirst: boolean;
  readonly direction: SyncDirection;
  readonly adoption: SyncAdoption | undefined;
  readonly signal: AbortSignal;
}

/**
 * One sync of works, libraries, groups and models. Each key is settled on its own, and one that
 * fails becomes an issue. The baselines of what this device has changed move only once the commit is
 * published, so after a run that broke off, the next one settles the same keys again.
 */
export async function runSync(
  options: SyncEngineOptions,
  state: SyncRunState,
  request: SyncRunRequest,
): Promise<{ readonly works: readonly SyncWork[] }> {
  state.issues = [];
  joinedConfig(await loadSyncMetadata(options));
  state.progress = { ...IDLE_SYNC_PROGRESS, phase: "saving", title: "检查本地保存状态" };
  await options.workspace.recover();
  // Read only now: the recovery may have finished an initialisation, which replaces the metadata.
  const run = new SyncRun(options, state, request, await loadSyncMetadata(options));
  try {
    return { works: await run.perform() };
  } catch (failure) {
    // If this fails too, the first failure is the one to report.
    await run.storeBrokenOff().catch(() => {});
    throw failure;
  }
}

const FIRST_WORK_KEY = syncKey({ kind: "book", id: LEGACY_PROJECT_ID });

const STEPS = { reading: "读取变化", uploading: "上传到远端", downloading: "下载到本机" } as const;

/** One item key, with all that is known of it before anything is downloaded. */
interface Subject {
  readonly key: string;
  readonly title: string;
  readonly local: SyncItem | null;
  readonly baseline: SyncBaseline | undefined;
  readonly candidates: readonly SyncCandidate[];
  readonly direction: SyncItemDirection;
}

/** What the steps of a run share once it has read both sides. */
interface Sides {
  readonly remote: SyncRemote;
  readonly spaceId: string;
  readonly locals: ReadonlyMap<string, SyncItem>;
  /** What other devices have published, without the excluded keys. */
  readonly index: ReadonlyMap<string, readonly SyncCandidate[]>;
  /** Excluded here, or unreadable. Missing from the other two, but not deleted. */
  readonly withheld: ReadonlySet<string>;
}

class SyncRun {
  private readonly accepted = new Map<string, SyncBaseline>();
  /** Their conversations are gone with them, which is no deletion for conversation sync to publish. */
  private readonly removedKeys = new Set<string>();
  /** Damaged here, and adopted from the storage. */
  private readonly repairedKeys = new Set<string>();
  private readonly counts = { completed: 0, total: 0, uploaded: 0, downloaded: 0 };
  private readonly damagedDevices = new Set<string>();
  private damageReporters: readonly SyncCommit[] = [];
  private textNotes: SyncInventory["textNotes"];
  private hasFailure = false;
  private metadata: SyncMetadata;

  constructor(
    private readonly options: SyncEngineOptions,
    private readonly state: SyncRunState,
    private readonly request: SyncRunRequest,
    /** As it was when the author began the run. */
    private readonly shown: SyncMetadata,
  ) {
    this.metadata = shown;
  }

  async perform(): Promise<readonly SyncWork[]> {
    const { options, state, request } = this;
    const config = joinedConfig(this.metadata);
    const { spaceId, excludedKeys } = config;
    const inventory = await options.workspace.list();
    const locals = itemsByKey(inventory.items);
    this.textNotes = inventory.textNotes;

    this.report("checking", "检查网盘修改");
    const remote = await connectedSyncRemote(options, config, request.signal);
    const devices = await remote.devices(spaceId, this.metadata.devices);
    if (!devices.some(({ commit }) => commit.deviceId === this.metadata.deviceId)) {
      await remote.assertSpaceExists(spaceId);
    }
    // Stored with the next write, which every way out makes: beside a novel, each takes seconds.
    this.metadata = { ...this.metadata, devices, lastCheckedAt: options.runtime.now() };
    if (request.confirmFirst && !this.metadata.firstSyncConfirmed) {
      await this.store({ firstSyncConfirmed: true });
    }
    reportFileProgress(remote, state);
    this.damageReporters = await damageReporters(this.metadata, options.runtime);

    for (const issue of inventory.issues) {
      if (this.isRepaired(issue)) this.repairedKeys.add(issue.key);
      else this.addIssues(unreadableIssue(issue, this.metadata));
    }
    if (request.adoption) this.keepIssuesBesideAdoption();
    const index = indexSyncCandidates(distinctlyNamedDevices(this.metadata), excludedKeys);
    const subjects = this.subjectsOf(locals, index, new Set(excludedKeys));
    if (!this.metadata.firstSyncConfirmed) {
      this.askToConfirmFirstSync(subjects, locals.size);
      await this.store({ pendingIssues: state.issues });
      return [];
    }

    const unreadable = inventory.issues.map(({ key }) => key);
    const withheld = new Set([...excludedKeys, ...unreadable]);
    const sides = { remote, spaceId, locals, index, withheld };
    if (await this.separateFirstWorks(subjects, sides)) {
      state.issues = [];
      return this.perform();
    }
    await this.settleAll(subjects, sides);
    const { metadata, accepted, damagedDevices } = this;
    const { issues } = state;
    // A write that failed may have been finished by the recovery.
    const current = this.hasFailure ? await options.workspace.list() : inventory;
    for (const key of accepted.keys()) this.textNotes?.get(key)?.settled();
    this.metadata = await publishSync({
      options,
      remote,
      metadata,
      spaceId,
      inventory: current,
      accepted,
      issues,
      damagedDevices,
    });
    await options.packs.retain(packsStillNeeded(subjects, this.metadata)).catch(withoutCache);
    this.reportEnd();
    const received = [...accepted].flatMap(([key, { item }]) =>
      item ? [[key, item] as const] : [],
    );
    const works = [...new Map([...locals, ...received])].filter(
      ([key]) => isWorkKey(key) && !this.removedKeys.has(key),
    );
    return works.map(([key, { title }]) => ({ key, title }));
  }

  /**
   * A run that broke off has published nothing, so the earlier issues stay beside its own. What it
   * received as another device had published it is settled all the same: otherwise, whatever is
   * typed into it before the next run would collide with that device's change.
   */
  async storeBrokenOff(): Promise<void> {
    const { pendingIssues, firstSyncConfirmed, devices } = this.metadata;
    const received = [...this.accepted].filter(([key, { revision }]) =>
      devices.some(({ commit }) => syncEqual(commit.items[key], revision)),
    );
    const isOpen = ({ key }: SyncIssue) =>
      !this.hasIssue(key) && !(key === FIRST_SYNC_KEY && firstSyncConfirmed);
    this.addIssues(...pendingIssues.filter(isOpen));
    const { baselines, ancestors } = withBaselines(this.metadata, new Map(received));
    // Its commit may still arrive, so the next revision must not be made under the same clock.
    const attempted = [...this.accepted].filter(
      ([key, { revision }]) => !syncEqual(baselines[key]?.revision, revision),
    );
    const noted = attempted.map(([key, attempt]) => {
      const known = (ancestors[key] ?? []).filter(
        ({ revision }) => !isNewTo(baselines[key], revision),
      );
      return [key, [...known, attempt]];
    });
    await this.store({
      baselines,
      ancestors: { ...ancestors, ...Object.fromEntries(noted) },
      pendingIssues: this.state.issues,
    });
  }

  /** The author has the storage's version repair a damaged item. */
  private isRepaired({ key, isDamaged }: SyncInventoryIssue): boolean {
    const isAdopted = this.request.adoption?.side === "remote" && this.isRequested(key);
    return isAdopted && isDamaged === true && isStored(key, this.metadata);
  }

  private keepIssuesBesideAdoption(): void {
    const isKept = ({ key, reason }: SyncIssue) =>
      reason !== "first-sync" && !this.isRequested(key) && !this.hasIssue(key);
    this.state.issues = [...this.metadata.pendingIssues.filter(isKept), ...this.state.issues];
  }

  /** Libraries come before what binds them; deletions come last, and in the opposite order. */
  private subjectsOf(
    locals: Sides["locals"],
    index: ReadonlyMap<string, readonly SyncCandidate[]>,
    excluded: ReadonlySet<string>,
  ): readonly Subject[] {
    const { baselines } = this.metadata;
    const rank = ({ key, candidates }: Subject) =>
      candidates.some(({ revision }) => revision.files === null)
        ? 5 - syncDependencyOrder(key)
        : syncDependencyOrder(key);
    return [...new Set([...locals.keys(), ...index.keys(), ...Object.keys(baselines)])]
      .filter((key) => !excluded.has(key))
      .map((key): Subject => {
        const local = locals.get(key) ?? null;
        const baseline = baselines[key];
        const candidates = index.get(key) ?? [];
        const direction = syncItemDirection(this.request.direction, local, baseline, candidates);
        const title = titleOf(key, local, candidates);
        return { key, title, local, baseline, candidates, direction };
      })
      .sort((a, b) => rank(a) - rank(b));
  }

  private askToConfirmFirstSync(all: readonly Subject[], local: number): void {
    const isStored = ({ candidates }: Subject) =>
      candidates.length > 0 && !isDeletionPublished(candidates);
    const subjects = all.filter((subject) => subject.local || isStored(subject));
    const preview = syncIssue({
      key: FIRST_SYNC_KEY,
      title: "首次同步预览",
      token: FIRST_SYNC_KEY,
      reason: "first-sync",
      message: `本机 ${local} 项，网盘 ${all.filter(isStored).length} 项；按作品身份合并，同名的不同作品会分别保留。`,
      paths: subjects.map(({ title }) => title),
    });
    this.state.issues = [preview, ...this.state.issues];
    this.counts.total = subjects.length;
    this.report("partial", "确认首次同步内容");
  }

  /**
   * The first text on a blank app becomes a work with the same id on every device. Two such works are
   * told apart by the time at which they were made.
   */
  private async separateFirstWorks(subjects: readonly Subject[], { remote, spaceId }: Sides) {
    const { key, local, baseline, candidates } =
      subjects.find((subject) => subject.key === FIRST_WORK_KEY) ?? {};
    if (!key || !local || baseline || !candidates?.length) return false;
    const read = await readSyncCandidates(remote, candidates, spaceId, key, this.request.signal);
    const others = read.candidates.flatMap(({ item }) => (item ? [bookCreationTime(item)] : []));
    if (others.length === 0 || others.includes(bookCreationTime(local))) return false;
    await this.options.workspace.separate(key);
    return true;
  }

  private async settleAll(subjects: readonly Subject[], sides: Sides): Promise<void> {
    this.counts.total = subjects.filter(
      ({ key, direction }) => this.isRequested(key) && !direction.skip && hasChanged(direction),
    ).length;
    for (const subject of subjects) await this.settle(subject, sides);
  }

  private async settle(subject: Subject, sides: Sides): Promise<void> {
    const { key, baseline, direction } = subject;
    checkCancelled(this.request.signal);
    if (this.hasIssue(key) || direction.skip) return;
    await pauseAfterMany(subject.local?.files ?? {});
    const isPublished = baseline && isBaselinePublished(baseline, subject.candidates);
    if (isPublished && !hasChanged(direction) && !this.isReportedDamaged(subject)) {
      this.accepted.set(key, baseline);
      return;
    }
    if (!this.isRequested(key)) return;
    try {
      if (this.repairedKeys.has(key)) return await this.repair(subject, sides);
      if (await this.settleDamage(subject)) return;
      const plan = await this.plan(subject, sides);
      if (plan !== null) await this.carryOut(plan, subject, sides);
    } catch (failure) {
      await this.recordFailure(failure, subject);
    }
  }

  /**
   * A text that lost its words without the author's doing is no edit. False when there is none, or
   * when the author keeps it as it is.
   */
  private async settleDamage({ key, title, local, baseline }: Subject): Promise<boolean> {
    const synced = baseline?.item;
    const { options } = this;
    const { adoption } = this.request;
    const notes = this.textNotes?.get(key);
    if (!local || !synced || !notes || adoption?.side === "local") return false;
    const open = this.metadata.pendingIssues.filter((issue) => issue.key === key);
    const damaged = damagedTexts(local, synced, notes, open);
    if (damaged.length === 0) return false;
    if (adoption === undefined) {
      this.addIssues(damagedTextsIssue(key, local, damaged));
      return true;
    }
    const description = "取回损坏文稿前的版本";
    const isOnlyCopy = hasTextOfItsOwn(local, [synced]); // the author may have written on in it
    const entry = { key, title, item: local, description, isOnlyCopy };
    this.metadata = await preserveSync(options, this.metadata, entry);
    await options.workspace.apply(key, local, withSyncedTexts(local, synced, damaged));
    notes.settled();
    this.counts.completed++;
    this.counts.downloaded++;
    return true; // the next sync takes in what the other devices have changed
  }

  /**
   * Brings a damaged structure back around the texts that are here. They may be older than those of the
   * other devices, so the next sync compares them with the last version that both had.
   */
  private async repair(subject: Subject, sides: Sides): Promise<void> {
    const item = subject.baseline?.item ?? (await this.plan(subject, sides))?.item;
    if (!item) return;
    await this.options.workspace.apply(subject.key, null, item);
    this.counts.completed++;
    this.counts.downloaded++;
  }

  /** Null when the key got an issue instead. */
  private async plan(subject: Subject, { remote, spaceId }: Sides): Promise<SyncPlan | null> {
    const { key, local, baseline, direction } = subject;
    const { metadata, shown } = this;
    const { resolutions, adoption, signal } = this.request;
    const isValid = (item: SyncItem | null) => this.isValid(item);
    if (baseline) await remote.reuseItems([baseline]);
    this.reportItem("reading", subject.title);
    const read = await readSyncCandidates(remote, subject.candidates, spaceId, key, signal);
    await pauseAfterMany(local?.files ?? {});
    if (read.issues.length > 0) return this.addIssues(...read.issues);
    for (const { deviceId } of read.damaged) this.damagedDevices.add(deviceId);
    const [damaged] = read.damaged;
    const keepsLocal = adoption?.side === "local" && local !== null;
    if (damaged && !keepsLocal) return this.addIssues(damagedIssue(key, damaged, local));

    // To keep the local version is to turn down every deletion, and nothing else.
    const turnedDown = keepsLocal ? read.candidates.filter(({ item }) => item === null) : [];
    const remaining = read.candidates.filter((candidate) => !turnedDown.includes(candidate));
    // Of equal versions the plan keeps the first, and this device's own is no remote side to adopt.
    const isOwn = ({ deviceId }: SyncCandidate) => deviceId === metadata.deviceId;
    const planned = await planSyncItem({
      key,
      local,
      baseline,
      candidates: [...remaining.filter((one) => !isOwn(one)), ...remaining.filter(isOwn)],
      ancestors: metadata.ancestors[key] ?? [],
      resolutions,
      hash: (text) => remote.hashOf(text),
      isValid,
    });
    const unmerged = [...read.damaged, ...turnedDown].map(({ revision }) => revision.clock);
    const merged = { ...planned, clocks: mergeSyncClocks([planned.clocks, ...unmerged]) };
    const plan = adoption
      ? await adoptSide({ ...subject, side: adoption.side, metadata, plan: merged, shown, isValid })
      : merged;
    if (plan.issue) {
      return this.addIssues(adoption ? plan.issue : await withWholeSides(plan.issue, isValid));
    }
    const isOneWay = this.request.direction !== "both";
    if (isOneWay && direction.upload && direction.download && !sameSyncContent(plan.item, local)) {
      return this.addIssues(directionConflict(key, local, plan.candidates));
    }
    return plan;
  }

  private absenceOf(key: string, { locals, index, withheld }: Sides): SyncItemAbsence {
    const baseline = this.metadata.baselines[key];
    const isComing = newestOf(index.get(key) ?? []).some(
      ({ revision }) => revision.files !== null && isNewTo(baseline, revision),
    );
    if (locals.has(key) || withheld.has(key) || isComing) return "awaited";
    return baseline || index.has(key) ? "deleted" : "never uploaded";
  }

  private isReportedDamaged({ key, baseline }: Subject): boolean {
    return baseline !== undefined && isReportedDamaged(key, baseline, this.damageReporters);
  }

  private async isValid(item: SyncItem | null): Promise<boolean> {
    if (item === null) return true;
    try {
      await this.options.workspace.validate(checkedSyncItem(item));
      return true;
    } catch {
      return false;
    }
  }

  private async carryOut(planned: SyncPlan, subject: Subject, sides: Sides): Promise<void> {
    const { options, state, accepted } = this;
    const { key, local: initial } = subject;
    const { remote, spaceId, locals } = sides;
    const absenceOf = (other: string) => this.absenceOf(other, sides);
    const next = planned.item && withoutGoneMembers(planned.item, initial, absenceOf);
    const plan = { ...planned, item: next };
    const identity = next ?? initial ?? plan.candidates[0]?.revision ?? subject.baseline?.revision;
    if (identity === undefined) return;
    const { title } = identity;
    if (next !== null) {
      checkedSyncItem(next);
      await options.workspace.validate(next).catch(refuseNewerFormat);
      await pauseAfterMany(next.files);
    }
    const dependencies = { key, title, initial, next, local: locals, accepted, absenceOf };
    const unmet = syncDependencyIssue(dependencies);
    if (unmet) {
      this.addIssues(unmet);
      return;
    }

    const isDownload = !sameSyncContent(next, initial);
    this.reportItem(isDownload ? "downloading" : "uploading", title);
    const published = plan.candidates.map(({ revision }) => revision);
    // An adoption is also how the author gets texts uploaded again that the storage has lost.
    const mustVerify = this.request.adoption !== undefined || this.isReportedDamaged(subject);
    const previous = mustVerify ? await remote.wholeRevisions(spaceId, published) : published;
    const baseline = await transferSyncItem({
      options,
      remote,
      metadata: this.metadata,
      key,
      initial,
      plan,
      previous,
      isAdoption: this.request.adoption !== undefined,
      spaceId,
      identity,
      signal: this.request.signal,
      applying: () => {
        state.progress = { ...state.progress, phase: "applying" };
        if (next === null) this.removedKeys.add(key);
      },
      track: (metadata) => {
        this.metadata = metadata;
      },
    });
    accepted.set(key, baseline);
    const { adoption } = this.request;
    const { upload, download } = subject.direction;
    this.counts.completed++;
    // To adopt the other side also publishes what this device has changed elsewhere in the item.
    const isNew = plan.candidates.every(({ item }) => !sameSyncContent(item, next));
    // What has changed nowhere was lost by the storage, and is uploaded again.
    const isUpload = adoption ? adoption.side === "local" || isNew : upload || !download;
    if (isUpload) this.counts.uploaded++;
    if (isDownload) this.counts.downloaded++;
  }

  /** Other keys go on, unless the failure left a write half done. */
  private async recordFailure(failure: unknown, { key, title, local }: Subject): Promise<void> {
    checkCancelled(this.request.signal);
    this.hasFailure = true;
    const unfinished = await unfinishedSyncWrite(this.options);
    const invalid = failure instanceof SyncItemValidationError ? failure : undefined;
    const message = (unfinished ?? invalid)?.message ?? syncErrorMessage(failure);
    const paths = invalid?.paths ?? [];
    this.addIssues(syncIssue({ key, title, reason: "failed", message, paths, local }));
    if (unfinished) throw unfinished;
  }

  private reportEnd(): void {
    const { completed, uploaded, downloaded } = this.counts;
    const summary = `已上传 ${uploaded} 项，已下载 ${downloaded} 项`;
    const open = this.state.issues.length;
    if (open > 0) this.report("partial", `${summary}，${open} 项未完成`);
    else this.report("complete", completed > 0 ? summary : "检查完成，没有需要传输的修改");
  }

  private reportItem(step: keyof typeof STEPS, title: string): void {
    this.report("transferring", `${STEPS[step]}：${title}`);
    this.state.progress = { ...this.state.progress, item: { step, title } };
  }

  private report(phase: SyncProgress["phase"], title: string): void {
    const { completed, total } = this.counts;
    this.state.progress = { phase, completed, total, title };
  }

  private async store(changes: Partial<SyncMetadata>): Promise<void> {
    const metadata = { ...this.metadata, ...changes };
    await this.options.metadata.write(metadata);
    this.metadata = metadata;
  }

  private isRequested(key: string): boolean {
    return this.request.adoption?.keys.includes(key) ?? true;
  }

  private hasIssue(key: string): boolean {
    return this.state.issues.some((issue) => issue.key === key);
  }

  private addIssues(...issues: readonly SyncIssue[]): null {
    this.state.issues = [...this.state.issues, ...issues];
    return null;
  }
}

/** A device publishes only what fits its own version of the app. Novels tell this themselves. */
function refuseNewerFormat(failure: unknown): never {
  if (!(failure instanceof SchemaValidationError)) throw failure;
  const message = "远端版本包含当前手机版本不支持的字段，请更新手机 App 后重试。";
  throw new SyncItemValidationError([], message, { cause: failure });
}

function hasChanged({ upload, download }: SyncItemDirection): boolean {
  return upload || download;
}

/** The packs of the versions that this device has still to take in. */
function packsStillNeeded(subjects: readonly Subject[], { baselines }: SyncMetadata) {
  const revisions = subjects.flatMap(({ key, candidates }) =>
    candidates.map(({ revision }) => revision).filter((one) => isNewTo(baselines[key], one)),
  );
  const references = revisions.flatMap(({ files }) => Object.values(files ?? {}));
  return new Set(references.map(({ pack }) => pack));
}
