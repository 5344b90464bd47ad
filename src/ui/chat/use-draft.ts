import { useEffect } from "react";
import { type ChatTarget, openConversation } from "@/application/conversation/open-chat";
import { openLibrarySelection } from "@/application/libraries/state";
import type { Conversation } from "@/domain/conversation/conversation";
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
  const draftKey = useAppStore((app) => draftKeyOf(target, openConversation(app)));
  const draft = useAppStore(({ unsentPrompts }) => unsentPrompts.get(draftKey) ?? "");
  const setDraft = (text: string) => storeDraft(draftKey, text);
  const addToDraft = (text: string) => addLine(draftKey, text);
  const restoreDraft = (text: string) => storeDraftIfEmpty(draftKey, text);

  const isNewInWork = isEmpty && target.kind === "workspace";
  useEffect(() => {
    if (isNewInWork && !currentState().unsentPrompts.has(draftKey)) {
      moveDraft(ROOT_DRAFT_KEY, draftKey);
    }
  }, [isNewInWork, draftKey]);
  // The first message changes the draft's key, and must not build the composer anew.
  const conversationKey = `${chatDraftKey(target, "")}:${sessionId}`;
  return { conversationKey, draftKey, draft, setDraft, addToDraft, restoreDraft };
}

/** Adds to the unsent prompt of the open work's conversation. */
export function addToWorkDraft(text: string): void {
  const { activeDocument: selection, conversation } = currentState();
  addLine(draftKeyOf({ kind: "workspace", selection }, conversation), text);
}

/** Moves the unsent prompt of a conversation that was open to the one that took its place. */
export function moveDraftToOpenChat(sessionId: string): void {
  const app = currentState();
  const library = openLibrarySelection(app);
  const target: ChatTarget = library
    ? { kind: "library", selection: library }
    : { kind: "workspace", selection: app.activeDocument };
  moveDraft(chatDraftKey(target, sessionId), draftKeyOf(target, openConversation(app)));
}

/** No list shows an empty conversation, so a draft of its own could not be found again. */
function draftKeyOf(target: ChatTarget, { activeSessionId, messages }: Conversation): string {
  return chatDraftKey(target, messages.length === 0 ? "" : activeSessionId);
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

/** With its files, behind what is there already. */
function moveDraft(from: string, to: string): void {
  const { unsentPrompts, unsentAttachments, setUnsentAttachments } = currentState();
  const text = unsentPrompts.get(from);
  if (from === to) return;
  if (text !== undefined) {
    addLine(to, text);
    storeDraft(from, "");
  }
  const files = unsentAttachments.get(from);
  if (files !== undefined) {
    setUnsentAttachments(to, [...(unsentAttachments.get(to) ?? []), ...files]);
    setUnsentAttachments(from, []);
  }
}
