/*
 * Shows the finished candidates of a draw one at a time and lets the user answer with one of them
 * or with none. The card is controlled: tab presses and typing go out through onChangeForm, and
 * the shown candidate and the note come back in through the form. Both answer buttons run through
 * one send function, which builds the submission from the model, an option id and the current note
 * before it calls onAnswer. The one piece of state declared here is whether the task text in the
 * preview is unfolded.
 */
import { useState } from "react";
import { ScrollView, Text, useWindowDimensions, View } from "react-native";
import type {
  AgentQuestionDraw,
  AgentQuestionDrawCandidate,
} from "@/domain/agent/questions/questions";
import type { AgentQuestionSubmission, QuestionFormState } from "@/ui/chat/questions/answers";
import { AppButton } from "@/ui/kit/controls/app-button";
import { AppDisclosure } from "@/ui/kit/controls/app-disclosure";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { MessageMarkdown } from "@/ui/markdown/message-markdown";
import { variantLine } from "@/ui/teams/runs/child-run";
import { useTheme } from "@/ui/theme/provider";
import {
  DRAW_NOTE_MAX_LENGTH,
  type DrawQuestion,
  drawAdoptNoneOptionId,
  drawPickerSubmission,
} from "./answer";
import { DrawCandidateTabs } from "./candidate-tabs";
import { drawCandidateLabel, drawPickerSubtitle } from "./labels";
import { useDrawPickerStyles } from "./picker-styles";

interface DrawPickerCardProps {
  readonly model: DrawQuestion;
  /** The shown candidate and the note. The host holds them, so a failed answer loses neither. */
  readonly form: QuestionFormState;
  /** An answer is on its way. */
  readonly busy?: boolean;
  /**
   * Receives a whole form, not a patch. A tab press replaces optionIds and typing replaces texts,
   * each with a map that holds just this question's entry, while the other field is carried over.
   */
  readonly onChangeForm: (form: QuestionFormState) => void;
  readonly onAnswer: (answer: AgentQuestionSubmission) => void;
  /**
   * Gets the id of the model, not of a candidate. Without this callback the stop button isn't
   * rendered.
   */
  readonly onStop?: (questionSetId: string) => void;
}

const COMPACT_BELOW_HEIGHT = 600;
const SHARE_OF_WINDOW = 0.6;

