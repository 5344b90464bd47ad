import type { ConversationSyncParts } from "@/domain/sync/conversations/ports";
import { connectedSyncRemote } from "@/services/sync/connection";
import type { ConversationSync, FinishedWorksRun } from "@/services/sync/conversation-port";
import { ConversationRemote } from "./remote";
import { type ConversationRun, runConversationSync } from "./run";
import {
  configureConversations,
  conversationStatus,
  conversationSyncState,
  recordConversationFailure,
  refreshConversationRemote,
} from "./state";

export function createConversationSync(parts: ConversationSyncParts): ConversationSync {
  const { store } = parts;
  return {
    conversationStatus: (spaceId) => conversationStatus(store, spaceId),
    configureConversations: (metadata, keys) => configureConversations(store, metadata, keys),
    refreshConversationRemote: (remote, spaceId, deviceId) =>
      refreshConversationRemote(store, new ConversationRemote(remote), spaceId, deviceId),
    syncConversationsAfterWorks: (run) => syncConversationsAfterWorks(parts, run),
    forgetLocalConversations: () => store.forgetSessions(),
    forgetWorkConversations: (_spaceId, key) => store.forgetSessions(key),
  };
}

/** A failure becomes an issue of the conversations, and the result of the works stands. */
async function syncConversationsAfterWorks(
  parts: ConversationSyncParts,
  { options, metadata, direction, works, signal, state }: FinishedWorksRun,
): Promise<void> {
  const { config, deviceId, baselines } = metadata;
  if (!metadata.firstSyncConfirmed || !config?.spaceId) return;
  const { spaceId, deviceName, excludedKeys } = config;
  const excluded = new Set(excludedKeys);
  const worksProgress = state.progress;
  try {
    await syncConversations({
      parts,
      remote: new ConversationRemote(await connectedSyncRemote(options, config, signal)),
      runtime: options.runtime,
      spaceId,
      deviceId,
      deviceName,
      direction,
      works: works.filter(({ key }) => !excluded.has(key) && baselines[key]?.item),
      signal,
      progress(title) {
        state.progress = { ...worksProgress, phase: "transferring", title };
      },
    });
  } catch (failure) {
    if (signal.aborted) throw failure;
    await recordConversationFailure(parts.store, spaceId);
  } finally {
    if (!signal.aborted) state.progress = worksProgress;
  }
}

async function syncConversations(run: ConversationRun): Promise<void> {
  const state = await conversationSyncState(run.parts.store, run.spaceId);
  if (state.enabledKeys.length === 0 && state.published === null) return;
  await run.parts.store.write(await runConversationSync(run, state));
}
