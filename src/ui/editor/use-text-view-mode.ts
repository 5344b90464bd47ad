/*
 * Stores the mode together with the inputs it was chosen under, so a changed input is noticed
 * while rendering.
 */
import { useState } from "react";
import type { UserPreferences } from "@/domain/preferences/preferences";

export type TextViewMode = UserPreferences["defaultTextViewMode"];

/**
 * The edit or preview mode; it resets to the default when the page, document or default changes.
 */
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
  const isUnchanged =
    view.active === active &&
    view.defaultMode === defaultMode &&
    view.documentKey === documentKey &&
    view.focusRequest === focusRequest;

  let { mode } = view;
  if (!isUnchanged) {
    // On an active page a request number going from 2 to 3 gives "edit"; other changes give the
    // default.
    mode = active && focusRequest > view.focusRequest ? "edit" : defaultMode;
    // React renders again at once with the stored inputs now equal, so this does not loop.
    setView({ active, defaultMode, documentKey, focusRequest, mode });
  }
  return {
    mode,
    selectMode: (selected: TextViewMode) => setView((last) => ({ ...last, mode: selected })),
  };
}
