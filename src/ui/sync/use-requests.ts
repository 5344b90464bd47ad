import { useEffect, useState } from "react";
import { isSyncPending } from "@/application/busy-flags";
import type { SyncAdoption, SyncRequest, SyncResponse } from "@/domain/sync/requests";
import { currentState, useAppStore } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { failureText } from "./texts";

/** Reports the outcome in a toast, and gives null after a failure. */
export type SendSyncRequest = (request: SyncRequest) => Promise<SyncResponse | null>;

const POLL_INTERVAL_MS = 1500;

export function useSendSyncRequest(): SendSyncRequest {
  const toast = useAppToast();
  const report = ({ operation }: SyncRequest, response: SyncResponse) => {
    if (response.kind !== "status" || (operation !== "sync" && operation !== "initialize")) return;
    const { phase, title } = response.status.progress;
    if (phase === "complete") toast.showSuccess(title);
    if (phase === "partial") toast.showWarning(title);
  };
  return (request) =>
    currentState()
      .deviceSyncRequest(request)
      .then(
        (response) => {
          report(request, response);
          return response;
        },
        (failure) => {
          toast.showError(failureText(failure, "同步未完成。"));
          return null;
        },
      );
}

export function adoptionRequest(side: SyncAdoption["side"], keys: readonly string[]): SyncRequest {
  return { operation: "sync", adoption: { side, keys } };
}

/** Reads the status and checks the remote when the screen opens, and again on `retry`. */
export function useOpeningLoad() {
  const { showError } = useAppToast();
  const [failed, setFailed] = useState(false);
  const [attempt, setAttempt] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: every attempt loads again
  useEffect(() => {
    let superseded = false;
    const load = async () => {
      const { deviceSyncRequest } = currentState();
      const response = await deviceSyncRequest({ operation: "status" });
      // A check blocks the workspace, so none begins behind a closed screen.
      if (superseded || response.kind !== "status" || !response.status.config?.spaceId) return;
      await deviceSyncRequest({ operation: "check" });
    };
    load().catch((failure) => {
      if (superseded) return;
      setFailed(true);
      showError(failureText(failure, "读取同步状态失败。"));
    });
    return () => {
      superseded = true;
    };
  }, [attempt, showError]);

  const retry = () => {
    setFailed(false);
    setAttempt(attempt + 1);
  };
  return { failed, retry };
}

/** Keeps the status in the store moving while an operation runs. */
export function useProgressPolling(): void {
  const pending = useAppStore(isSyncPending);
  useEffect(() => {
    if (!pending) return;
    const timer = setInterval(() => {
      currentState()
        .deviceSyncRequest({ operation: "status" })
        .catch(() => {}); // the running operation reports its own outcome
    }, POLL_INTERVAL_MS);
    return () => clearInterval(timer);
  }, [pending]);
}
