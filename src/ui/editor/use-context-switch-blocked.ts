import { canChangeWorkspace } from "@/application/busy-flags";
import { useAppStore } from "@/ui/app-store";

/** Whether the author has to wait before going to another text, or changing what the works hold. */
export function useContextSwitchBlocked(): boolean {
  return useAppStore((app) => !canChangeWorkspace(app));
}
