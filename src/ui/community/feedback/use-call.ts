import { useRef, useState } from "react";
import type { FeedbackResult } from "@/application/community/feedback-actions";
import { useRequestSignal } from "@/ui/community/use-request-signal";
import { useAppToast } from "@/ui/kit/toasts/app-toast";

/**
 * Runs one feedback call at a time, and shows its failure. `call` gives the value, or null.
 * Unmounting aborts the call.
 */
export function useFeedbackCall() {
  const { showError } = useAppToast();
  const nextSignal = useRequestSignal();
  const [busy, setBusy] = useState(false);
  const running = useRef(false); // a second tap may come before the re-render

  async function call<Value>(work: (signal: AbortSignal) => Promise<FeedbackResult<Value>>) {
    if (running.current) return null;
    running.current = true;
    setBusy(true);
    const result = await work(nextSignal());
    running.current = false;
    setBusy(false);
    if (result === null) return null;
    if ("value" in result) return result.value;
    showError(result.error.message);
    return null;
  }

  return { busy, call };
}
