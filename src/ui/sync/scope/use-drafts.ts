/*
 * Connects the two stored key lists to the scope switches through a KeySetDraft each. Works,
 * libraries and models are stored as excluded keys, conversations as enabled keys, and the hooks
 * hide that difference behind the same setIncluded. While a draft exists, the returned items show
 * it in place of the stored choice.
 */
import { useEffect, useState } from "react";
import { useStore } from "zustand";
import type { SyncStatus } from "@/domain/sync/status";
import { currentState } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { conversationEntries } from "./entries";
import { KeySetDraft, type KeySetDraftOptions } from "./key-set-draft";

/** Read from the store and not from the last render, as a save may outlive the screen. */
type StoredKeys = Pick<KeySetDraftOptions, "current" | "commit">;

const EXCLUDED_ITEMS: StoredKeys = {
  // Undefined until there is a config, and changes are ignored for as long as it is.
  current: () => currentState().syncStatus?.config?.excludedKeys,
  async commit(excludedKeys) {
    const { syncStatus, deviceSyncRequest } = currentState();
    if (!syncStatus?.config) return;
    // The request takes a whole config, so the other settings are copied from the store at the
    // moment of saving.
    const config = { ...syncStatus.config, excludedKeys };
    await deviceSyncRequest({ operation: "configure", config });
  },
};

const ENABLED_CONVERSATIONS: StoredKeys = {
  current: () => currentState().syncStatus?.conversations?.enabledKeys,
  commit: (keys) =>
    currentState().deviceSyncRequest({ operation: "configure-conversations", keys }),
};

/** Which works, libraries and models this device syncs. */
export function useSyncScopeDraft(status: SyncStatus) {
  const { draft, saving, setKeys, save } = useKeySetDraft(EXCLUDED_ITEMS);
  const excluded = new Set(draft);
  return {
    items: draft
      ? status.items.map((item) => ({ ...item, included: !excluded.has(item.key) }))
      : status.items,
    saving,
    // Inverted because the list names what is left out: with "x" excluded, switching "y" off adds
    // it and gives "x", "y".
    setIncluded: (keys: readonly string[], included: boolean) => setKeys(keys, !included),
    save,
  };
}

/** The works whose conversations this device syncs. */
export function useConversationScopeDraft(status: SyncStatus) {
  const { draft, saving, setKeys, save } = useKeySetDraft(ENABLED_CONVERSATIONS);
  const items = conversationEntries(status, draft ?? status.conversations?.enabledKeys ?? []);
  return { items, saving, setIncluded: setKeys, save };
}

function useKeySetDraft(stored: StoredKeys) {
  const { showError } = useAppToast();
  // The initializer makes one instance per mounted hook; a new one on each render would lose the
  // draft and its timer.
  const [keySet] = useState(() => new KeySetDraft({ ...stored, failed: showError }));
  const { draft, saving } = useStore(keySet.state);
  // Saves on unmount, so a change made less than 300 ms before closing is not left to the timer.
  useEffect(() => () => void keySet.save(), [keySet]);
  return {
    draft,
    saving,
    setKeys: (keys: readonly string[], present: boolean) => keySet.setKeys(keys, present),
    save: () => void keySet.save(),
  };
}
