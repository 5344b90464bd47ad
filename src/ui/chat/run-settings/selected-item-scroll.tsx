import { type ReactNode, useRef } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { spacing } from "@/ui/theme/design-tokens";
import { centredOffset } from "@/ui/workspace/drawer/centred-offset";

export type OnSelectedRowLayout = (row: View) => void;

interface SelectedItemScrollProps {
  /** The accessibility label of the radio group. */
  readonly label: string;
  readonly children: (onSelectedRowLayout: OnSelectedRowLayout) => ReactNode;
}

/** A list of choices that centres the selected one once, unless the author has scrolled already. */
export function SelectedItemScroll({ label, children }: SelectedItemScrollProps) {
  const scrollRef = useRef<ScrollView>(null);
  const itemsRef = useRef<View>(null);
  const known = useRef<Measurements>({ row: null, viewport: 0, content: 0, positioned: false });

  const centreWith = (measured: Partial<Measurements>) => {
    const state = Object.assign(known.current, measured);
    const items = itemsRef.current;
    if (state.positioned || !items || state.viewport <= 0 || state.content <= 0) return;
    state.row?.measureLayout(
      items,
      (_x, y, _width, height) => {
        const targetY = y + height / 2;
        if (state.positioned || state.content <= targetY) return;
        state.positioned = true;
        scrollRef.current?.scrollTo({ y: centredOffset(targetY, state), animated: false });
      },
      () => {}, // the next layout tries again
    );
  };

  return (
    <ScrollView
      ref={scrollRef}
      keyboardShouldPersistTaps="handled"
      style={styles.scroll}
      onLayout={({ nativeEvent }) => centreWith({ viewport: nativeEvent.layout.height })}
      onContentSizeChange={(_width, content) => centreWith({ content })}
      onScrollBeginDrag={() => centreWith({ positioned: true })}
    >
      <View
        ref={itemsRef}
        collapsable={false}
        role="radiogroup"
        aria-label={label}
        style={styles.items}
      >
        {children((row) => centreWith({ row }))}
      </View>
    </ScrollView>
  );
}

interface Measurements {
  row: View | null;
  viewport: number;
  content: number;
  positioned: boolean;
}

const styles = StyleSheet.create({ scroll: { flexGrow: 0 }, items: { padding: spacing.sm } });
