import { useEffect, useEffectEvent } from "react";
import { useAppStore } from "@/ui/app-store";
import { selectComposerResources } from "./resources";

/** Keeps the open work's skills and materials loaded while the page is in view. */
export function useConversationResources(active: boolean, projectId: string | null) {
  const state = useAppStore((app) => app.agentResourceState);
  const libraries = useAppStore((app) => app.catalogLibraries);
  const loadAgentResourceState = useAppStore((app) => app.loadAgentResourceState);
  const retry = () => {
    if (active && projectId !== null) void loadAgentResourceState(projectId);
  };
  const load = useEffectEvent(retry);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them calls for a new load
  useEffect(() => load(), [active, projectId, libraries]);
  return { resources: selectComposerResources(state, projectId), retry };
}
