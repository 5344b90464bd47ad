import assert from "node:assert";
import { workspaceSelectionIsReadOnly } from "@/application/workspace/document-selection";
import { isRead } from "@/domain/conversation/conversation";
import { conversationSessions } from "@/domain/conversation/sessions";
import { sameSyncContent } from "@/domain/sync/content";
import { type SyncItem, syncKey } from "@/domain/sync/item";
import type { SyncMetadata } from "@/domain/sync/metadata";
import { memoryPlatform } from "@/platform/memory/platform";
import type { HttpFetch } from "@/platform/platform";
import { EVERY_SESSION } from "@/storage/conversations/file-store";
import { SecureKeyStore } from "@/storage/models/key-store";
import { createMobileModelSync, withModelConfigSync } from "@/storage/sync/models";
import { MobileSyncMetadataStore } from "@/storage/sync/settings/metadata-store";
import { SyncSecretVault } from "@/storage/sync/settings/secret-vault";
import { type FaultPlan, FaultyDevice } from "../../disk/faulty-device";
import type { Dice } from "../../walk/dice";
import { INSTANT_DIGESTS, startOnCopy, wordsIn } from "../../walk/inspection";
import { seededRandom } from "../../walk/walker";
import { SyncApp } from "../apps";
import type { MemoryWebDav, RequestFault } from "./storage";

/** Runs before each request, which waits for it, and says what goes wrong with the request. */
export type NetworkPlan = (method: string, url: string) => Promise<RequestFault | undefined>;

export const GOOD_NETWORK: NetworkPlan = async () => undefined;

/** One of the author's phones, and what a start after a power cut last found on it. */
export class SimulatedDevice {
  app: SyncApp<MemoryWebDav>;
  network = GOOD_NETWORK;
  items: ReadonlyMap<string, SyncItem> = new Map();
  /** By the key of a work and the id of a session in it: the words that were said there. */
  chats: ReadonlyMap<string, readonly string[]> = new Map();
  metadata: SyncMetadata | null = null;
  /** Taken by the editor of this run of the app while one of its requests waited. */
  typedDuringRequests: string[] = [];
  /** By key: the words that sync took away, and the item that it left in their place. */
  private readonly replaced = new Map<string, { words: string[]; by: SyncItem | null }>();
  /** The words that a sync or a restore took away before they were ever uploaded. */
  private readonly neverUploaded = new Set<string>();

  constructor(
    readonly name: string,
    private readonly storage: MemoryWebDav,
    private readonly dice: Dice,
  ) {
    this.app = this.launch(new FaultyDevice());
  }

  get state() {
    return this.app.state;
  }

  get isDead(): boolean {
    return this.app.device.isDead;
  }

  get shownText(): string {
    const { libraryWorkspace, libraryDraft, document } = this.state;
    return libraryWorkspace ? libraryDraft : document;
  }

  get isReadOnly(): boolean {
    const { libraryWorkspace, workspaceTrees, activeDocument } = this.state;
    if (libraryWorkspace) return libraryWorkspace.document.readOnly;
    return workspaceSelectionIsReadOnly(workspaceTrees, activeDocument);
  }

  get words(): ReadonlySet<string> {
    return new Set([...this.items.values()].flatMap(wordsOf));
  }

  get saidWords(): ReadonlySet<string> {
    return new Set([...this.chats.values()].flat());
  }

  setFaults(faults: FaultPlan): void {
    this.app.device.faults = faults;
  }

  /** Kills the app in this instant, unless it is dead, and starts it under the same faults. */
  async restart(): Promise<void> {
    const { faults } = this.app.device;
    this.app = this.launch(this.app.device.restarted());
    this.setFaults(faults);
    await this.unlessKilled(this.app.start());
  }

  /** A new phone takes this one's place. It gets the other's files, but not its secrets. */
  async becomeCopyOf(other: SimulatedDevice): Promise<void> {
    this.app.device.restarted(); // ends the old app
    const disk = other.app.device.disk.afterPowerCut();
    disk.secrets.clear();
    this.app = await this.launch(new FaultyDevice(disk)).start();
    const { config: old } = await this.app.request({ operation: "status" });
    assert(old);
    const config = { ...old, deviceName: this.name };
    const { password } = this.storage;
    await this.app.state.deviceSyncRequest({ operation: "connect", config, password });
    await this.app.request({ operation: "join", spaceId: config.spaceId });
    this.items = new Map();
    this.chats = new Map();
    this.forgetHistory();
  }

