import { QuillmereError } from "@/domain/core/app-error";
import { isRecord } from "@/domain/core/is-record";
import { grouped } from "@/domain/core/lists/grouped";
import { parse, type Schema, safeParse } from "@/domain/core/schema";
import { stableSyncJson, stableSyncJsonSteps, syncEqual } from "@/domain/sync/canonical-json";
import { clockIncludes, type SyncClock } from "@/domain/sync/clock";
import { type SyncItem, syncIdSchema, syncKey } from "@/domain/sync/item";
import { checkedSyncItem } from "@/domain/sync/item-checks";
import type { SyncBaseline } from "@/domain/sync/metadata";
import type { SyncPackCache, SyncRuntime, SyncTransport } from "@/domain/sync/ports";
import {
  type SyncCommit,
  type SyncDeviceCommit,
  type SyncFileRef,
  type SyncRevision,
  type SyncSpace,
  syncCommitSchema,
  syncHeadSchema,
  syncRevisionSchema,
  syncSpaceSchema,
} from "@/domain/sync/remote-records";
import { inSlices, pauseAfterMany, pauseInLoop } from "@/storage/files/slices";
import { DamagedSyncContentError, RemoteContents } from "./contents";
import {
  COMMIT_FILE_NAME,
  COMMIT_GROUP_NAME,
  commitGroup,
  commitPath,
  deviceFolder,
  devicesFolder,
  parseCommitFileName,
  SPACES_FOLDER,
  spaceFolder,
} from "./layout";

const STRANGE_COMMIT =
  "有设备的同步记录无法识别，可能来自较新的版本。本次未改动任何内容，请更新本机的应用后重试。";

export type SyncIdentity = Pick<SyncItem, "kind" | "id" | "title">;

/**
 * The remote sync folder, for one operation. Devices need no lock: each writes only below its own
 * folder, and packs are named by their hash. All that is read is verified against a hash.
 */
export class SyncRemote {
  private readonly contents: RemoteContents;
  private readonly reused = new Map<string, SyncBaseline>();
  private fileProgress: (filesCompleted: number, filesTotal: number) => void = () => {};

  constructor(
    readonly transport: SyncTransport,
    readonly runtime: SyncRuntime,
    readonly signal?: AbortSignal,
    private readonly packCache?: SyncPackCache,
  ) {
    this.contents = new RemoteContents(transport, runtime, signal);
  }

  setFileProgress(report: (filesCompleted: number, filesTotal: number) => void): void {
    this.fileProgress = report;
  }

  /** The texts of these baselines are neither downloaded nor hashed again. */
  async reuseItems(baselines: readonly SyncBaseline[]): Promise<void> {
    for (const baseline of baselines) {
      await this.contents.reuse(baseline);
      this.reused.set(syncKey(baseline.revision), baseline);
    }
  }

  async spaces(): Promise<readonly SyncSpace[]> {
    await this.transport.mkdir(SPACES_FOLDER, this.signal);
    const spaces: SyncSpace[] = [];
    for (const id of await this.listIds(SPACES_FOLDER)) {
      const text = await this.transport.get(`${spaceFolder(id)}/space.json`, this.signal);
      if (text === null || isCutOffSpace(text)) continue;
      const space = parse(syncSpaceSchema, JSON.parse(text));
      if (space.id !== id) throw new Error("同步空间身份不一致。");
      const commits = (await this.devices(id)).map(({ commit }) => commit);
      const times = commits.map(({ createdAt }) => createdAt).sort();
      const lastUpdatedAt = times.at(-1) ?? space.createdAt;
      spaces.push({ ...space, itemCount: countLiveItems(commits), lastUpdatedAt });
    }
    return spaces;
  }

  async createSpace(name: string): Promise<SyncSpace> {
    const { transport, runtime, signal } = this;
    const fields = { schemaVersion: 1, id: runtime.id(), name, createdAt: runtime.now() };
    const space = parse(syncSpaceSchema, fields);
    await transport.mkdir(spaceFolder(space.id), signal);
    await transport.put(`${spaceFolder(space.id)}/space.json`, stableSyncJson(space), signal);
    return space;
  }

  /** No device can find, or join, what is uploaded into a space whose record is gone. */
  async assertSpaceExists(spaceId: string): Promise<void> {
    const text = await this.transport.get(`${spaceFolder(spaceId)}/space.json`, this.signal);
    if (text !== null) return;
    const advice = "请在“连接设置”中重新连接，再建立或加入一个空间。";
    throw new QuillmereError(
      "configuration",
      `网盘上已没有这个同步空间，本机内容未受影响。${advice}`,
    );
  }

