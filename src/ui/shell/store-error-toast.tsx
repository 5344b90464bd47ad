import { useEffect } from "react";
import { useAppStore } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";

/** Shows each new store error as a toast, once. */
export function StoreErrorToast() {
  const error = useAppStore((app) => app.lastError);
  const { showError } = useAppToast();
  useEffect(() => {
    if (error !== null) showError(error.message);
  }, [error, showError]);
  return null;
}
