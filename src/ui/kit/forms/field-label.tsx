/*
 * Shows a field's label and, if one is given, a hint, in the styles of the component theme; only
 * an undefined hint is left out.
 */
import { Text, View } from "react-native";
import { useComponentTheme } from "@/ui/kit/component-theme";

interface FieldLabelProps {
  readonly children: string;
  readonly hint?: string | undefined;
}

export function FieldLabel({ children, hint }: FieldLabelProps) {
  const { styles } = useComponentTheme();
  return (
    <View style={styles.label}>
      <Text style={styles.labelText}>{children}</Text>
      {hint !== undefined && <Text style={styles.labelHint}>{hint}</Text>}
    </View>
  );
}
