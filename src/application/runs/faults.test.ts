/*
 * Runs a whole app against a scripted model server and makes chosen file operations fail, or lets
 * the author act, at awkward moments of an agent run. The hook of hookedFiles() sees an operation
 * before it takes place, so a test can count it, record its path or break it with failDisk(). The
 * tests then compare the state in memory with the state after a restart, which comes from the
 * disk. A hook stays armed until it is replaced, so tests that need a working disk again reset it
 * first.
 */
import { describe, expect, test } from "vitest";
import { INITIAL_BUSY_FLAGS } from "@/application/busy-flags";
import { pendingAgentQuestionForProject } from "@/domain/agent/questions/state";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import type { AgentProposal } from "@/domain/proposals/proposal";
import type { DeviceFiles } from "@/platform/platform";
import {
  AgentApp,
  askWeather,
  failDisk,
  hookedFiles,
  latch,
  overwrite,
  startAgentApp,
  toolCall,
} from "../../../tests/support/apps/agent";
import { modelConfig } from "../../../tests/support/models/configs";
import type { StreamedReply } from "../../../tests/support/models/server";

/**
 * Compared with toMatchObject, so a busy flag that a run leaves set fails the test while the rest
 * of the state is ignored.
 */
const IDLE = { ...INITIAL_BUSY_FLAGS, phase: "ready" };
/**
 * A run with these options leaves its edit as a waiting proposal, which the test approves, rejects
 * or leaves alone.
 */
const REVIEW = { approvalMode: "request-approval" } as const;

const waitingQuestion = ({ state, open }: AgentApp) =>
  pendingAgentQuestionForProject(state.agentQuestionState, open.projectId)?.question;

/** Answers every question, and stops the run when the answer is refused. */
function answerQuestions(app: AgentApp): void {
  // The subscriber runs at every store change, and answering changes the store as well. The id is
  // noted before the answer is submitted, so one question is answered once.
  const seen = new Set<string>();
  app.store.subscribe(({ activeRunId }) => {
    const question = waitingQuestion(app);
    // A question that outlives its run is not answered here; expectUsable cancels it.
    if (!question || seen.has(question.id) || activeRunId === null) return;
    seen.add(question.id);
    const selections = question.questions.map(({ id }) => ({
      questionId: id,
      optionId: null,
      text: "雪",
    }));
    const answer = { questionSetId: question.id, selections };
    // Not awaited, because the run itself waits for this answer. If the answer is refused, for
    // instance because it could not be stored, the run would wait on, so it is stopped and
    // sendPrompt can resolve.
    void app.state.submitAgentQuestionAnswer(answer).then(({ status }) => {
      if (status !== "done") app.state.stopRun();
    });
  });
}

