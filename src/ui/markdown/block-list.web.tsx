/*
 * Lays out parsed blocks for the browser, each in its own view with a margin above where a gap is
 * due. `MarkdownBlocks` cuts the list into runs of fixed length, and `BlockRun` skips rendering
 * when `isSameRun` finds its blocks unchanged. This relies on the parser handing back the same
 * objects for finished blocks: while a reply grows, the runs before its tail stay untouched.
 */
import { memo } from "react";
import { StyleSheet, Text, View } from "react-native";
import { spacing } from "@/ui/theme/design-tokens";
import type { MarkdownBlocksProps } from "./block-list";
import { BlockSpan, followsClosely } from "./block-span";
import { isBox, MarkdownBlockView } from "./block-view";
import type { MarkdownBlock } from "./blocks";

const RUN_LENGTH = 32;

/**
 * One `Text` per block: a browser selects across them, and lays out only the one that grows. Blocks
 * are memoized in runs, so that React compares few children for a long reply.
 */
export function MarkdownBlocks({ blocks, styles }: MarkdownBlocksProps) {
  // With 70 blocks there are three runs, starting at 0, 32 and 64, the last with six blocks. An
  // empty list gives none.
  const runs = Array.from({ length: Math.ceil(blocks.length / RUN_LENGTH) }, (_, run) => {
    const start = run * RUN_LENGTH;
    return (
      <BlockRun
        key={start}
        before={blocks[start - 1]}
        blocks={blocks.slice(start, start + RUN_LENGTH)}
        start={start}
        styles={styles}
      />
    );
  });
  return <View>{runs}</View>;
}

interface BlockRunProps extends MarkdownBlocksProps {
  /**
   * The last block of the previous run, which decides the gap above this run's first block.
   * Undefined in the first run, where no gap is wanted.
   */
  readonly before: MarkdownBlock | undefined;
  readonly start: number;
}

const BlockRun = memo(function BlockRun({ before, blocks, start, styles }: BlockRunProps) {
  const rendered = blocks.map((block, at) => {
    const blockKey = `${block.type}-${start + at}`;
    const isClose = followsClosely(block, at === 0 ? before : blocks[at - 1]);
    const blockProps = { block, blockKey, styles };
    return (
      <View key={blockKey} style={!isClose && gap.above}>
        {isBox(block) ? (
          <MarkdownBlockView {...blockProps} />
        ) : (
          <Text selectable style={styles.body}>
            <BlockSpan {...blockProps} />
          </Text>
        )}
      </View>
    );
  });
  return <View>{rendered}</View>;
}, isSameRun);

/**
 * `slice` makes a new array at each render, so memo's default comparison would never match; the
 * blocks are compared by identity instead. `start` can be left out because it is also the run's
 * key and so cannot change for a mounted run.
 */
function isSameRun(one: BlockRunProps, other: BlockRunProps): boolean {
  return (
    one.styles === other.styles &&
    one.before === other.before &&
    one.blocks.length === other.blocks.length &&
    one.blocks.every((block, at) => block === other.blocks[at])
  );
}

const gap = StyleSheet.create({ above: { marginTop: spacing.lg } });
