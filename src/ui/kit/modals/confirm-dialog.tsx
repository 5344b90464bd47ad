import { createContext, type ReactNode, useContext, useState } from "react";
import { FormActions } from "@/ui/kit/forms/actions";
import { QuestionDialog } from "./question-dialog";

export interface Confirmation {
  readonly title: string;
  readonly message?: string;
  readonly confirmLabel: string;
  readonly destructive?: boolean;
}

/** Asks the author; true only when the confirming button was pressed. */
export type Confirm = (confirmation: Confirmation) => Promise<boolean>;

interface OpenConfirmation extends Confirmation {
  readonly answer: (confirmed: boolean) => void;
}

const ConfirmContext = createContext<Confirm | null>(null);

export function useConfirm(): Confirm {
  const confirm = useContext(ConfirmContext);
  if (confirm === null) throw new Error("useConfirm must be used within ConfirmProvider.");
  return confirm;
}

export function ConfirmProvider({ children }: { readonly children: ReactNode }) {
  const [open, setOpen] = useState<OpenConfirmation | null>(null);
  const [confirm] = useState(() => createConfirm(setOpen));
  return (
    <ConfirmContext value={confirm}>
      {children}
      {open && <ConfirmDialog {...open} />}
    </ConfirmContext>
  );
}

/**
 * One confirmation at a time. A second request comes from a double press, and resolves to false: if
 * queued, it would replace the first dialog under the author's finger.
 */
function createConfirm(show: (open: OpenConfirmation | null) => void): Confirm {
  let isAsking = false;
  return async (confirmation) => {
    if (isAsking) return false;
    isAsking = true;
    const confirmed = await new Promise<boolean>((answer) => show({ ...confirmation, answer }));
    isAsking = false;
    show(null);
    return confirmed;
  };
}

function ConfirmDialog({ title, message, confirmLabel, destructive, answer }: OpenConfirmation) {
  const cancel = () => answer(false);
  return (
    <QuestionDialog title={title} message={message} destructive={destructive} onClose={cancel}>
      <FormActions
        confirmLabel={confirmLabel}
        tone={destructive ? "danger" : "primary"}
        onConfirm={() => answer(true)}
        onCancel={cancel}
      />
    </QuestionDialog>
  );
}
