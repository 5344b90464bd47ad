/*
 * Lays out parsed blocks for native platforms so that a selection can run across paragraphs,
 * headings, lists and quotes. `segments` first groups the blocks; a box then goes to
 * `MarkdownBlockView`, while a group of the others goes to `MarkdownFlow`, which strings them
 * together with line breaks. Keys are built from positions in the whole text, so blocks added at
 * the end leave the earlier keys as they were.
 */
import { Fragment } from "react";
import { Text } from "react-native";
import { BlockSpan, followsClosely } from "./block-span";
import { isBox, MarkdownBlockView } from "./block-view";
import type { MarkdownBlock } from "./blocks";
import type { MarkdownStyles } from "./styles";

export interface MarkdownBlocksProps {
  readonly blocks: readonly MarkdownBlock[];
  readonly styles: MarkdownStyles;
}

/** Renders code and tables as boxes, and each run of other blocks as one text. */
export function MarkdownBlocks({ blocks, styles }: MarkdownBlocksProps) {
  return segments(blocks).map(({ start, blocks: [first, ...more] }) => {
    const key = `${first.type}-${start}`;
    return isBox(first) ? (
      <MarkdownBlockView key={key} block={first} blockKey={key} styles={styles} />
    ) : (
      <MarkdownFlow key={`flow-${start}`} blocks={[first, ...more]} start={start} styles={styles} />
    );
  });
}

interface MarkdownFlowProps extends MarkdownBlocksProps {
  /** The index of the first block in the whole text. */
  readonly start: number;
}

/** Blocks as spans of one `Text`, since Android can't select across several. */
function MarkdownFlow({ blocks, start, styles }: MarkdownFlowProps) {
  // The first newline ends the previous block's line. The second, in the `blockGap` style, adds an
  // empty line as the gap and is left out between items of a list. The first block gets neither,
  // so the text does not open with a blank line.
  return (
    <Text selectable style={styles.body}>
      {blocks.map((block, at) => {
        const key = `${block.type}-${start + at}`;
        return (
          <Fragment key={key}>
            {at > 0 && "\n"}
            {at > 0 && !followsClosely(block, blocks[at - 1]) && (
              <Text style={styles.blockGap}>{"\n"}</Text>
            )}
            <BlockSpan block={block} blockKey={key} styles={styles} />
          </Fragment>
        );
      })}
    </Text>
  );
}

interface Segment {
  readonly start: number;
  readonly blocks: [MarkdownBlock, ...MarkdownBlock[]];
}

/**
 * Paragraph, list, code, code, quote become four segments, starting at 0, 2, 3 and 4: the first
 * two blocks share one, and each code block stands alone.
 */
function segments(blocks: readonly MarkdownBlock[]): readonly Segment[] {
  const found: Segment[] = [];
  blocks.forEach((block, start) => {
    const last = found.at(-1);
    // Looking at the first block is enough, since a box is never joined by another block.
    if (last && !isBox(last.blocks[0]) && !isBox(block)) last.blocks.push(block);
    else found.push({ start, blocks: [block] });
  });
  return found;
}
