import { useState } from "react";
import { ScrollView, Text, useWindowDimensions, View } from "react-native";
import { spacing } from "@/ui/theme/design-tokens";
import { renderInline } from "./inline-spans";
import type { MarkdownStyles } from "./styles";
import { parseTable } from "./table";

interface MarkdownTableProps {
  readonly content: string;
  readonly blockKey: string;
  readonly styles: MarkdownStyles;
}

/** A table that fills its frame when it is narrow and scrolls sideways when it is wide. */
export function MarkdownTable({ content, blockKey, styles }: MarkdownTableProps) {
  const [frameWidth, setFrameWidth] = useState(0);
  const { fontScale } = useWindowDimensions();
  const table = parseTable(content);
  if (!table) return null;

  const rows = [table.headers, ...table.rows];
  const { fontSize = 0, letterSpacing = 0 } = styles.body;
  const widths = columnWidths(rows, (fontSize + letterSpacing) * fontScale, frameWidth);
  const lastColumn = table.headers.length - 1;
  return (
    <View style={styles.tableFrame}>
      <ScrollView
        horizontal
        nestedScrollEnabled
        tabIndex={0} // so that a keyboard can scroll it
        onLayout={({ nativeEvent }) => setFrameWidth(nativeEvent.layout.width)}
        style={styles.tableScroll}
      >
        <View
          role="table"
          aria-label={`表格，${table.headers.length} 列，${table.rows.length} 行数据`}
        >
          {rows.map((cells, row) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: rows and cells have no id.
            <View key={row} role="row" style={styles.tableRow}>
              {cells.map((cell, column) => (
                <View
                  // biome-ignore lint/suspicious/noArrayIndexKey: see above.
                  key={column}
                  role={row === 0 ? "columnheader" : "cell"}
                  style={[
                    styles.tableCell,
                    { width: widths[column] },
                    row === 0 && styles.tableHeader,
                    row === rows.length - 1 && styles.tableLastRow,
                    column === lastColumn && styles.tableLastColumn,
                  ]}
                >
                  <Text
                    selectable
                    style={[
                      styles.body,
                      styles.tableText,
                      { textAlign: table.alignments[column] },
                      row === 0 && styles.tableHeaderText,
                    ]}
                  >
                    {renderInline(cell, `${blockKey}-${row}-${column}`, styles)}
                  </Text>
                </View>
              ))}
            </View>
          ))}
        </View>
      </ScrollView>
    </View>
  );
}

/** Added to the column width, or the last character of the longest cell would wrap. */
const CELL_BORDER = 1;

/** As wide as the longest cell, within reason, and never narrower than an equal share. */
function columnWidths(
  rows: readonly (readonly string[])[],
  characterWidth: number,
  frameWidth: number,
): readonly number[] {
  const columns = rows[0]?.length ?? 0;
  return Array.from({ length: columns }, (_, column) => {
    const longest = rows.reduce((most, cells) => Math.max(most, cells[column]?.length ?? 0), 0);
    const characters = Math.min(Math.max(longest, 6), 18);
    const needed = characters * characterWidth + 2 * spacing.md + CELL_BORDER;
    return Math.max(needed, frameWidth / columns);
  });
}
