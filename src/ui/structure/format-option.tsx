/*
 * Draws one choice as a card with a radio mark, a label and a description. The component keeps no
 * state: the parent passes `selected`, and a press only calls `onPress`, so the mark moves once
 * the parent passes new props. Its look is a stack of style layers that take their colors from the
 * theme.
 */
import { Pressable, StyleSheet, Text, View } from "react-native";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

interface WorkspaceCharacterFormatOptionProps {
  readonly label: string;
  readonly description: string;
  /**
   * Nothing here stops two cards from being selected at once; the parent must pass true to one
   * card of its group.
   */
  readonly selected: boolean;
  readonly disabled: boolean;
  /** Also called for the option that is selected already. */
  readonly onPress: () => void;
}

/** A radio option shown as a card; the parent provides the radio group. */
export function WorkspaceCharacterFormatOption({
  label,
  description,
  selected,
  disabled,
  onPress,
}: WorkspaceCharacterFormatOptionProps) {
  // Later entries of the style array win: a selected card that is pressed shows `surfaceHover`
  // instead of `surfaceMuted`, yet keeps its ink border, as `cardPressed` sets no border color.
  const styles = useStyles();
  return (
    <Pressable
      role="radio"
      aria-label={label}
      aria-checked={selected}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.card,
        selected && styles.cardSelected,
        pressed && !disabled && styles.cardPressed,
      ]}
    >
      <View style={[styles.radio, selected && styles.radioSelected]}>
        {selected && <View style={styles.dot} />}
      </View>
      <View style={styles.texts}>
        <Text style={styles.label}>{label}</Text>
        <Text style={styles.description}>{description}</Text>
      </View>
    </Pressable>
  );
}

/**
 * The ring is 18 wide with a border of 1, which leaves 16 inside, so the dot of 8 has 4 on each
 * side.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    card: {
      minHeight: 68,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.md,
      padding: spacing.md,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radii.md,
    },
    cardSelected: { borderColor: colors.ink, backgroundColor: colors.surfaceMuted },
    cardPressed: { backgroundColor: colors.surfaceHover },
    radio: {
      width: 18,
      height: 18,
      alignItems: "center",
      justifyContent: "center",
      borderWidth: 1,
      borderColor: colors.faint,
      borderRadius: radii.round,
    },
    radioSelected: { borderColor: colors.ink },
    dot: { width: 8, height: 8, borderRadius: radii.round, backgroundColor: colors.ink },
    texts: { flex: 1, minWidth: 0, gap: 2 },
    label: { ...typography.caption, fontSize: 13, fontWeight: "600", color: colors.ink },
    description: { ...typography.micro, fontWeight: "400", color: colors.muted },
  }),
);
