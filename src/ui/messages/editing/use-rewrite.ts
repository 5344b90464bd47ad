import { useEffect, useRef } from "react";
import { failureMessage } from "@/application/outcome";
import { runningApp } from "@/application/running-app";
import type { RewriteRequest } from "@/application/runs/rewrite-checks";
import type { AgentRunSettings } from "@/domain/agent/run-request";
import { currentState } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { useMounted } from "@/ui/kit/use-mounted";
import { hasRewriteStarted } from "./rules";

const NOT_SENT = "消息未发送，请稍后重试。";

/**
 * Sends edited prompts. The store answers only when the new run has ended, minutes later, so the
 * start of a rewrite is seen by watching the store, for as long as `view` stays the same.
 */
export function useRewrite(view: string | null) {
  const toast = useAppToast();
  const mounted = useMounted();
  const inFlight = useRef(false);
  const stopWatching = useRef<(() => void) | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a change of the view ends the watch
  useEffect(() => () => stopWatching.current?.(), [view]);

  /** Resolves to whether the prompt was sent, and shows the reason when it was not. */
  const rewrite = async (
    request: RewriteRequest,
    settings: AgentRunSettings,
    onStarted: () => void,
  ): Promise<boolean> => {
    inFlight.current = true;
    const unsubscribe = runningApp.subscribe((state) => {
      if (!hasRewriteStarted(state, request)) return;
      unsubscribe();
      onStarted();
    });
    stopWatching.current = unsubscribe;
    const action = request.target.kind === "library" ? "rewriteLibraryPrompt" : "rewritePrompt";
    const outcome = await currentState()[action](request, settings);
    unsubscribe();
    inFlight.current = false;
    if (outcome.status === "done") return true;
    if (mounted.current) toast.showError(failureMessage(outcome, NOT_SENT));
    return false;
  };
  return { rewrite, inFlight };
}
