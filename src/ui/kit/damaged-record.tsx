import { useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { AppButton } from "./controls/app-button";

interface DamagedRecordProps {
  /** What can't be read, and what that leaves untouched. */
  readonly message: string;
  readonly action: string;
  readonly disabled?: boolean;
  /** Keeps the damaged file under another name, so that the author can go on without it. */
  readonly onSetAside: () => Promise<unknown>;
}

/** Stands where a damaged record would be shown, and offers the way on. */
export function DamagedRecord({ message, action, disabled, onSetAside }: DamagedRecordProps) {
  const styles = useStyles();
  const [isWorking, setIsWorking] = useState(false);
  const setAside = async () => {
    setIsWorking(true);
    await onSetAside().finally(() => setIsWorking(false));
  };
  return (
    <View style={styles.card}>
      <Text role="alert" style={styles.text}>
        {message}
      </Text>
      <AppButton
        label={action}
        tone="secondary"
        disabled={disabled ?? false}
        loading={isWorking}
        onPress={() => void setAside()}
      />
    </View>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    card: { gap: spacing.md },
    text: { ...typography.body, color: colors.ink },
  }),
);
