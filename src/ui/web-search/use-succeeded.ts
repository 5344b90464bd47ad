import { failureMessage, type Outcome } from "@/application/outcome";
import { useAppToast } from "@/ui/kit/toasts/app-toast";

/** Gives a check of whether an action was done, which shows the reason when it was not. */
export function useSucceeded() {
  const { showError } = useAppToast();
  return function succeeded<T>(outcome: Outcome<T>): outcome is Outcome<T> & { status: "done" } {
    if (outcome.status === "done") return true;
    showError(failureMessage(outcome, "联网设置暂时不能更改。"));
    return false;
  };
}
