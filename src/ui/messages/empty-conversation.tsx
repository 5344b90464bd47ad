/*
 * Shows a centred welcome with a title, an optional description and chips with suggested
 * questions. The texts come together in one `ConversationWelcome`, or from the writing default
 * when the caller gives none. Pressing a chip only hands its text to `onSuggestion`; what happens
 * next is up to the caller. The link for adding a model depends on `onAddModel` alone, so it still
 * works while the chips are disabled.
 */
import { Pressable, StyleSheet, Text, useWindowDimensions, View } from "react-native";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { TouchMargin } from "@/ui/kit/controls/touch-margin";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";

export interface ConversationWelcome {
  readonly title: string;
  /**
   * An empty string leaves the element out, so the column keeps no gap for it.
   */
  readonly description: string;
  /**
   * Each text is the chip's label, the value given to `onSuggestion` and the React key, so the
   * same question must not appear twice.
   */
  readonly questions: readonly string[];
}

interface EmptyConversationProps {
  /** Whether the suggestions can be pressed. */
  readonly enabled: boolean;
  readonly onSuggestion: (text: string) => void;
  /** Given while no model can answer. */
  readonly onAddModel?: (() => void) | undefined;
  readonly welcome?: ConversationWelcome;
}

const WRITING_WELCOME: ConversationWelcome = {
  title: "从一个创作目标开始",
  description: "",
  questions: ["帮我续写下一段", "检查当前文稿的问题", "梳理文稿的结构"],
};

/**
 * Widens the press area on each side, so a chip at its minimum height of 32 takes touches over 32
 * + 2 × 6 = 44. Chips less than 12 apart would have overlapping areas. `hitSlop` and `TouchMargin`
 * share the value and must stay equal.
 */
const CHIP_TOUCH_MARGIN = 6;
/** On a phone held sideways, the mark would push all that can be pressed out of view. */
const MARK_MINIMUM_WINDOW_HEIGHT = 480;

export function EmptyConversation({
  enabled,
  onSuggestion,
  onAddModel,
  welcome = WRITING_WELCOME,
}: EmptyConversationProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  // The hook renders again when the window changes, so turning the phone hides the mark or brings
  // it back. A height of 480 still shows it, 479 doesn't.
  const isLow = useWindowDimensions().height < MARK_MINIMUM_WINDOW_HEIGHT;
  return (
    <View style={styles.column}>
      {!isLow && (
        <View style={styles.mark}>
          <AppIcon name="logo" size={42} color={colors.onNeutral} />
        </View>
      )}
      <Text role="heading" style={styles.title}>
        {welcome.title}
      </Text>
      {welcome.description !== "" && <Text style={styles.description}>{welcome.description}</Text>}
      {onAddModel && (
        <Pressable role="link" onPress={onAddModel} style={styles.link}>
          <Text style={styles.linkLabel}>添加模型</Text>
        </Pressable>
      )}
      <View style={styles.chips}>
        {welcome.questions.map((question) => (
          <Pressable
            key={question}
            role="button"
            disabled={!enabled}
            hitSlop={CHIP_TOUCH_MARGIN}
            onPress={() => onSuggestion(question)}
            style={({ pressed }) => [
              styles.chip,
              pressed && styles.pressed,
              !enabled && styles.disabled,
            ]}
          >
            <TouchMargin by={CHIP_TOUCH_MARGIN} />
            <Text style={styles.chipText}>{question}</Text>
          </Pressable>
        ))}
      </View>
    </View>
  );
}

/**
 * `disabled` comes last in a chip's style list, so its softer border replaces the one from `chip`.
 * `link` sets the full touch height itself, as it has no extra margin around it.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    column: { alignItems: "center", gap: spacing.lg, paddingVertical: spacing.lg },
    mark: {
      width: 68,
      height: 68,
      alignItems: "center",
      justifyContent: "center",
      borderRadius: 18,
      backgroundColor: colors.neutralSolid,
    },
    title: { ...typography.title, textAlign: "center", color: colors.ink },
    description: { ...typography.caption, textAlign: "center", color: colors.muted },
    link: {
      minHeight: control.minimumTouchTarget,
      justifyContent: "center",
      paddingHorizontal: spacing.md,
    },
    linkLabel: {
      ...typography.body,
      fontWeight: "600",
      textDecorationLine: "underline",
      color: colors.primary,
    },
    chips: { flexDirection: "row", flexWrap: "wrap", justifyContent: "center", gap: spacing.md },
    chip: {
      minHeight: 32,
      justifyContent: "center",
      paddingHorizontal: spacing.md,
      borderWidth: 1,
      borderColor: colors.border,
      borderRadius: radii.round,
    },
    pressed: { backgroundColor: colors.surfaceHover },
    disabled: { opacity: 0.52, borderColor: colors.borderSoft },
    chipText: { ...typography.caption, fontWeight: "400", color: colors.muted },
  }),
);
