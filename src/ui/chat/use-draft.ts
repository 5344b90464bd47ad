import { create } from "zustand";
import { type ChatTarget, openConversation } from "@/application/conversation/open-chat";
import { currentState, useAppStore } from "@/ui/app-store";
import { chatDraftKey, type Drafts, withWorkspaceDraft } from "./drafts";

/** Kept outside the pages, because opening or closing a library unmounts the chat page. */
const useDrafts = create<{ readonly drafts: Drafts }>(() => ({ drafts: new Map() }));

/** The half-edited texts of sent prompts, by message. Kept here for the same reason. */
export const messageDrafts = new Map<string, string>();

/** The unsent text of the open conversation. The others are kept until the app is closed. */
export function useDraft(target: ChatTarget) {
  const sessionId = useAppStore((app) => openConversation(app).activeSessionId);
  const draftKey = chatDraftKey(target, sessionId);
  const draft = useDrafts(({ drafts }) => drafts.get(draftKey) ?? "");
  const setDraft = (text: string) => storeDraft(draftKey, text);
  const addToDraft = (text: string) => addLine(draftKey, text);
  const restoreDraft = (text: string) => storeDraftIfEmpty(draftKey, text);
  return { draftKey, draft, setDraft, addToDraft, restoreDraft };
}

/** Adds to the unsent prompt of the open work, from outside its composer. */
export function addToWorkDraft(text: string): void {
  const { activeDocument: selection, conversation } = currentState();
  addLine(chatDraftKey({ kind: "workspace", selection }, conversation.activeSessionId), text);
}

function addLine(key: string, text: string): void {
  const typed = useDrafts.getState().drafts.get(key)?.trimEnd();
  storeDraft(key, typed ? `${typed}\n${text}` : text);
}

function storeDraft(key: string, text: string): void {
  useDrafts.setState(({ drafts }) => ({ drafts: withWorkspaceDraft(drafts, key, text) }));
}

/** Puts back a text that could not be sent, unless a newer one was typed meanwhile. */
function storeDraftIfEmpty(key: string, text: string): void {
  if (!useDrafts.getState().drafts.has(key)) storeDraft(key, text);
}
