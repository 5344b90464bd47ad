/*
 * Supplies the handlers behind the drawer's presses: creating a library, opening a text, opening
 * the assistant for a library, and managing. The two opening handlers share one path: turn the
 * node into a selection, stop if there is none or the app is busy, await the opening, and move on
 * only if it succeeded. Creation reports its result in a toast either way.
 */
import { openLibrarySelection } from "@/application/libraries/state";
import { failureMessage } from "@/application/outcome";
import type { CreateCatalogLibraryInput } from "@/domain/catalog/inputs";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import type { CatalogTreeNode } from "@/domain/catalog/trees";
import { currentState } from "@/ui/app-store";
import { quotedTitle } from "@/ui/kit/quoted-title";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { useOpenLibrary } from "@/ui/libraries/use-open-library";
import { selectionOfNode } from "./tree-rules";
import type { OpenLibraryMenu } from "./use-menu";

interface LibraryDrawerOptions {
  readonly busy: boolean;
  readonly onOpenLibrary: () => void;
  readonly onOpenAssistant: () => void;
  readonly onManage: OpenLibraryMenu;
}

/**
 * Derived from the hook, so a handler added there appears in this type by itself.
 */
export type LibraryDrawerActions = ReturnType<typeof useLibraryDrawerActions>;

/** What the presses in the drawer's library sections do. */
export function useLibraryDrawerActions({
  busy,
  onOpenLibrary,
  onOpenAssistant,
  onManage,
}: LibraryDrawerOptions) {
  const { showSuccess, showError } = useAppToast();
  const openText = useOpenLibrary("当前无法打开库文本，请稍后重试。");
  const openLibrary = useOpenLibrary("当前无法打开资料库，请稍后重试。");
  return {
    manage: onManage,

    async create(request: CreateCatalogLibraryInput) {
      const outcome = await currentState().createCatalogLibrary(request);
      if (outcome.status === "done") showSuccess(`${quotedTitle(request.title)}已创建。`);
      else showError(failureMessage(outcome, "库项目创建失败。"));
    },

    async openText(domain: CatalogDomain, node: CatalogTreeNode) {
      const selection = selectionOfNode(domain, node);
      if (selection === null || busy) return;
      // The callback waits for the opening, so a failed one leaves the user in the drawer.
      if (await openText(selection)) onOpenLibrary();
    },

    /** The open library keeps its open entry; any other opens at its overview. */
    async openAssistant(domain: CatalogDomain, node: CatalogTreeNode) {
      const overview = selectionOfNode(domain, node);
      if (overview === null || busy) return;
      // Read at the moment of the press, not at render, so the choice rests on what is open now.
      const open = openLibrarySelection(currentState());
      const isOpen = open?.domain === domain && open.libraryId === overview.libraryId;
      // With entry "rain" of "free" open, pressing "free" passes that selection on and keeps
      // "rain"; pressing "shared" passes its overview, with a null entry.
      if (await openLibrary(isOpen ? open : overview)) onOpenAssistant();
    },
  };
}
