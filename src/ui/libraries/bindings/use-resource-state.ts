import { useEffect, useEffectEvent, useRef } from "react";
import { EMPTY_AGENT_RESOURCE_VIEW_STATE } from "@/application/proposals/state";
import { currentState, useAppStore } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";

/** Keeps the store's one resource state on this work while the caller is mounted. */
export function useWorkResourceState(projectId: string) {
  const state = useAppStore((app) => app.agentResourceState);
  const catalog = useAppStore((app) => app.catalogLibraries);
  const { showError } = useAppToast();
  const lastLoad = useRef<{ readonly catalog: typeof catalog }>(null);
  const isOwn = state.projectId === projectId;

  const load = async () => {
    lastLoad.current = { catalog };
    const outcome = await currentState().loadAgentResourceState(projectId);
    if (outcome.status === "failed") showError(outcome.error.message);
  };
  const loadIfNeeded = useEffectEvent(() => {
    // The store drops the result of a load that began with another catalog.
    const wasDropped = state.phase === "loading" && lastLoad.current?.catalog !== catalog;
    if (lastLoad.current === null || !isOwn || wasDropped) void load();
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: either change may call for a new load
  useEffect(() => loadIfNeeded(), [catalog, isOwn]);
  useEffect(() => restoreOpenWork, []);

  return { state: isOwn ? state : EMPTY_AGENT_RESOURCE_VIEW_STATE, load };
}

/** The chat's reference menus read the same state, and would wait for it for ever. */
function restoreOpenWork(): void {
  const { activeDocument, agentResourceState, loadAgentResourceState } = currentState();
  if (activeDocument === null) return;
  const { projectId, phase } = agentResourceState;
  if (projectId !== activeDocument.projectId || phase !== "ready") {
    void loadAgentResourceState(activeDocument.projectId);
  }
}
