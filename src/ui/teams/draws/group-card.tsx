/*
 * Shows one draw as a card in the reply, with a summary on its face and the selection note and
 * individual runs in its details. The figures and statuses are worked out from the draw group and
 * the parent's status on each render, through the helpers of `./group` and `./labels`. The card is
 * memoized, and its comparison looks at the group and parent status only.
 */
import { memo } from "react";
import { Text, View } from "react-native";
import { ConversationDisclosureScope } from "@/ui/kit/disclosure";
import { CardFrame, StatusBadge } from "@/ui/teams/runs/card-frame";
import { SubagentChildCard } from "@/ui/teams/runs/child-card";
import {
  type ParentStatus,
  subagentCandidateVariant,
  subagentStatus,
} from "@/ui/teams/runs/child-run";
import type { DrawEntry } from "@/ui/teams/runs/delegation";
import { NoteBox, NoteText, SubagentTaskPreview } from "@/ui/teams/runs/details";
import { cardTitle, tokensLabel } from "@/ui/teams/runs/labels";
import { useSubagentCardStyles } from "@/ui/teams/runs/styles";
import {
  candidateIndex,
  type DrawGroup,
  drawCandidateAdopted,
  drawGroupRuns,
  drawGroupTokens,
  finishedDrawCount,
  isEvaluator,
  isSameDrawGroup,
} from "./group";
import {
  drawCandidateLabel,
  drawCountLabel,
  drawNoteLine,
  drawSelectionTitle,
  drawStatusLabel,
} from "./labels";

interface DrawGroupCardProps {
  readonly entry: DrawEntry;
  readonly parentStatus: ParentStatus;
}

/** One draw as the reply records it. The author chooses elsewhere, in `DrawPickerCard`. */
export const SubagentDrawGroupCard = memo(
  function SubagentDrawGroupCard({ entry, parentStatus }: DrawGroupCardProps) {
    const styles = useSubagentCardStyles();
    // The memo comparison ignores `status`, `batchTask` and the entry's key: a change in one of
    // these alone does not redraw the card. They have to follow from the group and the parent
    // status, or the comparison must be extended.
    const { group, status, batchTask } = entry;
    const count = drawCountLabel(group.count);
    const statusLabel = drawStatusLabel(group, status, parentStatus);
    // The divisor is the number asked for, not the number started. If 3 were asked for and only 2
    // have started and ended, this reads "2/3".
    const finished = `${finishedDrawCount(group, parentStatus)}/${group.count} 份完成`;
    // Includes the evaluator's tokens as well as the candidates'. A sum of zero is left out of the
    // line below.
    const tokens = drawGroupTokens(group);
    return (
      <ConversationDisclosureScope id={entry.key}>
        <CardFrame
          icon="sparkles"
          status={status}
          label={[cardTitle(batchTask?.key, group.name), count, statusLabel].join(" · ")}
          opens="抽卡详情"
          details={<DrawGroupDetails group={group} parentStatus={parentStatus} />}
        >
          <Text style={styles.name}>{group.name}</Text>
          <View style={styles.row}>
            <Text style={styles.muted}>{count}</Text>
            <StatusBadge status={status} label={statusLabel} />
          </View>
          {group.task !== "" && (
            <Text numberOfLines={2} style={styles.muted}>
              {group.task}
            </Text>
          )}
          <Text style={styles.muted}>
            {[batchTask?.key, finished, tokens > 0 && tokensLabel(tokens)]
              .filter(Boolean)
              .join(" · ")}
          </Text>
        </CardFrame>
      </ConversationDisclosureScope>
    );
  },
  (one, other) =>
    one.parentStatus === other.parentStatus && isSameDrawGroup(one.entry.group, other.entry.group),
);

interface DrawGroupDetailsProps {
  readonly group: DrawGroup;
  readonly parentStatus: ParentStatus;
}

/**
 * The note box appears only when there is a draw state and `drawSelectionTitle` has a title for
 * it. Reason and note are each optional inside it, so the box may show its title alone.
 */
function DrawGroupDetails({ group, parentStatus }: DrawGroupDetailsProps) {
  const styles = useSubagentCardStyles();
  const { task, state } = group;
  const title = drawSelectionTitle(state);
  return (
    <View role="group" aria-label="抽卡详情" style={styles.details}>
      {task !== "" && <SubagentTaskPreview task={task} />}
      {state && title !== undefined && (
        <NoteBox title={title} failed={state.phase === "failed"}>
          {state.reason ? <NoteText text={state.reason} /> : null}
          {state.note ? <NoteText text={drawNoteLine(state.note)} /> : null}
        </NoteBox>
      )}
      <View role="group" aria-label="候选结果" style={styles.list}>
        {drawGroupRuns(group).map((run) => {
          // Taken from the first event and used both as the React key and as the card's scope, so
          // it must differ between the runs of a draw. A run without events falls back to the
          // empty string.
          const childId = run.events[0]?.childId ?? "";
          // Undefined for the evaluator, which therefore gets no candidate label. The check must
          // be against undefined and not truthiness, so that an index of 0 would still be
          // labelled.
          const index = candidateIndex(run);
          return (
            <SubagentChildCard
              key={childId}
              scope={childId}
              run={run}
              status={subagentStatus(run, parentStatus)}
              keyLabel={index === undefined ? undefined : drawCandidateLabel(index)}
              adopted={drawCandidateAdopted(group, run)}
              evaluator={isEvaluator(run)}
              showTask={subagentCandidateVariant(run) !== undefined}
            />
          );
        })}
      </View>
    </View>
  );
}
