/*
 * Draws one tool call as a row that can be pressed, with its arguments and result below while it
 * is open. What the row looks like follows from the tool record alone, while the open state comes
 * from the conversation's disclosure hook. Web tools branch off twice by name: they get a globe as
 * their icon, and their result goes to `WebToolResult` instead of a plain section.
 */
import { Pressable, StyleSheet, Text, View } from "react-native";
import { isWebToolName } from "@/domain/agent/tools/names";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { useConversationDisclosure } from "@/ui/kit/disclosure";
import type { ProcessTool } from "@/ui/messages/process/tools";
import { control, fontFamilies, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { DetailBody, DetailSection } from "./detail";
import { PRESSED, toggleLabel } from "./summary";
import { WebToolResult } from "./web-tool-result";

interface ToolProcessRowProps {
  readonly tool: ProcessTool;
  /** Draws a rule above the row. */
  readonly divided?: boolean;
}

/**
 * Looked up by `tool.kind`, but only after the web name test, so a web tool shows the globe
 * whatever its kind is.
 */
const ICONS = { read: "folder", resource: "archive", write: "file", other: "sparkles" } as const;

/** One tool call; opened, it shows the arguments and the result. */
export function ToolProcessRow({ tool, divided = false }: ToolProcessRowProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  // The key is made from the call's id, so it stays the same while the status, label and result of
  // the call change.
  const [expanded, setExpanded] = useConversationDisclosure(`tool:${tool.id}`);
  // Turns the leading icon and the label to the danger colour. A cancelled call keeps the ordinary
  // colours and differs in its trailing icon.
  const hasFailed = tool.status === "failed";
  return (
    <View style={divided && styles.divided}>
      <Pressable
        role="button"
        aria-label={toggleLabel(tool.label, expanded, "详情")}
        aria-busy={tool.status === "running"}
        aria-expanded={expanded}
        onPress={() => setExpanded(!expanded)}
        style={({ pressed }) => [styles.row, pressed && PRESSED]}
      >
        <AppIcon
          name={isWebToolName(tool.toolName) ? "globe" : ICONS[tool.kind]}
          size={16}
          color={hasFailed ? colors.danger : colors.faint}
        />
        <View style={styles.texts}>
          <Text style={[styles.label, hasFailed && styles.failed]}>{tool.label}</Text>
          {tool.detail !== "" && (
            <Text numberOfLines={1} style={styles.detail}>
              {tool.detail}
            </Text>
          )}
        </View>
        <StatusIcon status={tool.status} />
        <AppIcon name={expanded ? "chevron-up" : "chevron-down"} size={12} color={colors.faint} />
      </Pressable>
      {expanded && <ToolDetails tool={tool} />}
    </View>
  );
}

/**
 * The tick is the fallthrough: a status without a branch above it is drawn as a success, so a new
 * kind of ending needs its own line here.
 */
function StatusIcon({ status }: Pick<ProcessTool, "status">) {
  const { colors } = useTheme();
  const styles = useStyles();
  if (status === "running") return <View style={styles.dot} />;
  if (status === "failed") return <AppIcon name="alert" size={13} color={colors.danger} />;
  if (status === "cancelled") return <AppIcon name="stop" size={11} color={colors.faint} />;
  return <AppIcon name="check" size={13} color={colors.faint} />;
}

/**
 * Mounted only while the row is open. Empty summaries get no section in the plain case, but a web
 * tool's summary is passed on even when empty, because `WebToolResult` also looks at the status
 * and decides for itself whether there is anything to draw.
 */
function ToolDetails({ tool }: { readonly tool: ProcessTool }) {
  const { toolName, status, inputSummary, resultSummary } = tool;
  return (
    <DetailBody>
      {inputSummary !== "" && <DetailSection label="调用参数" value={inputSummary} />}
      {isWebToolName(toolName) ? (
        <WebToolResult toolName={toolName} status={status} resultSummary={resultSummary} />
      ) : (
        resultSummary !== "" && <DetailSection label="执行结果" value={resultSummary} />
      )}
    </DetailBody>
  );
}

/**
 * `flex: 1` gives the texts the width that the icons leave, and `minWidth: 0` lets that column
 * become narrower than its content, so a long detail is cut to one line instead of pushing the
 * status icon away. `failed` has to follow `label` in the style array for its colour to win.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    divided: {
      paddingTop: 2,
      borderTopWidth: StyleSheet.hairlineWidth,
      borderTopColor: colors.borderSoft,
    },
    row: {
      minHeight: control.minimumTouchTarget,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.sm,
      paddingVertical: spacing.xxs,
    },
    texts: { flex: 1, minWidth: 0 },
    label: { ...typography.caption, fontSize: 13, color: colors.muted },
    failed: { color: colors.danger },
    detail: { fontFamily: fontFamilies.code, fontSize: 11, lineHeight: 17, color: colors.faint },
    dot: { width: 6, height: 6, borderRadius: radii.round, backgroundColor: colors.faint },
  }),
);
