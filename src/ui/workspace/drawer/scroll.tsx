/*
 * Wraps the drawer's content in a scroll view that also serves drag reordering, whose controller
 * it hands down through context. Centring needs the current row, the viewport height and the
 * content height, which arrive in no fixed order. Each layout callback therefore stores its own
 * value first and then tries to centre; the try that finds all three does the work.
 */
import { type ReactNode, useRef } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { spacing } from "@/ui/theme/design-tokens";
import { DragScrollContext } from "@/ui/workspace/tree/reordering/drag-scroll";
import { useDragScroll } from "@/ui/workspace/tree/reordering/use-drag-scroll";
import { centredOffset } from "./centred-offset";

interface WorkspaceDrawerScrollProps {
  /** Renders the content, which reports each layout of the current row. */
  readonly children: (onCurrentRowLayout: (row: View) => void) => ReactNode;
}

/** The drawer's scroll view. It centres the current row once per opening. */
export function WorkspaceDrawerScroll({ children }: WorkspaceDrawerScrollProps) {
  const scrollRef = useRef<ScrollView>(null);
  const contentRef = useRef<View>(null);
  const centring = useRef<Centring>({ row: null, viewport: 0, content: 0, isPending: true });
  const { controller, dragging, onScroll, onHeight, onContent } = useDragScroll(
    scrollRef,
    contentRef,
  );

  const centreCurrentRow = () => {
    const { row, viewport, content, isPending } = centring.current;
    // A height of 0 means that it has not been measured yet.
    if (!isPending || !row || !contentRef.current || viewport <= 0 || content <= 0) return;
    // Cleared before the measurement, whose answer comes through a callback, so that a layout
    // event in between does not start a second one.
    centring.current.isPending = false;
    row.measureLayout(
      contentRef.current,
      (_left, top, _width, height) => {
        if (controller.hasScrolled) return; // the author has scrolled already
        // The target is the middle of the row within the content: a row at 400 that is 48 high
        // gives 424. The heights are read from the ref now, so they may be newer than those
        // checked above.
        controller.jumpTo(centredOffset(top + height / 2, centring.current));
      },
      () => {
        // Armed again after a failed measurement, so that the next layout event retries.
        centring.current.isPending = true;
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

/** Layout measurements, kept in a ref so that they cause no re-render. */
interface Centring {
  row: View | null;
  viewport: number;
  content: number;
  /** False once the row is being measured. */
  isPending: boolean;
}

const styles = StyleSheet.create({
  scroll: { flex: 1 },
  content: { paddingHorizontal: spacing.md, paddingBottom: spacing.xxl },
});
