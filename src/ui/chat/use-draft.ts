import { useState } from "react";
import { useAppStore } from "@/ui/app-store";
import { type Drafts, withWorkspaceDraft, workspaceDraftKey } from "./drafts";

/** The unsent text for the open document and conversation. The others are kept while the page lives. */
export function useDraft() {
  const draftKey = useAppStore((app) =>
    workspaceDraftKey(app.activeDocument, app.conversation.activeSessionId),
  );
  const [drafts, setDrafts] = useState<Drafts>(new Map());

  const setDraft = (text: string) => setDrafts((all) => withWorkspaceDraft(all, draftKey, text));
  /** Puts back a text that could not be sent, unless a newer one was typed meanwhile. */
  const restoreDraft = (text: string) =>
    setDrafts((all) => (all.has(draftKey) ? all : withWorkspaceDraft(all, draftKey, text)));

  return { draftKey, draft: drafts.get(draftKey) ?? "", setDraft, restoreDraft };
}
