import { StyleSheet, Text } from "react-native";
import { isRunActive } from "@/application/busy-flags";
import { useAppStore } from "@/ui/app-store";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

interface RunNoticeProps {
  /** What can't be changed during a run. */
  readonly locks: string;
}

/** Says why the controls of a settings page are disabled, as long as a run disables them. */
export function RunNotice({ locks }: RunNoticeProps) {
  const styles = useStyles();
  const isRunning = useAppStore(isRunActive);
  return (
    isRunning && (
      <Text aria-live="polite" style={styles.notice}>
        {`智能体运行中，结束后可修改${locks}。`}
      </Text>
    )
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    notice: {
      ...typography.caption,
      padding: spacing.md,
      borderRadius: radii.md,
      color: colors.ink,
      backgroundColor: colors.warningSoft,
    },
  }),
);
