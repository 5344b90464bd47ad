import { expect, test } from "vitest";
import type { AgentQuestion, AgentQuestionAnswer } from "@/domain/agent/questions/questions";
import { renderQuestionAnswer } from "./question-answer";
import { AgentQuestionBrokerV1 } from "./question-broker";

const AT = "2026-01-01T00:00:00.000Z";

function question(id = "question_set", runId = "run_1"): AgentQuestion {
  const option = (name: string, label: string) => ({
    id: `option_${name}`,
    publicId: name,
    label,
    description: "",
  });
  const options = [option("sad", "悲剧"), option("open", "开放")];
  return {
    schemaVersion: 1,
    id,
    runId,
    projectId: "book_sea",
    workspaceType: "short",
    questions: [
      { id: "question_end", publicId: "end", prompt: "结局？", multiSelect: true, options },
    ],
    status: "pending",
    createdAt: AT,
    answeredAt: null,
  };
}

function answer(optionIds: readonly string[], text: string | null = null): AgentQuestionAnswer {
  const selections = [{ questionId: "question_end", optionId: null, optionIds, text }];
  return { questionSetId: "question_set", selections, answeredAt: AT };
}

test("a waiter takes only a fitting answer of its own run, and only one", async () => {
  const broker = new AgentQuestionBrokerV1();
  const waiting = broker.wait(question());
  expect(() => broker.wait(question())).toThrow("already waiting");
  expect(broker.answer("run_2", answer(["option_sad"]))).toBe(false);
  expect(broker.answer("run_1", answer(["option_other"]))).toBe(false);
  expect(broker.answer("run_1", answer(["option_sad"]))).toBe(true);
  expect(broker.answer("run_1", answer(["option_open"]))).toBe(false);
  expect(await waiting).toEqual(answer(["option_sad"]));
});

test("a stop or the run's end releases its waiters and no others", async () => {
  const broker = new AgentQuestionBrokerV1();
  const stop = new AbortController();
  const stopped = broker.wait(question("question_a"), stop.signal);
  const ended = broker.wait(question("question_b"));
  void broker.wait(question("question_c", "run_2"));

  stop.abort();
  expect(await stopped).toBeNull();
  expect(await broker.wait(question(), stop.signal)).toBeNull();
  broker.cancelAll("run_1");
  expect(await ended).toBeNull();
  expect(broker.cancel("run_2", "question_c")).toBe(true);
});

test("the model gets the answer under its own ids, or by labels when it gave none", () => {
  const given = answer(["option_open", "option_sad"], "留一盏灯");
  const [heading, ...json] = renderQuestionAnswer(question(), given).split("\n");
  expect(heading).toBe("用户已回答：");
  expect(JSON.parse(json.join(""))).toEqual({
    answers: [{ id: "end", selectedOptionIds: ["open", "sad"], text: "留一盏灯" }],
  });

  const questions = question().questions.map(({ publicId: _, ...item }) => item);
  expect(renderQuestionAnswer({ ...question(), questions }, given)).toBe(
    "结局？：开放、悲剧、留一盏灯",
  );
});
