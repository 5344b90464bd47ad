/*
 * Gives a settings page a save function for partial changes of the preferences, and a flag that is
 * true while one is being saved.
 */
import { useState } from "react";
import type { UserPreferences } from "@/domain/preferences/preferences";
import { useAppStore } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";

/** Saves one change at a time; a change made meanwhile is ignored. */
export function useSavePreferences(failureText: string) {
  const updatePreferences = useAppStore((app) => app.updatePreferences);
  const { showError } = useAppToast();
  const [saving, setSaving] = useState(false);
  const save = async (patch: Partial<UserPreferences>) => {
    if (saving) return;
    setSaving(true);
    // The catch ends a failure in a toast, so saving is reset either way.
    await updatePreferences(patch).catch(() => showError(failureText));
    setSaving(false);
  };
  return { saving, save };
}
