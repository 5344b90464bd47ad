import { Pressable, StyleSheet, Text, useWindowDimensions, View } from "react-native";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { SettingsSection } from "@/ui/settings/section";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { APPEARANCE_LABELS, type Appearance } from "./labels";

interface AppearanceThemeSettingsProps {
  readonly value: Appearance;
  readonly onChange: (theme: Appearance) => void;
}

const THEMES = ["system", "light", "dark"] as const satisfies readonly Appearance[];
const MINIMUM_ROW_WIDTH = 340; // at the normal text size

export function AppearanceThemeSettings({ value, onChange }: AppearanceThemeSettingsProps) {
  const styles = useStyles();
  const { width, fontScale } = useWindowDimensions();
  const isColumn = width / fontScale < MINIMUM_ROW_WIDTH;
  return (
    <SettingsSection label="主题">
      <View role="radiogroup" aria-label="主题" style={[styles.group, !isColumn && styles.inRow]}>
        {THEMES.map((theme) => (
          <ThemeOption
            key={theme}
            label={APPEARANCE_LABELS[theme]}
            chosen={theme === value}
            sharesRow={!isColumn}
            onPress={() => {
              if (theme !== value) onChange(theme);
            }}
          />
        ))}
      </View>
    </SettingsSection>
  );
}

interface ThemeOptionProps {
  readonly label: string;
  readonly chosen: boolean;
  readonly sharesRow: boolean;
  readonly onPress: () => void;
}

function ThemeOption({ label, chosen, sharesRow, onPress }: ThemeOptionProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  return (
    <Pressable
      role="radio"
      aria-label={label}
      aria-checked={chosen}
      onPress={onPress}
      style={({ pressed }) => [
        styles.option,
        sharesRow && styles.share,
        chosen && styles.optionChosen,
        pressed && !chosen && styles.optionPressed,
      ]}
    >
      <View style={styles.mark}>
        {chosen && <AppIcon name="check" size={16} color={colors.ink} />}
      </View>
      <Text style={[styles.label, chosen && styles.labelChosen]}>{label}</Text>
    </Pressable>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    group: { gap: 2, padding: 2, borderRadius: radii.md, backgroundColor: colors.surfaceMuted },
    inRow: { flexDirection: "row" },
    option: {
      minHeight: control.minimumTouchTarget,
      flexDirection: "row",
      alignItems: "center",
      justifyContent: "center",
      gap: spacing.xxs,
      paddingRight: spacing.md, // so that the label, not the label with its mark, looks centred
      borderRadius: radii.sm,
    },
    share: { flex: 1 },
    optionChosen: { backgroundColor: colors.canvas },
    optionPressed: { backgroundColor: colors.surfaceHover },
    mark: { width: 16 },
    label: { ...typography.caption, fontSize: 13, color: colors.muted },
    labelChosen: { color: colors.ink, fontWeight: "600" },
  }),
);
