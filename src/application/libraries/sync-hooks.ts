import { TEXT_SET_ASIDE } from "@/application/workspace/reload";
import { QuillmereError } from "@/domain/core/app-error";
import type { LibraryContext } from "./context";
import { openLibrarySelection } from "./state";

/** For whoever writes into libraries from outside the editor. The author may go on typing. */
export interface LibrarySyncHooks {
  flushLibraryBeforeSync(): Promise<void>;
  /** Never fails: a library that can't be read any more is closed. */
  reloadLibraryAfterSync(): Promise<void>;
}

export function createLibrarySyncHooks({
  store,
  persistence,
  reload,
  service,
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
      if (!selection || state.libraryConversationSaveState !== "saved") return;
      const takesText = await service.libraryManagement.load(selection).then(
        ({ document }) => !document.readOnly,
        () => false,
      );
      if (takesText) return reload.refresh().catch(() => {}); // a later save finds out
      // What was typed while a sync removed the library, or got stuck in it, is kept for the next start.
      let isSetAside = false;
      await reload.showOrClose(selection, () => {
        const { librarySaveState, libraryDraft: content } = store.get();
        isSetAside = librarySaveState !== "saved";
        if (isSetAside) service.textJournal.postpone({ selection, content });
      });
      if (isSetAside) store.set({ lastError: TEXT_SET_ASIDE });
    },
  };
}