describe("a run that asks, reads and edits loses nothing and leaves the app usable", () => {
  test("whichever one of its file operations fails", async () => {
    await breakEveryStep("short", "once", () => true);
  }, 300_000);

  test.each(["short", "long"] as const)(
    "wherever the disk fills up (%s)",
    (work) => breakEveryStep(work, "from then on", (method) => method === "writeText"),
    300_000,
  );

  async function breakEveryStep(
    work: WorkspaceType,
    fails: "once" | "from then on",
    isStep: (method: keyof DeviceFiles) => boolean,
  ): Promise<void> {
    const prepared = await startAgentApp({ work });
    const chapter = await prepared.chapter(0);
    await prepared.state.selectWorkspaceDocument(chapter.selection);
    let script: (StreamedReply | string)[] = [];
    // Read when a request arrives, not when the replies are queued. Once the script is used up,
    // the fallback text ends the run.
    const next = () => script.shift() ?? "好。";

    // Each pass breaks one later step, until a pass has fewer steps than the one it was to break.
    // With 12 steps, pass 13 counts 12 and breaks nothing; then broken is 14, 12 >= 13 is false
    // and the loop ends. The initial values only let the first pass in.
    for (let broken = 1, steps = 1; steps >= broken - 1; broken += 1) {
      const { hooks, device } = hookedFiles();
      const disk = prepared.disk.afterPowerCut();
      const app = await new AgentApp(prepared.server, disk, { device }).start();
      script = [askWeather(), ...overwrite(chapter, "新文。"), "写好了。"];
      // One run takes at most the four scripted replies: the question, the two from overwrite and
      // the closing text. The fifth is for the prompt that expectUsable sends.
      app.server.reply(next, next, next, next, next);
      answerQuestions(app);
      app.state.updateDocument("旧文。");
      let at = "no failure";
      steps = 0;
      hooks.before = (method, path) => {
        // Operations that are not steps return before the count goes up. With broken at 3, steps 1
        // and 2 pass and step 3 fails; step 4 fails only in "from then on" mode.
        if (!isStep(method) || ++steps < broken) return;
        if (steps === broken) at = `${broken}. ${method} ${path}`;
        if (steps === broken || fails === "from then on") failDisk();
      };
      await app.state.sendPrompt("写吧");
      // The disk works again from here on, so what follows tests recovery and not the failure
      // itself.
      hooks.before = () => {};
      // A run that broke early leaves replies in the script. Without this, the next prompt would
      // receive them in place of the plain closing text.
      script = [];
      const reply = app.state.conversation.messages[1];
      // Checked only for a single failure: on a disk that stays full, the end of the reply may not
      // have been stored. There is no reply at all when the prompt itself was not accepted.
      if (reply && fails === "once") {
        const { content, status } = reply;
        expect((await app.restart()).reply, at).toMatchObject({ content, status });
      }
      await expectUsable(app, at);
    }
  }

  async function expectUsable(app: AgentApp, at: string): Promise<void> {
    expect(app.state, at).toMatchObject(IDLE);
    // Taken before the next prompt, so that it can be compared with what the restart reads. It is
    // undefined when the first prompt left no messages.
    const firstReply = app.state.conversation.messages[1];
    // Its end could not be stored, so its card is still there.
    const question = waitingQuestion(app);
    if (question) await app.state.cancelAgentQuestionRequest(question.id);

    expect(await app.state.sendPrompt("继续"), at).toMatchObject({ status: "done" });
    expect(app.reply, at).toMatchObject({ status: "complete", content: "好。" });
    const restarted = await app.restart();
    const { conversation } = restarted.state;
    expect(conversation, at).toEqual(app.state.conversation);
    if (firstReply) {
      const { content, status } = firstReply;
      expect(conversation.messages[1], at).toMatchObject({ content, status });
    }
    // Proposals with this text in their message are left out on both sides, so one that only
    // memory or only the disk still holds does not fail the comparison. A proposal without a
    // message is kept.
    const isWhole = ({ statusMessage }: AgentProposal) => !statusMessage?.includes("已撤回");
    expect(restarted.proposals.filter(isWhole), at).toEqual(app.proposals.filter(isWhole));
    expect(waitingQuestion(restarted), at).toBeUndefined();
    // The edit must have happened completely or not at all: the editor and the stored file both
    // hold the new text if the proposal is applied, and the old text otherwise or if there is no
    // proposal.
    const text = app.proposals[0]?.status === "applied" ? "新文。" : "旧文。";
    expect([app.state.document, await app.storedText()], at).toEqual([text, text]);
  }
});

test("a reply that ends while its work is locked is saved once the approval is finished", async () => {
  const { hooks, device } = hookedFiles();
  const app = await startAgentApp({ device });
  const chapter = await app.chapter(1);
  const { opened, open } = latch();
  // The closing text is held back until the latch opens, which the hook does in the middle of
  // applying the edit.
  app.server.reply(...overwrite(chapter, "新文。"), { text: "写好了。", holdUntil: opened });
  hooks.before = (method, _from, to) => {
    if (method !== "move" || !to?.endsWith(".body.md")) return;
    // Disarmed first, so that only this one move fails and later writes go through. failDisk()
    // comes last because it breaks the move.
    hooks.before = () => {};
    app.state.updateDocument("我写的。");
    open();
    failDisk();
  };
  await app.state.sendPrompt("改吧");
  const restarted = await app.restart();
  expect(restarted.reply).toMatchObject({ status: "complete", content: "写好了。" });
  // The typed text belongs to the open chapter and the model's text to the other one; neither may
  // replace the other.
  expect([await app.storedText(), await app.storedText(chapter.selection)]).toEqual([
    "我写的。",
    "新文。",
  ]);
});

