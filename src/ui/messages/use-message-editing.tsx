import { type ReactNode, useCallback, useState } from "react";
import type { View } from "react-native";
import { isRewritePending } from "@/application/busy-flags";
import {
  type RewriteRequest,
  rewriteBusy,
  rewriteReviewBlocked,
} from "@/application/runs/rewrite-checks";
import type { AgentRunSettings } from "@/domain/agent/run-request";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import type { Conversation } from "@/domain/conversation/conversation";
import { currentState, useAppStore } from "@/ui/app-store";
import { ConversationRewriteConfirmation } from "./editing/confirmation";
import { ConversationUserMessageEditor } from "./editing/editor";
import { ConversationUserMessageMenu } from "./editing/menu";
import { type EditState, isEditCurrent, isMenuCurrent } from "./editing/rules";
import { useRewrite } from "./editing/use-rewrite";
import type { ConversationMessageItemProps } from "./item";

export interface MessageEditingOptions {
  /** Must keep its identity while a reply streams. */
  readonly target: RewriteRequest["target"];
  readonly conversation: Conversation;
  /** Whether the chat page is in view. */
  readonly active: boolean;
  readonly hasModel: boolean;
  readonly settings: AgentRunSettings;
  /** Called once the rewritten conversation has replaced the old one. */
  readonly onStarted: () => void;
}

export type MessageEditingProps = Pick<
  ConversationMessageItemProps,
  "onCopyMessage" | "onOpenMessageMenu" | "editor"
>;

export interface MessageEditing {
  /** The values keep their identity while a reply streams, so that finished rows do not render. */
  readonly propsFor: (message: ChatMessage) => MessageEditingProps;
  readonly isEditing: boolean;
  /** The open menu and the confirmation dialog. */
  readonly confirmation: ReactNode;
}

interface MenuState {
  /** The context in which the menu was opened. */
  readonly key: string;
  readonly message: ChatMessage;
  readonly anchor: View;
}

/** Copying, editing and resending the messages of a conversation. */
export function useConversationMessageEditing({
  target,
  conversation: { messages, activeSessionId: sessionId },
  active,
  hasModel,
  settings,
  onStarted,
}: MessageEditingOptions): MessageEditing {
  const key = JSON.stringify([target, sessionId]);
  const [menu, setMenu] = useState<MenuState | null>(null);
  const [edit, setEdit] = useState<EditState | null>(null);
  // An editor closes by itself on many occasions, even for a glance at the writing page. Its text
  // stays here until it is sent or cancelled, and is back when that message is edited again.
  const [drafts] = useState(() => new Map<string, string>());
  const { rewrite, inFlight } = useRewrite(active ? key : null);

  const busy = useAppStore(rewriteBusy);
  const rewritePending = useAppStore(isRewritePending);
  const isOpen = menu !== null || edit !== null;
  // This reads every message, so it is not asked on each store change while nothing is open.
  const awaitsReview = useAppStore((app) => isOpen && !busy && rewriteReviewBlocked(app));
  const mayEdit = active && hasModel && !busy && !awaitsReview;

  const context = { key, active, messages, busy, rewritePending };
  if (menu && !isMenuCurrent(menu.key, menu.message, context)) setMenu(null);
  if (edit && !isEditCurrent(edit, context)) setEdit(null);

  const onCopyMessage = useCallback(
    (id: string) => currentState().copyConversationMessage(target, sessionId, id),
    [target, sessionId],
  );
  const onOpenMessageMenu = useCallback(
    (message: ChatMessage, anchor: View) => {
      if (active && !inFlight.current) setMenu({ key, message, anchor });
    },
    [active, key, inFlight],
  );

  const beginEdit = ({ id: messageId, content }: ChatMessage) => {
    setMenu(null);
    if (!mayEdit || inFlight.current) return;
    const request = { target, sessionId, messageId, originalContent: content, content };
    setEdit({ key, request, content: drafts.get(draftKey(request)) ?? content, step: "editing" });
  };

  const submit = async ({ request, content }: EditState) => {
    if (!mayEdit || inFlight.current) return;
    setEdit(atStep(request, "submitting"));
    const isSent = await rewrite({ ...request, content }, settings, onStarted);
    if (isSent) drafts.delete(draftKey(request));
    else setEdit(atStep(request, "editing"));
  };

  const propsFor = useCallback(
    (message: ChatMessage): MessageEditingProps => ({
      onCopyMessage,
      onOpenMessageMenu,
      editor:
        edit?.request.messageId === message.id ? (
          <ConversationUserMessageEditor
            content={edit.content}
            hasAttachments={Boolean(message.attachments?.length)}
            submitting={edit.step === "submitting"}
            onChange={(content) => {
              drafts.set(draftKey(edit.request), content);
              setEdit((current) => current && { ...current, content });
            }}
            onCancel={() => {
              drafts.delete(draftKey(edit.request));
              setEdit(null);
            }}
            onSubmit={() => setEdit(atStep(edit.request, "confirming"))}
          />
        ) : undefined,
    }),
    [onCopyMessage, onOpenMessageMenu, edit, drafts],
  );

  const confirmation = (
    <>
      {menu && (
        <ConversationUserMessageMenu
          key={menu.message.id}
          anchor={menu.anchor}
          editDisabled={!mayEdit}
          onCopy={() => onCopyMessage(menu.message.id)}
          onEdit={() => beginEdit(menu.message)}
          onClose={() => setMenu(null)}
        />
      )}
      {edit && edit.step !== "editing" && (
        <ConversationRewriteConfirmation
          pending={edit.step === "submitting"}
          onCancel={() => setEdit(atStep(edit.request, "editing"))}
          onConfirm={() => submit(edit)}
        />
      )}
    </>
  );
  return { propsFor, isEditing: edit !== null, confirmation };
}

/** A message keeps its draft when another document of the work is opened meanwhile. */
function draftKey({ sessionId, messageId, originalContent }: RewriteRequest): string {
  return JSON.stringify([sessionId, messageId, originalContent]);
}

/** Moves an edit on, unless it has been closed or replaced by another one. */
function atStep(request: RewriteRequest, step: EditState["step"]) {
  return (edit: EditState | null) => (edit?.request === request ? { ...edit, step } : edit);
}
