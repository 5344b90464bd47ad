import { useState } from "react";
import type { UserPreferences } from "@/domain/preferences/preferences";

export type TextViewMode = UserPreferences["defaultTextViewMode"];

/** Starts in the author's default mode, and goes back to it with every page, document and default. */
export function useTextViewMode(
  active: boolean,
  defaultMode: TextViewMode,
  documentKey: string,
  focusRequest: number,
) {
  const [view, setView] = useState({
    active,
    defaultMode,
    documentKey,
    focusRequest,
    mode: defaultMode,
  });
  const isAsBefore =
    view.active === active &&
    view.defaultMode === defaultMode &&
    view.documentKey === documentKey &&
    view.focusRequest === focusRequest;

  let { mode } = view;
  if (!isAsBefore) {
    mode = active && focusRequest > view.focusRequest ? "edit" : defaultMode;
    setView({ active, defaultMode, documentKey, focusRequest, mode });
  }
  return {
    mode,
    selectMode: (selected: TextViewMode) => setView((last) => ({ ...last, mode: selected })),
  };
}
