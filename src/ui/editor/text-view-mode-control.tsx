/*
 * Lets the user switch a text between editing and preview, by handing two fixed options to the
 * shared segmented control.
 */
import { SegmentedControl } from "@/ui/kit/controls/segmented-control";
import type { TextViewMode } from "./use-text-view-mode";

interface TextViewModeControlProps {
  readonly value: TextViewMode;
  readonly onChange: (mode: TextViewMode) => void;
  readonly accessibilityLabel: string;
  readonly role?: "tablist" | "radiogroup";
  /** The smaller look for a toolbar. */
  readonly compact?: boolean;
  readonly disabled?: boolean;
  /** Ignores presses without looking disabled. */
  readonly busy?: boolean;
}

/**
 * `as const` keeps the values as the literals "edit" and "preview"; without it they would widen to
 * plain strings.
 */
const OPTIONS = [
  { value: "edit", label: "编辑" },
  { value: "preview", label: "预览" },
] as const;

export function TextViewModeControl({
  accessibilityLabel,
  role = "tablist",
  ...control
}: TextViewModeControlProps) {
  return <SegmentedControl {...control} role={role} label={accessibilityLabel} options={OPTIONS} />;
}
