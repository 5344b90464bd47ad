import { type ReactElement, useState } from "react";
import { FlatList, StyleSheet } from "react-native";
import { spacing } from "@/ui/theme/design-tokens";
import { useMaxSheetHeight } from "./picker-sheet";

interface PickerRowsProps<Row> {
  readonly rows: readonly Row[];
  /** Fixed, so that row positions are known without rendering. */
  readonly rowHeight: number;
  /** The row to scroll to on mount, or -1. */
  readonly chosenIndex: number;
  readonly keyOf: (row: Row) => string;
  readonly renderRow: (row: Row) => ReactElement;
}

/** The height that stays visible above the chosen row. */
const SPACE_ABOVE = 176;

/** The virtualized list of a picker sheet. */
export function PickerRows<Row>({
  rows,
  rowHeight,
  chosenIndex,
  keyOf,
  renderRow,
}: PickerRowsProps<Row>) {
  const maxVisibleRows = Math.ceil(useMaxSheetHeight() / rowHeight);
  // With `initialScrollIndex`, earlier rows render only after a scroll event. On the phone a short
  // list never fires one, so it is rendered whole.
  const [initialScroll] = useState(() => {
    const first = Math.max(0, chosenIndex - Math.floor(SPACE_ABOVE / rowHeight));
    return rows.length > maxVisibleRows
      ? { initialScrollIndex: first }
      : { contentOffset: { x: 0, y: first * rowHeight } };
  });
  return (
    <FlatList
      {...initialScroll}
      data={rows}
      keyExtractor={keyOf}
      getItemLayout={(_, index) => ({
        index,
        length: rowHeight,
        offset: spacing.sm + rowHeight * index,
      })}
      initialNumToRender={maxVisibleRows}
      windowSize={5} // in screens; the default of 21 goes on rendering up to 300 rows
      renderItem={({ item }) => renderRow(item)}
      keyboardShouldPersistTaps="handled"
      style={styles.list}
      contentContainerStyle={styles.rows}
    />
  );
}

const styles = StyleSheet.create({
  list: { flexGrow: 0, flexShrink: 1 },
  rows: { padding: spacing.sm },
});
