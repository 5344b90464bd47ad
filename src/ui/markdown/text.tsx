import { useState } from "react";
import { View } from "react-native";
import { MarkdownBlocks } from "./block-list";
import { type ParsedMarkdown, parseMarkdown } from "./blocks";
import type { MarkdownStyles } from "./styles";

interface MarkdownTextProps {
  readonly content: string;
  readonly styles: MarkdownStyles;
}

/** A text that may still be growing: what was drawn of it stays as it is. */
export function MarkdownText({ content, styles }: MarkdownTextProps) {
  const { blocks } = useGrowingMarkdown(content);
  return (
    <View style={styles.markdown} aria-label={content}>
      <MarkdownBlocks blocks={blocks} styles={styles} />
    </View>
  );
}

/** Reads on from what was drawn before, so that a batch of a streamed reply costs little. */
function useGrowingMarkdown(content: string): ParsedMarkdown {
  const [shown, setShown] = useState(() => ({ content, parsed: parseMarkdown(content) }));
  if (shown.content === content) return shown.parsed;
  const parsed = parseMarkdown(content, shown.parsed);
  setShown({ content, parsed });
  return parsed;
}