  /** The latest commit of every device. One that is among `known` isn't downloaded again. */
  async devices(
    spaceId: string,
    known: readonly SyncDeviceCommit[] = [],
  ): Promise<readonly SyncDeviceCommit[]> {
    const devices: SyncDeviceCommit[] = [];
    for (const deviceId of await this.listIds(devicesFolder(parse(syncIdSchema, spaceId)))) {
      const latest = await this.latestCommit(spaceId, deviceId, known);
      if (latest !== null) devices.push(latest);
    }
    return devices;
  }

  readContent(spaceId: string, reference: SyncFileRef): Promise<string> {
    return this.contents.read(spaceId, reference);
  }

  /** Those of the packs that the storage has lost or damaged. */
  damagedPacks(spaceId: string, packs: ReadonlySet<string>): Promise<ReadonlySet<string>> {
    return this.contents.damagedPacks(spaceId, packs);
  }

  /** The revisions whose texts are all on the storage. */
  async wholeRevisions(
    spaceId: string,
    revisions: readonly SyncRevision[],
  ): Promise<readonly SyncRevision[]> {
    const packsOf = ({ files }: SyncRevision) => Object.values(files ?? {}).map(({ pack }) => pack);
    const packs = new Set(revisions.flatMap(packsOf));
    const damaged = await this.contents.damagedPacks(spaceId, packs);
    return revisions.filter((revision) => !packsOf(revision).some((pack) => damaged.has(pack)));
  }

  /** Null for a deletion. Bad data is a `DamagedSyncContentError`. */
  async item(spaceId: string, revision: SyncRevision): Promise<SyncItem | null> {
    if (revision.files === null) return null;
    const references = Object.entries(revision.files);
    const known = this.reused.get(syncKey(revision));
    // A baseline lacks a model's key that the secure store has lost.
    const isWhole = known?.item && Object.keys(known.item.files).length === references.length;
    if (isWhole && syncEqual(known.revision, revision)) return known.item;
    const files: Record<string, string> = {};
    this.fileProgress(0, references.length);
    for (const [position, [path, reference]] of references.entries()) {
      files[path] = await this.contents.read(spaceId, reference, this.packCache);
      this.fileProgress(position + 1, references.length);
      await pauseInLoop(position);
    }
    const { kind, id, title } = revision;
    await pauseAfterMany(files);
    return DamagedSyncContentError.unless(() => checkedSyncItem({ kind, id, title, files }));
  }

  /** Describes the item under the clock, and uploads the texts that no previous revision has. */
  async revision(
    spaceId: string,
    item: SyncItem | null,
    identity: SyncIdentity,
    clock: SyncClock,
    previous: readonly SyncRevision[],
  ): Promise<SyncRevision> {
    const { kind, id, title } = item ?? identity;
    const files = item && (await this.uploadFiles(spaceId, item, previous));
    await pauseAfterMany(files ?? {});
    const revision = parse(syncRevisionSchema, { kind, id, title, clock, files });
    await pauseAfterMany(files ?? {});
    return revision;
  }

  /** Returns references by content hash: the known ones, and one for each text. */
  uploadContents(
    spaceId: string,
    texts: readonly string[],
    known: ReadonlyMap<string, SyncFileRef> = new Map(),
  ): Promise<Map<string, SyncFileRef>> {
    return this.contents.upload(spaceId, texts, known);
  }

  /** Hashes a text once in an operation, and never one that was read or reused. */
  hashOf(text: string): Promise<string> {
    return this.contents.hashOf(text);
  }

  async publish(commit: SyncCommit): Promise<string> {
    const { spaceId, deviceId } = commit;
    return this.writeCommit(deviceFolder(spaceId, deviceId), parse(syncCommitSchema, commit));
  }

  /** Writes a checked commit, of works or of conversations, and then the head. Returns its hash. */
  async writeCommit(folder: string, commit: { readonly sequence: number }): Promise<string> {
    const { transport, signal } = this;
    const { sequence } = commit;
    const text = await inSlices(stableSyncJsonSteps(commit));
    const hash = await this.runtime.hashNatively(text);
    const path = commitPath(folder, sequence, hash);
    await transport.mkdir(`${folder}/commits/${commitGroup(sequence)}`, signal);
    await transport.put(path, text, signal);
    if ((await transport.get(path, signal)) !== text) throw new Error("同步提交读回校验失败。");
    // The commit point: until the head is written, other devices see the previous commit.
    const head = stableSyncJson({ schemaVersion: 1, hash, sequence });
    await transport.put(`${folder}/head.json`, head, signal);
    return hash;
  }

  /** The names in a folder that are sync ids. Nothing else ever becomes part of a path. */
  async listIds(folder: string): Promise<readonly string[]> {
    const names = await this.transport.list(folder, this.signal);
    return names.filter((name) => safeParse(syncIdSchema, name).success);
  }

