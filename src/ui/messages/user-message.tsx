/*
 * Shows one message of the user as a right-aligned column: attachments, then the bubble or the
 * editor in its place, then details of the remote device and the time. The bubble opens the
 * message menu by a long press or through the handlers of `useMenuTrigger`, and passes its own
 * view along as the menu's anchor. A message that is streaming or has no content gets a plain
 * bubble without a menu.
 */
import { type ReactNode, useRef } from "react";
import { Pressable, StyleSheet, Text, View } from "react-native";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { AttachmentList } from "@/ui/chat/attachments/list";
import { control, radii, spacing } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { useReadingTypography } from "@/ui/theme/use-reading-typography";
import { useMenuTrigger } from "./editing/use-menu-trigger";
import { ConversationRemoteDetails, MessageTimestamp } from "./footer";
import { messageTimestamp } from "./timestamp";

export interface UserMessageProps {
  readonly message: ChatMessage;
  /** The anchor is the message's bubble. */
  readonly onOpenMessageMenu?: ((message: ChatMessage, anchor: View) => void) | undefined;
  /** Shown in place of the bubble while the message is edited. */
  readonly editor?: ReactNode;
}

const LONG_PRESS_MS = 400;

/**
 * The attachments and remote details stay in place during editing; only the bubble and the
 * timestamp give way to the editor.
 */
export function UserMessage({ message, onOpenMessageMenu, editor }: UserMessageProps) {
  const styles = useStyles();
  const { attachments, createdAt, remote } = message;
  return (
    <View style={styles.column}>
      {attachments && <AttachmentList items={attachments} />}
      {editor ?? <Bubble message={message} onOpenMessageMenu={onOpenMessageMenu} />}
      {remote && <ConversationRemoteDetails remote={remote} />}
      {!editor && <MessageTimestamp timestamp={messageTimestamp(createdAt, remote)} />}
    </View>
  );
}

/**
 * The hooks run before the early return, because their order must not change when a message stops
 * streaming and its bubble becomes pressable.
 */
function Bubble({ message, onOpenMessageMenu }: UserMessageProps) {
  const styles = useStyles();
  const { conversation: reading } = useReadingTypography();
  const bubble = useRef<View>(null);
  // The ref is attached to the pressable bubble alone, so in the plain one it stays null and this
  // does nothing.
  const openMenu = () => {
    if (bubble.current) onOpenMessageMenu?.(message, bubble.current);
  };
  const trigger = useMenuTrigger(openMenu);
  const { content, attachments, status } = message;
  // A message with attachments but no text still gets a bubble, which gives its menu something to
  // hang on.
  const text = <Text style={[styles.text, reading]}>{content || "附件"}</Text>;
  // Only the empty string counts as no text; content made of spaces still gets a menu.
  const isEmpty = content === "" && !attachments?.length;
  if (!onOpenMessageMenu || isEmpty || status === "streaming") {
    return <View style={styles.bubble}>{text}</View>;
  }
  // The trigger's props are spread after `onLongPress`, so one of the same name would replace it;
  // `style` comes later and cannot be replaced by them.
  return (
    <Pressable
      ref={bubble}
      role="button"
      aria-label={content || "附件消息"}
      delayLongPress={LONG_PRESS_MS}
      onLongPress={openMenu}
      {...trigger}
      style={({ pressed }) => [styles.bubble, styles.withMenu, pressed && styles.pressed]}
    >
      {text}
    </Pressable>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    column: { alignItems: "flex-end", gap: spacing.xxs },
    bubble: {
      minWidth: control.minimumTouchTarget,
      minHeight: control.minimumTouchTarget,
      maxWidth: "82%",
      justifyContent: "center",
      paddingHorizontal: spacing.lg,
      paddingVertical: 10,
      borderRadius: radii.bubble,
      backgroundColor: colors.userBubble,
    },
    withMenu: { userSelect: "none" }, // in a browser, the long press would select a word
    pressed: { backgroundColor: colors.surfaceHover },
    text: { color: colors.ink },
  }),
);
