import { AgentQuestionBrokerV1 } from "@/agent/writing/questions/broker";
import type { AgentQuestion } from "@/domain/agent/questions/questions";
import { required } from "../required";

/** A broker whose store only remembers what was asked. */
export function memoryQuestions(): AgentQuestionBrokerV1 {
  const asked = new Map<string, AgentQuestion>();
  const find = async (id: string) => required(asked.get(id));
  return new AgentQuestionBrokerV1({
    async stageQuestion(question) {
      asked.set(question.id, question);
      return question;
    },
    answerQuestion: ({ questionSetId }) => find(questionSetId),
    cancelQuestion: find,
  });
}
