/*
 * Shows one attachment in a modal window, with its name and a close button above and the content
 * below. The outer component pads the page and hands the item to an inner one, which picks text,
 * image or an error message from the item's kind and the URI. No file is read here: the URI comes
 * from the caller, and closing is left to it through onClose.
 */
import { Image, ScrollView, StyleSheet, Text, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import type { PromptAttachment } from "@/domain/conversation/attachments/attachments";
import { AppButton } from "@/ui/kit/controls/app-button";
import { ModalWindow } from "@/ui/kit/modals/window";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

interface AttachmentPreviewProps {
  readonly item: PromptAttachment;
  /** Null for a text, and for an image that can't be shown. */
  readonly imageUri: string | null;
  readonly onClose: () => void;
}

/** One attachment over the whole screen, open while mounted. */
export function AttachmentPreview({ item, imageUri, onClose }: AttachmentPreviewProps) {
  const styles = useStyles();
  const { top, right, bottom, left } = useSafeAreaInsets();
  // The window reaches the screen's edges, so without this padding the header could lie under a
  // notch or a system bar.
  const insets = { paddingTop: top, paddingRight: right, paddingBottom: bottom, paddingLeft: left };
  return (
    <ModalWindow label={item.name} onClose={onClose}>
      <View style={[styles.page, insets]}>
        <View style={styles.header}>
          <Text role="heading" style={styles.name}>
            {item.name}
          </Text>
          <AppButton label="关闭" tone="secondary" onPress={onClose} />
        </View>
        <PreviewContent item={item} imageUri={imageUri} />
      </View>
    </ModalWindow>
  );
}

function PreviewContent({ item, imageUri }: Omit<AttachmentPreviewProps, "onClose">) {
  const styles = useStyles();
  // The kind is tested before the URI, because a text has a null URI too and would otherwise get
  // the message about an unreadable image.
  if (item.kind === "text") {
    return (
      <ScrollView tabIndex={0}>
        <Text selectable style={styles.text}>
          {item.content}
        </Text>
      </ScrollView>
    );
  }
  if (imageUri === null) return <Text style={styles.text}>图片无法读取，请重新添加。</Text>;
  return (
    <Image
      source={{ uri: imageUri }}
      aria-label={item.name}
      resizeMode="contain"
      style={styles.image}
    />
  );
}

/**
 * An image loaded from a URI has no size of its own, so flex gives it the space that the header
 * leaves.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    page: { flex: 1, backgroundColor: colors.canvas },
    header: { flexDirection: "row", alignItems: "center", gap: spacing.md, padding: spacing.lg },
    name: { ...typography.heading, flex: 1, minWidth: 0, color: colors.ink },
    text: { ...typography.body, padding: spacing.lg, paddingTop: 0, color: colors.ink },
    image: { flex: 1 },
  }),
);
