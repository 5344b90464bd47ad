/*
 * Renders the card of a single child run: a heading with name, status and chips, then optional
 * lines for task, model and progress, and the run's details once opened. The texts are derived
 * from the run's events on each render, with the status handed in ready-made. Each card sets up
 * its own disclosure scope around the frame.
 */
import { memo } from "react";
import { Text, View } from "react-native";
import { shallow } from "zustand/shallow";
import { ConversationDisclosureScope } from "@/ui/kit/disclosure";
import { drawCountLabel } from "@/ui/teams/draws/labels";
import { CardFrame, Chip, StatusBadge } from "./card-frame";
import {
  isSameChildRun,
  type SubagentChildRun,
  type SubagentStatus,
  subagentCardTaskLine,
  subagentRunName,
  subagentToolCount,
  subagentUsage,
} from "./child-run";
import { SubagentRunDetails } from "./details";
import { cardTitle, subagentModelLine, subagentStatusLabel, tokensLabel } from "./labels";
import { useSubagentCardStyles } from "./styles";

/**
 * The memo test compares the run by its contents and the other props with zustand's shallow, so
 * those should be primitives or keep their identity. An object built inline by the caller would
 * make the card render each time.
 */
interface SubagentChildCardProps {
  readonly run: SubagentChildRun;
  readonly status: SubagentStatus;
  /** The scope of its open and closed flags. */
  readonly scope: string;
  readonly keyLabel: string | undefined;
  readonly showTask: boolean;
  readonly waiting?: string | undefined;
  readonly drawCount?: number | undefined;
  readonly adopted?: boolean;
  readonly evaluator?: boolean;
}

/** One child: who works on what, and how far it is. Other children's events don't render it. */
export const SubagentChildCard = memo(
  function SubagentChildCard(props: SubagentChildCardProps) {
    const { run, status, keyLabel, waiting, drawCount, adopted = false } = props;
    const styles = useSubagentCardStyles();
    const name = subagentRunName(run);
    const statusLabel = subagentStatusLabel(run, status);
    // A draw candidate shows its variant here instead of the assigned task, since all that sets it
    // apart is the focus it was given.
    const task = props.showTask ? subagentCardTaskLine(run) : undefined;
    const model = subagentModelLine(run);
    // A queued child has no progress yet, so it shows what it waits for, or no line at all if that
    // is undefined.
    const progress = status === "queued" ? waiting : progressLine(run);
    // Used for the screen reader label alone, where 已采用 and the waiting text are appended if
    // present; the visible heading shows name and status as separate elements.
    const title = `${cardTitle(keyLabel, name)} · ${statusLabel}`;
    return (
      <ConversationDisclosureScope id={props.scope}>
        <CardFrame
          icon={props.evaluator ? "check" : "user"}
          status={status}
          adopted={adopted}
          label={[title, adopted && "已采用", waiting].filter(Boolean).join("，")}
          opens="子智能体详情"
          details={<SubagentRunDetails run={run} status={status} />}
        >
          <View style={styles.row}>
            {keyLabel !== undefined && <Chip label={keyLabel} />}
            <Text style={styles.name}>{name}</Text>
            <StatusBadge status={status} label={statusLabel} />
            {adopted && <Chip adopted label="已采用" />}
            {drawCount !== undefined && <Chip label={drawCountLabel(drawCount)} />}
          </View>
          {task !== undefined && (
            <Text numberOfLines={2} style={styles.muted}>
              {task}
            </Text>
          )}
          {model ? <Text style={styles.muted}>{model}</Text> : null}
          {progress !== undefined && <Text style={styles.muted}>{progress}</Text>}
        </CardFrame>
      </ConversationDisclosureScope>
    );
  },
  ({ run, ...one }, { run: otherRun, ...other }) =>
    shallow(one, other) && isSameChildRun(run, otherRun),
);

/**
 * A call with both a start and an end event counts as one tool, because the ids are collected in a
 * set.
 */
function progressLine(run: SubagentChildRun): string {
  const tools = `${subagentToolCount(run)} 个工具`;
  const { observations, tokens } = subagentUsage(run);
  // Tokens appear once there is a usage report, so a missing report doesn't read as zero. Reports
  // of 100 and then 150 for one observation and 50 for another give two observations and 200
  // tokens.
  return observations > 0 ? `${tools} · ${tokensLabel(tokens)}` : tools;
}
