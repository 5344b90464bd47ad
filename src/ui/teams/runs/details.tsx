/*
 * Renders the body of an opened child card from its run and status. The run is turned into a task
 * text, an optional variant, process rows and a closing summary, and each part is left out when it
 * has nothing to show. Apart from the open flag of the task preview, no state is held here, so new
 * events show up simply by rendering again. The boxes for the task and the notes are exported for
 * use outside the card body.
 */
import type { ReactNode } from "react";
import { Text, View } from "react-native";
import { AppDisclosure } from "@/ui/kit/controls/app-disclosure";
import { useConversationDisclosure } from "@/ui/kit/disclosure";
import { MessageMarkdown } from "@/ui/markdown/message-markdown";
import type { ProcessItem } from "@/ui/messages/process/items";
import { AgentProcessItem } from "@/ui/messages/process/rows/item";
import type { RetryItem } from "@/ui/messages/process/timeline";
import { foldWorkGroups } from "@/ui/messages/process/work-groups";
import { subagentProcessingItems } from "./child-items";
import {
  type SubagentChildRun,
  type SubagentStatus,
  subagentAssignedTask,
  subagentCandidateVariant,
  subagentSummary,
} from "./child-run";
import { useSubagentCardStyles } from "./styles";

interface SubagentRunDetailsProps {
  readonly run: SubagentChildRun;
  readonly status: SubagentStatus;
}

/**
 * The type argument for `foldWorkGroups`: process items other than thinking and tool steps, along
 * with retries.
 */
type UnfoldedItem = Exclude<ProcessItem, { readonly type: "thinking" | "tool" }> | RetryItem;

/** What an opened card shows: the child's task, its process and what it handed back. */
export function SubagentRunDetails({ run, status }: SubagentRunDetailsProps) {
  const styles = useSubagentCardStyles();
  // Queued and ended runs both count as not streaming, which makes `subagentProcessingItems` show
  // an unfinished tool call as stopped.
  const streaming = status === "running";
  // Undefined when the call's arguments hold no readable task; the preview is then left out.
  const task = subagentAssignedTask(run);
  const variant = subagentCandidateVariant(run);
  const steps = subagentProcessingItems(run.events, streaming);
  const items = foldWorkGroups<UnfoldedItem>(steps, streaming);
  // An empty string means that nothing was handed back. With no rows either, a line of text fills
  // the body, except for a queued card. A summary is titled as a handover only for "completed";
  // the other statuses call it a closing note, and "failed" also tints the box.
  const summary = subagentSummary(run);
  return (
    <View role="group" aria-label="子智能体执行过程" style={styles.details}>
      {task !== undefined && <SubagentTaskPreview task={task} />}
      {variant !== undefined && (
        <NoteBox title="本份侧重">
          <NoteText text={variant} />
        </NoteBox>
      )}
      {items.length === 0 && summary === "" && status !== "queued" && (
        <Text style={styles.muted}>{streaming ? "正在接收执行事件…" : "暂无执行详情"}</Text>
      )}
      {items.map((item) => (
        <AgentProcessItem key={item.id} item={item} streaming={streaming} />
      ))}
      {summary !== "" && (
        <NoteBox
          title={status === "completed" ? "交接摘要" : "结束说明"}
          failed={status === "failed"}
        >
          <MessageMarkdown content={summary} />
        </NoteBox>
      )}
    </View>
  );
}

export function SubagentTaskPreview({ task }: { readonly task: string }) {
  const styles = useSubagentCardStyles();
  // The flag has the same name for each card, so keeping cards apart rests on the scope around
  // them, not on this name.
  const [expanded, setExpanded] = useConversationDisclosure("assigned-task");
  // Names what a press will do, not the present state. Folded text is cut at three lines, and an
  // undefined `numberOfLines` lifts the limit.
  const action = expanded ? "收起" : "展开";
  return (
    <View style={styles.box}>
      <AppDisclosure
        expanded={expanded}
        accessibilityLabel={`${action}主智能体下发的任务`}
        onPress={() => setExpanded(!expanded)}
      >
        <Text style={styles.muted}>{`主智能体下发的任务 · ${action}`}</Text>
      </AppDisclosure>
      <Text
        selectable
        numberOfLines={expanded ? undefined : 3}
        style={[styles.boxText, styles.taskText]}
      >
        {task}
      </Text>
    </View>
  );
}

interface NoteBoxProps {
  readonly title: string;
  readonly failed?: boolean;
  readonly children: ReactNode;
}

/**
 * The failed style stands last in the array so that its background replaces the one from `box`.
 */
export function NoteBox({ title, failed = false, children }: NoteBoxProps) {
  const styles = useSubagentCardStyles();
  return (
    <View style={[styles.box, styles.noteBox, failed && styles.failed]}>
      <Text style={styles.boxTitle}>{title}</Text>
      {children}
    </View>
  );
}

/**
 * Shows the text as it is, without Markdown, unlike the summary in the card body.
 */
export function NoteText({ text }: { readonly text: string }) {
  const styles = useSubagentCardStyles();
  return (
    <Text selectable style={styles.boxText}>
      {text}
    </Text>
  );
}
