import { Pressable, StyleSheet, Text, View } from "react-native";
import { control, radii, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { scoped } from "./labels";

interface SegmentedFieldProps<Value extends string> {
  readonly label: string;
  readonly options: readonly { readonly value: Value; readonly label: string }[];
  readonly value: Value;
  readonly disabled?: boolean;
  /** Ignores presses without looking disabled. */
  readonly busy?: boolean;
  readonly onChange: (value: Value) => void;
}

export function SegmentedField<Value extends string>({
  label,
  options,
  value,
  disabled = false,
  busy = false,
  onChange,
}: SegmentedFieldProps<Value>) {
  const styles = useStyles();
  const inert = disabled || busy;
  return (
    <View
      role="radiogroup"
      aria-label={label}
      aria-disabled={inert}
      aria-busy={busy}
      style={styles.track}
    >
      {options.map((option) => {
        const isChosen = option.value === value;
        return (
          <Pressable
            key={option.value}
            role="radio"
            aria-label={scoped(label, option.label)}
            aria-checked={isChosen}
            disabled={inert}
            onPress={() => {
              if (!isChosen) onChange(option.value);
            }}
            style={[styles.segment, isChosen && styles.chosen]}
          >
            <Text style={[styles.label, isChosen && styles.chosenLabel, disabled && styles.faint]}>
              {option.label}
            </Text>
          </Pressable>
        );
      })}
    </View>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    track: {
      flexDirection: "row",
      padding: 2,
      borderRadius: radii.md,
      backgroundColor: colors.surfaceMuted,
    },
    segment: {
      flex: 1,
      minHeight: control.minimumTouchTarget,
      alignItems: "center",
      justifyContent: "center",
      borderWidth: 1,
      borderColor: "transparent",
      borderRadius: radii.sm,
    },
    chosen: { borderColor: colors.border, backgroundColor: colors.canvas },
    label: { ...typography.caption, color: colors.muted },
    chosenLabel: { fontWeight: "600", color: colors.ink },
    faint: { color: colors.faint },
  }),
);
