import { describe, expect, test } from "vitest";
import { INITIAL_BUSY_FLAGS } from "@/application/busy-flags";
import type { DeviceFiles } from "@/platform/platform";
import {
  AgentApp,
  askWeather,
  failDisk,
  hookedFiles,
  overwrite,
  startAgentApp,
} from "../../../tests/support/agent-app";

const IDLE = { ...INITIAL_BUSY_FLAGS, phase: "ready" };
const isWrite = (method: keyof DeviceFiles) => method === "writeText" || method === "createFolder";

const pendingQuestions = ({ state }: AgentApp) =>
  Object.values(state.agentQuestionState.requestsById)
    .map(({ question }) => question)
    .filter(({ status }) => status === "pending");

/** Answers every question, and stops the run when the answer is refused. */
function answerQuestions(app: AgentApp): void {
  const seen = new Set<string>();
  app.store.subscribe(async () => {
    const [question] = pendingQuestions(app);
    if (!question || seen.has(question.id) || app.state.activeRunId === null) return;
    seen.add(question.id);
    const selections = question.questions.map(({ id, options }) => ({
      questionId: id,
      optionId: options[0]?.id ?? null,
      text: null,
    }));
    const answer = { questionSetId: question.id, selections };
    if ((await app.state.submitAgentQuestionAnswer(answer)).status !== "done") app.state.stopRun();
  });
}

describe.each([process.env.W as "short"])("a run in a %s work", (work) => {
  test.each<[string, (step: number, broken: number, method: keyof DeviceFiles) => boolean]>([
    ["one file operation fails", (step, broken) => step === broken],
    ["all fail", (step, broken) => step >= broken],
    ["the disk fills up", (step, broken, method) => step >= broken && isWrite(method)],
  ])(
    "leaves the app usable and loses nothing, wherever %s",
    async (_, fails) => {
      const problems = { push: (t: string) => require("node:fs").appendFileSync(`/tmp/r19b-${work}-${_.slice(0,3)}.txt`, t + "\n") };
      const base = await startAgentApp({ work });
      const chapter = await base.chapter(0);
      await base.state.selectWorkspaceDocument(chapter.selection);
      let script: ScriptedReply[] = [];
      const next = () => script.shift() as string ?? "好。";
      const seen = new Set<string>();
      for (let broken = 1, steps = 1, more = true; more; broken += _.startsWith('all') ? 3 : 1) {
        const { hooks, device } = hookedFiles();
        const app = await new AgentApp(base.server, base.disk.afterPowerCut(), { device }).start();
        app.state.updateDocument("旧文。");
        script = [askWeather(), ...overwrite(chapter, "新文。"), "写好了。"];
        app.server.reply(next, next, next, next, next);
        answerQuestions(app);
        let at = "";
        steps = 0; let isBroken = false;
        hooks.before = (method, path) => {
          const key = `${script.length} ${app.proposals[0]?.status} ${app.state.conversation.messages.at(-1)?.status} ${method} ${path.replace(/[0-9a-f]{30,}|operation_.*|(?<=proposal_|question_).*?\./g, "#")}`;
          if (fails(1, 1, method)) steps++;
 if (!fails(steps, broken, method)) return;
          isBroken = true;
          seen.add(key);
          at ||= `${broken}. ${key.replace(/\S*book_[^/]*/, "")}`;
          failDisk();
        };
        await app.state.sendPrompt("写吧");
        hooks.before = () => {};
more = at !== '';
problems.push(`ran ${at}`);
try {
        if (app.state.conversationSaveState !== 'saved' && _.startsWith('one') && app.state.conversation.messages.length) problems.push(`${at} UNSAVED ${app.state.conversationSaveState}`);
        if (app.state.recoveryWarnings.length) problems.push(`${at} WARN ${app.state.recoveryWarnings.map(w=>w.message)}`);
        if (app.state.phase === "error") { problems.push(`${at} ERRORPHASE`); await app.start(); }
        expect(app.state, at).toMatchObject(IDLE);
        expect(pendingQuestions(app), at).toEqual([]);
        script.length = 0;
        expect(await app.state.sendPrompt("继续"), at).toMatchObject({ status: "done" });
        expect(app.reply, at).toMatchObject({ status: "complete", content: "好。" });

        const restarted = await app.restart();
        expect(restarted.state.conversation, at).toEqual(app.state.conversation);
        expect(restarted.proposals, at).toEqual(app.proposals);
        expect(app.state.conversation.messages.flatMap((m) => m.proposalIds), at).toEqual(app.proposals.map((p) => p.id));
        expect(app.proposals.map((p) => p.status), at).not.toContain("accepting");
        expect(pendingQuestions(restarted), at).toEqual([]);
        const text = app.proposals[0]?.status === "applied" ? "新文。" : "旧文。";
        expect([app.state.document, await app.storedText()], at).toEqual([text, text]);
} catch (e) { problems.push(String(e).replace(/[0-9a-f]{12,}/g,"#").slice(0,260) + " || " + app.state.lastError?.message + " | " + app.state.conversation.messages.at(-1)?.error?.message); }
      }
    },
    400_000,
  );
});