test("an edit that could not be staged is applied when the model repeats it", async () => {
  const { hooks, device } = hookedFiles();
  const app = await startAgentApp({ device });
  const chapter = await app.chapter(1);
  app.server.reply(...overwrite(chapter, "旧文。"), "好。");
  await app.state.sendPrompt("写吧");

  const { target } = chapter;
  // The new text contains the original, so a second application would show: once gives "旧文。新文。",
  // twice would give "旧文。新文。新文。".
  const replacements = [{ original_text: "旧文。", new_text: "旧文。新文。" }];
  const edit = toolCall("edit", { ...target, replacements });
  app.server.reply(toolCall("read", target), edit, edit, "好。");
  let isStored = false;
  hooks.before = (method, _from, to = "") => {
    // Stays true once a proposal has been moved into place. The next operation that targets the
    // conversation file then fails, and only that one.
    isStored ||= method === "move" && to.includes("/proposals/proposal_");
    if (!isStored || !to.endsWith("conversation.json")) return;
    hooks.before = () => {};
    failDisk(); // the proposal is stored, but its reply does not name it
  };
  await app.state.sendPrompt("续写");
  expect(app.reply.proposalIds).toHaveLength(1);
  expect(await app.storedText(chapter.selection)).toBe("旧文。新文。");
});

test("choosing a model, typing and leaving the app at every event of a run loses nothing", async () => {
  const app = await startAgentApp();
  await app.state.saveModel(modelConfig("other", { baseUrl: app.server.baseUrl }), "key");
  await app.state.selectModel("test-model");
  app.server.reply(...overwrite(await app.chapter(1), "新文。"), "写好了。");
  const choices: Promise<unknown>[] = [];
  let chosen = "";
  let typed = "";
  app.store.subscribe(({ liveAgentEvents }, before) => {
    // The calls below change the store and so call this listener again. They leave liveAgentEvents
    // as it is, and this check keeps them from recursing.
    if (liveAgentEvents === before.liveAgentEvents) return;
    chosen = chosen === "other" ? "test-model" : "other";
    choices.push(app.state.selectModel(chosen), app.state.flushPending());
    typed += "字";
    app.state.updateDocument(typed);
  });
  await app.state.sendPrompt("改吧");
  await Promise.all([...choices, app.state.flushDocument()]);

  expect(app.state).toMatchObject({ ...IDLE, lastError: null });
  // The run keeps the model it started with, although the selection changes at each event.
  expect(new Set(app.server.requests.map(({ body }) => body?.model)).size).toBe(1);
  const restarted = await app.restart();
  expect(restarted.state.conversation).toEqual(app.state.conversation);
  // The selection made last is the one that is stored, not the one the run used.
  expect(restarted.state.conversation.selectedModelId).toBe(chosen);
  expect(restarted.reply).toMatchObject({ status: "complete", content: "写好了。" });
  expect([restarted.state.document, restarted.proposals[0]?.status]).toEqual([typed, "applied"]);
});

test("an approval that is tapped at any point of a run's end is carried out and shown", async () => {
  // Each pass taps one store change later, counted from the moment the reply is complete and a
  // proposal exists. The loop ends with the pass in which the run makes no such change any more.
  for (let point = 0, wasTapped = true; wasTapped; point += 1) {
    const app = await startAgentApp();
    const chapter = await app.chapter(0);
    await app.state.selectWorkspaceDocument(chapter.selection);
    app.server.reply(...overwrite(chapter, "新文。"), "请审阅。");
    let passed = 0;
    let approval: Promise<unknown> | undefined;
    app.store.subscribe(() => {
      if (app.proposals.length === 0 || app.reply.status !== "complete") return;
      // The count goes on rising after the tap, so the changes that the approval itself causes
      // cannot trigger a second one.
      if (passed++ === point) approval = app.state.approveAgentProposal(app.reservation());
    });
    await app.state.sendPrompt("改吧", REVIEW);
    wasTapped = approval !== undefined;
    if (!wasTapped) break;

    const at = `tapped at ${point}`;
    expect(await approval, at).toMatchObject({ status: "done" });
    expect(app.state, at).toMatchObject({ ...IDLE, document: "新文。", recoveryWarnings: [] });
    expect((await app.restart()).reply, at).toEqual(app.reply);
  }
}, 60_000);

