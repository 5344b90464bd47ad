import { createContext, type ReactNode, useContext, useState } from "react";
import { StyleSheet, View } from "react-native";
import { AppButton } from "@/ui/kit/controls/app-button";
import { spacing } from "@/ui/theme/design-tokens";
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
  const [confirm] = useState(() => askThrough(setOpen));
  return (
    <ConfirmContext value={confirm}>
      {children}
      {open && <ConfirmDialog {...open} />}
    </ConfirmContext>
  );
}

/**
 * One question at a time. A second one comes from a press that got in before the dialog stood: it
 * is refused, since it would wait unseen and take the place of the first under the author's finger.
 */
function askThrough(show: (open: OpenConfirmation | null) => void): Confirm {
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
  const refuse = () => answer(false);
  return (
    <QuestionDialog title={title} message={message} onClose={refuse}>
      <View style={styles.buttons}>
        <AppButton label="取消" tone="secondary" onPress={refuse} />
        <AppButton
          label={confirmLabel}
          tone={destructive ? "danger" : "primary"}
          onPress={() => answer(true)}
        />
      </View>
    </QuestionDialog>
  );
}

const styles = StyleSheet.create({
  buttons: {
    flexDirection: "row",
    flexWrap: "wrap",
    justifyContent: "flex-end",
    gap: spacing.sm,
    marginTop: spacing.xxs,
  },
});
