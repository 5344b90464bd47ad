import { ActivityIndicator, Text, View } from "react-native";
import { useTheme } from "@/ui/theme/provider";
import { useStructureStyles } from "./styles";

interface StructureLoadingProps {
  readonly text: string;
  /** The accessibility label; the text, unless given. */
  readonly label?: string;
}

/** The placeholder while the content of a work's dialog loads. */
export function StructureLoading({ text, label = text }: StructureLoadingProps) {
  const { colors } = useTheme();
  const styles = useStructureStyles();
  return (
    <View aria-busy style={styles.loading}>
      <ActivityIndicator aria-label={label} color={colors.muted} />
      <Text style={styles.loadingText}>{text}</Text>
    </View>
  );
}
