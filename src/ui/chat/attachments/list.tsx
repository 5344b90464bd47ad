/*
 * Lines up the attachments of a message in a strip that scrolls sideways, one chip for each. It
 * passes removal and the disabled state through to the chips and keeps no state.
 */
import { ScrollView, type StyleProp, StyleSheet, type ViewStyle } from "react-native";
import type { PromptAttachment } from "@/domain/conversation/attachments/attachments";
import { spacing } from "@/ui/theme/design-tokens";
import { AttachmentChip } from "./chip";

interface AttachmentListProps {
  readonly items: readonly PromptAttachment[];
  /** Absent for a message that was sent. */
  readonly onRemove?: (id: string) => void;
  readonly disabled?: boolean;
  readonly style?: StyleProp<ViewStyle>;
}

export function AttachmentList({ items, onRemove, disabled = false, style }: AttachmentListProps) {
  // An empty list renders nothing, so it leaves no blank strip and no gap in the parent's layout.
  if (items.length === 0) return null;
  return (
    <ScrollView
      horizontal
      nestedScrollEnabled
      showsHorizontalScrollIndicator={false}
      keyboardShouldPersistTaps="handled"
      style={[styles.scroll, style]}
      contentContainerStyle={styles.row}
    >
      {items.map((item) => (
        <AttachmentChip key={item.id} item={item} onRemove={onRemove} disabled={disabled} />
      ))}
    </ScrollView>
  );
}

/**
 * A ScrollView grows to fill its parent by default; `flexGrow: 0` holds the strip to the height of
 * its chips. The caller's style comes after `scroll` and can override it.
 */
const styles = StyleSheet.create({
  scroll: { flexGrow: 0, maxWidth: "100%" },
  row: { gap: spacing.sm },
});