/** The finished candidates of a draw, of which the author adopts one or none. */
export function DrawPickerCard(props: DrawPickerCardProps) {
  const { model, form, busy = false, onChangeForm, onAnswer, onStop } = props;
  const { colors } = useTheme();
  const styles = useDrawPickerStyles();
  const { height: windowHeight } = useWindowDimensions();
  const { draw } = model;
  // Both form maps are read and written under this one id, so the shown candidate and the note
  // belong to the model's first question.
  const itemId = model.questions[0]?.id ?? "";
  // Falls back to the first candidate while nothing is chosen or when the stored id matches no
  // candidate. The adopt button sends the id of this candidate rather than the raw form value, so
  // what is on screen is what gets adopted.
  const shown =
    draw?.candidates.find(({ optionId }) => optionId === form.optionIds[itemId]) ??
    draw?.candidates[0];
  // Has to stay below the hooks, since React needs the same hooks on each render. A model without
  // a draw, or a draw without candidates, renders nothing.
  if (!draw || !shown) return null;

  const isCompact = windowHeight < COMPACT_BELOW_HEIGHT;
  // A window of 599 is compact and gives the card all 599, while 600 gives 360 and 800 gives 480.
  // Header, tabs and footer take their room first and the preview scrolls in the rest, so a share
  // of a low window would leave little to read.
  const height = isCompact ? windowHeight : windowHeight * SHARE_OF_WINDOW;
  const isPending = model.status === "pending";
  // Locks the tabs, the note and the stop button. The two answer buttons take the pending test and
  // the busy flag as separate props instead.
  const isLocked = busy || !isPending;
  const note = form.texts[itemId] ?? "";
  const noneId = drawAdoptNoneOptionId(model);
  // Adopting one and adopting none differ only in the option id, and the note goes along with
  // both. Nothing is sent when the id is null or when no submission can be built from the model,
  // the id and the note.
  const send = (optionId: string | null) => {
    const answer = optionId === null ? null : drawPickerSubmission(model, optionId, note);
    if (answer) onAnswer(answer);
  };

  return (
    <View role="group" aria-label="抽卡结果" aria-busy={busy} style={[styles.card, { height }]}>
      <View style={[styles.header, isCompact && styles.compact]}>
        <View style={styles.titles}>
          <View style={styles.row}>
            <AppIcon name="sparkles" size={18} color={colors.primary} />
            <Text role="heading" style={styles.title}>
              抽卡结果
            </Text>
          </View>
          <Text numberOfLines={2} style={styles.caption}>
            {drawPickerSubtitle(draw)}
          </Text>
        </View>
        {onStop && (
          <AppButton
            compact
            tone="ghost"
            label="停止运行"
            disabled={isLocked}
            style={styles.stop}
            onPress={() => onStop(model.id)}
          />
        )}
      </View>
      <View style={isCompact ? styles.compactTabs : styles.tabs}>
        <DrawCandidateTabs
          candidates={draw.candidates}
          activeId={shown.optionId}
          disabled={isLocked}
          onSelect={(optionId) => onChangeForm({ ...form, optionIds: { [itemId]: optionId } })}
        />
      </View>
      <CandidatePreview draw={draw} candidate={shown} />
      <View style={[styles.footer, isCompact && styles.compact]}>
        <FormTextInput
          multiline
          aria-label="给主智能体的附言"
          placeholder="附言（可选），随结果交给主智能体"
          placeholderTextColor={colors.muted}
          maxLength={DRAW_NOTE_MAX_LENGTH}
          returnKeyType="done"
          textAlignVertical="top"
          editable={!isLocked}
          value={note}
          onChangeText={(text) => onChangeForm({ ...form, texts: { [itemId]: text } })}
          style={styles.note}
        />
        <View style={styles.row}>
          <AppButton
            tone="secondary"
            label="都不采用"
            disabled={!isPending || noneId === null}
            busy={busy}
            style={styles.action}
            onPress={() => send(noneId)}
          />
          <AppButton
            label={`采用${drawCandidateLabel(shown.index)}`}
            disabled={!isPending}
            loading={busy}
            style={styles.action}
            onPress={() => send(shown.optionId)}
          />
        </View>
      </View>
    </View>
  );
}

interface CandidatePreviewProps {
  readonly draw: AgentQuestionDraw;
  readonly candidate: AgentQuestionDrawCandidate;
}

/**
 * The fallback notice and the task belong to the draw and stay the same from tab to tab; the
 * variant line and the text belong to the candidate.
 */
function CandidatePreview({ draw, candidate }: CandidatePreviewProps) {
  const styles = useDrawPickerStyles();
  // Held outside the keyed scroll view, which remounts for each candidate, so an unfolded task
  // stays unfolded when the user switches tabs.
  const [taskOpen, setTaskOpen] = useState(false);
  return (
    <ScrollView
      key={candidate.optionId} // each candidate is read from its top
      nestedScrollEnabled
      role="group"
      aria-label={`${drawCandidateLabel(candidate.index)} 内容`}
      keyboardShouldPersistTaps="handled"
      style={styles.body}
      contentContainerStyle={styles.bodyContent}
    >
      {draw.fallbackReason !== undefined && (
        <Text role="alert" style={styles.notice}>
          {draw.fallbackReason}
        </Text>
      )}
      <View style={styles.task}>
        <AppDisclosure
          expanded={taskOpen}
          accessibilityLabel={`${taskOpen ? "收起" : "展开"}本次任务`}
          onPress={() => setTaskOpen(!taskOpen)}
        >
          <Text style={styles.caption}>本次任务</Text>
        </AppDisclosure>
        {taskOpen && (
          <Text selectable style={styles.taskText}>
            {draw.task}
          </Text>
        )}
      </View>
      {candidate.variant !== undefined && (
        <Text style={styles.caption}>{variantLine(candidate.variant)}</Text>
      )}
      <MessageMarkdown content={candidate.text} />
    </ScrollView>
  );
}
