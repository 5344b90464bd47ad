import { create } from "zustand";
import { type ChatTarget, openConversation } from "@/application/conversation/open-chat";
import { useAppStore } from "@/ui/app-store";
import { chatDraftKey, type Drafts, withWorkspaceDraft } from "./drafts";

/** Kept outside the pages, because opening or closing a library unmounts the chat page. */
const useDrafts = create<{ readonly drafts: Drafts }>(() => ({ drafts: new Map() }));

/** The unsent text of the open conversation. The others are kept until the app is closed. */
export function useDraft(target: ChatTarget) {
  const sessionId = useAppStore((app) => openConversation(app).activeSessionId);
  const draftKey = chatDraftKey(target, sessionId);
  const draft = useDrafts(({ drafts }) => drafts.get(draftKey) ?? "");
  const setDraft = (text: string) => storeDraft(draftKey, text);
  const restoreDraft = (text: string) => storeDraftIfEmpty(draftKey, text);
  return { draftKey, draft, setDraft, restoreDraft };
}

function storeDraft(key: string, text: string): void {
  useDrafts.setState(({ drafts }) => ({ drafts: withWorkspaceDraft(drafts, key, text) }));
}

/** Puts back a text that could not be sent, unless a newer one was typed meanwhile. */
function storeDraftIfEmpty(key: string, text: string): void {
  if (!useDrafts.getState().drafts.has(key)) storeDraft(key, text);
}
