import { type ReactNode, useRef } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { spacing } from "@/ui/theme/design-tokens";
import { DragScrollContext } from "@/ui/workspace/tree/drag-scroll";
import { useDragScroll } from "@/ui/workspace/tree/use-drag-scroll";
import { centredOffset } from "./centred-offset";

interface WorkspaceDrawerScrollProps {
  /** Draws the content, which tells each layout of the row that is open now. */
  readonly children: (onCurrentRowLayout: (row: View) => void) => ReactNode;
}

/** The drawer's scrolling part. It brings the current row to its middle, once for each opening. */
export function WorkspaceDrawerScroll({ children }: WorkspaceDrawerScrollProps) {
  const scrollRef = useRef<ScrollView>(null);
  const contentRef = useRef<View>(null);
  const centring = useRef<Centring>({ row: null, viewport: 0, content: 0, isDue: true });
  const { controller, dragging, onScroll, onHeight, onContent } = useDragScroll(
    scrollRef,
    contentRef,
  );

  const centreCurrentRow = () => {
    const { row, viewport, content, isDue } = centring.current;
    if (!isDue || !row || !contentRef.current || viewport <= 0 || content <= 0) return;
    centring.current.isDue = false;
    row.measureLayout(
      contentRef.current,
      (_left, top, _width, height) => {
        if (controller.isPlaced) return; // the author has scrolled already
        controller.jumpTo(centredOffset(top + height / 2, centring.current));
      },
      () => {
        centring.current.isDue = true;
      },
    );
  };

  return (
    <DragScrollContext value={controller}>
      <ScrollView
        ref={scrollRef}
        testID="drawer-works"
        keyboardShouldPersistTaps="handled"
        scrollEnabled={!dragging}
        scrollEventThrottle={16}
        style={styles.scroll}
        onScroll={({ nativeEvent }) => onScroll(nativeEvent.contentOffset.y)}
        onScrollBeginDrag={({ nativeEvent }) => onScroll(nativeEvent.contentOffset.y)}
        onLayout={({ nativeEvent }) => {
          const { height } = nativeEvent.layout;
          centring.current.viewport = height;
          onHeight(height);
          centreCurrentRow();
        }}
        onContentSizeChange={(_width, height) => {
          centring.current.content = height;
          onContent(height);
          centreCurrentRow();
        }}
      >
        <View ref={contentRef} collapsable={false} style={styles.content}>
          {children((row) => {
            centring.current.row = row;
            centreCurrentRow();
          })}
        </View>
      </ScrollView>
    </DragScrollContext>
  );
}

/** Changes with every layout and draws nothing. */
interface Centring {
  row: View | null;
  viewport: number;
  content: number;
  /** False once the row is being measured. */
  isDue: boolean;
}

const styles = StyleSheet.create({
  scroll: { flex: 1 },
  content: { paddingHorizontal: spacing.md, paddingBottom: spacing.xxl },
});
