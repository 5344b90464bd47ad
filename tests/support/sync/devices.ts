// Devices whose sync engine is real, over a storage and workspaces in memory.
import { createHash, randomUUID } from "node:crypto";
import { parse } from "@/domain/core/schema";
import type { SyncConfig } from "@/domain/sync/config";
import { sameSyncContent } from "@/domain/sync/content";
import { checkCancelled } from "@/domain/sync/errors";
import { type SyncItem, type SyncKind, syncKey } from "@/domain/sync/item";
import { type SyncMetadata, syncMetadataSchema } from "@/domain/sync/metadata";
import type { SyncInventoryIssue, SyncRuntime, SyncTransport } from "@/domain/sync/ports";
import type { SyncAdoption, SyncDirection } from "@/domain/sync/requests";
import type { ConversationSync } from "@/services/sync/conversation-port";
import type { SyncEngineOptions } from "@/services/sync/options";
import { DeviceSyncService } from "@/services/sync/service";

export interface StorageRequest {
  readonly method: keyof SyncTransport;
  readonly path: string;
  readonly text?: string;
}

/** The author's storage. Like a real server, it refuses a file whose folder is missing. */
export class MemorySyncStorage implements SyncTransport {
  readonly files = new Map<string, string>();
  readonly folders = new Set<string>();
  requests: StorageRequest[] = [];
  /** Runs before each request, and fails it by throwing. */
  before: (request: StorageRequest) => void | Promise<void> = () => {};

  async get(path: string, signal?: AbortSignal) {
    await this.admit({ method: "get", path }, signal);
    return this.files.get(path) ?? null;
  }

  async put(path: string, text: string, signal?: AbortSignal) {
    await this.admit({ method: "put", path, text }, signal);
    if (!this.folders.has(path.slice(0, path.lastIndexOf("/")))) throw new Error("No such folder.");
    this.files.set(path, text);
  }

  async mkdir(path: string, signal?: AbortSignal) {
    await this.admit({ method: "mkdir", path }, signal);
    const names = path.split("/");
    for (const depth of names.keys()) this.folders.add(names.slice(0, depth + 1).join("/"));
  }

  async list(path: string, signal?: AbortSignal) {
    await this.admit({ method: "list", path }, signal);
    const below = [...this.folders, ...this.files.keys()].filter((p) => p.startsWith(`${path}/`));
    return [...new Set(below.map((p) => p.slice(path.length + 1).split("/")[0] ?? ""))].sort();
  }

  async remove(path: string, signal?: AbortSignal) {
    await this.admit({ method: "remove", path }, signal);
    this.files.delete(path);
  }

  test(signal?: AbortSignal) {
    return this.admit({ method: "test", path: "" }, signal);
  }

  /** The paths of the files that match. */
  paths(pattern: RegExp): string[] {
    return [...this.files.keys()].filter((path) => pattern.test(path));
  }

  /** The paths of the requests so far that match. */
  requested(method: StorageRequest["method"], pattern = /^/): string[] {
    return this.requests.flatMap((r) =>
      r.method === method && pattern.test(r.path) ? r.path : [],
    );
  }

  private async admit(request: StorageRequest, signal: AbortSignal | undefined) {
    await this.before(request);
    checkCancelled(signal);
    this.requests.push(request);
  }
}

export function hashOf(text: string): string {
  return createHash("sha256").update(text).digest("hex");
}

export const TEST_SYNC_RUNTIME: SyncRuntime = {
  id: randomUUID,
  now: () => new Date().toISOString(),
  hash: hashOf,
  hashNatively: async (text) => hashOf(text),
};

export function syncConfig(changes: Partial<SyncConfig> = {}): SyncConfig {
  return {
    schemaVersion: 1,
    provider: "webdav",
    endpoint: "https://dav.example.com/dav/",
    username: "author",
    directory: "QuillmereSync",
    spaceId: null,
    deviceName: "手机",
    excludedKeys: [],
    ...changes,
  };
}

/** An item whose id is also its title. */
export function syncItem(
  kind: SyncKind,
  id: string,
  files: SyncItem["files"] = {},
  manifest: object = {},
): SyncItem {
  return { kind, id, title: id, files: { "quillmere.json": JSON.stringify(manifest), ...files } };
}

export class SyncDevice {
  readonly items = new Map<string, SyncItem>();
  readonly unreadable: SyncInventoryIssue[] = [];
  readonly packs = new Map<string, string>();
  /** Works whose conversation state was dropped. */
  readonly forgottenWorks: string[] = [];
  metadata: SyncMetadata | null = null;
  password: string | null = null;
  time = Date.parse("2030-01-01T00:00:00Z");
  hashedTexts: string[] = [];
  readonly options: SyncEngineOptions;
  service: DeviceSyncService;

