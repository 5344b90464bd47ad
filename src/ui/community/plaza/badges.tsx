import { Text, View } from "react-native";
import { useTeamPlazaStyles } from "./styles";

interface BadgesProps {
  /** The first badge, which stands out. */
  readonly accent?: string;
  readonly labels: readonly string[];
}

export function Badges({ accent, labels }: BadgesProps) {
  const styles = useTeamPlazaStyles();
  return (
    <View style={styles.row}>
      {accent !== undefined && <Text style={[styles.badge, styles.accent]}>{accent}</Text>}
      {labels.map((label) => (
        <Text key={label} style={styles.badge}>
          {label}
        </Text>
      ))}
    </View>
  );
}
