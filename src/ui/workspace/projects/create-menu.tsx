import { useRef, useState } from "react";
import { Pressable, StyleSheet, Text, useWindowDimensions, View } from "react-native";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import { AppIcon, type IconName } from "@/ui/kit/controls/app-icon";
import { frameInWindow } from "@/ui/kit/frame-in-window";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { AnchoredMenu, MenuRow } from "./anchored-menu";
import { getWorkspaceCreateMenuPosition, type WorkspaceMenuAnchor } from "./menu-position";
import { WorkspaceTitleDialog } from "./title-dialog";
import { workspaceTypeLabels } from "./type-labels";

export interface WorkspaceCreateRequest {
  readonly workspaceType: WorkspaceType;
  readonly title: string;
}

interface WorkspaceCreateMenuProps {
  readonly disabled?: boolean;
  /** A small button beside a heading, or a row of its own. */
  readonly presentation?: "icon" | "row";
  readonly onCreateWorkspace: (request: WorkspaceCreateRequest) => void;
}

type Step =
  | { readonly at: "closed" }
  | { readonly at: "menu"; readonly anchor: WorkspaceMenuAnchor }
  | { readonly at: "title"; readonly workspaceType: WorkspaceType };

const CLOSED: Step = { at: "closed" };

/** The button that creates a work: a menu for its type, then a dialog for its name. */
export function WorkspaceCreateMenu({
  disabled = false,
  presentation = "icon",
  onCreateWorkspace,
}: WorkspaceCreateMenuProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  const triggerRef = useRef<View>(null);
  const [step, setStep] = useState(CLOSED);
  const close = () => setStep(CLOSED);

  const openMenu = async () => {
    if (!triggerRef.current) return;
    setStep({ at: "menu", anchor: await frameInWindow(triggerRef.current) });
  };

  const isRow = presentation === "row";
  return (
    <>
      <Pressable
        ref={triggerRef}
        role="button"
        aria-label={isRow ? "新建书籍" : "新建作品"}
        aria-expanded={step.at === "menu"}
        disabled={disabled}
        hitSlop={4}
        onPress={() => void openMenu()}
        style={({ pressed }) => [
          isRow ? styles.row : styles.icon,
          step.at !== "closed" && styles.open,
          pressed && styles.pressed,
          disabled && styles.disabled,
        ]}
      >
        <View style={isRow && styles.rowIcon}>
          <AppIcon name="plus" size={18} color={disabled ? colors.faint : colors.muted} />
        </View>
        {isRow && (
          <Text numberOfLines={1} style={[styles.label, disabled && styles.disabledLabel]}>
            新建书籍
          </Text>
        )}
      </Pressable>

      {step.at === "menu" && (
        <WorkspaceTypeMenu
          anchor={step.anchor}
          disabled={disabled}
          onClose={close}
          onChoose={(workspaceType) => setStep({ at: "title", workspaceType })}
        />
      )}
      {step.at === "title" && (
        <WorkspaceTitleDialog
          workspaceType={step.workspaceType}
          onCancel={close}
          onSubmit={(title) => {
            close();
            onCreateWorkspace({ workspaceType: step.workspaceType, title });
          }}
        />
      )}
    </>
  );
}

interface WorkspaceTypeMenuProps {
  readonly anchor: WorkspaceMenuAnchor;
  readonly disabled: boolean;
  readonly onClose: () => void;
  readonly onChoose: (workspaceType: WorkspaceType) => void;
}

function WorkspaceTypeMenu({ anchor, disabled, onClose, onChoose }: WorkspaceTypeMenuProps) {
  const styles = useStyles();
  const window = useWindowDimensions();
  return (
    <AnchoredMenu
      label="选择作品类型"
      closeLabel="关闭新建作品菜单"
      position={getWorkspaceCreateMenuPosition(anchor, window)}
      heading={
        <Text role="heading" style={styles.menuTitle}>
          新建创作空间
        </Text>
      }
      onClose={onClose}
    >
      {WORK_TYPES.map(({ type, icon, description }) => (
        <MenuRow
          key={type}
          icon={icon}
          label={workspaceTypeLabels[type]}
          description={description}
          accessibilityLabel={`新建${workspaceTypeLabels[type]}`}
          disabled={disabled}
          onPress={() => onChoose(type)}
        />
      ))}
    </AnchoredMenu>
  );
}

const WORK_TYPES: readonly {
  readonly type: WorkspaceType;
  readonly icon: IconName;
  readonly description: string;
}[] = [
  { type: "short", icon: "edit", description: "人物、剧情与分节正文" },
  { type: "script", icon: "message", description: "人物、剧情与分集剧本" },
  { type: "long", icon: "book", description: "世界、人物、章节与连续性" },
];

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    icon: {
      width: control.minimumTouchTarget,
      height: control.minimumTouchTarget,
      alignItems: "center",
      justifyContent: "center",
      borderRadius: radii.sm,
    },
    row: {
      minHeight: 48,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.md,
      paddingHorizontal: spacing.md,
      borderRadius: radii.md,
    },
    rowIcon: { width: 20, alignItems: "center" }, // as wide as those of the other rows
    open: { backgroundColor: colors.surfaceSelected },
    pressed: { backgroundColor: colors.surfaceHover },
    disabled: { backgroundColor: colors.surfaceMuted },
    label: { ...typography.body, lineHeight: 20, color: colors.ink, flexShrink: 1 },
    disabledLabel: { color: colors.faint },
    menuTitle: {
      ...typography.micro,
      color: colors.faint,
      paddingHorizontal: spacing.lg,
      paddingTop: spacing.xs,
      paddingBottom: spacing.xxs,
    },
  }),
);
