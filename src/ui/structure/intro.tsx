/*
 * Shows a title above a description; the title has the heading role, so that screen readers
 * announce it as one.
 */
import { Text, View } from "react-native";
import { useStructureStyles } from "./styles";

interface StructureIntroProps {
  readonly title: string;
  readonly description: string;
}

export function StructureIntro({ title, description }: StructureIntroProps) {
  const styles = useStructureStyles();
  return (
    <View style={styles.intro}>
      <Text role="heading" style={styles.introTitle}>
        {title}
      </Text>
      <Text style={styles.introDescription}>{description}</Text>
    </View>
  );
}
