/*
 * Draws the two kinds of block that need a box of their own, and tells both block lists which
 * kinds these are. Tables are handed on to `MarkdownTable`; code is drawn here.
 */
import { memo } from "react";
import { ScrollView, Text, View } from "react-native";
import type { MarkdownBlock } from "./blocks";
import { MarkdownTable } from "./markdown-table";
import type { MarkdownStyles } from "./styles";

interface MarkdownBlockViewProps {
  readonly block: MarkdownBlock;
  readonly blockKey: string;
  readonly styles: MarkdownStyles;
}

/**
 * Both lists rely on this to choose a renderer. A type added here also needs a branch in
 * `MarkdownBlockView`, or it is drawn as code.
 */
export function isBox({ type }: MarkdownBlock): boolean {
  return type === "code" || type === "table";
}

/** Renders code or a table as a box that scrolls horizontally. */
export const MarkdownBlockView = memo(function MarkdownBlockView({
  block,
  blockKey,
  styles,
}: MarkdownBlockViewProps) {
  if (block.type === "table") {
    return <MarkdownTable content={block.content} blockKey={blockKey} styles={styles} />;
  }
  // A fence without a language gets no label. The tab index lets the keyboard reach the scroll
  // area, so that long lines can be read without a pointer.
  return (
    <View style={styles.codeBlock}>
      {block.type === "code" && block.language !== "" && (
        <Text style={styles.codeLanguage}>{block.language}</Text>
      )}
      <ScrollView horizontal nestedScrollEnabled tabIndex={0}>
        <Text selectable style={styles.codeText}>
          {block.content}
        </Text>
      </ScrollView>
    </View>
  );
});
