/*
 * Lists the problems met while describing the bound libraries, or draws nothing when there are
 * none. The box shows a limited number of diagnostics, then counts for what was left out. Each row
 * gets its icon colour, text colour and accessibility role from one tone, which is derived from
 * the diagnostic's code.
 */
import { StyleSheet, Text, View } from "react-native";
import type { AgentResourceDiagnostic } from "@/domain/catalog/resource-descriptors";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";

interface ResourceDiagnosticsProps {
  /**
   * When false, the box appears even without a diagnostic or an omitted entry, and asks for a
   * reload.
   */
  readonly complete: boolean;
  readonly diagnostics: readonly AgentResourceDiagnostic[];
  readonly omittedCount: number;
}

/**
 * Limits the rows, not the count: of 11 diagnostics 8 are drawn, and a line tells of the other 3.
 */
const SHOWN_DIAGNOSTICS = 8;

/** Why entries of the bound libraries are missing from what the agent sees. */
export function ResourceDiagnostics({
  complete,
  diagnostics,
  omittedCount,
}: ResourceDiagnosticsProps) {
  const styles = useStyles();
  // The reload text at the end of the box relies on this return: with no diagnostics and nothing
  // omitted, getting past it means that `complete` is false.
  if (complete && diagnostics.length === 0 && omittedCount === 0) return null;
  // Zero or negative for up to eight diagnostics, hence the check for more than zero below.
  const hiddenCount = diagnostics.length - SHOWN_DIAGNOSTICS;
  return (
    <View role="group" aria-label="资料诊断" aria-live="polite" style={styles.box}>
      <Text style={styles.title}>资料诊断</Text>
      {diagnostics.slice(0, SHOWN_DIAGNOSTICS).map((diagnostic, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: diagnostics have no id, and may repeat
        <DiagnosticRow key={index} {...diagnostic} />
      ))}
      {hiddenCount > 0 && <Text style={styles.text}>{`另有 ${hiddenCount} 条诊断`}</Text>}
      {omittedCount > 0 && (
        <Text style={styles.text}>{`受容量限制，另有 ${omittedCount} 个条目未载入预览。`}</Text>
      )}
      {omittedCount === 0 && diagnostics.length === 0 && (
        <Text style={styles.text}>资料描述未完整载入，请重新加载后再确认绑定。</Text>
      )}
    </View>
  );
}

/**
 * The tones "info" and "warning" double as theme colour names, while "error" has to be mapped to
 * "danger". Errors alone colour the text and take the alert role; for the others the icon carries
 * the tone.
 */
function DiagnosticRow({ code, message }: AgentResourceDiagnostic) {
  const { colors } = useTheme();
  const styles = useStyles();
  const tone = agentResourceDiagnosticTone(code);
  const isError = tone === "error";
  return (
    <View accessible accessibilityRole={isError ? "alert" : "text"} style={styles.row}>
      <AppIcon name="alert" size={15} color={colors[isError ? "danger" : tone]} />
      <Text style={[styles.text, isError && styles.error]}>{message}</Text>
    </View>
  );
}

/**
 * A code that isn't listed counts as an error, so a new, harmless one needs its own case here.
 */
function agentResourceDiagnosticTone(code: AgentResourceDiagnostic["code"]) {
  switch (code) {
    case "out-of-scope":
      return "info";
    case "content-truncated":
    case "capacity-exceeded":
    case "legacy-skill-format":
      return "warning";
    default:
      return "error";
  }
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    box: {
      gap: spacing.xs,
      padding: spacing.md,
      borderRadius: radii.md,
      backgroundColor: colors.warningSoft,
    },
    title: { ...typography.caption, fontWeight: "600", color: colors.ink },
    row: { flexDirection: "row", gap: spacing.xs },
    text: { ...typography.caption, flexShrink: 1, fontWeight: "400", color: colors.muted },
    error: { color: colors.danger },
  }),
);
