/*
 * Draws a menu in a modal window at a position worked out by the caller. AnchoredMenu supplies the
 * window, the backdrop, the scrolling and the menu role, and its children are expected to be
 * MenuRow elements. Neither part holds any state: a row only reports its press, and the owner
 * closes the menu by no longer rendering it.
 */
import type { ReactNode } from "react";
import { Pressable, ScrollView, StyleSheet, Text, useWindowDimensions, View } from "react-native";
import { AppIcon, type IconName } from "@/ui/kit/controls/app-icon";
import { ModalBackdrop } from "@/ui/kit/modals/backdrop";
import { DoubleTapGuard } from "@/ui/kit/modals/double-tap-guard";
import { ModalWindow } from "@/ui/kit/modals/window";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import type { MenuPosition } from "./menu-position";

/**
 * The caller decides whether the menu is open, since it has no visible flag; onClose serves both
 * the backdrop and the modal window.
 */
interface AnchoredMenuProps {
  readonly children: ReactNode;
  readonly label: string;
  /** The accessibility label of the backdrop. */
  readonly closeLabel: string;
  /** Rendered above the rows, outside the menu role, which allows only menu items. */
  readonly heading?: ReactNode;
  /**
   * Spread into the style as left, top and width; the height comes from the content.
   */
  readonly position: MenuPosition;
  readonly onClose: () => void;
}

/** A small modal menu, positioned beside the control that opened it. */
export function AnchoredMenu({
  children,
  label,
  closeLabel,
  heading,
  position,
  onClose,
}: AnchoredMenuProps) {
  const styles = useStyles();
  const window = useWindowDimensions();
  // The position rests on an estimated height, so the real menu can be taller. This limit keeps
  // its lower edge above the foot of the window, whatever the estimate was.
  const maxHeight = window.height - position.top - spacing.xs; // with large text it may scroll
  return (
    <ModalWindow label={label} animation="none" onClose={onClose}>
      <ModalBackdrop label={closeLabel} onPress={onClose} />
      <View style={[styles.menu, position, { maxHeight }]}>
        <ScrollView style={styles.rows}>
          {heading}
          <View role="menu" aria-label={label}>
            {children}
          </View>
        </ScrollView>
        <DoubleTapGuard />
      </View>
    </ModalWindow>
  );
}

interface MenuRowProps {
  readonly icon: IconName;
  readonly label: string;
  readonly description?: string | undefined;
  /**
   * Replaces the visible label for screen readers, for rows whose label is too short to stand
   * alone; it defaults to that label.
   */
  readonly accessibilityLabel?: string;
  readonly danger?: boolean | undefined;
  /**
   * Undefined is accepted so that callers can hand on an optional value as it is; the default then
   * makes it false.
   */
  readonly disabled?: boolean | undefined;
  readonly onPress: () => void;
}

/**
 * A description, if given, adds a second line, cut off after one line of text, and a taller
 * minimum height. The test is against undefined, so an empty string still takes up that line.
 */
export function MenuRow({
  icon,
  label,
  description,
  accessibilityLabel = label,
  danger = false,
  disabled = false,
  onPress,
}: MenuRowProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  // Disabled wins over danger, as it does for the label, so a delete row that can't be used looks
  // faint and not red.
  const iconColor = disabled ? colors.faint : danger ? colors.danger : colors.muted;
  return (
    <Pressable
      role="menuitem"
      aria-label={accessibilityLabel}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.row,
        description !== undefined && styles.describedRow,
        danger && styles.dangerRow,
        pressed && (danger ? styles.dangerPressed : styles.pressed),
        disabled && styles.disabled,
      ]}
    >
      <AppIcon name={icon} size={18} color={iconColor} />
      <View style={styles.texts}>
        <Text style={[styles.label, danger && styles.dangerLabel, disabled && styles.faint]}>
          {label}
        </Text>
        {description !== undefined && (
          <Text numberOfLines={1} style={[styles.description, styles.faint]}>
            {description}
          </Text>
        )}
      </View>
    </Pressable>
  );
}

/**
 * Later entries in a row's style array win, so the disabled background covers the pressed one. The
 * scroll view must not grow, or it could stretch the menu beyond its rows. A danger row draws a
 * line above itself, which sets it apart from the rows before it.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    menu: {
      position: "absolute",
      overflow: "hidden",
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radii.md,
      backgroundColor: colors.surface,
      boxShadow: [{ offsetX: 0, offsetY: 6, blurRadius: 20, color: "rgba(0, 0, 0, 0.16)" }],
    },
    rows: { flexGrow: 0, paddingVertical: spacing.xxs },
    row: {
      minHeight: control.minimumTouchTarget,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.md,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.xxs,
    },
    describedRow: { minHeight: 52 },
    dangerRow: { borderTopWidth: StyleSheet.hairlineWidth, borderTopColor: colors.borderSoft },
    pressed: { backgroundColor: colors.surfaceHover },
    dangerPressed: { backgroundColor: colors.dangerSoft },
    disabled: { backgroundColor: colors.surfaceMuted },
    texts: { flex: 1, minWidth: 0 },
    label: { ...typography.caption, fontSize: 13, fontWeight: "600", color: colors.ink },
    dangerLabel: { color: colors.danger },
    description: { ...typography.micro, fontWeight: "400" },
    faint: { color: colors.faint },
  }),
);
