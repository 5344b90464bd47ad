import { useRef } from "react";
import { ScrollView, Text } from "react-native";
import { MessageMarkdown } from "@/ui/markdown/message-markdown";
import { type EditedText, useContent } from "./edited-text";
import type { createEditorScreenStyles } from "./screen-styles";
import { offsetFromViewportProgress, viewportProgress } from "./viewport/progress";
import type { ReadingPosition } from "./viewport/use-document-viewport-sync";

interface DocumentPreviewProps {
  readonly text: EditedText;
  readonly label: string;
  readonly emptyText: string;
  readonly position: ReadingPosition;
  readonly styles: ReturnType<typeof createEditorScreenStyles>;
}

/** The rendered Markdown, scrolled to the last reading position. */
export function DocumentPreview({
  text,
  label,
  emptyText,
  position,
  styles,
}: DocumentPreviewProps) {
  const content = useContent(text);
  const scrollRef = useRef<ScrollView>(null);
  const heights = useRef({ content: 0, viewport: 0 });
  const isRestored = useRef(false);

  // Restore the position once both heights are known; they arrive in either order.
  const measure = (measured: Partial<typeof heights.current>) => {
    heights.current = { ...heights.current, ...measured };
    const { content: contentHeight, viewport } = heights.current;
    if (isRestored.current || contentHeight <= 0 || viewport <= 0) return;
    isRestored.current = true;
    const y = offsetFromViewportProgress(position.snapshotProgress(), contentHeight, viewport);
    scrollRef.current?.scrollTo({ x: 0, y, animated: false });
  };

  return (
    <ScrollView
      ref={scrollRef}
      nestedScrollEnabled
      scrollEventThrottle={16}
      role="region"
      aria-label={label}
      tabIndex={0} // so that a keyboard can scroll it
      style={styles.preview}
      contentContainerStyle={styles.previewContent}
      onLayout={({ nativeEvent }) => measure({ viewport: nativeEvent.layout.height })}
      onContentSizeChange={(_, height) => measure({ content: height })}
      onScroll={({ nativeEvent }) => {
        if (!isRestored.current) return;
        const { content: contentHeight, viewport } = heights.current;
        position.noteProgress(
          viewportProgress(nativeEvent.contentOffset.y, contentHeight, viewport),
        );
      }}
    >
      {content.trim() === "" ? (
        <Text style={styles.previewEmpty}>{emptyText}</Text>
      ) : (
        <MessageMarkdown content={content} variant="document" />
      )}
    </ScrollView>
  );
}