  private async latestCommit(
    spaceId: string,
    deviceId: string,
    known: readonly SyncDeviceCommit[],
  ): Promise<SyncDeviceCommit | null> {
    const folder = deviceFolder(spaceId, deviceId);
    const headText = await this.transport.get(`${folder}/head.json`, this.signal);
    const head = headText === null ? null : parseRemoteRecord(syncHeadSchema, headText);
    let isStrange = false;
    const read = async ({ sequence, hash }: { sequence: number; hash: string }) => {
      const text = await this.transport.get(commitPath(folder, sequence, hash), this.signal);
      if (!text || (await this.runtime.hashNatively(text)) !== hash) return null;
      const commit = parseCommit(text);
      if (commit && isCommitAt(commit, spaceId, deviceId, sequence)) return { hash, commit };
      isStrange = true;
      return null;
    };
    if (head !== null) {
      const { hash, sequence } = head;
      const named =
        known.find((k) => k.hash === hash && isCommitAt(k.commit, spaceId, deviceId, sequence)) ??
        (await read(head));
      if (named !== null) return named;
    }
    for (const name of await this.newestCommitFiles(folder)) {
      const found = await read(parseCommitFileName(name));
      if (found !== null) return found;
    }
    // The device publishes again what the storage has cut off, lost or damaged. To fail would stop
    // every device until then, and that one for good. A whole commit may come from a newer version.
    if (isStrange) throw new QuillmereError("protocol", STRANGE_COMMIT);
    return null;
  }

  /** The commit files of the newest group that has any, newest first. */
  private async newestCommitFiles(folder: string): Promise<readonly string[]> {
    const newestFirst = async (path: string, pattern: RegExp) => {
      const names = await this.transport.list(path, this.signal);
      return names
        .filter((name) => pattern.test(name))
        .sort()
        .reverse();
    };
    for (const group of await newestFirst(`${folder}/commits`, COMMIT_GROUP_NAME)) {
      const names = await newestFirst(`${folder}/commits/${group}`, COMMIT_FILE_NAME);
      if (names.length > 0) return names;
    }
    return [];
  }

  private async uploadFiles(spaceId: string, item: SyncItem, previous: readonly SyncRevision[]) {
    const known = new Map<string, SyncFileRef>();
    for (const reference of previous.flatMap(({ files }) => Object.values(files ?? {}))) {
      known.set(reference.hash, reference);
    }
    const texts = Object.values(item.files);
    const report = (done: number) => this.fileProgress(done, texts.length);
    report(0);
    const references = await this.contents.upload(spaceId, texts, known, report);
    const files: Record<string, SyncFileRef> = {};
    for (const [position, [path, text]] of Object.entries(item.files).entries()) {
      await pauseInLoop(position);
      const reference = references.get(await this.hashOf(text));
      if (reference === undefined) throw new Error("缺少文件上传记录。");
      files[path] = reference;
    }
    report(texts.length);
    return files;
  }
}

/** Null when the text is no JSON. */
function parseRemoteJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/** Null when the text isn't such a record. */
export function parseRemoteRecord<T>(schema: Schema<T>, text: string): T | null {
  const result = safeParse(schema, parseRemoteJson(text));
  return result.success ? result.output : null;
}

/** Leaves out single revisions that are no such records: the other works must go on. */
function parseCommit(text: string): SyncCommit | null {
  const record = parseRemoteJson(text);
  if (!isRecord(record) || !isRecord(record.items)) return null;
  const items = Object.entries(record.items).filter(([key, revision]) => {
    const result = safeParse(syncRevisionSchema, revision);
    return result.success && syncKey(result.output) === key;
  });
  const result = safeParse(syncCommitSchema, { ...record, items: Object.fromEntries(items) });
  return result.success ? result.output : null;
}

/** What a cut upload leaves of a space's record. Nobody joined that space, and it hides no other. */
function isCutOffSpace(text: string): boolean {
  const start = '{"createdAt":"';
  return start.startsWith(text.slice(0, start.length)) && parseRemoteJson(text) === null;
}

function isCommitAt(commit: SyncCommit, spaceId: string, deviceId: string, sequence: number) {
  return commit.spaceId === spaceId && commit.deviceId === deviceId && commit.sequence === sequence;
}

/** Counts the items that have a revision which no device has deleted since. */
function countLiveItems(commits: readonly SyncCommit[]): number {
  const revisions = commits.flatMap(({ items }) => Object.values(items));
  return [...grouped(revisions, syncKey).values()].filter((versions) => {
    const deletions = versions.filter(({ files }) => files === null);
    return versions.some(
      ({ files, clock }) =>
        files !== null && !deletions.some((deletion) => clockIncludes(deletion.clock, clock)),
    );
  }).length;
}
