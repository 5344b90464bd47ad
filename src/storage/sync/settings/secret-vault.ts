import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import type { SecretStore } from "@/platform/platform";
import { failWith } from "@/storage/api-keys/key-store";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { jsonIn } from "@/storage/files/validated-json";

const ENTRY_PREFIX = "quillmere.device-sync.secret.v1.";
/** The secure store cannot list its entries, so their references are kept in one more. */
const INDEX_ENTRY = "quillmere.device-sync.secret-index.v1";

/** Keeps synced API keys in the secure store, so that the sync metadata holds only their digests. */
export class SyncSecretVault {
  private readonly queue = new ProjectOperationQueue();
  /** The index, once it is loaded. */
  private known: ReadonlySet<string> | null = null;
  /** The texts that were sealed or opened, by reference. Every write of the metadata seals them all. */
  private readonly stored = new Map<string, string>();

  constructor(private readonly secrets: SecretStore) {}

  seal(text: string): Promise<string> {
    return this.withLock(async () => {
      const reference = referenceOf(text);
      const index = await this.loadIndex();
      if (this.stored.get(reference) === text && index.has(reference)) return reference;
      await this.secrets.set(ENTRY_PREFIX + reference, text);
      this.stored.set(reference, text);
      if (!index.has(reference)) await this.storeIndex(new Set([...index, reference]));
      return reference;
    }).catch(failWith("无法把同步的 API Key 保存到系统安全区。"));
  }

  open(reference: string): Promise<string | null> {
    return this.withLock(async () => {
      if (!isReference(reference)) return null;
      const held = this.stored.get(reference);
      if (held !== undefined) return held;
      const text = await this.secrets.get(ENTRY_PREFIX + reference);
      if (text === null || referenceOf(text) !== reference) return null;
      this.stored.set(reference, text);
      return text;
    }).catch(failWith("无法读取系统安全区中已同步的 API Key。"));
  }

  /** Deletes all other entries. One that cannot be deleted stays in the index for the next time. */
  retain(references: ReadonlySet<string>): Promise<void> {
    return this.withLock(async () => {
      const index = await this.loadIndex();
      const next = new Set(references);
      for (const reference of index) {
        if (references.has(reference)) continue;
        this.stored.delete(reference);
        await this.secrets.delete(ENTRY_PREFIX + reference).catch(() => next.add(reference));
      }
      const isSame = next.size === index.size && [...next].every((each) => index.has(each));
      if (!isSame) await this.storeIndex(next);
    });
  }

  private async loadIndex(): Promise<ReadonlySet<string>> {
    if (this.known !== null) return this.known;
    const listed = jsonIn((await this.secrets.get(INDEX_ENTRY)) ?? "");
    this.known = new Set(Array.isArray(listed) ? listed.filter(isReference) : []);
    return this.known;
  }

  private async storeIndex(references: ReadonlySet<string>): Promise<void> {
    await this.secrets.set(INDEX_ENTRY, JSON.stringify([...references].sort()));
    this.known = references;
  }

  private withLock<T>(task: () => Promise<T>): Promise<T> {
    return this.queue.enqueue(INDEX_ENTRY, task);
  }
}

function referenceOf(text: string): string {
  return sha256Hex(utf8Encode(text));
}

function isReference(value: unknown): value is string {
  return typeof value === "string" && /^[0-9a-f]{64}$/.test(value);
}
