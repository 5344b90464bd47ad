/*
 * Hosts the three structure panels of a short work behind tabs. The outer component filters out
 * targets that it doesn't handle, and the inner one holds the selected tab and passes the same
 * target to whichever panel is showing. The store's change flag locks the tabs, so a panel can't
 * be swapped out by a tab press while its change is being saved.
 */
import { useState } from "react";
import { isChangeInProgress } from "@/application/busy-flags";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import { useAppStore } from "@/ui/app-store";
import { StructureDialog } from "@/ui/structure/dialog";
import { StructureTabs } from "@/ui/structure/tab";
import type { BookTarget } from "./target";
import { WorkspaceCharacterStructurePanel } from "./workspace-character-structure-panel";
import { WorkspacePlotStructurePanel } from "./workspace-plot-structure-panel";
import {
  WorkspaceWritingContextPanel,
  writingContextLabel,
} from "./workspace-writing-context-panel";

interface WorkspacePlotStructureDialogProps {
  /** Null while the dialog is closed. A novel has a dialog of its own. */
  readonly target:
    | (Omit<BookTarget, "workspaceType"> & { readonly workspaceType: WorkspaceType })
    | null;
  readonly onClose: () => void;
}

/** The structure dialog of a short story or script: characters, plot and writing context. */
export function WorkspacePlotStructureDialog({
  target,
  onClose,
}: WorkspacePlotStructureDialogProps) {
  // Ruling out "long" also narrows the workspace type to what the panels accept, which is why a
  // new target is built from the narrowed fields below.
  if (target === null || target.workspaceType === "long") return null;
  // Type and id together form the key of the content. Opening another work therefore remounts it,
  // which returns to the character tab and discards the state of the previous panels.
  const { projectId, title, workspaceType } = target;
  return (
    <WorkspaceStructureContent
      key={`${workspaceType}:${projectId}`}
      target={{ projectId, title, workspaceType }}
      onClose={onClose}
    />
  );
}

/**
 * The keys double as the tab type, so a new tab needs an entry here as well as one in the tab
 * list. Each panel must work with the target as its only prop.
 */
const PANELS = {
  character: WorkspaceCharacterStructurePanel,
  plot: WorkspacePlotStructurePanel,
  context: WorkspaceWritingContextPanel,
} as const;

interface WorkspaceStructureContentProps {
  readonly target: BookTarget;
  readonly onClose: () => void;
}

/** Only the selected tab's panel is mounted; each panel loads its data on mount. */
function WorkspaceStructureContent({ target, onClose }: WorkspaceStructureContentProps) {
  const busy = useAppStore(isChangeInProgress);
  const [tab, setTab] = useState<keyof typeof PANELS>("character");
  const Panel = PANELS[tab];
  return (
    <StructureDialog
      eyebrow={target.workspaceType === "script" ? "剧本设置" : "短篇设置"}
      projectTitle={target.title}
      closeLabel="关闭结构管理"
      onClose={onClose}
    >
      <StructureTabs
        tabs={[
          { key: "character", label: "人物结构管理" },
          { key: "plot", label: "剧情结构管理" },
          { key: "context", label: writingContextLabel(target) },
        ]}
        selected={tab}
        disabled={busy}
        onSelect={setTab}
      />
      <Panel target={target} />
    </StructureDialog>
  );
}