  /** Undefined when the app is killed before the task ends. */
  unlessKilled<T>(task: Promise<T>): Promise<T | undefined> {
    return Promise.race([task, this.app.device.death.then(() => undefined)]);
  }

  /**
   * Reads a copy of the disk, and returns the words that have gone since the last look. Unless the
   * author deleted them here, they must be in the history for as long as their item stays as it is.
   */
  async look(isDeleting = false): Promise<readonly string[]> {
    const { items: before, saidWords: saidBefore } = this;
    await this.readDisk();
    const { words } = this;
    const gone = [...before].flatMap(([key, item]) => {
      const missing = wordsOf(item).filter((word) => !words.has(word));
      const by = this.items.get(key) ?? null;
      if (!sameSyncContent(item, by)) this.replaced.set(key, { words: missing, by });
      if (isDeleting && missing.length > 0) this.replaced.delete(key);
      for (const word of missing) {
        if (isDeleting) this.neverUploaded.delete(word);
        else this.neverUploaded.add(word);
      }
      return missing;
    });
    const history = this.metadata?.history ?? [];
    const restorable = new Set(history.flatMap(({ item }) => (item ? wordsOf(item) : [])));
    for (const [key, { words: missing, by }] of this.replaced) {
      if (!sameSyncContent(by, this.items.get(key) ?? null)) this.replaced.delete(key);
      else {
        const lost = missing.filter((word) => !restorable.has(word));
        assert.deepEqual(lost, [], `${this.name} has no history of ${lost} in ${key}.`);
      }
    }
    const { words: uploaded } = this.storage;
    const only = [...this.neverUploaded].filter((word) => !uploaded.has(word) && !words.has(word));
    const lost = only.filter((word) => !restorable.has(word));
    assert.deepEqual(lost, [], `${this.name} had the only copy of ${lost}, and dropped it.`);
    return [...gone, ...[...saidBefore].filter((word) => !this.saidWords.has(word))];
  }

  /** An initialisation empties the history, as its preview says. */
  forgetHistory(): void {
    this.replaced.clear();
    this.neverUploaded.clear();
  }

  private async readDisk(): Promise<void> {
    const { disk } = this.app.device;
    const { deviceSyncWorkspace, conversations, files, legacy } = await startOnCopy(disk);
    const models = createMobileModelSync({
      settings: legacy,
      keys: new SecureKeyStore(memoryPlatform({ disk }).secrets),
      wasSynced: async () => true,
    });
    const { items, issues } = await withModelConfigSync(deviceSyncWorkspace, models).list();
    assert.deepEqual(issues, [], `${this.name} has a work that cannot be read.`);
    this.items = new Map(items.map((item) => [syncKey(item), item]));
    const chats = new Map<string, readonly string[]>();
    for (const key of this.items.keys()) {
      const target = await deviceSyncWorkspace.conversationTarget(key);
      if (!target) continue;
      const { workspaceType, projectId } = target;
      const read = conversations.readForSync(workspaceType, projectId, EVERY_SESSION);
      for (const session of conversationSessions((await read).conversation)) {
        assert(isRead(session));
        const { id, messages } = session;
        chats.set(
          `${key} ${id}`,
          messages.map(({ content }) => content),
        );
      }
    }
    this.chats = chats;
    const vault = new SyncSecretVault(memoryPlatform({ disk }).secrets);
    this.metadata = await new MobileSyncMetadataStore(files, vault).read();
  }

  private launch(device: FaultyDevice): SyncApp<MemoryWebDav> {
    this.typedDuringRequests = [];
    const fetch: HttpFetch = async (url, request = {}) => {
      const fault = device.isDead ? undefined : await this.network(request.method ?? "GET", url);
      return device.isDead ? new Promise(() => {}) : this.storage.answer(url, request, fault);
    };
    const random = seededRandom(this.dice);
    return new SyncApp(this.storage, device, { fetch, random, digests: INSTANT_DIGESTS });
  }
}

export function wordsOf({ files }: SyncItem): readonly string[] {
  return Object.values(files).flatMap(wordsIn);
}
