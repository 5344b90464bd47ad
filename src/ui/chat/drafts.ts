import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";

/** The unsent texts by draft key; none is empty. */
export type Drafts = ReadonlyMap<string, string>;

/** Each document has its own draft in each conversation. */
export function workspaceDraftKey(open: WorkspaceDocumentSelection | null, sessionId = ""): string {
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
