/*
 * Turns the parts found by `parseInline` into nodes to be nested in a surrounding `Text`. Plain
 * text stays a string, and the other parts become styled spans or links.
 */
import type { ReactNode } from "react";
import { Text } from "react-native";
import { ExternalLink } from "./external-link";
import { type InlinePart, isSafeExternalUrl, parseInline } from "./inline";
import type { MarkdownStyles } from "./styles";

export type InlineStyles = Pick<MarkdownStyles, "inlineBold" | "inlineCode" | "link">;

/** Renders a block's inline Markdown as spans for one `Text`. */
export function renderInline(text: string, keyPrefix: string, styles: InlineStyles): ReactNode[] {
  // Parts don't overlap, so the offset makes each key unique within its block, and the prefix sets
  // blocks apart. Text added at the end leaves earlier offsets alone.
  return parseInline(text).map((part) =>
    inlineSpan(part, `${keyPrefix}-${part.type}-${part.at}`, styles),
  );
}

function inlineSpan(part: InlinePart, key: string, styles: InlineStyles): ReactNode {
  switch (part.type) {
    case "text":
      return part.text;
    case "bold":
      return (
        <Text key={key} style={styles.inlineBold}>
          {part.text}
        </Text>
      );
    case "code":
      return (
        <Text key={key} style={styles.inlineCode}>
          {part.text}
        </Text>
      );
    case "link":
      // `ExternalLink` expects a checked web address, so the check has to happen here. For any
      // other address only the label remains, as plain text.
      return isSafeExternalUrl(part.address) ? (
        <ExternalLink key={key} label={part.text} address={part.address} style={styles.link} />
      ) : (
        part.text
      );
  }
}
