/*
 * Lays out a titled section: a header with an optional line of details and optional actions, a
 * bordered card for the rows, and a footnote below it. AnalysisEmpty fills the card when there are
 * no rows. Optional parts that are absent leave no wrapper behind, so they add no gap.
 */
import type { ReactNode } from "react";
import { Text, View } from "react-native";
import { useAnalysisStyles } from "@/ui/analysis/styles";

interface AnalysisSectionProps {
  readonly title: string;
  readonly meta?: string | undefined;
  /**
   * May be `false`, as when AnalysisSources passes `hasSources && addButtons`; the wrapper is then
   * left out.
   */
  readonly actions?: ReactNode;
  /** The rows of the card. */
  readonly children: ReactNode;
  /**
   * Stands outside the card, in the faint caption style.
   */
  readonly footnote?: string | undefined;
}

export function AnalysisSection({
  title,
  meta,
  actions,
  children,
  footnote,
}: AnalysisSectionProps) {
  const styles = useAnalysisStyles();
  return (
    <View style={styles.section}>
      <View style={styles.sectionHeader}>
        <View style={styles.copy}>
          <Text role="heading" style={styles.sectionTitle}>
            {title}
          </Text>
          {meta ? <Text style={styles.caption}>{meta}</Text> : null}
        </View>
        {actions ? <View style={styles.actions}>{actions}</View> : null}
      </View>
      <View style={styles.group}>{children}</View>
      {footnote ? <Text style={styles.faintCaption}>{footnote}</Text> : null}
    </View>
  );
}

interface AnalysisEmptyProps {
  readonly text: string;
  /** Buttons. */
  readonly children?: ReactNode;
}

/** Stands in a section's card in place of rows. */
export function AnalysisEmpty({ text, children }: AnalysisEmptyProps) {
  const styles = useAnalysisStyles();
  return (
    <View style={styles.empty}>
      <Text style={styles.emptyText}>{text}</Text>
      {children ? <View style={styles.emptyActions}>{children}</View> : null}
    </View>
  );
}
