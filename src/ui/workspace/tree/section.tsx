/*
 * Frames a part of the drawer with a heading that collapses it and, beside the heading, an action.
 * The heading and the action are siblings, so pressing the action doesn't toggle the section.
 * Whether it is expanded is local state that starts as true and is forgotten on unmounting.
 */
import { type ReactNode, useState } from "react";
import { Pressable, StyleSheet, Text, View } from "react-native";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import {
  WorkspaceCreateMenu,
  type WorkspaceCreateRequest,
} from "@/ui/workspace/projects/create-menu";

interface WorkspaceTreeSectionProps {
  /**
   * Also used in the accessible names of the toggle and of the content group, so it should read
   * well after a verb and before the word for a list.
   */
  readonly label?: string;
  readonly children: ReactNode;
  /** Shown beside the heading; defaults to the button for a new work. */
  readonly action?: ReactNode;
  /**
   * Has an effect only on the default button; a given `action` must handle its own disabled state.
   */
  readonly createDisabled?: boolean;
  /**
   * Without it and without an `action`, the heading stands alone.
   */
  readonly onCreateWorkspace?: ((request: WorkspaceCreateRequest) => void) | undefined;
}

/** A collapsible section of the drawer. */
export function WorkspaceTreeSection({
  label = "创作空间",
  children,
  action,
  createDisabled = false,
  onCreateWorkspace,
}: WorkspaceTreeSectionProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  // Collapsing unmounts the children, so they lose their own state and their cleanups run. State
  // that must survive belongs above this component, as the expanded keys of
  // `WorkspaceResourceTree` do.
  const [expanded, setExpanded] = useState(true);
  return (
    <View>
      <View style={styles.heading}>
        <Pressable
          role="button"
          aria-label={`${expanded ? "收回" : "展示"}${label}`}
          aria-expanded={expanded}
          onPress={() => setExpanded(!expanded)}
          style={({ pressed }) => [styles.toggle, pressed && styles.pressed]}
        >
          <Text role="heading" numberOfLines={1} style={styles.title}>
            {label}
          </Text>
          <AppIcon
            name={expanded ? "chevron-down" : "chevron-right"}
            size={14}
            color={colors.faint}
          />
        </Pressable>
        {action ??
          (onCreateWorkspace && (
            <WorkspaceCreateMenu disabled={createDisabled} onCreateWorkspace={onCreateWorkspace} />
          ))}
      </View>
      {expanded && (
        <View role="group" aria-label={`${label}列表`} style={styles.content}>
          {children}
        </View>
      )}
    </View>
  );
}

/**
 * The heading's right margin is half the difference between the two button widths, which puts
 * their centres on one line; it is negative when the touch target is the wider one. Change either
 * width through its token, or the buttons drift apart.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    heading: {
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.xxs,
      marginRight: (control.iconButton - control.minimumTouchTarget) / 2, // "+" above the rows' "…"
    },
    toggle: {
      flex: 1,
      minHeight: control.minimumTouchTarget,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.xs,
      paddingHorizontal: spacing.md,
      borderRadius: radii.sm,
    },
    pressed: { backgroundColor: colors.surfaceHover },
    title: { ...typography.caption, color: colors.muted, flexShrink: 1 },
    content: {
      paddingLeft: spacing.xxs,
      borderLeftWidth: StyleSheet.hairlineWidth,
      borderLeftColor: colors.border,
    },
  }),
);
