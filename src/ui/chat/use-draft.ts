import { useEffect } from "react";
import { type ChatTarget, openConversation } from "@/application/conversation/open-chat";
import { currentState, useAppStore } from "@/ui/app-store";
import { chatDraftKey, ROOT_DRAFT_KEY } from "./drafts";

/**
 * The half-edited texts of sent prompts, by message. Kept outside the pages, because opening or
 * closing a library unmounts the chat page.
 */
export const messageDrafts = new Map<string, string>();

/** The unsent text of the open conversation. */
export function useDraft(target: ChatTarget) {
  const sessionId = useAppStore((app) => openConversation(app).activeSessionId);
  const isEmpty = useAppStore((app) => openConversation(app).messages.length === 0);
  // No list shows an empty conversation, so a draft of its own could not be found again.
  const draftKey = chatDraftKey(target, isEmpty ? "" : sessionId);
  const draft = useAppStore(({ unsentPrompts }) => unsentPrompts.get(draftKey) ?? "");
  const setDraft = (text: string) => storeDraft(draftKey, text);
  const addToDraft = (text: string) => addLine(draftKey, text);
  const restoreDraft = (text: string) => storeDraftIfEmpty(draftKey, text);

  const isNewInWork = isEmpty && target.kind === "workspace";
  useEffect(() => {
    if (isNewInWork) takeOverRootDraft(draftKey);
  }, [isNewInWork, draftKey]);
  // The first message changes the draft's key, and must not build the composer anew.
  const conversationKey = `${chatDraftKey(target, "")}:${sessionId}`;
  return { conversationKey, draft, setDraft, addToDraft, restoreDraft };
}

/** Adds to the unsent prompt of the open work's conversation, which has messages. */
export function addToWorkDraft(text: string): void {
  const { activeDocument: selection, conversation } = currentState();
  addLine(chatDraftKey({ kind: "workspace", selection }, conversation.activeSessionId), text);
}

function addLine(key: string, text: string): void {
  const typed = currentState().unsentPrompts.get(key)?.trimEnd();
  storeDraft(key, typed ? `${typed}\n${text}` : text);
}

function storeDraft(key: string, text: string): void {
  currentState().setUnsentPrompt(key, text);
}

/** Puts back a text that could not be sent, unless a newer one was typed meanwhile. */
function storeDraftIfEmpty(key: string, text: string): void {
  if (!currentState().unsentPrompts.has(key)) storeDraft(key, text);
}

function takeOverRootDraft(key: string): void {
  const { unsentPrompts } = currentState();
  const text = unsentPrompts.get(ROOT_DRAFT_KEY);
  if (text === undefined || unsentPrompts.has(key)) return;
  storeDraft(key, text);
  storeDraft(ROOT_DRAFT_KEY, "");
}
