// What the sync engine needs of the device and of the author's storage.
import type { TextEnd } from "@/domain/core/text/damaged-text";
import type { SyncItem } from "./item";
import type { SyncMetadata } from "./metadata";

/** The works, libraries, groups and models of this device, as sync items. */
export interface SyncWorkspace {
  /** Finishes an interrupted write, or throws `SyncPendingWriteError`. */
  recover(): Promise<void>;
  /** Comparisons are memoized by identity, so an unchanged item should be the same object. */
  list(): Promise<SyncInventory>;
  /** Throws when the item may not be written. */
  validate(item: SyncItem): Promise<void>;
  /** Writes `next`, or removes the item for null. Refuses unless it still has `expected`'s content. */
  apply(key: string, expected: SyncItem | null, next: SyncItem | null): Promise<void>;
  /** Gives a work that was made here another id, so that another device's can stand beside it. */
  separate(key: string): Promise<void>;
  readonly initialization: SyncInitialization;
}

export interface SyncInventory {
  readonly items: readonly SyncItem[];
  /** Everything that exists but can't take part: a key in neither list counts as deleted. */
  readonly issues: readonly SyncInventoryIssue[];
  /** By key. Without them, every text counts as the author's work. */
  readonly textNotes?: ReadonlyMap<string, SyncTextNotes>;
}

/** What the device remembers of an item's texts, by their paths, so that no damage passes for an edit. */
export interface SyncTextNotes {
  /** Emptied or made shorter on purpose, and left so. */
  readonly shortened: ReadonlySet<string>;
  /** How the texts ended that were typed over since the last sync. */
  readonly typedOver: ReadonlyMap<string, readonly TextEnd[]>;
  /** Call it when the texts have been compared, and are about to be the synced ones. */
  settled(): void;
}

export interface SyncInventoryIssue {
  readonly key: string;
  /** Null when it can't be read either. */
  readonly title: string | null;
  readonly message: string;
  /**
   * Whether files here are damaged or missing. To apply another version for an expected null then
   * brings back the structure and what is missing, and keeps the texts that are here.
   */
  readonly isDamaged?: boolean;
}

export interface SyncInitialization {
  inspect(): Promise<{ readonly fingerprint: string; readonly itemCount: number }>;
  /**
   * Replaces the works, libraries and groups together with the metadata, all or nothing, unless the
   * fingerprint has changed. Of the models, it writes those among the items, and leaves the others.
   */
  replace(
    items: readonly SyncItem[],
    metadata: SyncMetadata,
    fingerprint: string,
    signal: AbortSignal,
  ): Promise<void>;
}

export interface SyncMetadataStore {
  /** Null before the first write. Secrets are open. */
  read(): Promise<SyncMetadata | null>;
  write(metadata: SyncMetadata): Promise<void>;
}

/** The WebDAV password. */
export interface SyncCredentialStore {
  get(): Promise<string | null>;
  set(password: string): Promise<void>;
  delete(): Promise<void>;
}

/** Keeps synced API keys out of the metadata file. */
export interface SyncSecretSealer {
  /** Stores the text and returns its reference. */
  seal(text: string): Promise<string>;
  open(reference: string): Promise<string | null>;
}

/**
 * Packs of a download that isn't done yet, so that the next attempt needn't ask for them again. It
 * is a cache: the engine verifies what it reads, and goes on when a call fails.
 */
export interface SyncPackCache {
  read(hash: string): Promise<string | null>;
  write(hash: string, text: string): Promise<void>;
  /** Deletes every other pack. */
  retain(hashes: ReadonlySet<string>): Promise<void>;
}

/** Paths are relative to the sync folder. Every failure has a message for the author. */
export interface SyncTransport {
  /** Null when there is no such file. A character cut in half reads as U+FFFD. */
  get(path: string, signal?: AbortSignal): Promise<string | null>;
  put(path: string, text: string, signal?: AbortSignal): Promise<void>;
  /** Also makes the missing parents, and accepts a folder that exists. */
  mkdir(path: string, signal?: AbortSignal): Promise<void>;
  /** The names in the folder, in code-unit order; none when there is no such folder. */
  list(path: string, signal?: AbortSignal): Promise<readonly string[]>;
  remove(path: string, signal?: AbortSignal): Promise<void>;
  /** Throws unless the sync folder can be made, listed, written and read. */
  test(signal?: AbortSignal): Promise<void>;
}

export interface SyncRuntime {
  /** A random UUID. */
  id(): string;
  /** An ISO time. */
  now(): string;
  /** SHA-256 in script, for short texts. */
  hash(text: string): string;
  /** The same hash from the device, for files, packs and commits. */
  hashNatively(text: string): Promise<string>;
}
