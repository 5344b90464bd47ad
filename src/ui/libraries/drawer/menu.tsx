import { useRouter } from "expo-router";
import { sameLibrarySelection } from "@/domain/catalog/library/selection";
import { useAppStore } from "@/ui/app-store";
import { LibraryManageDialog } from "./manage-dialog";
import type { LibraryManageTarget } from "./use-menu";

interface LibraryDrawerMenuProps {
  readonly target: LibraryManageTarget;
  readonly onClose: () => void;
  readonly onCloseDrawer: () => void;
}

/** The menu of a library or an entry, for as long as the store holds it open. */
export function LibraryDrawerMenu({ target, onClose, onCloseDrawer }: LibraryDrawerMenuProps) {
  const { navigate } = useRouter(); // a second press would push the page a second time
  const loaded = useAppStore((app) => app.libraryWorkspace);
  if (!loaded || !sameLibrarySelection(loaded.document.selection, target.selection)) return null;
  const openSettings = () => {
    onClose();
    onCloseDrawer();
    navigate({ pathname: "/settings/library-agents", params: { domain: target.selection.domain } });
  };
  return (
    <LibraryManageDialog
      loaded={loaded}
      anchor={target.anchor}
      onClose={onClose}
      onOpenSettings={openSettings}
    />
  );
}
