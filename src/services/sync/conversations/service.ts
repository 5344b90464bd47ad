import type { ConversationSyncLocalState } from "@/domain/sync/conversations/local-state";
import type { ConversationSyncParts } from "@/domain/sync/conversations/ports";
import type { ConversationSyncIssue, SyncProgress } from "@/domain/sync/status";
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
    const result = await syncConversations({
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
    state.progress = withConversations(worksProgress, result);
  } catch (failure) {
    if (signal.aborted) throw failure;
    await recordConversationFailure(parts.store, spaceId);
    state.progress = withUnfinishedConversations(worksProgress);
  }
}

/** Null when no conversation takes part. */
async function syncConversations(run: ConversationRun): Promise<ConversationSyncLocalState | null> {
  const state = await conversationSyncState(run.parts.store, run.spaceId);
  if (state.enabledKeys.length === 0 && state.published === null) return null;
  const next = await runConversationSync(run, state);
  await run.parts.store.write(next);
  return next;
}

/** The next sync may get past these. The others last until another device does something. */
const UNFINISHED: readonly ConversationSyncIssue["code"][] = [
  "conversationsBusy",
  "conversationsChanged",
  "conversationsFailed",
];

/** The works' result, with what became of the conversations. */
function withConversations(
  works: SyncProgress,
  result: ConversationSyncLocalState | null,
): SyncProgress {
  if (result?.issues.some(({ code }) => UNFINISHED.includes(code))) {
    return withUnfinishedConversations(works);
  }
  const { uploaded = 0, downloaded = 0 } = result?.lastRun ?? {};
  if (uploaded + downloaded === 0) return works;
  const moved = `对话已上传 ${uploaded} 个，已下载 ${downloaded} 个`;
  const hasMovedWorks = works.completed > 0 || works.phase !== "complete";
  return { ...works, title: hasMovedWorks ? `${works.title}；${moved}` : moved };
}

function withUnfinishedConversations(works: SyncProgress): SyncProgress {
  const title = `${works.title}；部分对话未同步，原因见“同步范围”中的“对话记录”`;
  return { ...works, phase: "partial", title };
}
