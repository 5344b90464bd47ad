/*
 * Offers the choice between an image and a file in a sheet above the composer. It opens no system
 * picker itself: it reports the chosen kind through onPick and leaves the picking, and the closing
 * afterwards, to its owner.
 */
import { ScrollView, StyleSheet, Text } from "react-native";
import type { AttachmentPickKind } from "@/domain/conversation/attachments/attachments";
import { ComposerSheet } from "@/ui/chat/sheets/sheet";
import { AppButton } from "@/ui/kit/controls/app-button";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

interface AttachmentPickerProps {
  /** The sheet stays open until its owner closes it. */
  readonly onPick: (kind: AttachmentPickKind) => void;
  /**
   * Reached from the cancel button and from the sheet's own ways of closing.
   */
  readonly onClose: () => void;
}

/** The sheet that asks what to attach, open while mounted. */
export function AttachmentPicker({ onPick, onClose }: AttachmentPickerProps) {
  const styles = useStyles();
  return (
    <ComposerSheet label="添加附件" closeLabel="关闭附件菜单" onClose={onClose}>
      <ScrollView style={styles.scroll} contentContainerStyle={styles.content}>
        <Text role="heading" style={styles.title}>
          添加附件
        </Text>
        <AppButton
          label="选择图片"
          description="需要支持图片理解的模型"
          icon="image"
          tone="secondary"
          onPress={() => onPick("image")}
        />
        <AppButton
          label="选择文件"
          description="TXT、Markdown、DOCX、文本型 PDF"
          icon="file"
          tone="secondary"
          onPress={() => onPick("file")}
        />
        <AppButton label="取消" tone="ghost" onPress={onClose} />
      </ScrollView>
    </ComposerSheet>
  );
}

/**
 * With `flexGrow: 0` the scroll view takes only the height its buttons need, yet it can still
 * scroll when the window is too low for them, as on a phone held sideways.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    scroll: { flexGrow: 0 },
    content: { gap: spacing.sm, padding: spacing.lg, paddingBottom: spacing.sm },
    title: { ...typography.heading, marginBottom: spacing.xxs, color: colors.ink },
  }),
);
