/*
 * Puts a label, with an optional hint, above whatever input it is given; value and changes stay
 * between the input and its owner.
 */
import type { ReactNode } from "react";
import { View } from "react-native";
import { useAnalysisStyles } from "@/ui/analysis/styles";
import { FieldLabel } from "@/ui/kit/forms/field-label";

interface AnalysisFieldProps {
  readonly label: string;
  readonly hint?: string;
  readonly children: ReactNode;
}

export function AnalysisField({ label, hint, children }: AnalysisFieldProps) {
  const styles = useAnalysisStyles();
  return (
    <View style={styles.field}>
      <FieldLabel hint={hint}>{label}</FieldLabel>
      {children}
    </View>
  );
}