test("a run opens neither settled questions nor other works", async () => {
  const { hooks, device } = hookedFiles();
  const app = await startAgentApp({ work: "long", device });
  const other = app.open.projectId;
  await app.state.createWorkspace({ workspaceType: "short", title: "晴天" });
  answerQuestions(app);
  const [read = "", edit = ""] = overwrite(await app.chapter(0), "新文。");
  // The first two replies serve the first prompt, the other four the second.
  app.server.reply(askWeather(), "好。", askWeather(), read, edit, "好。");
  await app.state.sendPrompt("写吧");
  const [settled = ""] = app.state.agentQuestionState.orderedQuestionIds;

  const paths: string[] = [];
  // Recording starts after the first run, so only the second run and the rejection are measured.
  hooks.before = (_method, path) => paths.push(path);
  await app.state.sendPrompt("再写", REVIEW);
  expect((await app.state.rejectAgentProposal(app.reservation())).status).toBe("done");
  expect(paths.filter((path) => path.includes(settled) || path.includes(other))).toEqual([]);
});

test("only after a kill, a start opens the waiting proposals of other conversations", async () => {
  const { hooks, device } = hookedFiles();
  const app = await startAgentApp({ device });
  app.server.reply(...overwrite(await app.chapter(0), "新文。"), "请审阅。");
  await app.state.sendPrompt("写吧", REVIEW);
  const { proposalId } = app.reservation();
  await app.state.startNewConversation();
  // The reply sends its text and then never ends, so the run is still active when the app is
  // restarted.
  app.server.reply({ text: "好", cut: "hang" });
  const run = app.state.sendPrompt("继续");
  await app.until(({ conversation }) => conversation.messages.at(-1)?.content);

  const startOpensIt = async () => {
    const paths: string[] = [];
    hooks.before = (_method, path) => paths.push(path);
    await app.restart();
    return paths.some((path) => path.includes(proposalId));
  };
  // The first restart finds a run that never ended, as after a kill. The second comes after the
  // run was stopped and had finished saving.
  expect(await startOpensIt()).toBe(true);
  app.state.stopRun();
  await run;
  expect(await startOpensIt()).toBe(false);
});

test("a prompt frees a work that its start failed to read, and waits until it is free", async () => {
  const prepared = await startAgentApp();
  prepared.server.reply(...overwrite(await prepared.chapter(0), "新文。"), "请审阅。");
  await prepared.state.sendPrompt("写吧", REVIEW);
  const { hooks, device } = hookedFiles();
  // Set before the app starts, so the start already fails to read the transactions, and so does
  // the first prompt's attempt to repair this.
  hooks.before = (_method, path) => path.includes("/transactions") && failDisk();
  const disk = prepared.disk.afterPowerCut();
  const app = await new AgentApp(prepared.server, disk, { device }).start();
  expect(await app.state.sendPrompt("继续")).toMatchObject({ status: "failed" });
  // The refused prompt adds nothing to the conversation.
  expect(app.state.conversation).toEqual(prepared.state.conversation);

  hooks.before = () => {};
  app.server.reply("好。");
  expect(await app.state.sendPrompt("继续")).toMatchObject({ status: "done" });
  expect(app.proposals).toEqual(prepared.proposals);
  // Creating another work shows that the repaired one no longer blocks the app.
  const created = await app.state.createWorkspace({ workspaceType: "short", title: "另一篇" });
  expect(created).toMatchObject({ status: "done" });
});
