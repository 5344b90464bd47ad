/*
 * Draws a short label as a one-line pill, in colors picked by its tone; without a tone it is
 * neutral.
 */
import { Text } from "react-native";
import { useAnalysisStyles } from "@/ui/analysis/styles";

interface AnalysisTagProps {
  readonly label: string;
  readonly tone?: "neutral" | "success" | "danger";
}

export function AnalysisTag({ label, tone = "neutral" }: AnalysisTagProps) {
  const styles = useAnalysisStyles();
  return (
    <Text numberOfLines={1} style={[styles.tag, styles[`${tone}Tag`]]}>
      {label}
    </Text>
  );
}
