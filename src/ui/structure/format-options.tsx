import { StyleSheet, View } from "react-native";
import { WorkspaceCharacterFormatOption } from "./format-option";
import { useStructureStyles } from "./styles";

interface FormatOptionsProps<Format extends string> {
  readonly label: string;
  readonly options: readonly {
    readonly value: Format;
    readonly label: string;
    readonly description: string;
  }[];
  readonly value: Format;
  readonly disabled: boolean;
  /** Lays the options out in a row, wrapping when they don't fit. */
  readonly inRow?: boolean;
  /** Also called with the format that is chosen already. */
  readonly onChange: (format: Format) => void;
}

/** A radio group of format cards. */
export function FormatOptions<Format extends string>({
  label,
  options,
  value: chosen,
  disabled,
  inRow = false,
  onChange,
}: FormatOptionsProps<Format>) {
  const styles = useStructureStyles();
  return (
    <View role="radiogroup" aria-label={label} style={[styles.formatOptions, inRow && layout.row]}>
      {options.map(({ value, ...option }) => (
        <View key={value} style={inRow && layout.share}>
          <WorkspaceCharacterFormatOption
            {...option}
            selected={value === chosen}
            disabled={disabled}
            onPress={() => onChange(value)}
          />
        </View>
      ))}
    </View>
  );
}

const layout = StyleSheet.create({
  row: { flexDirection: "row", flexWrap: "wrap" },
  share: { flexGrow: 1, flexBasis: 136 },
});
