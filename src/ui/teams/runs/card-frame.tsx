/*
 * Provides the common look of the run cards: a heading that toggles the details below it, and the
 * small chips that go into such headings. The frame doesn't own its open flag but gets it from the
 * conversation's disclosure hook. Callers pass the heading lines and the details as nodes, while
 * the status drives the running look of the frame and, in the badge, the icon and its color.
 */
import type { ReactNode } from "react";
import { Text, View } from "react-native";
import { AppDisclosure } from "@/ui/kit/controls/app-disclosure";
import { AppIcon, type IconName } from "@/ui/kit/controls/app-icon";
import { useConversationDisclosure } from "@/ui/kit/disclosure";
import { toggleLabel } from "@/ui/messages/process/rows/summary";
import { useTheme } from "@/ui/theme/provider";
import type { SubagentStatus } from "./child-run";
import { SUBAGENT_STATUS_ICONS, subagentStatusColor } from "./labels";
import { useSubagentCardStyles } from "./styles";

interface CardFrameProps {
  readonly icon: IconName;
  readonly status: SubagentStatus;
  /**
   * Its style comes after the running one in the array, so it wins where both set the same
   * property.
   */
  readonly adopted?: boolean;
  /** For screen readers: the heading, and what it opens. */
  readonly label: string;
  readonly opens: string;
  /** Mounted only while the card is open. */
  readonly details: ReactNode;
  /** The lines of the heading. */
  readonly children: ReactNode;
}

/** The collapsible card of a child run or a draw. */
export function CardFrame(props: CardFrameProps) {
  const { colors } = useTheme();
  const styles = useSubagentCardStyles();
  // The key is the same for each card, so the ConversationDisclosureScope around a card has to
  // tell it apart from the others.
  const [expanded, setExpanded] = useConversationDisclosure("card");
  const isRunning = props.status === "running";
  return (
    <View
      style={[styles.card, isRunning && styles.runningCard, props.adopted && styles.adoptedCard]}
    >
      <AppDisclosure
        expanded={expanded}
        busy={isRunning}
        accessibilityLabel={toggleLabel(props.label, expanded, props.opens)}
        onPress={() => setExpanded(!expanded)}
      >
        <View style={styles.heading}>
          <View style={styles.avatar}>
            <AppIcon name={props.icon} size={14} color={colors.primary} />
          </View>
          <View style={styles.lines}>{props.children}</View>
        </View>
      </AppDisclosure>
      {expanded && props.details}
    </View>
  );
}

interface StatusBadgeProps {
  readonly status: SubagentStatus;
  readonly label: string;
}

export function StatusBadge({ status, label }: StatusBadgeProps) {
  const { colors } = useTheme();
  const styles = useSubagentCardStyles();
  // These three statuses double as style names, so the styles are indexed by status for them
  // alone; a queued badge keeps the plain chip. The constant also narrows the type of status,
  // which holds only as long as status isn't reassigned.
  const isTinted = status === "running" || status === "completed" || status === "failed";
  const color = subagentStatusColor(status, colors);
  return (
    <View style={[styles.chip, isTinted && styles[status]]}>
      <AppIcon name={SUBAGENT_STATUS_ICONS[status]} size={11} color={color} />
      <Text style={[styles.chipText, status === "failed" && styles.dangerText]}>{label}</Text>
    </View>
  );
}

/**
 * An adopted chip borrows the tint of a completed status, so a change to that style shows in both.
 */
export function Chip({ label, adopted }: { readonly label: string; readonly adopted?: boolean }) {
  const styles = useSubagentCardStyles();
  return (
    <View style={[styles.chip, adopted && styles.completed]}>
      <Text style={[styles.chipText, adopted && styles.successText]}>{label}</Text>
    </View>
  );
}
