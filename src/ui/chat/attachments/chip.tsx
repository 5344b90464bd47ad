/*
 * Shows one attachment of a prompt as a small chip with a thumbnail or file icon, its name and its
 * size. A press opens the preview, which the chip mounts only while it is open. The image address
 * comes from useStoredImage, and a failed load is reported back to it, upon which the size gives
 * way to an error text. Removal goes to the owner by id.
 */
import { useState } from "react";
import { Image, Pressable, StyleSheet, Text, View } from "react-native";
import type { PromptAttachment } from "@/domain/conversation/attachments/attachments";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { IconButton } from "@/ui/kit/controls/icon-button";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { AttachmentPreview } from "./preview";
import { useStoredImage } from "./use-stored-image";

interface AttachmentChipProps {
  readonly item: PromptAttachment;
  /**
   * Has to be passed, even if as undefined, in which case the chip has no remove button.
   */
  readonly onRemove: ((id: string) => void) | undefined;
  /**
   * Concerns the remove button only; the preview can still be opened.
   */
  readonly disabled: boolean;
}

export function AttachmentChip({ item, onRemove, disabled }: AttachmentChipProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  // A null `uri` brings up the file icon in place of the image, and the same value goes on to the
  // preview.
  const { uri, unreadable, markUnreadable } = useStoredImage(item);
  const [previewOpen, setPreviewOpen] = useState(false);
  // Used for the visible line and for the spoken label, so a load failure reaches screen readers
  // too.
  const detail = unreadable ? "图片无法读取，请重新添加" : sizeLabel(item);
  return (
    <View style={styles.chip}>
      <Pressable
        role="button"
        aria-label={`预览附件 ${item.name}，${detail}`}
        onPress={() => setPreviewOpen(true)}
        style={({ pressed }) => [styles.summary, pressed && styles.pressed]}
      >
        {uri === null ? (
          <View style={styles.icon}>
            <AppIcon name="file" size={22} color={colors.muted} />
          </View>
        ) : (
          <Image
            source={{ uri }}
            aria-label={item.name}
            resizeMethod="resize" // Android would keep the whole bitmap for a thumbnail
            onError={markUnreadable}
            style={styles.thumbnail}
          />
        )}
        <View style={styles.texts}>
          <Text numberOfLines={1} style={styles.name}>
            {item.name}
          </Text>
          <Text style={styles.detail}>{detail}</Text>
        </View>
      </Pressable>
      {onRemove && (
        <View style={styles.remove}>
          <IconButton
            icon="close"
            accessibilityLabel={`移除附件 ${item.name}`}
            disabled={disabled}
            onPress={() => onRemove(item.id)}
          />
        </View>
      )}
      {previewOpen && (
        <AttachmentPreview item={item} imageUri={uri} onClose={() => setPreviewOpen(false)} />
      )}
    </View>
  );
}

/**
 * Text is measured by the length of its content, other kinds by their bytes in steps of 1024.
 * Rounding up keeps a small file from showing as 0 KB: 300 bytes give 1 KB and 1536 bytes give 2
 * KB.
 */
function sizeLabel(item: PromptAttachment): string {
  return item.kind === "text"
    ? `${item.content.length.toLocaleString()} 字符`
    : `${Math.ceil(item.size / 1024)} KB`;
}

/**
 * Icon, image and remove button share this square, so the chip keeps its size whichever of the
 * first two is shown, and the remove button has a full touch target.
 */
const THUMBNAIL = { width: control.minimumTouchTarget, height: control.minimumTouchTarget };

/**
 * The summary and its texts may shrink while the remove button may not, so a long name is cut
 * within the chip's 272 points and the button keeps its place.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    chip: {
      maxWidth: 272,
      flexDirection: "row",
      alignItems: "center",
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radii.lg,
      backgroundColor: colors.surfaceMuted,
    },
    summary: {
      flexShrink: 1,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.sm,
      padding: spacing.xxs,
      paddingRight: spacing.sm,
      borderRadius: radii.lg,
    },
    pressed: { backgroundColor: colors.surfaceHover },
    icon: { ...THUMBNAIL, alignItems: "center", justifyContent: "center" },
    thumbnail: { ...THUMBNAIL, borderRadius: radii.sm },
    texts: { flexShrink: 1, maxWidth: 160 },
    name: { ...typography.caption, color: colors.ink },
    detail: { ...typography.micro, color: colors.muted },
    remove: { ...THUMBNAIL, alignItems: "center", justifyContent: "center" },
  }),
);
