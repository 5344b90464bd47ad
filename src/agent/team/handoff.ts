import { userTextMessage } from "@/agent/loop/messages";
import type { UserMessage } from "@/agent/transport/messages/message";
import { textStart } from "@/domain/core/text/cut-text";
import type { SubagentHandoff } from "@/domain/teams/subagent-call";

const HANDOFF_SUMMARY_MAX_LENGTH = 6000;

/** Tells a child what the tasks that it depends on have handed over. */
export function handoffMessage(handoffs: readonly SubagentHandoff[]): UserMessage {
  return userTextMessage(
    [
      "【前置任务交接】本任务依赖的前置子任务已经完成，以下是它们的交接摘要，按需参考：",
      ...handoffs.map(
        ({ key, name, summary }) =>
          `### ${key}（${name}）\n${textStart(summary, HANDOFF_SUMMARY_MAX_LENGTH)}`,
      ),
    ].join("\n\n"),
  );
}
