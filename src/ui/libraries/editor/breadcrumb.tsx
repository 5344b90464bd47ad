/*
 * Shows space, library and entry of the open document as a trail, and the picker of whichever
 * segment was pressed. A single state value names the open picker, so two can't be open together.
 * The trail and the pickers share one `disabled` flag, which also closes an open picker when
 * switching becomes blocked or the page goes out of view.
 */
import { useState } from "react";
import type { LibraryDocument } from "@/domain/catalog/library/management";
import { SpaceSwitcherSheet } from "@/ui/editor/breadcrumb/space-switcher-sheet";
import { BreadcrumbTrail } from "@/ui/editor/breadcrumb/trail";
import { useContextSwitchBlocked } from "@/ui/editor/use-context-switch-blocked";
import { libraryDomainLabel } from "@/ui/libraries/choices";
import { LibraryContextPickers } from "@/ui/libraries/pickers";

interface LibraryBreadcrumbProps {
  /** Whether the writing page is the one in view. */
  readonly active: boolean;
  readonly document: LibraryDocument;
}

type Picker = "space" | "library" | "entry";

/** The path of the open library document; each segment opens a picker. */
export function LibraryBreadcrumb({
  active,
  document: { selection, title, libraryTitle, readOnly },
}: LibraryBreadcrumbProps) {
  // The hook has to stay on the left of `||`. On the right it would be skipped whenever the page
  // is inactive, and React needs the same hooks on every render.
  const disabled = useContextSwitchBlocked() || !active;
  const [picker, setPicker] = useState<Picker | null>(null);
  // Resets the state instead of just hiding the picker, so it doesn't reopen by itself once
  // switching is allowed again.
  if (picker && disabled) setPicker(null);
  const close = () => setPicker(null);
  // The part that every segment has in common; the labels are added below.
  const opening = (key: Picker) => ({
    key,
    expanded: picker === key,
    onPress: () => setPicker(key),
  });

  const space = libraryDomainLabel(selection.domain);
  const segments = [
    {
      ...opening("space"),
      label: space,
      accessibilityLabel: `切换空间，当前为${space}`,
      accessibilityHint: "选择创作空间、技能库或素材库",
    },
    {
      ...opening("library"),
      label: libraryTitle,
      accessibilityLabel: `切换${space}，当前为${libraryTitle}`,
      accessibilityHint: `选择要打开的${space}`,
    },
    {
      ...opening("entry"),
      label: title,
      accessibilityLabel: `切换条目，当前为${title}${readOnly ? "，只读" : ""}`,
      accessibilityHint: "选择库介绍或条目",
    },
  ];
  return (
    <>
      <BreadcrumbTrail disabled={disabled} segments={segments} />
      {picker === "space" && <SpaceSwitcherSheet current={selection.domain} onClose={close} />}
      {(picker === "library" || picker === "entry") && (
        <LibraryContextPickers
          context={{ selection, title: libraryTitle, documentTitle: title }}
          picker={picker}
          disabled={disabled}
          onClose={close}
        />
      )}
    </>
  );
}
