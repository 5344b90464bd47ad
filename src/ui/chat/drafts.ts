import type { ChatTarget } from "@/application/conversation/open-chat";

/** The draft typed while there is no work. The first work takes it over. */
export const ROOT_DRAFT_KEY = "root";

/**
 * Each conversation has one draft, whichever document is open. Without a session's id, it is the
 * draft that all empty conversations of the work or library share.
 */
export function chatDraftKey(target: ChatTarget, sessionId: string): string {
  if (target.kind === "library") return keyOf("library", target.selection.libraryId, sessionId);
  if (target.selection === null) return ROOT_DRAFT_KEY;
  return keyOf("work", target.selection.projectId, sessionId);
}

function keyOf(...parts: readonly string[]): string {
  return parts.map(encodeURIComponent).join(":");
}
