import { Pressable, ScrollView, StyleSheet, Text, View } from "react-native";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { useConversationDisclosure } from "@/ui/kit/disclosure";
import { control, fontFamilies, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { createAgentDiffWindow, type DiffWindow, type DiffWindowLimits } from "./window";

interface AgentProposalDiffProps extends DiffWindowLimits {
  readonly before: string;
  readonly after: string;
  readonly title?: string;
  /** When false, the texts are always expanded and the title is hidden. */
  readonly disclosure?: boolean;
  readonly initiallyExpanded?: boolean;
  /** Drops the side borders, for use inside another card. */
  readonly embedded?: boolean;
}

/** The text before and after a proposal, one above the other. */
export function AgentProposalDiff({
  before,
  after,
  title = "正文对比",
  disclosure = true,
  initiallyExpanded = false,
  embedded = false,
  ...limits
}: AgentProposalDiffProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  const [expanded, setExpanded] = useConversationDisclosure(`diff:${title}`, initiallyExpanded);
  return (
    <View style={[styles.box, embedded && styles.embedded]}>
      {disclosure && (
        <Pressable
          role="button"
          aria-label={`${title}，${expanded ? "收起" : "展开"}`}
          aria-expanded={expanded}
          onPress={() => setExpanded(!expanded)}
          style={({ pressed }) => [styles.header, pressed && styles.pressed]}
        >
          <Text style={styles.title}>{title}</Text>
          <AppIcon name={expanded ? "chevron-up" : "chevron-down"} size={16} color={colors.muted} />
        </Pressable>
      )}
      {(expanded || !disclosure) &&
        (before === after ? (
          <Text style={styles.note}>候选内容与当前内容一致。</Text>
        ) : (
          <View style={styles.windows}>
            <TextWindow
              label="写入前"
              tone="removed"
              window={createAgentDiffWindow(before, limits)}
            />
            <TextWindow label="写入后" tone="added" window={createAgentDiffWindow(after, limits)} />
          </View>
        ))}
    </View>
  );
}

interface TextWindowProps {
  readonly label: string;
  readonly tone: "added" | "removed";
  readonly window: DiffWindow;
}

function TextWindow({ label, tone, window }: TextWindowProps) {
  const styles = useStyles();
  return (
    <View style={[styles.window, styles[tone]]}>
      <Text style={styles.windowLabel}>{label}</Text>
      <ScrollView
        horizontal
        nestedScrollEnabled
        tabIndex={0} // so that a keyboard can scroll it
        showsHorizontalScrollIndicator={false}
        contentContainerStyle={styles.rows}
      >
        <View>
          {window.rows.map((row) =>
            row.kind === "omission" ? (
              <Text key={row.key} style={styles.omission}>
                {`… 已省略约 ${row.omittedCharacters.toLocaleString()} 个字符 …`}
              </Text>
            ) : (
              <View key={row.key} style={styles.line}>
                <Text aria-hidden style={styles.lineNumber}>
                  {row.lineNumber ?? "·"}
                </Text>
                <Text selectable style={styles.text}>
                  {row.text || " "}
                </Text>
              </View>
            ),
          )}
        </View>
      </ScrollView>
    </View>
  );
}

const useStyles = themedStyles((colors) => {
  const code = { fontFamily: fontFamilies.code, fontSize: 11, lineHeight: 18 };
  return StyleSheet.create({
    box: {
      overflow: "hidden",
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radii.md,
      backgroundColor: colors.surface,
    },
    embedded: { borderLeftWidth: 0, borderRightWidth: 0, borderRadius: 0 },
    header: {
      minHeight: control.minimumTouchTarget,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.sm,
      paddingHorizontal: spacing.md,
      paddingVertical: spacing.xxs,
    },
    pressed: { backgroundColor: colors.surfaceHover },
    title: { ...typography.caption, flex: 1, fontWeight: "600", color: colors.ink },
    note: { ...typography.caption, padding: spacing.md, color: colors.muted },
    windows: { gap: 1 },
    window: { paddingVertical: spacing.xs },
    removed: { backgroundColor: colors.dangerSoft },
    added: { backgroundColor: colors.successSoft },
    windowLabel: {
      ...typography.micro,
      paddingHorizontal: spacing.md,
      paddingBottom: spacing.xxs,
      color: colors.muted,
    },
    rows: { minWidth: "100%" },
    line: { flexDirection: "row", paddingRight: spacing.md },
    lineNumber: {
      ...code,
      width: 36,
      paddingRight: spacing.xs,
      textAlign: "right",
      color: colors.faint,
    },
    text: { ...code, color: colors.ink },
    omission: {
      ...typography.micro,
      fontWeight: "400",
      paddingHorizontal: spacing.md,
      paddingVertical: spacing.xxs,
      color: colors.muted,
    },
  });
});
