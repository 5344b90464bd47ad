import { failureMessage } from "@/application/outcome";
import type { LibrarySelection } from "@/domain/catalog/library/selection";
import { currentState } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";

/** Opens a library document, and says in a toast why it could not. Resolves to whether it did. */
export function useOpenLibrary(refusal: string) {
  const { showError } = useAppToast();
  return async (selection: LibrarySelection): Promise<boolean> => {
    const outcome = await currentState().openLibrary(selection);
    if (outcome.status !== "done") showError(failureMessage(outcome, refusal));
    return outcome.status === "done";
  };
}
