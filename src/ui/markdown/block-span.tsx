import { memo } from "react";
import { Text } from "react-native";
import type { MarkdownBlock } from "./blocks";
import { renderInline } from "./inline-spans";
import type { MarkdownStyles } from "./styles";

interface BlockSpanProps {
  readonly block: MarkdownBlock;
  readonly blockKey: string;
  readonly styles: MarkdownStyles;
}

/**
 * One block as a span. Finished blocks of a streamed reply keep their identity, so only the growing
 * one re-renders.
 */
export const BlockSpan = memo(function BlockSpan({ block, blockKey, styles }: BlockSpanProps) {
  const spans = renderInline(block.content, blockKey, styles);
  switch (block.type) {
    case "heading": {
      const level = [styles.headingOne, styles.headingTwo][block.level - 1];
      return <Text style={[styles.heading, level]}>{spans}</Text>;
    }
    case "quote":
      return <Text style={styles.quoteText}>{spans}</Text>;
    case "list":
      return (
        <Text>
          <Text style={styles.listMarker}>{listMarker(block.marker)} </Text>
          {spans}
        </Text>
      );
    default:
      return <Text>{spans}</Text>;
  }
});

export function listMarker(marker: string): string {
  return /^\d/.test(marker) ? marker : "•";
}

/** Items of a list follow each other closely; between all other blocks there is a gap. */
export function followsClosely(block: MarkdownBlock, before: MarkdownBlock | undefined): boolean {
  return before === undefined || (block.type === "list" && before.type === "list");
}
