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
import { messageDrafts } from "@/ui/chat/use-draft";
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
  const { rewrite, inFlight } = useRewrite(active ? key : null);

  const busy = useAppStore(rewriteBusy);
  const rewritePending = useAppStore(isRewritePending);
  const isOpen = menu !== null || edit !== null;
  // This reads every message, so it is not asked on each store change while nothing is open.
  const awaitsReview = useAppStore((app) => isOpen && !busy && rewriteReviewBlocked(app));
  const editRefusal = refusalOf({ hasModel, busy, awaitsReview });
  const mayEdit = active && editRefusal === null;

  const context = { key, active, messages, busy, rewritePending };
  if (menu && !isMenuCurrent(menu.key, menu.message, context)) setMenu(null);
  if (edit && !isEditCurrent(edit, context)) setEdit(null);

  const onCopyMessage = useCallback(
    (id: string) => currentState().copyConversationMessage(target, sessionId, id),
    [target, sessionId],
  );
  const onOpenMessageMenu = useCallback(
    (message: ChatMessage, anchor: View) => {
      if (active) setMenu({ key, message, anchor });
    },
    [active, key],
  );

  const beginEdit = ({ id: messageId, content }: ChatMessage) => {
    setMenu(null);
    if (!mayEdit || inFlight.current) return;
    const request = { target, sessionId, messageId, originalContent: content, content };
    // An editor closes by itself on many occasions, even for a glance at the writing page. Its text
    // is kept until it is sent or cancelled.
    const typed = messageDrafts.get(draftKey(request)) ?? content;
    setEdit({ key, request, content: typed, step: "editing" });
  };

  const submit = async ({ request, content }: EditState) => {
    if (!mayEdit || inFlight.current) return;
    setEdit(atStep(request, "submitting"));
    const isSent = await rewrite({ ...request, content }, settings, onStarted);
    if (isSent) messageDrafts.delete(draftKey(request));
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
            original={edit.request.originalContent}
            hasAttachments={Boolean(message.attachments?.length)}
            submitting={edit.step === "submitting"}
            onChange={(content) => {
              messageDrafts.set(draftKey(edit.request), content);
              setEdit((current) => current && { ...current, content });
            }}
            onCancel={() => {
              messageDrafts.delete(draftKey(edit.request));
              setEdit(null);
            }}
            onSubmit={() => setEdit(atStep(edit.request, "confirming"))}
          />
        ) : undefined,
    }),
    [onCopyMessage, onOpenMessageMenu, edit],
  );

  const confirmation = (
    <>
      {menu && (
        <ConversationUserMessageMenu
          key={menu.message.id}
          anchor={menu.anchor}
          editRefusal={editRefusal}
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

function refusalOf(state: Record<"hasModel" | "busy" | "awaitsReview", boolean>): string | null {
  if (!state.hasModel) return "选择模型后可编辑。";
  if (state.busy) return "运行或保存结束后可编辑。";
  return state.awaitsReview ? "处理完待审阅的修改和问题后可编辑。" : null;
}

/** A message keeps its draft when another document of the work is opened meanwhile. */
function draftKey({ sessionId, messageId, originalContent }: RewriteRequest): string {
  return JSON.stringify([sessionId, messageId, originalContent]);
}

/** Moves an edit on, unless it has been closed or replaced by another one. */
function atStep(request: RewriteRequest, step: EditState["step"]) {
  return (edit: EditState | null) => (edit?.request === request ? { ...edit, step } : edit);
}
