import { parse } from "@/domain/core/schema";
import { stableSyncJsonSteps } from "@/domain/sync/canonical-json";
import type { SyncBaseline } from "@/domain/sync/metadata";
import type { SyncPackCache, SyncRuntime, SyncTransport } from "@/domain/sync/ports";
import { type SyncFileRef, type SyncPack, syncPackSchema } from "@/domain/sync/remote-records";
import { inSlices, pauseInLoop } from "@/storage/files/slices";
import { packFolder, packPath } from "./layout";

/** In UTF-16 units. A longer text is a pack of its own. */
const PACK_LENGTH = 512_000;

/** The storage answered, but not with what was published. Failures of the transport are not this. */
export class DamagedSyncContentError extends Error {
  override readonly name = "DamagedSyncContentError";

  /** Runs a check of remote data, and throws its failure as this kind. */
  static unless<T>(check: () => T): T {
    try {
      return check();
    } catch (cause) {
      throw new DamagedSyncContentError(cause instanceof Error ? cause.message : "", { cause });
    }
  }
}

/** The texts in a space's packs. It lives for one operation, and remembers all that passes. */
export class RemoteContents {
  private readonly packs = new Map<string, SyncPack["files"]>();
  private readonly textsByHash = new Map<string, string>();
  private readonly hashesByText = new Map<string, string>();

  constructor(
    private readonly transport: SyncTransport,
    private readonly runtime: SyncRuntime,
    private readonly signal: AbortSignal | undefined,
  ) {}

  /** Spares downloading and hashing the texts that this device has synced before. */
  async reuse({ revision, item }: SyncBaseline): Promise<void> {
    for (const [position, [path, { hash }]] of Object.entries(revision.files ?? {}).entries()) {
      await pauseInLoop(position);
      const text = item?.files[path];
      if (text !== undefined) this.remember(hash, text);
    }
  }

  async hashOf(text: string): Promise<string> {
    const known = this.hashesByText.get(text);
    if (known !== undefined) return known;
    const hash = await this.runtime.hashNatively(text);
    this.hashesByText.set(text, hash);
    return hash;
  }

  /** With a cache, packs are looked for there first, and kept there once they are verified. */
  async read(spaceId: string, { hash, pack }: SyncFileRef, cache?: SyncPackCache): Promise<string> {
    const known = this.textsByHash.get(hash);
    if (known !== undefined) return known;
    const text = (this.packs.get(pack) ?? (await this.readPack(spaceId, pack, cache)))[hash];
    if (text === undefined || (await this.runtime.hashNatively(text)) !== hash) {
      throw new DamagedSyncContentError("同步文件校验失败。");
    }
    this.remember(hash, text);
    return text;
  }

  /** Those of the packs that the storage has lost or damaged. */
  async damagedPacks(spaceId: string, packs: ReadonlySet<string>): Promise<ReadonlySet<string>> {
    const damaged = new Set<string>();
    for (const pack of packs) {
      if (this.packs.has(pack)) continue;
      await this.readPack(spaceId, pack, undefined).catch((failure: unknown) => {
        if (!(failure instanceof DamagedSyncContentError)) throw failure;
        damaged.add(pack);
      });
    }
    return damaged;
  }

  /** Uploads the texts that have no reference yet, and returns the references of all by hash. */
  async upload(
    spaceId: string,
    texts: readonly string[],
    known: ReadonlyMap<string, SyncFileRef>,
    onProgress?: (textsDone: number) => void,
  ): Promise<Map<string, SyncFileRef>> {
    const references = new Map(known);
    let batch = new Map<string, string>();
    let length = 0;
    const flush = async () => {
      if (batch.size === 0) return;
      const pack = await this.writePack(spaceId, Object.fromEntries(batch));
      for (const hash of batch.keys()) references.set(hash, { hash, pack });
      batch = new Map();
      length = 0;
    };
    for (const [position, text] of texts.entries()) {
      await pauseInLoop(position);
      const hash = await this.hashOf(text);
      if (references.has(hash) || batch.has(hash)) continue;
      if (length + text.length > PACK_LENGTH) {
        await flush();
        onProgress?.(position);
      }
      batch.set(hash, text);
      length += text.length;
    }
    await flush();
    return references;
  }

  private remember(hash: string, text: string): void {
    this.textsByHash.set(hash, text);
    this.hashesByText.set(text, hash);
  }

  private async readPack(spaceId: string, pack: string, cache: SyncPackCache | undefined) {
    const cached = await this.verified(await cache?.read(pack).catch(withoutCache), pack);
    const text =
      cached ??
      (await this.verified(await this.transport.get(packPath(spaceId, pack), this.signal), pack));
    if (text === null) throw new DamagedSyncContentError("同步内容不完整或校验失败。");
    const { files } = DamagedSyncContentError.unless(() => parse(syncPackSchema, JSON.parse(text)));
    this.packs.set(pack, files);
    // An API key is never written to this device's files.
    if (cached === null && !text.includes("quillmere.model-secret")) {
      await cache?.write(pack, text).catch(withoutCache);
    }
    return files;
  }

  private async verified(text: string | null | undefined, hash: string): Promise<string | null> {
    return text && (await this.runtime.hashNatively(text)) === hash ? text : null;
  }

  private async writePack(spaceId: string, files: SyncPack["files"]): Promise<string> {
    const { transport, signal } = this;
    const text = await inSlices(stableSyncJsonSteps({ schemaVersion: 1, files }));
    const pack = await this.runtime.hashNatively(text);
    const path = packPath(spaceId, pack);
    // Named by its content, so anything else under its name is damaged or cut off.
    if ((await transport.get(path, signal)) !== text) {
      await transport.mkdir(packFolder(spaceId, pack), signal);
      await transport.put(path, text, signal);
      if ((await transport.get(path, signal)) !== text) throw new Error("上传内容读回校验失败。");
    }
    this.packs.set(pack, files);
    return pack;
  }
}

/** The cache only saves requests: a download works without it, also on a full device. */
export function withoutCache(): null {
  return null;
}
