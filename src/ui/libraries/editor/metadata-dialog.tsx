/*
 * Lets the user edit an entry's name and description and saves them into the text that the dialog
 * was opened on. The fields start from what that text already says, and `save` hands text and
 * fields to the store together. A successful save closes the dialog; a failed one keeps it open
 * with the fields as typed, and may replace the text beneath them. The preview at the bottom reads
 * that text, not the fields, so it doesn't follow the typing.
 */
import { useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import { isBlocked } from "@/application/busy-flags";
import type { LibraryDocument } from "@/domain/catalog/library/management";
import { currentState, useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { FieldLabel } from "@/ui/kit/forms/field-label";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { DialogCard, useDialogStyles } from "@/ui/kit/modals/dialog-card";
import { useDropForm } from "@/ui/kit/modals/use-ask-to-leave";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { initialMetadata, METADATA_WORDS, metadataPreview } from "./metadata";

interface EntryText {
  readonly document: LibraryDocument;
  readonly content: string;
}

/** Edits the name and description in the header of `content`, the draft when it was opened. */
export function LibraryMetadataDialog({
  document,
  content,
  onClose,
}: EntryText & { readonly onClose: () => void }) {
  const styles = useStyles();
  const dialog = useDialogStyles();
  const toast = useAppToast();
  const isBusy = useAppStore((app) => isBlocked(app, "library-change"));
  // Computed once and never set again, so that it remains the object `close` compares with.
  const [initial] = useState(() => initialMetadata(document, content));
  const [metadata, setMetadata] = useState(initial);
  const dropForm = useDropForm();
  // The text that a save starts from. It begins as the snapshot in `content` and moves on only
  // when a failed save returns newer content.
  const [text, setText] = useState(content);
  const [saving, setSaving] = useState(false);
  const { title, explanation, necessity, example } = METADATA_WORDS[document.selection.domain];
  // A read-only document can still be viewed and closed; just the fields and the save button are
  // off.
  const disabled = saving || isBusy || document.readOnly;
  const field = { editable: !disabled, accessibilityState: { disabled } };

  const close = () => {
    // Compares objects, not their values: each keystroke makes a new object, so a field typed back
    // to its old value still counts as changed. Closing is ignored while a save is running,
    // because its result has yet to be shown here.
    if (!saving) dropForm(metadata !== initial, onClose);
  };
  const save = async () => {
    // Also locks the fields, so what is on screen stays equal to what is being saved.
    setSaving(true);
    const result = await currentState().saveLibraryMetadata(document.selection, text, metadata);
    setSaving(false);
    if (result.saved) {
      // Calls `onClose` directly, not `close`, as the fields differ from `initial` after an edit
      // and would count as unsaved changes.
      onClose();
      toast.showSuccess("名称与使用说明已保存。");
    } else if (result.content === undefined) {
      // No content came back, so the base text stays and the user can try again with the same
      // fields.
      toast.showWarning(result.message);
    } else {
      // The next attempt and the preview use the returned content. The typed name and description
      // are kept, as they live in a state of their own.
      setText(result.content);
      toast.showError(result.message);
    }
  };

  return (
    <DialogCard
      title={title}
      closeLabel={`关闭${title}`}
      maxWidth={340}
      onClose={close}
      titleAction={
        <AppButton
          inline
          tone="ghost"
          label="关闭"
          accessibilityLabel={`关闭${title}`}
          disabled={saving}
          onPress={close}
        />
      }
      actions={
        <View style={styles.actions}>
          <AppButton label="取消" tone="secondary" disabled={saving} onPress={close} />
          <AppButton label="添加名称与说明" loading={saving} disabled={disabled} onPress={save} />
        </View>
      }
    >
      <Text style={dialog.description}>{explanation}</Text>
      {document.readOnly && (
        <Text style={dialog.description}>内置技能只读，可查看名称与使用说明。</Text>
      )}
      <View>
        <FieldLabel>{`名称（${necessity}）`}</FieldLabel>
        <FormTextInput
          {...field}
          autoFocus={!disabled}
          aria-label={`${title}名称`}
          value={metadata.name}
          onChangeText={(name) => setMetadata((fields) => ({ ...fields, name }))}
        />
      </View>
      <View>
        <FieldLabel>{`使用说明（${necessity}）`}</FieldLabel>
        <FormTextInput
          {...field}
          multiline
          textAlignVertical="top"
          aria-label={`${title}使用说明`}
          placeholder={example}
          style={styles.description}
          value={metadata.description}
          onChangeText={(description) => setMetadata((fields) => ({ ...fields, description }))}
        />
      </View>
      <LibraryMetadataPreview document={document} content={text} />
    </DialogCard>
  );
}

/**
 * Rendered from the text alone, so it changes only when `text` is replaced.
 */
function LibraryMetadataPreview({ document, content }: EntryText) {
  const styles = useStyles();
  const preview = metadataPreview(document, content);
  return (
    <View style={styles.preview}>
      <Text style={styles.caption}>{preview.source}</Text>
      <Text style={styles.name}>{preview.name}</Text>
      <Text style={styles.caption}>{preview.nameSource}</Text>
      <Text style={styles.caption}>{preview.description}</Text>
      <Text style={styles.caption}>{preview.descriptionSource}</Text>
    </View>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    description: { minHeight: 72 },
    actions: {
      flexDirection: "row",
      flexWrap: "wrap",
      justifyContent: "flex-end",
      gap: spacing.sm,
    },
    preview: {
      gap: spacing.xxs,
      padding: spacing.md,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.borderSoft,
      borderRadius: radii.sm,
      backgroundColor: colors.surfaceMuted,
    },
    name: { ...typography.heading, color: colors.ink },
    caption: { ...typography.caption, color: colors.muted },
  }),
);
