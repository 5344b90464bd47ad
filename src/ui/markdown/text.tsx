import { useState } from "react";
import { View } from "react-native";
import { MarkdownBlocks } from "./block-list";
import { type ParsedMarkdown, parseMarkdown } from "./blocks";
import type { MarkdownStyles } from "./styles";

interface MarkdownTextProps {
  readonly content: string;
  readonly styles: MarkdownStyles;
}

/** Renders Markdown that may still be streaming; finished blocks don't re-render. */
export function MarkdownText({ content, styles }: MarkdownTextProps) {
  const { blocks } = useGrowingMarkdown(content);
  return (
    <View style={styles.markdown} aria-label={content}>
      <MarkdownBlocks blocks={blocks} styles={styles} />
    </View>
  );
}

/** Parses incrementally from the previous render's result. */
function useGrowingMarkdown(content: string): ParsedMarkdown {
  const [shown, setShown] = useState(() => ({ content, parsed: parseMarkdown(content) }));
  if (shown.content === content) return shown.parsed;
  const parsed = parseMarkdown(content, shown.parsed);
  setShown({ content, parsed });
  return parsed;
}
