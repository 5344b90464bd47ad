import { expect, test } from "vitest";
import { renderQuestionAnswer } from "@/agent/writing/tools/question";
import type { AgentQuestion, AgentQuestionAnswer } from "@/domain/agent/questions/questions";
import { memoryQuestions } from "../../../../tests/support/agent/questions";

const AT = "2026-01-01T00:00:00.000Z";

function question(id = "question_set"): AgentQuestion {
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
    runId: "run_1",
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

test("an answer given the moment a question is shown reaches who asked, and only one does", async () => {
  const broker = memoryQuestions();
  const { signal } = new AbortController();
  const given = answer(["option_sad"]);
  const taken: Promise<AgentQuestion>[] = [];
  const received = broker.ask(question(), signal, () => taken.push(broker.answer(given)));
  expect(await received).toEqual(given);
  expect(await Promise.all(taken)).toEqual([question()]);
  await expect(broker.answer(given)).rejects.toThrow("该问题对应的运行已结束。");
});

test("a cancellation or a stop releases its own questions and no others", async () => {
  const broker = memoryQuestions();
  const [first, second] = [new AbortController(), new AbortController()];
  const shown: string[] = [];
  const ask = (id: string, { signal }: AbortController) =>
    broker.ask(question(id), signal, (asked) => shown.push(asked.id));
  const [cancelled, stopped, open] = [
    ask("a", first),
    ask("b", first),
    ask("question_set", second),
  ];
  await expect.poll(() => shown).toHaveLength(3);

  await broker.cancel("a", "user-cancelled");
  first.abort();
  expect([await cancelled, await stopped]).toEqual([null, null]);
  await expect(ask("c", first)).rejects.toThrow("当前运行已停止。");
  await broker.answer(answer(["option_open"]));
  expect(await open).toEqual(answer(["option_open"]));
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
