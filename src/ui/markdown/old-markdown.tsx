import { StyleSheet, Text, View } from "react-native";
import { spacing, type ThemeColors } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import type { ReadingTextStyle } from "@/ui/theme/reading-typography";
import { useReadingTypography } from "@/ui/theme/use-reading-typography";
import { listMarker } from "./block-span";
import { type MarkdownBlock, parseBlocks } from "./blocks";
import { renderInline } from "./inline-spans";
import { createMarkdownStyles } from "./styles";

/** The rendering of earlier versions: every heading, item and quote is a text of its own. */
export function OldMarkdown({ content }: { readonly content: string }) {
  const { colors } = useTheme();
  const { conversation } = useReadingTypography();
  const styles = createOldStyles(colors, conversation);
  return (
    <View style={styles.markdown}>
      {groupParagraphs(parseBlocks(content)).map(({ start, blocks: [first, ...more] }) =>
        first.type === "paragraph" ? (
          <Text key={`paragraph-${start}`} selectable style={styles.body}>
            {renderInline(first.content, `p-${start}`, styles)}
            {more.map(({ content }, at) => {
              const key = `p-${start + at + 1}`;
              return (
                <Text key={key}>
                  {"\n\n"}
                  {renderInline(content, key, styles)}
                </Text>
              );
            })}
          </Text>
        ) : (
          <OldBlock
            key={`${first.type}-${start}`}
            block={first}
            blockKey={`${first.type}-${start}`}
            styles={styles}
          />
        ),
      )}
    </View>
  );
}

interface OldBlockProps {
  readonly block: MarkdownBlock;
  readonly blockKey: string;
  readonly styles: ReturnType<typeof createOldStyles>;
}

function OldBlock({ block, blockKey, styles }: OldBlockProps) {
  switch (block.type) {
    case "heading": {
      const level = [styles.headingOne, styles.headingTwo][block.level - 1];
      return (
        <Text selectable role="heading" style={[styles.heading, level, styles.headingMargin]}>
          {renderInline(block.content, blockKey, styles)}
        </Text>
      );
    }
    case "quote":
      return (
        <View style={styles.quoteBox}>
          <Text selectable style={styles.quoteText}>
            {renderInline(block.content, blockKey, styles)}
          </Text>
        </View>
      );
    case "list":
      return (
        <View style={styles.listRow}>
          <Text style={styles.markerColumn}>{listMarker(block.marker)}</Text>
          <Text selectable style={[styles.body, styles.listText]}>
            {renderInline(block.content, blockKey, styles)}
          </Text>
        </View>
      );
    default:
      return (
        <Text selectable style={styles.body}>
          {block.content}
        </Text>
      );
  }
}

interface BlockGroup {
  readonly start: number;
  readonly blocks: [MarkdownBlock, ...MarkdownBlock[]];
}

function groupParagraphs(blocks: readonly MarkdownBlock[]): readonly BlockGroup[] {
  const groups: BlockGroup[] = [];
  blocks.forEach((block, start) => {
    const last = groups.at(-1);
    const joins = block.type === "paragraph" && last?.blocks[0].type === "paragraph";
    if (joins) last.blocks.push(block);
    else groups.push({ start, blocks: [block] });
  });
  return groups;
}

function createOldStyles(colors: ThemeColors, reading: ReadingTextStyle) {
  return {
    ...createMarkdownStyles(colors, reading, "message"),
    ...StyleSheet.create({
      headingMargin: { marginTop: spacing.xs },
      listRow: {
        flexDirection: "row",
        alignItems: "flex-start",
        gap: spacing.sm,
        paddingRight: spacing.md,
      },
      listText: { flexShrink: 1 },
      markerColumn: {
        width: 20,
        textAlign: "right",
        color: colors.muted,
        fontFamily: reading.fontFamily,
        fontSize: reading.fontSize,
        lineHeight: reading.lineHeight,
      },
      quoteBox: { borderLeftWidth: 2, borderColor: colors.border, paddingLeft: spacing.md },
    }),
  };
}
