import { userTextMessage } from "@/agent/loop/messages";
import type { UserMessage } from "@/agent/transport/messages/message";
import { cutText } from "@/domain/core/text/cut-text";
import type { SubagentHandoff } from "@/domain/teams/subagent-call";

/** Shared between many: half of what a conversation may take by default. */
const HANDOFFS_MAX_LENGTH = 80_000;
const HANDOFF_MIN_LENGTH = 6000;

/** Tells a child what the tasks that it depends on have handed over. */
export function handoffMessage(handoffs: readonly SubagentHandoff[]): UserMessage {
  const share = Math.max(HANDOFF_MIN_LENGTH, Math.floor(HANDOFFS_MAX_LENGTH / handoffs.length));
  return userTextMessage(
    [
      "【前置任务交接】本任务依赖的前置子任务已经完成，以下是它们的交接摘要，按需参考：",
      ...handoffs.map(
        ({ key, name, summary }) => `### ${key}（${name}）\n${cutText(summary, share)}`,
      ),
    ].join("\n\n"),
  );
}
