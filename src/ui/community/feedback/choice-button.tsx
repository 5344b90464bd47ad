import { AppButton } from "@/ui/kit/controls/app-button";
import { useFeedbackStyles } from "./styles";

interface ChoiceButtonProps {
  readonly label: string;
  readonly selected: boolean;
  readonly disabled?: boolean;
  readonly onPress: () => void;
}

/** One of a row of buttons, of which the selected one is marked. */
export function ChoiceButton(choice: ChoiceButtonProps) {
  const styles = useFeedbackStyles();
  return (
    <AppButton
      {...choice}
      tone="secondary"
      style={[styles.fill, choice.selected && styles.chosen]}
    />
  );
}
