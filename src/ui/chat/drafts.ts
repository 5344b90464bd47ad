import type { ChatTarget } from "@/application/conversation/open-chat";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";

/** The unsent texts by draft key; none is empty. */
export type Drafts = ReadonlyMap<string, string>;

/** The entries of a library share one draft in each conversation. */
export function chatDraftKey(target: ChatTarget, sessionId: string): string {
  if (target.kind === "workspace") return workspaceDraftKey(target.selection, sessionId);
  return ["library", target.selection.libraryId, sessionId].map(encodeURIComponent).join(":");
}

/** Each document of a work has its own draft in each conversation. */
function workspaceDraftKey(open: WorkspaceDocumentSelection | null, sessionId: string): string {
  const document = open
    ? [open.workspaceType, open.projectId, open.documentId, open.documentPath]
    : ["legacy"];
  const session = sessionId === "" ? [] : ["conversation", sessionId];
  return [...document, ...session].map(encodeURIComponent).join(":");
}

export function withWorkspaceDraft(drafts: Drafts, key: string, text: string): Drafts {
  if ((drafts.get(key) ?? "") === text) return drafts;
  const changed = new Map(drafts);
  if (text === "") changed.delete(key);
  else changed.set(key, text);
  return changed;
}
