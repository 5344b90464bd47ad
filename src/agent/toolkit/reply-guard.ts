import type { Agent } from "@/agent/loop/agent";
import { isFailedReply, toolCallsOf, userTextMessage } from "@/agent/loop/messages";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { contentText } from "@/agent/transport/messages/system-messages";

export interface ReplyGuard {
  /**
   * "continue": it has asked the model to go on. "cut-off": asking again would be of no use.
   * A model that `hasResult`, as by a tool, may end with an empty reply.
   */
  inspect(reply: AssistantMessage, hasResult?: boolean): "final" | "continue" | "cut-off";
}

export interface ReplyGuardRules {
  readonly cutRecoveries: number;
  readonly afterCutReply: string;
  readonly afterEmptyReply: string;
}

/** In one run, asks the model to go on once after an empty reply, and some times after a cut one. */
export function createReplyGuard(agent: Pick<Agent, "steer">, rules: ReplyGuardRules): ReplyGuard {
  let cutRecoveries = 0;
  let nudgedAfterEmpty = false;
  return {
    inspect(reply, hasResult = false) {
      if (isFailedReply(reply)) return "final";
      if (reply.stopReason === "length") {
        if (cutRecoveries >= rules.cutRecoveries) return "cut-off";
        cutRecoveries += 1;
        agent.steer(userTextMessage(rules.afterCutReply));
        return "continue";
      }
      if (nudgedAfterEmpty || hasResult || !isEmpty(reply)) return "final";
      nudgedAfterEmpty = true;
      agent.steer(userTextMessage(rules.afterEmptyReply));
      return "continue";
    },
  };
}

function isEmpty(reply: AssistantMessage): boolean {
  return toolCallsOf(reply).length === 0 && contentText(reply.content).trim() === "";
}
