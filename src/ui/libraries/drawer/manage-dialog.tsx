/*
 * Leads from a menu of actions on the open library or entry to the form for the chosen one. A
 * single step value decides which of the two is mounted, and cancelling the form returns to the
 * menu. The settings action is the exception: it goes to the caller and has no form.
 */
import { useState } from "react";
import { isLibraryPending } from "@/application/busy-flags";
import type { LibraryDocument, LibraryWorkspace } from "@/domain/catalog/library/management";
import { useAppStore } from "@/ui/app-store";
import { LIBRARY_WORDS } from "@/ui/libraries/choices";
import type { WorkspaceMenuAnchor } from "@/ui/workspace/projects/menu-position";
import {
  WorkspaceTreeActionMenu,
  type WorkspaceTreeActionOption,
} from "@/ui/workspace/projects/tree-action-menu";
import { LibraryManageForm, MANAGE_CLOSE_LABEL, type ManageStep } from "./manage-form";

interface LibraryManageDialogProps {
  readonly loaded: LibraryWorkspace;
  readonly anchor: WorkspaceMenuAnchor;
  readonly onClose: () => void;
  readonly onOpenSettings: () => void;
}

/** The action menu of the open library or entry, and the form that a choice leads to. */
export function LibraryManageDialog({
  loaded,
  anchor,
  onClose,
  onOpenSettings,
}: LibraryManageDialogProps) {
  const pending = useAppStore(isLibraryPending);
  // Going back to "menu" unmounts the form, so a name typed there is gone when the form is opened
  // again.
  const [step, setStep] = useState<ManageStep | "menu">("menu");
  // Also supplies the form's title, which is the label of the chosen option.
  const options = menuOptions(loaded.document);
  if (step === "menu") {
    return (
      <WorkspaceTreeActionMenu
        anchor={anchor}
        options={options}
        label="资料操作"
        closeLabel={MANAGE_CLOSE_LABEL}
        disabled={pending}
        onAction={(action) => (action === "settings" ? onOpenSettings() : setStep(action))}
        onClose={onClose}
      />
    );
  }
  return (
    <LibraryManageForm
      step={step}
      title={options.find(({ action }) => action === step)?.label ?? ""}
      loaded={loaded}
      pending={pending}
      onCancel={() => setStep("menu")}
      onClose={onClose}
    />
  );
}

/**
 * A read-only document keeps its options in the menu, but disabled. The settings option carries no
 * such flag and stays available.
 */
function menuOptions({
  selection,
  readOnly: disabled,
}: LibraryDocument): readonly WorkspaceTreeActionOption<ManageStep | "settings">[] {
  const word = LIBRARY_WORDS[selection.domain].noun;
  // Shared by both menus; as const keeps "delete" a literal type that fits the option's action.
  const remove = {
    action: "delete",
    icon: "trash",
    label: "删除",
    danger: true,
    disabled,
  } as const;
  // With an entry open there is only renaming and deleting; creating an entry and the settings
  // belong to the library as a whole.
  if (selection.entryId !== null) {
    return [{ action: "rename", icon: "edit", label: "修改名称", disabled }, remove];
  }
  return [
    { action: "create", icon: "plus", label: `新建${word}条目`, disabled },
    { action: "rename", icon: "edit", label: "修改库名称", disabled },
    { action: "settings", icon: "settings", label: `${word}库管理智能体配置` },
    remove,
  ];
}
