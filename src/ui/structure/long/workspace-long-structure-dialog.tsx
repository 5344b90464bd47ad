/*
 * Puts the structure manager of the target novel into a dialog, and renders nothing without a
 * target. Closing unmounts the manager, so each opening starts with fresh tabs.
 */
import { StructureDialog } from "@/ui/structure/dialog";
import {
  type LongStructureSection,
  WorkspaceLongStructureManager,
} from "./workspace-long-structure-manager";

interface WorkspaceLongStructureDialogProps {
  /** Null while the dialog is closed. */
  readonly target: {
    readonly projectId: string;
    readonly title: string;
    /**
     * Only `section` is read here; without it the manager picks its own default.
     */
    readonly scope?: { readonly label: string; readonly section?: LongStructureSection };
  } | null;
  readonly onClose: () => void;
}

/** The structure dialog of a novel: foundation, layouts and writing context. */
export function WorkspaceLongStructureDialog({
  target,
  onClose,
}: WorkspaceLongStructureDialogProps) {
  if (target === null) return null;
  const { projectId, title, scope } = target;
  // The key remounts the manager when the target changes straight to another novel, as its tabs
  // are set on mount only.
  return (
    <StructureDialog
      eyebrow="长篇设置"
      projectTitle={title}
      closeLabel="关闭长篇结构管理"
      onClose={onClose}
    >
      <WorkspaceLongStructureManager
        key={projectId}
        projectId={projectId}
        projectTitle={title}
        initialSection={scope?.section}
      />
    </StructureDialog>
  );
}
