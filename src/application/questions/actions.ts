import type { AgentQuestionBrokerV1 } from "@/agent/writing/questions/broker";
import { isBlocked, isQuestionBusy } from "@/application/busy-flags";
import type { WorkspaceGate } from "@/application/gate";
import { BUSY, DONE, type Outcome } from "@/application/outcome";
import type { AgentStateLoader } from "@/application/proposals/loader";
import type { StoreAccess } from "@/application/state";
import type { AgentQuestion, AgentQuestionAnswer } from "@/domain/agent/questions/questions";
import {
  type AgentQuestionState,
  answerAgentQuestion,
  cancelAgentQuestion,
} from "@/domain/agent/questions/state";
import { QuillmereError } from "@/domain/core/app-error";

export interface AgentQuestionActions {
  submitAgentQuestionAnswer(
    input: Pick<AgentQuestionAnswer, "questionSetId" | "selections">,
  ): Promise<Outcome>;
  cancelAgentQuestionRequest(
    questionSetId: string,
    reason?: "user-cancelled" | "stopped",
  ): Promise<Outcome>;
}

interface AgentQuestionActionsOptions {
  readonly store: StoreAccess;
  readonly gate: WorkspaceGate;
  readonly loader: AgentStateLoader;
  readonly questions: Pick<AgentQuestionBrokerV1, "answer" | "cancel">;
  now(): string;
}

const NOT_CONFIRMED = {
  answered: "问题回答没有得到有效确认。",
  cancelled: "问题取消没有得到有效确认。",
} as const;

export function createAgentQuestionActions({
  store: { get, set },
  gate,
  loader,
  questions,
  now,
}: AgentQuestionActionsOptions): AgentQuestionActions {
  /** The store's copy changes only once the storage has confirmed the new status. */
  function settle(
    id: string,
    status: keyof typeof NOT_CONFIRMED,
    save: () => Promise<AgentQuestion>,
    settled: (state: AgentQuestionState) => AgentQuestionState,
  ): Promise<Outcome> {
    return gate.whileReviewing("agentQuestionActionIds", id, async () => {
      try {
        const stored = await save();
        if (stored.id !== id || stored.status !== status) {
          throw new QuillmereError("protocol", NOT_CONFIRMED[status]);
        }
        set({ agentQuestionState: settled(get().agentQuestionState) });
        return DONE;
      } catch (failure) {
        const outcome = gate.report(failure);
        await loader.loadConversationState();
        return outcome;
      }
    });
  }

  return {
    async submitAgentQuestionAnswer({ questionSetId, selections }) {
      if (isBlocked(get(), "answer") || isQuestionBusy(get(), questionSetId)) return BUSY;
      const answer = { questionSetId, selections, answeredAt: now() };
      if (!answerAgentQuestion(get().agentQuestionState, answer).ok) {
        return gate.refuse({ code: "protocol", message: "问题回答与当前等待项不匹配。" });
      }
      set({ lastError: null });
      return settle(
        questionSetId,
        "answered",
        () => questions.answer(answer),
        (state) => answerAgentQuestion(state, answer).state,
      );
    },

    async cancelAgentQuestionRequest(id, reason = "user-cancelled") {
      if (reason !== "stopped" && isBlocked(get(), "answer")) return BUSY;
      if (isQuestionBusy(get(), id)) return BUSY;
      if (!cancelAgentQuestion(get().agentQuestionState, id, reason).ok) return BUSY;
      return settle(
        id,
        "cancelled",
        () => questions.cancel(id, reason),
        (state) => cancelAgentQuestion(state, id, reason).state,
      );
    },
  };
}
