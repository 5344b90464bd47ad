import {
  type ConversationSyncLocalState,
  emptyConversationSyncState,
} from "@/domain/sync/conversations/local-state";
import type { ConversationSyncStateStore } from "@/domain/sync/conversations/ports";
import { isWorkKey } from "@/domain/sync/item";
import type { SyncMetadata } from "@/domain/sync/metadata";
import type { SyncConversationStatus } from "@/domain/sync/status";
import type { ConversationRemote, LoadedConversationCommit } from "./remote";

/** Of another space's state, only the enabled works are kept. */
export async function conversationSyncState(
  store: ConversationSyncStateStore,
  spaceId: string | null,
): Promise<ConversationSyncLocalState> {
  const stored = await store.read();
  if (stored !== null && stored.spaceId === spaceId) return stored;
  return emptyConversationSyncState(spaceId, stored?.enabledKeys);
}

export async function conversationStatus(
  store: ConversationSyncStateStore,
  spaceId: string | null,
): Promise<SyncConversationStatus> {
  const state = await conversationSyncState(store, spaceId);
  const { enabledKeys, remoteBooks, remoteDevices, lastRun, issues } = state;
  const localSessions = Object.fromEntries(
    Object.entries(state.books).map(([key, { sessions }]) => [
      key,
      Object.values(sessions).filter(({ confirmed }) => confirmed.native === "live").length,
    ]),
  );
  return { enabledKeys, remoteBooks, remoteDevices, localSessions, lastRun, issues };
}

/** Empties `merged`, so that the next run reads every other device for the newly enabled works. */
export function configureConversations(
  store: ConversationSyncStateStore,
  { config }: SyncMetadata,
  keys: readonly string[],
): Promise<void> {
  const excluded = new Set(config?.excludedKeys);
  const enabledKeys = [...new Set(keys)].filter((key) => isWorkKey(key) && !excluded.has(key));
  return update(store, config?.spaceId ?? null, { enabledKeys: enabledKeys.sort(), merged: {} });
}

export async function refreshConversationRemote(
  store: ConversationSyncStateStore,
  remote: ConversationRemote,
  spaceId: string,
  deviceId: string,
): Promise<void> {
  const { loaded } = await remote.commits(spaceId);
  const others = loaded.filter((device) => device.deviceId !== deviceId);
  await update(store, spaceId, {
    remoteBooks: remoteConversationBooks(others),
    remoteDevices: others.length,
  });
}

export function recordConversationFailure(
  store: ConversationSyncStateStore,
  spaceId: string,
): Promise<void> {
  return update(store, spaceId, {
    issues: [{ key: "conversations", title: "", code: "conversationsFailed" }],
  });
}

/** For each work, the size of its largest conversation among these devices. */
export function remoteConversationBooks(
  devices: readonly LoadedConversationCommit[],
): ConversationSyncLocalState["remoteBooks"] {
  const largest = new Map<string, { sessions: number; bytes: number }>();
  for (const { commit } of devices) {
    for (const [key, { sessions, bytes }] of Object.entries(commit.books)) {
      if (bytes > (largest.get(key)?.bytes ?? -1)) largest.set(key, { sessions, bytes });
    }
  }
  return Object.fromEntries(largest);
}

async function update(
  store: ConversationSyncStateStore,
  spaceId: string | null,
  changes: Partial<ConversationSyncLocalState>,
): Promise<void> {
  await store.write({ ...(await conversationSyncState(store, spaceId)), ...changes });
}