  constructor(
    readonly name: string,
    storage: MemorySyncStorage,
  ) {
    this.options = this.optionsFor(storage);
    this.service = this.restart();
  }

  restart(): DeviceSyncService {
    this.service = new DeviceSyncService(this.options, withoutConversations(this.forgottenWorks));
    return this.service;
  }

  /** Connects and joins the storage's space, which the first device creates. */
  async join(): Promise<this> {
    const spaces = await this.service.connect(syncConfig({ deviceName: this.name }), "secret");
    await this.service.join(spaces[0]?.id ?? null);
    return this;
  }

  add(...items: readonly SyncItem[]): void {
    for (const item of items) this.items.set(syncKey(item), item);
  }

  /** Changes one file, or removes it for null. */
  write(key: string, path: string, text: string | null): void {
    const item = this.items.get(key);
    if (item === undefined) throw new Error(`${this.name} has no ${key}.`);
    const { [path]: _, ...others } = item.files;
    this.add({ ...item, files: text === null ? others : { ...item.files, [path]: text } });
  }

  read(key: string, path: string): string | undefined {
    return this.items.get(key)?.files[path];
  }

  sync(direction: SyncDirection = "both") {
    return this.service.sync([], true, direction);
  }

  adopt(side: SyncAdoption["side"], ...keys: string[]) {
    return this.service.sync([], true, "both", { side, keys });
  }

  private optionsFor(storage: MemorySyncStorage): SyncEngineOptions {
    const fingerprint = () => hashOf(JSON.stringify([...this.items]));
    return {
      transport: () => storage,
      runtime: {
        ...TEST_SYNC_RUNTIME,
        now: () => new Date(this.time++).toISOString(),
        hashNatively: async (text) => {
          this.hashedTexts.push(text);
          return hashOf(text);
        },
      },
      metadata: {
        read: async () => this.metadata,
        write: async (metadata) => {
          this.metadata = parse(syncMetadataSchema, metadata);
        },
      },
      credentials: {
        get: async () => this.password,
        set: async (password) => {
          this.password = password;
        },
        delete: async () => {
          this.password = null;
        },
      },
      packs: {
        read: async (hash) => this.packs.get(hash) ?? null,
        write: async (hash, text) => void this.packs.set(hash, text),
        retain: async (hashes) => {
          for (const hash of this.packs.keys()) if (!hashes.has(hash)) this.packs.delete(hash);
        },
      },
      workspace: {
        recover: async () => {},
        list: async () => ({ items: [...this.items.values()], issues: this.unreadable }),
        validate: async () => {},
        separate: async () => {},
        apply: async (key, expected, next) => {
          if (!sameSyncContent(expected, this.items.get(key) ?? null)) {
            throw new Error("正文已发生新修改，请重新同步。");
          }
          if (next === null) this.items.delete(key);
          else this.items.set(key, next);
        },
        initialization: {
          inspect: async () => ({ fingerprint: fingerprint(), itemCount: this.items.size }),
          replace: async (items, metadata, expected) => {
            if (expected !== fingerprint())
              throw new Error("本机数据已变化，请重新下载预览后确认。");
            this.items.clear();
            this.add(...items);
            await this.options.metadata.write(metadata);
          },
        },
      },
    };
  }
}

/** Two devices in one space. The first has uploaded the items, and the second has nothing yet. */
export async function joinedDevices(...items: readonly SyncItem[]) {
  const storage = new MemorySyncStorage();
  const a = await new SyncDevice("甲", storage).join();
  const b = await new SyncDevice("乙", storage).join();
  a.add(...items);
  await a.sync();
  storage.requests = [];
  return { storage, a, b };
}

/** Two devices that both hold the items, and have nothing left to sync. */
export async function syncedDevices(...items: readonly SyncItem[]) {
  const { storage, a, b } = await joinedDevices(...items);
  await b.sync();
  await a.sync();
  storage.requests = [];
  return { storage, a, b };
}

function withoutConversations(forgottenWorks: string[]): ConversationSync {
  const nothing = async () => {};
  return {
    conversationStatus: async () => ({
      enabledKeys: [],
      remoteBooks: {},
      remoteDevices: 0,
      localSessions: {},
      lastRun: null,
      issues: [],
    }),
    configureConversations: nothing,
    refreshConversationRemote: nothing,
    syncConversationsAfterWorks: nothing,
    forgetLocalConversations: nothing,
    forgetWorkConversations: async (_, key) => void forgottenWorks.push(key),
  };
}
