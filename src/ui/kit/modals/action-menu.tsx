/*
 * Lists actions as pressable rows in a popover placed by the control that opened it. The menu
 * holds no open state: the parent mounts it and must remove it in `onClose`. Pressing a row calls
 * that handler first and then the row's own action.
 */
import type { RefObject } from "react";
import { Pressable, StyleSheet, Text, View } from "react-native";
import { AppIcon, type IconName } from "@/ui/kit/controls/app-icon";
import { FormPopover } from "@/ui/kit/forms/popover";
import { control, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";

export interface MenuAction {
  /**
   * Also serves as the React key and the accessible name, so labels must be unique within one
   * menu.
   */
  readonly label: string;
  readonly icon?: IconName;
  readonly destructive?: boolean;
  readonly disabled?: boolean;
  readonly onPress: () => void;
}

interface ActionMenuProps {
  /** The control that opened the menu. */
  readonly anchorRef: RefObject<View | null>;
  /**
   * Names the popover, and its close control too: "更多操作" becomes "关闭更多操作".
   */
  readonly label: string;
  readonly actions: readonly MenuAction[];
  readonly onClose: () => void;
}

/** A menu anchored to a control. It closes before the chosen action runs. */
export function ActionMenu({ anchorRef, label, actions, onClose }: ActionMenuProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  return (
    <FormPopover
      anchorRef={anchorRef}
      label={label}
      closeLabel={`关闭${label}`}
      minimumWidth={200}
      onClose={onClose}
    >
      <View role="menu">
        {actions.map((action) => {
          // Disabled wins over destructive, so a delete action that cannot be used looks faint
          // instead of red.
          const color = action.disabled
            ? colors.faint
            : action.destructive
              ? colors.danger
              : colors.ink;
          return (
            <Pressable
              key={action.label}
              role="menuitem"
              aria-label={action.label}
              disabled={action.disabled === true}
              onPress={() => {
                // The order matters for actions that open another layer or navigate: the parent
                // has been told to close this menu before they start.
                onClose();
                action.onPress();
              }}
              style={({ pressed }) => [styles.row, pressed && styles.pressed]}
            >
              {action.icon && <AppIcon name={action.icon} size={16} color={color} />}
              <Text style={[styles.label, { color }]}>{action.label}</Text>
            </Pressable>
          );
        })}
      </View>
    </FormPopover>
  );
}

/**
 * The minimum height keeps short rows easy to hit, and the shrinking label lets long text wrap
 * beside the icon.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    row: {
      minHeight: control.minimumTouchTarget,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.md,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.xs,
    },
    pressed: { backgroundColor: colors.surfaceHover },
    label: { ...typography.caption, flexShrink: 1 },
  }),
);
