/*
 * Shows an agent's question set one item at a time and reports what the author enters. The form
 * belongs to the host: every change goes out as a complete new form, and the card shows it once it
 * comes back as a prop. Leaving an item forward runs through one function, which moves to the next
 * item or, after the last, submits the answers. If none of the items was answered, the set is
 * cancelled instead. A set that carries a draw is handed to a different card.
 */
import { useRef } from "react";
import { ScrollView, StyleSheet, Text, View } from "react-native";
import type { AgentQuestion } from "@/domain/agent/questions/questions";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useJustChanged } from "@/ui/kit/use-just-changed";
import { DrawPickerCard } from "@/ui/teams/draws/picker-card";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import {
  type AgentQuestionSubmission,
  createAgentQuestionCardAnswer,
  OWN_ANSWER,
  type QuestionFormState,
  selectionOf,
  wantsOwnAnswer,
  withItemSkipped,
  withOptionTapped,
} from "./answers";
import { AgentQuestionInput } from "./input";

interface AgentQuestionCardProps {
  readonly model: AgentQuestion;
  readonly title?: string;
  /** Held by the host, so that it outlives the card when an answer can't be stored. */
  readonly form: QuestionFormState;
  /** An answer or a cancellation is on its way. */
  readonly busy?: boolean;
  /**
   * Gets the whole next form, including the index, so the host can store it as it is.
   */
  readonly onChangeForm: (form: QuestionFormState) => void;
  readonly onAnswer: (answer: AgentQuestionSubmission) => void;
  readonly onCancel: (questionSetId: string) => void;
  /**
   * Without this handler the stop button is not shown.
   */
  readonly onStop?: (questionSetId: string) => void;
}

export function AgentQuestionCard(props: AgentQuestionCardProps) {
  return props.model.draw ? <DrawPickerCard {...props} /> : <AgentQuestionForm {...props} />;
}

/** An agent's questions, one at a time. It shrinks to its container and scrolls the item. */
function AgentQuestionForm({
  model,
  title = "需要你的选择",
  form,
  busy = false,
  onChangeForm,
  onAnswer,
  onCancel,
  onStop,
}: AgentQuestionCardProps) {
  const styles = useStyles();
  const { index } = form;
  // Pauses the options and marks the skip button busy right after a change of item, so the second
  // press of a double tap does not answer the item that has just appeared.
  const isNew = useJustChanged(index);
  const scroll = useRef<ScrollView>(null);
  const count = model.questions.length;
  const item = model.questions[index];
  // An empty set or an index past the end shows nothing. The check comes after the hooks, which
  // must run in the same order on every render.
  if (!item) return null;
  const isPending = model.status === "pending";
  const isLast = index === count - 1;
  // A submission in progress takes precedence over the position. The second of three items shows
  // "2 / 3"; a lone item gets a plain request to choose instead of "1 / 1".
  const progress = busy ? "正在提交" : count > 1 ? `${index + 1} / ${count}` : "请选择";
  // A tap on an ordinary option of a single choice moves on by itself. A button is needed where
  // more input may follow, and while busy to show the loading state.
  const needsButton = busy || item.multiSelect || wantsOwnAnswer(item, form);

  // Takes the entered form as an argument because the `form` prop still holds the state before the
  // tap. With three items, index 0 leads to 1 and 1 to 2; from 2 the answer is built. The host
  // gets the last entry before the answer, so it holds that entry even if storing the answer
  // fails.
  const advance = (entered: QuestionFormState) => {
    if (!isLast) return onChangeForm({ ...entered, index: index + 1 });
    onChangeForm(entered);
    const answer = createAgentQuestionCardAnswer(model, entered);
    if (answer.ok) onAnswer(answer.submission);
    else onCancel(model.id);
  };
  // Several choices or an own answer keep the item open; any other tap completes it and advances
  // at once.
  const select = (optionId: string) => {
    const entered = withOptionTapped(form, item, optionId);
    if (item.multiSelect || optionId === OWN_ANSWER.id) onChangeForm(entered);
    else advance(entered);
  };
  // The field for an own answer is the last of all, and on a small phone below the visible part.
  const showOwnAnswer = () => {
    // Runs on a change of the content's size and of the view's layout, so it covers both the field
    // appearing and the visible part shrinking. With another choice the scroll position is left
    // alone.
    if (form.optionIds[item.id] === OWN_ANSWER.id) scroll.current?.scrollToEnd({ animated: false });
  };
  const ghost = { compact: true, tone: "ghost", disabled: busy } as const;

  // The key on the scroll view gives every item a new one, which starts at the top and resets the
  // state inside the input. Going back changes just the index, so earlier answers are still there.
  // The forward button stays disabled while the item is unanswered; skipping is the way past it.
  // Once the set is no longer pending, the footer is gone and the input is disabled.
  return (
    <View role="group" aria-label="写作智能体需要确认" style={styles.card}>
      <View style={styles.header}>
        <Text role="heading" style={styles.title}>
          {title}
        </Text>
        <Text aria-live="polite" style={styles.hint}>
          {progress}
        </Text>
      </View>
      <ScrollView
        key={item.id}
        ref={scroll}
        keyboardShouldPersistTaps="handled"
        onContentSizeChange={showOwnAnswer}
        onLayout={showOwnAnswer}
        style={styles.scroll}
      >
        <AgentQuestionInput
          question={item}
          form={form}
          disabled={busy || !isPending}
          isNew={isNew}
          onSelect={select}
          onText={(text) => onChangeForm({ ...form, texts: { ...form.texts, [item.id]: text } })}
        />
      </ScrollView>
      {isPending && (
        <View style={styles.footer}>
          <View style={styles.secondary}>
            {index > 0 && (
              <AppButton
                {...ghost}
                label="上一题"
                onPress={() => onChangeForm({ ...form, index: index - 1 })}
              />
            )}
            <AppButton
              {...ghost}
              label="跳过"
              busy={isNew}
              onPress={() => advance(withItemSkipped(form, item))}
            />
            {onStop && <AppButton {...ghost} label="停止" onPress={() => onStop(model.id)} />}
          </View>
          {needsButton ? (
            <AppButton
              compact
              label={isLast ? "提交回答" : "下一题"}
              disabled={selectionOf(item, form) === null}
              loading={busy}
              onPress={() => advance(form)}
            />
          ) : (
            <Text style={styles.hint}>点击选项继续</Text>
          )}
        </View>
      )}
    </View>
  );
}

/**
 * `flexGrow: 0` overrides the growth built into a ScrollView, so a short item does not stretch the
 * card, while a long one shrinks with it and scrolls.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    card: {
      flexShrink: 1,
      overflow: "hidden",
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radii.md,
      backgroundColor: colors.surface,
    },
    header: {
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.sm,
      padding: spacing.md,
      paddingBottom: spacing.sm,
    },
    title: { ...typography.caption, flex: 1, fontWeight: "600", color: colors.muted },
    hint: { ...typography.caption, fontWeight: "400", color: colors.faint },
    scroll: { flexGrow: 0 },
    footer: {
      flexDirection: "row",
      alignItems: "center",
      paddingRight: spacing.md,
      paddingVertical: 6,
      borderTopWidth: StyleSheet.hairlineWidth,
      borderTopColor: colors.borderSoft,
    },
    // A stop ends the run at once, so its button must not touch the next one.
    secondary: { flex: 1, flexDirection: "row", flexWrap: "wrap", columnGap: spacing.lg },
  }),
);
