/*
 * Draws a popup menu from a list of options and reports the action of the pressed one. It keeps no
 * state: the owner opens it by passing an anchor and hides it by passing null. The action type is
 * generic, so the callback receives the same string union that the options were built from.
 */
import { useWindowDimensions } from "react-native";
import type { IconName } from "@/ui/kit/controls/app-icon";
import { AnchoredMenu, MenuRow } from "./anchored-menu";
import { getWorkspaceProjectMenuPosition, type WorkspaceMenuAnchor } from "./menu-position";

export interface WorkspaceTreeActionOption<Action extends string = string> {
  /**
   * Also the React key of the option's row, so it must be unique within one menu.
   */
  readonly action: Action;
  readonly icon: IconName;
  readonly label: string;
  readonly danger?: boolean;
  readonly disabled?: boolean;
}

interface WorkspaceTreeActionMenuProps<Action extends string> {
  /** Null while the menu is closed. */
  readonly anchor: WorkspaceMenuAnchor | null;
  readonly options: readonly WorkspaceTreeActionOption<Action>[];
  readonly label: string;
  readonly closeLabel: string;
  /**
   * Disables all rows at once, on top of the options' own flags.
   */
  readonly disabled?: boolean;
  /** The menu stays open until its owner closes it. */
  readonly onAction: (action: Action) => void;
  readonly onClose: () => void;
}

/** The action menu of a tree row, anchored to the row's button. */
export function WorkspaceTreeActionMenu<Action extends string>({
  anchor,
  options,
  label,
  closeLabel,
  disabled = false,
  onAction,
  onClose,
}: WorkspaceTreeActionMenuProps<Action>) {
  // Called before the early return, because hooks must run in the same order on every render.
  const window = useWindowDimensions();
  if (anchor === null) return null;
  return (
    <AnchoredMenu
      label={label}
      closeLabel={closeLabel}
      position={getWorkspaceProjectMenuPosition(anchor, window, options.length)}
      onClose={onClose}
    >
      {options.map((option) => (
        <MenuRow
          key={option.action}
          icon={option.icon}
          label={option.label}
          danger={option.danger}
          disabled={disabled || option.disabled}
          onPress={() => onAction(option.action)}
        />
      ))}
    </AnchoredMenu>
  );
}
