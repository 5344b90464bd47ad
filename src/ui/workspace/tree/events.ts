import type { View } from "react-native";
import type { ReorderRequest } from "@/domain/core/lists/in-order";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import type { WorkspaceProjectActionTarget } from "@/ui/workspace/projects/action-target";
import type { WorkspaceMenuAnchor } from "@/ui/workspace/projects/menu-position";

export interface NodeSelection {
  readonly projectId: string;
  readonly nodeId: string;
  readonly documentId?: string;
  readonly node: WorkspaceTreeNode;
}

/** What the rows report to the drawer. */
export interface TreeEvents {
  readonly onSelectNode?: ((selection: NodeSelection) => void) | undefined;
  readonly onOpenProjectActions?:
    | ((target: WorkspaceProjectActionTarget, anchor: WorkspaceMenuAnchor) => void)
    | undefined;
  /** Called with the row of the open document whenever it is laid out, to be scrolled into view. */
  readonly onCurrentDocumentLayout?: ((row: View) => void) | undefined;
  /** Settles when the order has been saved or refused. */
  readonly onReorderDocuments?:
    | ((projectId: string, type: WorkspaceType, request: ReorderRequest) => Promise<void>)
    | undefined;
  /** A move would have shifted a chapter that the ledger has recorded. */
  readonly onReorderBlocked?: (() => void) | undefined;
}
