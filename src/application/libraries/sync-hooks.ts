import { QuillmereError } from "@/domain/core/app-error";
import type { LibraryContext } from "./context";
import { openLibrarySelection } from "./state";

/** For whoever writes into libraries from outside the editor, and keeps the author from typing. */
export interface LibrarySyncHooks {
  flushLibraryBeforeSync(): Promise<void>;
  /** Never fails: a library that can't be read any more is closed. */
  reloadLibraryAfterSync(): Promise<void>;
}

export function createLibrarySyncHooks({
  store,
  persistence,
  reload,
}: LibraryContext): LibrarySyncHooks {
  return {
    flushLibraryBeforeSync: () =>
      persistence.flush().catch((cause) => {
        const message = "库文本或管理会话尚未保存，请保存成功后再同步。";
        throw new QuillmereError("storage", message, { cause });
      }),

    async reloadLibraryAfterSync() {
      const state = store.get();
      const selection = openLibrarySelection(state);
      // After a failed flush the store holds the only copy.
      const isSaved =
        state.librarySaveState === "saved" && state.libraryConversationSaveState === "saved";
      if (selection && isSaved) await reload.showOrClose(selection);
    },
  };
}
