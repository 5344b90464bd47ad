/*
 * Runs a creation flow in three steps: closed, menu and dialog. Pressing the button measures its
 * frame and opens OptionMenu beside it; choosing an option replaces the menu with whatever
 * renderDialog returns for it. One step value holds the whole state, so the menu and the dialog
 * can't be open together, and both go back to closed through the same function.
 */
import { type ReactNode, useRef, useState } from "react";
import { Pressable, StyleSheet, Text, useWindowDimensions, View } from "react-native";
import { AppIcon, type IconName } from "@/ui/kit/controls/app-icon";
import { frameInWindow } from "@/ui/kit/frame-in-window";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { AnchoredMenu, MenuRow } from "./anchored-menu";
import { getWorkspaceCreateMenuPosition, type WorkspaceMenuAnchor } from "./menu-position";

/**
 * What a menu row needs. Callers may pass options with more fields, and renderDialog gets them
 * back with their full type.
 */
interface CreateOption {
  readonly icon: IconName;
  readonly label: string;
  readonly description: string;
}

interface CreateMenu<Option> {
  readonly heading: string;
  /** The accessibility labels of the menu and of its backdrop. */
  readonly label: string;
  readonly closeLabel: string;
  /**
   * Labels must be unique, as they serve as React keys. Their number also sets the height used to
   * place the menu.
   */
  readonly options: readonly Option[];
  /**
   * Greys out the rows of a menu that is already open; the button has its own disabled flag.
   */
  readonly disabled?: boolean;
}

interface CreateButtonProps<Option> {
  readonly label: string;
  readonly disabled: boolean;
  /** A small button beside a heading, or a row of its own. */
  readonly presentation?: "icon" | "row";
  readonly menu: CreateMenu<Option>;
  /**
   * Called on each render while the dialog step lasts. Its close argument ends that step, which
   * unmounts the dialog and drops anything typed in it.
   */
  readonly renderDialog: (option: Option, close: () => void) => ReactNode;
}

/**
 * Each step carries just the data it needs: the anchor exists only with the menu, and the option
 * only with the dialog.
 */
type Step<Option> =
  | { readonly at: "closed" }
  | { readonly at: "menu"; readonly anchor: WorkspaceMenuAnchor }
  | { readonly at: "dialog"; readonly option: Option };

/** The drawer's plus button: a menu of what can be created, then a dialog for the choice. */
export function CreateButton<Option extends CreateOption>({
  label,
  disabled,
  presentation = "icon",
  menu,
  renderDialog,
}: CreateButtonProps<Option>) {
  const { colors } = useTheme();
  const styles = useStyles();
  const triggerRef = useRef<View>(null);
  const [step, setStep] = useState<Step<Option>>({ at: "closed" });
  const close = () => setStep({ at: "closed" });

  const openMenu = async () => {
    if (!triggerRef.current) return;
    // The frame is measured on every opening, since the button may have moved since the last one.
    // The step changes only after the measurement, so the menu never renders without an anchor.
    setStep({ at: "menu", anchor: await frameInWindow(triggerRef.current) });
  };

  // A row shows its label as text; the icon form has it only as an accessibility label.
  const isRow = presentation === "row";
  return (
    <>
      <Pressable
        ref={triggerRef}
        role="button"
        aria-label={label}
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
            {label}
          </Text>
        )}
      </Pressable>

      {step.at === "menu" && (
        <OptionMenu
          menu={menu}
          anchor={step.anchor}
          onClose={close}
          onChoose={(option) => setStep({ at: "dialog", option })}
        />
      )}
      {step.at === "dialog" && renderDialog(step.option, close)}
    </>
  );
}

interface OptionMenuProps<Option> {
  readonly menu: CreateMenu<Option>;
  readonly anchor: WorkspaceMenuAnchor;
  readonly onClose: () => void;
  readonly onChoose: (option: Option) => void;
}

/**
 * Lays the options out as rows under a heading and leaves the change of step to its owner.
 */
function OptionMenu<Option extends CreateOption>({
  menu,
  anchor,
  onClose,
  onChoose,
}: OptionMenuProps<Option>) {
  const styles = useStyles();
  // A resized window moves the menu at once, but still against the anchor measured on opening.
  // With three options the assumed height is 56 + 3 * 56 = 224.
  const window = useWindowDimensions();
  return (
    <AnchoredMenu
      label={menu.label}
      closeLabel={menu.closeLabel}
      position={getWorkspaceCreateMenuPosition(anchor, window, menu.options.length)}
      heading={
        <Text role="heading" style={styles.menuTitle}>
          {menu.heading}
        </Text>
      }
      onClose={onClose}
    >
      {menu.options.map((option) => (
        <MenuRow
          key={option.label}
          icon={option.icon}
          label={option.label}
          description={option.description}
          accessibilityLabel={`新建${option.label}`}
          disabled={menu.disabled}
          onPress={() => onChoose(option)}
        />
      ))}
    </AnchoredMenu>
  );
}

/**
 * In the button's style array the order matters: pressed covers open, and disabled covers both.
 * The label may shrink, so a long one is truncated and doesn't push past the edge of the row.
 */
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
