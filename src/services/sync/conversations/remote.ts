import { parse, type Schema } from "@/domain/core/schema";
import {
  type ConversationSyncCommit,
  type ConversationSyncRef,
  conversationSyncCommitSchema,
} from "@/domain/sync/conversations/records";
import { syncIdSchema } from "@/domain/sync/item";
import { syncHeadSchema } from "@/domain/sync/remote-records";
import { commitPath, deviceFolder, devicesFolder } from "@/services/sync/layout";
import { parseRemoteRecord, type SyncRemote } from "@/services/sync/remote";

export interface LoadedConversationCommit {
  readonly deviceId: string;
  readonly hash: string;
  readonly commit: ConversationSyncCommit;
}

export interface ConversationCommits {
  /** In the order of the devices' ids. */
  readonly loaded: readonly LoadedConversationCommit[];
  readonly unreadable: readonly string[];
}

/** References by the hash of their text. */
export type References = ReadonlyMap<string, ConversationSyncRef>;

/** The conversations in the sync folder. They have their own commits, and share the works' packs. */
export class ConversationRemote {
  /** Set once the storage has lost something of this device: no text then passes for stored unread. */
  hasLosses = false;

  constructor(private readonly remote: SyncRemote) {}

  /** The latest commit of every device that publishes conversations. */
  async commits(spaceId: string): Promise<ConversationCommits> {
    const loaded: LoadedConversationCommit[] = [];
    const unreadable: string[] = [];
    for (const deviceId of await this.remote.listIds(devicesFolder(parse(syncIdSchema, spaceId)))) {
      const head = await this.get(`${conversationFolder(spaceId, deviceId)}/head.json`);
      if (head === null) continue;
      const commit = await this.commitNamedBy(head, spaceId, deviceId);
      if (commit === null) unreadable.push(deviceId);
      else loaded.push(commit);
    }
    return { loaded, unreadable };
  }

  async read<T>(spaceId: string, ref: ConversationSyncRef, schema: Schema<T>): Promise<T> {
    return parse(schema, JSON.parse(await this.readText(spaceId, ref)));
  }

  /** The text is verified against the reference's hash. */
  readText(spaceId: string, ref: ConversationSyncRef): Promise<string> {
    return this.remote.readContent(spaceId, ref);
  }

  /** Uploads the texts that aren't known. The answer covers them and the known ones. */
  upload(spaceId: string, texts: readonly string[], known: References): Promise<References> {
    return this.remote.uploadContents(spaceId, texts, known);
  }

  /** The references whose texts needn't be uploaded again. */
  async stored(spaceId: string, references: References): Promise<References> {
    if (!this.hasLosses) return references;
    const packs = new Set([...references.values()].map(({ pack }) => pack));
    const damaged = await this.remote.damagedPacks(spaceId, packs);
    return new Map([...references].filter(([, { pack }]) => !damaged.has(pack)));
  }

  hashOf(text: string): Promise<string> {
    return this.remote.hashOf(text);
  }

  /** Returns the commit's hash. */
  publish(commit: ConversationSyncCommit): Promise<string> {
    const folder = conversationFolder(commit.spaceId, commit.deviceId);
    return this.remote.writeCommit(folder, parse(conversationSyncCommitSchema, commit));
  }

  private async commitNamedBy(
    headText: string,
    spaceId: string,
    deviceId: string,
  ): Promise<LoadedConversationCommit | null> {
    const head = parseRemoteRecord(syncHeadSchema, headText);
    if (head === null) return null;
    const { sequence, hash } = head;
    const text = await this.get(commitPath(conversationFolder(spaceId, deviceId), sequence, hash));
    if (text === null || (await this.hashOf(text)) !== hash) return null;
    const commit = parseRemoteRecord(conversationSyncCommitSchema, text);
    const isInPlace =
      commit?.spaceId === spaceId && commit.deviceId === deviceId && commit.sequence === sequence;
    return isInPlace ? { deviceId, hash, commit } : null;
  }

  private get(path: string): Promise<string | null> {
    return this.remote.transport.get(path, this.remote.signal);
  }
}

function conversationFolder(spaceId: string, deviceId: string): string {
  return `${deviceFolder(spaceId, deviceId)}/conversations`;
}
