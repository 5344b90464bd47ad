/*
 * Provides the two building blocks of a settings page, a titled section and a bordered card. A
 * card usually goes into a section as its content, but neither needs the other; they share only
 * the styles.
 */
import { Children, type ReactNode } from "react";
import { StyleSheet, Text, View } from "react-native";
import { Divider } from "@/ui/kit/controls/divider";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

interface SettingsSectionProps {
  readonly label: string;
  /**
   * When undefined, no text element is rendered, so the heading's gap leaves no empty space under
   * the title.
   */
  readonly description?: string;
  readonly children: ReactNode;
}

/** Settings that belong together, under their title. */
export function SettingsSection({ label, description, children }: SettingsSectionProps) {
  const styles = useStyles();
  return (
    <View style={styles.section}>
      <View style={styles.heading}>
        <Text role="heading" aria-level={2} style={styles.title}>
          {label}
        </Text>
        {description !== undefined && <Text style={styles.description}>{description}</Text>}
      </View>
      {children}
    </View>
  );
}

interface SettingsCardProps {
  readonly children: ReactNode;
  /** Set when the rows are radio options. */
  readonly radioGroupLabel?: string;
}

/** A card of rows with dividers between them. */
export function SettingsCard({ children, radioGroupLabel }: SettingsCardProps) {
  const styles = useStyles();
  // Role and label are set together, so a card without radioGroupLabel is a plain view to a screen
  // reader. The divider goes before every child but the first: three rows get two. Children.map
  // also gives the fragments their keys. A child that is null or false still counts as a row here.
  return (
    <View
      role={radioGroupLabel === undefined ? undefined : "radiogroup"}
      aria-label={radioGroupLabel}
      style={styles.card}
    >
      {Children.map(children, (row, index) => (
        <>
          {index > 0 && <Divider />}
          {row}
        </>
      ))}
    </View>
  );
}

/**
 * The card hides its overflow so that the background of a pressed row is cut off at the rounded
 * corners.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    section: { gap: spacing.sm },
    heading: { gap: 2, paddingHorizontal: spacing.xxs },
    title: { ...typography.caption, fontSize: 13, fontWeight: "600", color: colors.ink },
    description: { ...typography.caption, fontWeight: "400", color: colors.muted },
    card: {
      overflow: "hidden",
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radii.lg,
      backgroundColor: colors.surface,
    },
  }),
);
