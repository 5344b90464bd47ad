/*
 * Gives a caller the managers' settings along with ways to reload and save them. The settings live
 * in the app store; the hook itself holds only a loading flag, and that flag being true is what
 * sets off a load.
 */
import { useEffect, useState } from "react";
import { isLibraryPending } from "@/application/busy-flags";
import { failureMessage } from "@/application/outcome";
import type { LibraryManagerSettings } from "@/domain/teams/manager-settings";
import { useAppStore } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";

/** The built-in managers' settings, loaded when the caller first shows. */
export function useManagerSettings() {
  const { showError, showSuccess } = useAppToast();
  const settings = useAppStore((app) => app.libraryManagerSettings);
  const isPending = useAppStore(isLibraryPending);
  const [isLoading, setIsLoading] = useState(true);
  const loadSettings = useAppStore((app) => app.loadLibraryManagerSettings);
  const saveSettings = useAppStore((app) => app.saveLibraryManagerSettings);
  useEffect(() => {
    // The flag starts as true, so mounting loads. Once it falls, the effect runs again and does
    // nothing.
    if (isLoading) void loadSettings().then(() => setIsLoading(false));
  }, [isLoading, loadSettings]);
  return {
    settings,
    pending: isPending || isLoading,
    // Raises the flag and lets the effect do the work. During a load it is already true, so a
    // second call starts nothing.
    reload: () => setIsLoading(true),
    async save(changed: LibraryManagerSettings, successText: string): Promise<void> {
      const outcome = await saveSettings(changed);
      if (outcome.status === "done") showSuccess(successText);
      else showError(failureMessage(outcome, "设置未能保存，请重试。"));
    },
  };
}
