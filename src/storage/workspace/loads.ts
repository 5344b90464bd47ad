import type { CatalogLibrarySnapshot } from "@/domain/catalog/registrations";
import type { Conversation } from "@/domain/conversation/conversation";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import type { ModelSettings } from "@/domain/models/settings";
import type { UserPreferences } from "@/domain/preferences/preferences";
import type { RecoveryWarning } from "@/domain/workspace/recovery-warning";
import type { WorkspaceCatalogSnapshot } from "@/domain/workspace/snapshots";

/**
 * A start must open something, so it works around whatever it cannot read. A reload follows a change
 * in the running app, where a failed read must not change the selection or lock a work.
 */
export type LoadKind = "start" | "reload";

/** The works, as the drawer shows them, and the open document. */
export interface WorkspaceView {
  readonly catalog: WorkspaceCatalogSnapshot;
  readonly trees: readonly WorkspaceTreeNode[];
  readonly activeDocument: WorkspaceDocumentSelection;
}

/** An open document with its work's conversation. */
export interface WorkspaceContentLoad {
  readonly workspace: WorkspaceView;
  readonly document: string;
  readonly conversation: Conversation;
  /** The conversation is an empty stand-in, which can't be saved. */
  readonly isConversationUnreadable: boolean;
  readonly recoveryWarnings: readonly RecoveryWarning[];
}

/** The whole workspace at the start. Without an open work, `document` is the root text. */
export interface WorkspaceBootstrap {
  readonly workspace?: WorkspaceView;
  readonly document: string;
  readonly conversation: Conversation;
  readonly isConversationUnreadable: boolean;
  readonly modelSettings: ModelSettings;
  readonly preferences: UserPreferences;
  readonly catalogLibraries?: CatalogLibrarySnapshot;
  readonly recoveryWarnings: readonly RecoveryWarning[];
}
