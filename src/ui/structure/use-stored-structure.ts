import { useEffect, useEffectEvent, useRef, useState } from "react";
import { failureMessage, type Outcome } from "@/application/outcome";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { useKeptFocus } from "./use-kept-focus";

interface StoredStructure<Snapshot> {
  readonly read: () => Promise<Outcome<Snapshot>>;
  /** The error messages to show when the store gives no reason. */
  readonly unreadable: string;
  readonly refused: string;
}

/**
 * Loads a panel's snapshot on mount. A successful change replaces the snapshot; a refused one
 * leaves it as it is, so that the author can try again.
 */
export function useStoredStructure<Snapshot>({
  read,
  unreadable,
  refused,
}: StoredStructure<Snapshot>) {
  const { showSuccess, showError } = useAppToast();
  const [snapshot, setSnapshot] = useState<Snapshot | null>(null);
  const [pending, setPending] = useState(false);
  const keepFocus = useKeptFocus(pending);
  const changing = useRef(false); // a second tap may come before the re-render

  const start = useEffectEvent(read);
  const show = useEffectEvent((stored: Outcome<Snapshot>) => {
    if (stored.status === "done") setSnapshot(stored.value);
    else showError(failureMessage(stored, unreadable));
  });
  useEffect(() => {
    let open = true;
    void start().then((stored) => {
      if (open) show(stored);
    });
    return () => {
      open = false;
    };
  }, []);

  /** Shows the result as a toast; true when the change was saved. */
  async function change(
    write: (snapshot: Snapshot) => Promise<Outcome<Snapshot>>,
    success: string,
    refusal = refused,
  ): Promise<boolean> {
    if (snapshot === null || changing.current) return false;
    changing.current = true;
    keepFocus();
    setPending(true);
    const changed = await write(snapshot);
    changing.current = false;
    setPending(false);
    if (changed.status !== "done") {
      showError(failureMessage(changed, refusal));
      return false;
    }
    setSnapshot(changed.value);
    showSuccess(success);
    return true;
  }

  return { snapshot, pending, change };
}
