import { expect, test } from "vitest";
import { pendingAgentQuestionForProject } from "@/domain/agent/questions/state";
import { type AgentApp, askWeather, startAgentApp } from "../../../tests/support/apps/agent";

const waiting = (app: AgentApp) =>
  pendingAgentQuestionForProject(app.state.agentQuestionState, app.open.projectId)?.question;
const requestsOf = (app: AgentApp) => Object.values(app.state.agentQuestionState.requestsById);

/** A run that waits for the author, and the answer "雨". */
async function asked(work: "short" | "long" = "short") {
  const app = await startAgentApp({ work });
  app.server.reply(askWeather(), "好。");
  const run = app.state.sendPrompt("写吧");
  await app.until(() => waiting(app));
  const { id: questionSetId = "", questions = [] } = waiting(app) ?? {};
  const selections = questions.map(({ id, options }) => ({
    questionId: id,
    optionId: options[1]?.id ?? null,
    text: null,
  }));
  return { app, run, answer: { questionSetId, selections } };
}

test.each(["short", "long"] as const)("an answer reaches the model once (%s)", async (work) => {
  const { app, run, answer } = await asked(work);
  const { submitAgentQuestionAnswer: submit } = app.state;
  expect(await submit({ ...answer, selections: [] })).toMatchObject({
    error: { message: "问题回答与当前等待项不匹配。" },
  });
  const outcomes = await Promise.all([submit(answer), submit(answer)]);
  expect(outcomes.map(({ status }) => status)).toEqual(["done", "busy"]);
  await run;
  expect(app.toolResults()).toEqual([expect.stringContaining("rain")]);
  expect(requestsOf(app)).toMatchObject([{ question: { status: "answered" } }]);
  expect(waiting(await app.restart())).toBeUndefined();
});

test("a stop cancels the waiting question, and the next prompt runs at once", async () => {
  const { app, run } = await asked();
  app.state.stopRun();
  await run;
  expect(requestsOf(app)).toMatchObject([{ cancellationReason: "stopped" }]);
  expect([app.reply.status, app.state.lastError]).toEqual(["cancelled", null]);
  await app.state.sendPrompt("继续");
  expect(app.reply.content).toBe("好。");
});

test("an answer to a run that is gone says so, and cancels the question", async () => {
  const { app, run, answer } = await asked();
  const restarted = await app.restart();
  expect(await restarted.state.submitAgentQuestionAnswer(answer)).toMatchObject({
    error: { message: "该问题对应的运行已结束。" },
  });
  expect(restarted.state.lastError?.message).toBe("该问题对应的运行已结束。");
  for (const shown of [restarted, await restarted.restart()]) {
    expect(requestsOf(shown)).toMatchObject([{ question: { status: "cancelled" } }]);
  }
  app.state.stopRun();
  await run;
});
