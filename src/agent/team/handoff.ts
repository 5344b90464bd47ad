import { userTextMessage } from "@/agent/loop/messages";
import type { UserMessage } from "@/agent/transport/messages/message";
import { evenlyCutTexts } from "@/domain/core/text/cut-text";
import type { CapabilityQuery } from "@/domain/models/capabilities";
import { modelWorkingBudget } from "@/domain/models/context-budget";
import type { SubagentHandoff } from "@/domain/teams/subagent-call";

/** Shared between many: half of what a conversation may take by default. */
const HANDOFFS_MAX_LENGTH = 80_000;
const HANDOFF_MIN_LENGTH = 6000;

/** What a child's instructions, tools and task take, about. */
const CHILD_TOKENS = 10_000;
const MIN_ROOM = 1000;

/** Tells a child what the tasks that it depends on have handed over, as far as its model can hold it. */
export function handoffMessage(
  handoffs: readonly SubagentHandoff[],
  model: CapabilityQuery,
): UserMessage {
  const room = modelWorkingBudget(model, Number.POSITIVE_INFINITY) - CHILD_TOKENS;
  const wanted = Math.max(HANDOFFS_MAX_LENGTH, handoffs.length * HANDOFF_MIN_LENGTH);
  const summaries = evenlyCutTexts(
    handoffs.map(({ summary }) => summary),
    Math.max(MIN_ROOM, Math.min(wanted, room)),
  );
  return userTextMessage(
    [
      "【前置任务交接】本任务依赖的前置子任务已经完成，以下是它们的交接摘要，按需参考：",
      ...handoffs.map(({ key, name }, at) => `### ${key}（${name}）\n${summaries[at]}`),
    ].join("\n\n"),
  );
}
