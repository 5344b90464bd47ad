import { useMemo } from "react";
import { useTheme } from "@/ui/theme/provider";
import { useReadingTypography } from "@/ui/theme/use-reading-typography";
import { createMarkdownStyles, type MarkdownVariant } from "./styles";
import { MarkdownText } from "./text";

interface MessageMarkdownProps {
  readonly content: string;
  readonly variant?: MarkdownVariant;
}

/** Rendered Markdown in the author's reading font: agent replies, library entries, previews. */
export function MessageMarkdown({ content, variant = "message" }: MessageMarkdownProps) {
  const { colors } = useTheme();
  const typography = useReadingTypography();
  const reading = variant === "document" ? typography.editor : typography.conversation;
  const styles = useMemo(
    () => createMarkdownStyles(colors, reading, variant),
    [colors, reading, variant],
  );
  return <MarkdownText content={content} styles={styles} />;
}
