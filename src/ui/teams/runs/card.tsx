/*
 * Renders the tasks of one subagent call as a list of cards under an optional summary line. The
 * run and the parent's status are first turned into entries; a draw entry becomes a group card and
 * any other a child card.
 */
import { Text, View } from "react-native";
import { ConversationDisclosureScope } from "@/ui/kit/disclosure";
import type { SubagentRun } from "@/ui/messages/process/subagent-runs";
import { SubagentDrawGroupCard } from "@/ui/teams/draws/group-card";
import { SubagentChildCard } from "./child-card";
import type { ParentStatus } from "./child-run";
import { buildDelegation } from "./delegation";
import { waitingLabel } from "./labels";
import { useSubagentCardStyles } from "./styles";

interface SubagentRunCardProps {
  readonly run: SubagentRun;
  readonly parentStatus: ParentStatus;
}

/** The block of one `spawn_subagent` call: a card for each of its tasks. */
export function SubagentRunCard({ run, parentStatus }: SubagentRunCardProps) {
  const styles = useSubagentCardStyles();
  // Each child entry arrives with its status settled, while the draw card still gets the parent's
  // status. Without a summary the group loses its accessible label along with the line.
  const { entries, summary } = buildDelegation(run, parentStatus);
  // The call's id names the outer scope. Within it, an entry's key serves a child card both as
  // React key and as scope, so keys must be unique within the call and stable between renders.
  return (
    <ConversationDisclosureScope id={`subagent:${run.parentToolCallId}`}>
      <View role="group" aria-label={summary && "子任务执行记录"} style={styles.list}>
        {summary !== undefined && (
          <Text accessibilityRole="summary" style={styles.summary}>
            {summary}
          </Text>
        )}
        {entries.map((entry) =>
          entry.kind === "draw" ? (
            <SubagentDrawGroupCard key={entry.key} entry={entry} parentStatus={parentStatus} />
          ) : (
            <SubagentChildCard
              key={entry.key}
              scope={entry.key}
              run={entry.run}
              status={entry.status}
              keyLabel={entry.batchTask?.key}
              waiting={waitingLabel(entry.waitingFor)}
              drawCount={entry.drawCount}
              showTask={entry.run.shared === true}
            />
          ),
        )}
      </View>
    </ConversationDisclosureScope>
  );
}
