/*
 * Draws the button that opens a row's menu. A press first measures the button in the window and
 * then hands the result to the owner as the menu's anchor, so onOpen is called asynchronously.
 */
import { useRef } from "react";
import type { View } from "react-native";
import { IconButton } from "@/ui/kit/controls/icon-button";
import { frameInWindow } from "@/ui/kit/frame-in-window";
import type { WorkspaceMenuAnchor } from "@/ui/workspace/projects/menu-position";

interface RowActionsButtonProps {
  /** The row's label. */
  readonly label: string;
  readonly disabled: boolean;
  readonly onOpen: (anchor: WorkspaceMenuAnchor) => void;
}

/** The "…" of a tree row; it reports where its menu belongs. */
export function RowActionsButton({ label, disabled, onOpen }: RowActionsButtonProps) {
  const ref = useRef<View>(null);
  const open = async () => {
    // The ref is null while the button isn't mounted, and then there is nothing to measure.
    if (ref.current) onOpen(await frameInWindow(ref.current));
  };
  return (
    <IconButton
      ref={ref}
      icon="more"
      accessibilityLabel={`${label}更多操作`}
      disabled={disabled}
      onPress={() => void open()}
    />
  );
}
