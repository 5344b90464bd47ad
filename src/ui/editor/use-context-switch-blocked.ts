import { canChangeWorkspace } from "@/application/busy-flags";
import { useAppStore } from "@/ui/app-store";

/** Whether switching documents and changing a work's structure are blocked for now. */
export function useContextSwitchBlocked(): boolean {
  return useAppStore((app) => !canChangeWorkspace(app));
}
