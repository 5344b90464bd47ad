import { ActivityIndicator, Text, View } from "react-native";
import { useTheme } from "@/ui/theme/provider";
import { useStructureStyles } from "./styles";

/** The placeholder while a structure loads. */
export function StructureLoading({ text }: { readonly text: string }) {
  const { colors } = useTheme();
  const styles = useStructureStyles();
  return (
    <View aria-busy style={styles.loading}>
      <ActivityIndicator color={colors.muted} />
      <Text style={styles.loadingText}>{text}</Text>
    </View>
  );
}
