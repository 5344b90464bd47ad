/*
 * Edits a sent prompt in place, with one button to cancel and one to send it again. The text lives
 * with the caller: typing goes out through `onChange` and comes back as `content`, and the editor
 * itself stores only where the caret starts. `submitting` makes the field read-only, disables
 * cancelling and sets the send button to loading.
 */
import { useEffect, useRef, useState } from "react";
import { StyleSheet, type TextInput, View } from "react-native";
import { MESSAGE_EDIT_MAX_LENGTH } from "@/domain/conversation/message-edit";
import { AppButton } from "@/ui/kit/controls/app-button";
import { placeCaret } from "@/ui/kit/forms/place-caret";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { useDropForm } from "@/ui/kit/modals/use-ask-to-leave";
import { radii, spacing } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { useReadingTypography } from "@/ui/theme/use-reading-typography";
import { canResend } from "./rules";

interface UserMessageEditorProps {
  readonly content: string;
  /** The prompt as it was sent. */
  readonly original: string;
  readonly hasAttachments: boolean;
  readonly submitting: boolean;
  readonly onChange: (content: string) => void;
  readonly onCancel: () => void;
  readonly onSubmit: () => void;
}

/** Takes the place of a prompt's bubble while the prompt is edited. */
export function ConversationUserMessageEditor({
  content,
  original,
  hasAttachments,
  submitting,
  onChange,
  onCancel,
  onSubmit,
}: UserMessageEditorProps) {
  const styles = useStyles();
  // Cancelling goes through here, with whether the text differs from `original`. `onCancel` is
  // handed over, not called directly, so an edited text isn't dropped without this step.
  const dropForm = useDropForm();
  const reading = useReadingTypography().composer;
  const field = useRef<TextInput>(null);
  // Stays at the length of the first `content`, as the state is never set again. With the live
  // length, the effect below would run whenever the length changed and pull the caret to the end
  // while the user types in the middle.
  const [end] = useState(content.length);
  useEffect(() => {
    if (field.current) placeCaret(field.current, end);
  }, [end]);
  return (
    <View style={styles.card}>
      <FormTextInput
        ref={field}
        autoFocus
        multiline
        aria-label="修改历史问题"
        maxLength={MESSAGE_EDIT_MAX_LENGTH}
        readOnly={submitting}
        value={content}
        onChangeText={onChange}
        style={[styles.input, reading]}
      />
      <View style={styles.buttons}>
        <AppButton
          compact
          tone="secondary"
          label="取消"
          disabled={submitting}
          onPress={() => dropForm(content !== original, onCancel)}
        />
        <AppButton
          compact
          label="重新发送"
          loading={submitting}
          disabled={!canResend(content, hasAttachments)}
          onPress={onSubmit}
        />
      </View>
    </View>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    card: {
      alignSelf: "stretch",
      gap: spacing.md,
      padding: spacing.md,
      borderRadius: radii.bubble,
      backgroundColor: colors.surfaceMuted,
    },
    input: { minHeight: 96, maxHeight: 240, textAlignVertical: "top" },
    buttons: {
      flexDirection: "row",
      flexWrap: "wrap",
      justifyContent: "flex-end",
      gap: spacing.sm,
    },
  }),
);
