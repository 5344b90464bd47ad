import { memo } from "react";
import { StyleSheet, Text, View } from "react-native";
import { useConversationDisclosure } from "@/ui/kit/disclosure";
import { MessageMarkdown } from "@/ui/markdown/message-markdown";
import type { ProcessItem } from "@/ui/messages/process/items";
import { isSameItem } from "@/ui/messages/process/same-item";
import type { RetryItem } from "@/ui/messages/process/timeline";
import {
  type ToolGroupItem,
  toolGroupIsRunning,
  toolGroupLabel,
  type WorkGroupItem,
  workGroupActivityLabel,
} from "@/ui/messages/process/work-groups";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { ContextCompactionNotice } from "./compaction-notice";
import { DetailBody } from "./detail";
import { ProcessSummary } from "./summary";
import { ToolProcessRow } from "./tool";

interface AgentProcessItemProps {
  readonly item: ProcessItem | RetryItem | WorkGroupItem | ToolGroupItem;
  /** Whether the item is still being written. */
  readonly streaming: boolean;
  /** Lets a running work group shimmer. */
  readonly animate?: boolean;
}

/** One row of a process. It renders again only when what it shows has changed. */
export const AgentProcessItem = memo(
  function AgentProcessItem({ item, streaming, animate = false }: AgentProcessItemProps) {
    switch (item.type) {
      case "work-group":
        return <WorkGroup item={item} animate={animate} />;
      case "thinking":
        return <ThinkingProcess id={item.id} content={item.content} streaming={streaming} />;
      case "tool":
        return <ToolProcessRow tool={item.tool} />;
      case "tool-group":
        return <ToolProcessGroup id={item.id} tools={item.tools} />;
      case "response":
        return <MessageMarkdown content={item.content} />;
      case "compaction":
        return <ContextCompactionNotice compaction={item.compaction} />;
      case "retry":
        return <RetryNotice content={item.content} />;
    }
  },
  (one, other) =>
    one.streaming === other.streaming &&
    one.animate === other.animate &&
    isSameItem(one.item, other.item),
);

function WorkGroup({ item, animate }: { readonly item: WorkGroupItem; readonly animate: boolean }) {
  const styles = useStyles();
  const { id, running, items } = item;
  const [expanded, setExpanded] = useConversationDisclosure(id);
  return (
    <View>
      <ProcessSummary
        label={workGroupActivityLabel(item)}
        opens="处理步骤"
        expanded={expanded}
        busy={running}
        animate={animate && running}
        onToggle={setExpanded}
      />
      {expanded && (
        <View style={styles.indented}>
          {items.map((inner) => (
            <AgentProcessItem
              key={inner.id}
              item={inner}
              streaming={running && inner === items.at(-1)}
            />
          ))}
        </View>
      )}
    </View>
  );
}

interface ThinkingProcessProps {
  readonly id: string;
  readonly content: string;
  readonly streaming: boolean;
}

function ThinkingProcess({ id, content, streaming }: ThinkingProcessProps) {
  const styles = useStyles();
  const [expanded, setExpanded] = useConversationDisclosure(id);
  return (
    <View>
      <ProcessSummary
        label={streaming ? "思考中" : "思考过程"}
        icon="thinking"
        expanded={expanded}
        busy={streaming}
        onToggle={setExpanded}
      />
      {expanded && (
        <DetailBody>
          <Text selectable style={styles.thinking}>
            {content}
          </Text>
        </DetailBody>
      )}
    </View>
  );
}

function ToolProcessGroup({ id, tools }: Pick<ToolGroupItem, "id" | "tools">) {
  const styles = useStyles();
  const [expanded, setExpanded] = useConversationDisclosure(id);
  return (
    <View>
      <ProcessSummary
        label={toolGroupLabel(tools)}
        opens="工具调用"
        icon="execution"
        expanded={expanded}
        busy={toolGroupIsRunning(tools)}
        onToggle={setExpanded}
      />
      {expanded && (
        <View role="group" aria-label="工具调用列表" style={styles.indented}>
          {tools.map((tool, at) => (
            <ToolProcessRow key={tool.id} tool={tool} divided={at > 0} />
          ))}
        </View>
      )}
    </View>
  );
}

function RetryNotice({ content }: { readonly content: string }) {
  return <Text style={useStyles().retry}>{content}</Text>;
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    indented: { paddingLeft: spacing.md },
    thinking: { fontSize: 13, lineHeight: 21, opacity: 0.78, color: colors.faint },
    retry: { ...typography.caption, paddingVertical: spacing.xxs, color: colors.muted },
  }),
);
