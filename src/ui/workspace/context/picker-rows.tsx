import { type ReactElement, useState } from "react";
import { FlatList, StyleSheet } from "react-native";
import { spacing } from "@/ui/theme/design-tokens";
import { useHighestSheet } from "./picker-sheet";

interface PickerRowsProps<Row> {
  readonly rows: readonly Row[];
  /** All rows are as high, so that the place of each is known without drawing it. */
  readonly rowHeight: number;
  /** The row at which the list stands when it appears, or -1. */
  readonly chosenIndex: number;
  readonly keyOf: (row: Row) => string;
  readonly renderRow: (row: Row) => ReactElement;
}

/** So much stays in view above the chosen row. */
const ROOM_ABOVE = 176;

/** The body of a picker sheet: of thousands of rows it draws those that are near. */
export function PickerRows<Row>({
  rows,
  rowHeight,
  chosenIndex,
  keyOf,
  renderRow,
}: PickerRowsProps<Row>) {
  const mostInView = Math.ceil(useHighestSheet() / rowHeight);
  // A list that begins at a later row draws the others only once it has scrolled. On the phone a
  // short one never does, so it is drawn whole.
  const [beginning] = useState(() => {
    const first = Math.max(0, chosenIndex - Math.floor(ROOM_ABOVE / rowHeight));
    return rows.length > mostInView
      ? { initialScrollIndex: first }
      : { contentOffset: { x: 0, y: first * rowHeight } };
  });
  return (
    <FlatList
      {...beginning}
      data={rows}
      keyExtractor={keyOf}
      getItemLayout={(_, index) => ({
        index,
        length: rowHeight,
        offset: spacing.sm + rowHeight * index,
      })}
      initialNumToRender={mostInView}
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
