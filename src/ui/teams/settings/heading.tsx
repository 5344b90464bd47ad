import type { ReactNode } from "react";
import { Text, View } from "react-native";
import { useTeamStyles } from "./styles";

interface TeamHeadingProps {
  readonly title: string;
  /** Stands at the end of the heading's row. */
  readonly children?: ReactNode;
}

export function TeamHeading({ title, children }: TeamHeadingProps) {
  const styles = useTeamStyles();
  return (
    <View style={styles.headingRow}>
      <Text role="heading" style={[styles.heading, styles.equal]}>
        {title}
      </Text>
      {children}
    </View>
  );
}

/** Marks the chosen one in a row of buttons. */
export function checkedLabel(label: string, isChosen: boolean): string {
  return isChosen ? `✓ ${label}` : label;
}
