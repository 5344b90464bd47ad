/*
 * Renders one question with its options, the row for an own answer after them, and a text field
 * when that answer is wanted. The choice and the text are read from the form, and changes leave
 * through the two callbacks. Which option has its details open is the one thing kept here, so it
 * is lost when the component is mounted anew.
 */
import { useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import type { AgentQuestionItem } from "@/domain/agent/questions/questions";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { control, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { useReadingTypography } from "@/ui/theme/use-reading-typography";
import { OWN_ANSWER, type QuestionFormState, wantsOwnAnswer } from "./answers";
import { QuestionOptionRow } from "./option-row";

interface AgentQuestionInputProps {
  readonly question: AgentQuestionItem;
  readonly form: QuestionFormState;
  readonly disabled: boolean;
  /** The item has just replaced another, so a press may be meant for that one. */
  readonly isNew: boolean;
  readonly onSelect: (optionId: string) => void;
  readonly onText: (text: string) => void;
}

/**
 * Counted before the text is trimmed for the answer, so spaces at either end use it up too.
 */
const OWN_ANSWER_MAX_LENGTH = 2000;

/** One item of a question set. Give it a new key for each item. */
export function AgentQuestionInput({
  question,
  form,
  disabled,
  isNew,
  onSelect,
  onText,
}: AgentQuestionInputProps) {
  const styles = useStyles();
  const reading = useReadingTypography().composer;
  const { id, header, prompt, options, multiSelect } = question;
  // Holds a single id, so opening the details of one option closes those of another; null means
  // that all are closed.
  const [detailsOf, setDetailsOf] = useState<string | null>(null);
  // A single choice and the own answer's row are in one record, several choices in the other. With
  // "a" and "b" ticked beside an own answer this is ["__custom__", "a", "b"], and three rows
  // appear checked. An untouched item gives [undefined], which matches no row.
  const chosen = [form.optionIds[id], ...(form.multipleOptionIds[id] ?? [])];

  // An item without options gets no list, not even the own answer's row, and shows the field
  // straight away. The radiogroup role is left out for several choices, since it stands for a
  // group in which one is chosen. A new item pauses the rows but leaves the field editable.
  return (
    <View role="group" aria-label={`问题 ${form.index + 1}`} style={styles.item}>
      <View>
        {header !== undefined && <Text style={styles.header}>{header}</Text>}
        <Text style={styles.prompt}>{prompt}</Text>
      </View>
      {options.length > 0 && (
        <View role={multiSelect ? undefined : "radiogroup"} style={styles.options}>
          {[...options, OWN_ANSWER].map((option) => (
            <QuestionOptionRow
              key={option.id}
              option={option}
              role={multiSelect ? "checkbox" : "radio"}
              checked={chosen.includes(option.id)}
              disabled={disabled}
              paused={isNew}
              detailsOpen={detailsOf === option.id}
              onPress={() => onSelect(option.id)}
              onToggleDetails={() => setDetailsOf(detailsOf === option.id ? null : option.id)}
            />
          ))}
        </View>
      )}
      {wantsOwnAnswer(question, form) && (
        <FormTextInput
          multiline
          aria-label={`${prompt}，${OWN_ANSWER.label}`}
          placeholder={OWN_ANSWER.label}
          maxLength={OWN_ANSWER_MAX_LENGTH}
          editable={!disabled}
          textAlignVertical="top"
          value={form.texts[id] ?? ""}
          onChangeText={onText}
          style={[styles.ownAnswer, reading]}
        />
      )}
    </View>
  );
}

/**
 * The field starts at the height of a touch target, and being a minimum this lets it grow with its
 * lines.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    item: { gap: spacing.sm, paddingHorizontal: spacing.md, paddingBottom: spacing.md },
    header: { ...typography.caption, color: colors.muted },
    prompt: { ...typography.body, fontWeight: "600", color: colors.ink },
    options: { gap: 6 },
    ownAnswer: { minHeight: control.minimumTouchTarget },
  }),
);
