import { failureMessage, type Outcome } from "@/application/outcome";
import { useAppToast } from "@/ui/kit/toasts/app-toast";

/** Gives the function that tells by a toast how an action ended. Success may pass in silence. */
export function useReport() {
  const { showSuccess, showError } = useAppToast();
  return (outcome: Outcome<unknown>, successMessage?: string): void => {
    if (outcome.status !== "done") {
      showError(failureMessage(outcome, "请等待当前操作完成后再更新模型。"));
    } else if (successMessage !== undefined) showSuccess(successMessage);
  };
}
