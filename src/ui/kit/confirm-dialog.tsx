/*
 * Lets a component below the provider ask a yes-or-no question and await the answer. Asking
 * creates a promise and appends the question, with a function that settles it, to a queue in the
 * provider's state. The provider shows the first question in the queue. Answering removes that
 * question and resolves its promise, which brings up the next one, so questions asked at the same
 * time appear one after another.
 */
import {
  createContext,
  type Dispatch,
  type ReactNode,
  type SetStateAction,
  useContext,
  useState,
} from "react";
import { ScrollView, StyleSheet, Text, View } from "react-native";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { AppButton } from "./app-button";
import { ModalLayer } from "./modal-layer";

export interface Confirmation {
  readonly title: string;
  /**
   * Without it the dialog has no scroll area, just the title and the buttons.
   */
  readonly message?: string;
  readonly confirmLabel: string;
  /**
   * Changes the colour of the confirming button and nothing else.
   */
  readonly destructive?: boolean;
}

/** Asks the author; true only when the confirming button was pressed. */
export type Confirm = (confirmation: Confirmation) => Promise<boolean>;

interface OpenConfirmation extends Confirmation {
  /**
   * A second call does no harm: the question is already out of the queue, and a settled promise
   * ignores a further resolve.
   */
  readonly answer: (confirmed: boolean) => void;
}

/**
 * Null stands for a missing provider, which `useConfirm` turns into an error.
 */
const ConfirmContext = createContext<Confirm | null>(null);

export function useConfirm(): Confirm {
  const confirm = useContext(ConfirmContext);
  if (confirm === null) throw new Error("useConfirm must be used within ConfirmProvider.");
  return confirm;
}

export function ConfirmProvider({ children }: { readonly children: ReactNode }) {
  // In the order of asking; the first is the one on screen.
  const [waiting, setWaiting] = useState<readonly OpenConfirmation[]>([]);
  // Made in the state initializer so that the context value stays the same function. Otherwise
  // every change of the queue would re-render the components that use it.
  const [confirm] = useState(() => askThrough(setWaiting));
  const [first] = waiting;
  return (
    <ConfirmContext value={confirm}>
      {children}
      {first && <ConfirmDialog {...first} />}
    </ConfirmContext>
  );
}

function askThrough(setWaiting: Dispatch<SetStateAction<readonly OpenConfirmation[]>>): Confirm {
  return (confirmation) =>
    new Promise((resolve) => {
      const open: OpenConfirmation = {
        ...confirmation,
        answer: (confirmed) => {
          // Compares by identity, so two questions with the same words remain separate entries.
          setWaiting((waiting) => waiting.filter((one) => one !== open));
          resolve(confirmed);
        },
      };
      // Appends through an updater, so that two questions asked before the next render both get
      // into the queue.
      setWaiting((waiting) => [...waiting, open]);
    });
}

function ConfirmDialog({ title, message, confirmLabel, destructive, answer }: OpenConfirmation) {
  const styles = useStyles();
  // Closing the layer counts as a refusal, just like the cancel button, so the caller's promise is
  // resolved either way.
  const refuse = () => answer(false);
  return (
    <ModalLayer label={title} closeLabel={`关闭${title}`} onClose={refuse}>
      <View style={styles.panel}>
        <Text role="heading" style={styles.title}>
          {title}
        </Text>
        {message !== undefined && (
          <ScrollView style={styles.message}>
            <Text style={styles.messageText}>{message}</Text>
          </ScrollView>
        )}
        <View style={styles.buttons}>
          <AppButton label="取消" tone="secondary" onPress={refuse} />
          <AppButton
            label={confirmLabel}
            tone={destructive ? "danger" : "primary"}
            onPress={() => answer(true)}
          />
        </View>
      </View>
    </ModalLayer>
  );
}

/**
 * The panel is at most as high as its container. The message may shrink and scroll but not grow,
 * so a long one leaves the title and buttons in view and a short one leaves no gap.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    panel: {
      width: "100%",
      maxWidth: 400,
      maxHeight: "100%",
      alignSelf: "center",
      gap: spacing.md,
      padding: spacing.xl,
      borderRadius: radii.lg,
      backgroundColor: colors.surface,
    },
    title: { ...typography.title, color: colors.ink },
    message: { flexGrow: 0 },
    messageText: { ...typography.body, lineHeight: 22, color: colors.muted },
    buttons: {
      flexDirection: "row",
      flexWrap: "wrap",
      justifyContent: "flex-end",
      gap: spacing.sm,
      marginTop: spacing.xxs,
    },
  }),
);
