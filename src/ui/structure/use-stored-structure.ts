import { useEffect, useEffectEvent, useRef, useState } from "react";
import { failureMessage, type Outcome } from "@/application/outcome";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { useKeptFocus } from "./use-kept-focus";

interface StoredStructure<Snapshot> {
  readonly read: () => Promise<Outcome<Snapshot>>;
  /** Told when the store gives no reason of its own. */
  readonly unreadable: string;
  readonly refused: string;
}

/**
 * What a panel shows of a work, read once when the panel opens. A change answers with the new state;
 * a refused one leaves everything as it is, so that the author can go on from there.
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
  const changing = useRef(false); // two taps can come before the buttons are drawn disabled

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

  /** Tells the author how it went; true when the change is stored. */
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
