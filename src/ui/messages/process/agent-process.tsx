import { memo, useEffect, useState } from "react";
import { Pressable, StyleSheet, Text, View } from "react-native";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { TouchMargin } from "@/ui/kit/controls/touch-margin";
import { ConversationDisclosureScope, useConversationDisclosure } from "@/ui/kit/disclosure";
import type { ConversationApproval } from "@/ui/messages/changes/approval";
import { SubagentRunCard } from "@/ui/teams/runs/card";
import { control, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { agentProcessSource, type ProcessEvent } from "./events";
import { hasProcessingDisclosure } from "./items";
import { AgentProcessItem } from "./rows/item";
import { PRESSED, TOUCH_MARGIN, toggleLabel } from "./rows/summary";
import { isSameItem } from "./same-item";
import { processingLabel } from "./status-line";
import { conversationTimeline, type TimelineItem } from "./timeline";

interface AgentProcessProps {
  readonly message: ChatMessage;
  /** The live events of the message's run. */
  readonly events?: readonly ProcessEvent[] | undefined;
  readonly approvals?: readonly ConversationApproval[] | undefined;
}

/** With the stored and the live events merged. */
type ProcessProps = AgentProcessProps & { readonly events: readonly ProcessEvent[] };

/** How the agent reached its reply: open while it streams, folded into one line afterwards. */
export function AgentProcess({ message, events: live, approvals }: AgentProcessProps) {
  const events = agentProcessSource(message.agentEvents, live);
  return (
    <ConversationDisclosureScope id={`process:${message.id}`}>
      {message.status === "streaming" ? (
        <View role="group" aria-label="运行过程">
          <LiveStatusLine message={message} events={events} />
          <AgentProcessDetails message={message} events={events} approvals={approvals} />
        </View>
      ) : (
        <FinishedProcess message={message} events={events} />
      )}
    </ConversationDisclosureScope>
  );
}

/** A component of its own, so that the clock renders nothing else. */
function LiveStatusLine({ message, events }: ProcessProps) {
  const styles = useStyles();
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const clock = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(clock);
  }, []);
  return (
    <View style={styles.header}>
      <Text style={styles.label}>{processingLabel(message, events, now)}</Text>
    </View>
  );
}

function FinishedProcess({ message, events }: ProcessProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  const [expanded, setExpanded] = useConversationDisclosure("history");
  const hasRetried = events.some(({ type }) => type === "retry-scheduled");
  if (!hasRetried && !hasProcessingDisclosure(message, events)) return null;
  const label = processingLabel(message, events, 0);
  return (
    <View>
      <Pressable
        role="button"
        aria-label={toggleLabel(label, expanded, "运行过程")}
        aria-expanded={expanded}
        hitSlop={TOUCH_MARGIN}
        onPress={() => setExpanded(!expanded)}
        style={({ pressed }) => [styles.header, expanded && styles.ruled, pressed && PRESSED]}
      >
        <TouchMargin by={TOUCH_MARGIN} />
        <Text style={styles.label}>{label}</Text>
        <AppIcon name={expanded ? "chevron-up" : "chevron-down"} size={13} color={colors.faint} />
      </Pressable>
      {expanded && <AgentProcessDetails message={message} events={events} />}
    </View>
  );
}

function AgentProcessDetails({ message, events, approvals }: ProcessProps) {
  const styles = useStyles();
  const items = conversationTimeline(message, events, approvals);
  return (
    <View style={styles.timeline}>
      {items.map((item) => (
        <TimelineRow key={item.id} item={item} status={message.status} />
      ))}
    </View>
  );
}

interface TimelineRowProps {
  readonly item: TimelineItem;
  readonly status: ChatMessage["status"];
}

const TimelineRow = memo(
  function TimelineRow({ item, status }: TimelineRowProps) {
    if (item.type === "approval") {
      return (
        <ConversationDisclosureScope absolute id={item.id}>
          {item.approval.render()}
        </ConversationDisclosureScope>
      );
    }
    if (item.type === "subagent") return <SubagentRunCard run={item.run} parentStatus={status} />;
    // Only the last item of a streaming reply can be running, so nothing else shimmers.
    return <AgentProcessItem item={item} streaming={false} animate />;
  },
  (one, other) => one.status === other.status && isSameItem(one.item, other.item),
);

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    header: {
      minHeight: control.compactHeight,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.xxs,
    },
    ruled: {
      marginBottom: spacing.xxs,
      borderBottomWidth: StyleSheet.hairlineWidth,
      borderBottomColor: colors.borderSoft,
    },
    label: { ...typography.caption, flexShrink: 1, color: colors.faint },
    timeline: { gap: spacing.xxs },
  }),
);
