import { StyleSheet, View } from "react-native";
import { themedStyles } from "@/ui/theme/themed-styles";

interface SettingsToggleProps {
  readonly value: boolean;
  /** Grey instead of the primary colour, for lists with a switch in every row. */
  readonly neutral?: boolean;
}

/** Only the look of a switch; the enclosing row has the switch role and handles presses. */
export function SettingsToggle({ value, neutral = false }: SettingsToggleProps) {
  const styles = useStyles();
  return (
    <View
      aria-hidden
      style={[
        styles.track,
        neutral && styles.neutral,
        value && (neutral ? styles.neutralOn : styles.trackOn),
      ]}
    >
      <View style={[styles.thumb, value && styles.thumbOn]} />
    </View>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    track: {
      width: 42,
      height: 24,
      borderRadius: 12,
      backgroundColor: colors.surfaceSelected,
      pointerEvents: "none",
    },
    trackOn: { backgroundColor: colors.primary },
    neutral: { backgroundColor: colors.border },
    neutralOn: { backgroundColor: colors.neutralSolid },
    thumb: {
      position: "absolute",
      top: 2,
      left: 2,
      width: 20,
      height: 20,
      borderRadius: 10,
      backgroundColor: colors.canvas,
    },
    thumbOn: { left: 20 },
  }),
);
