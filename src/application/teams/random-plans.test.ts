/*
 * Runs random plans against a model that fails, hangs, stops the run or answers at random, and
 * checks that the run still ends in a consistent state. A seeded Dice builds the plan and decides
 * the replies; UnreliableModel answers the children, answerAtRandom the draw questions, and
 * watchCall keeps what the call settled. These must be in place before delegate starts, because
 * they replace setTimeout and runSubagentCall or subscribe to the store. Afterwards expectTokens
 * compares the recorded usage with what the model served, and expectOutcomes checks the tasks
 * against their dependencies.
 */
import { getEventListeners, setMaxListeners } from "node:events";
import { afterEach, expect, test, vi } from "vitest";
import { DEFAULT_SUBAGENT_TIMEOUT_MS } from "@/agent/team/child-run";
import * as spawnCall from "@/agent/team/spawn/call";
import type { SettledSubagentTask } from "@/agent/team/spawn/scheduler";
import { pendingAgentQuestionForProject } from "@/domain/agent/questions/state";
import type { AgentProcessEvent } from "@/domain/conversation/replies/process-record";
import { type AgentApp, toolCall } from "../../../tests/support/apps/agent";
import {
  type ChildReply,
  type ChildRequest,
  delegate,
  member,
  replyEvents,
  startTeamApp,
} from "../../../tests/support/apps/team";
import { required } from "../../../tests/support/required";
import { Dice } from "../../../tests/support/walk/dice";

// QUILLMERE_PLANS=500 runs the long version. A seed fixes the plan; the network orders its replies.
const SEEDS = Array.from({ length: Number(process.env.QUILLMERE_PLANS ?? 20) }, (_, at) => at + 1);

const drawer = (selection: string) =>
  member(selection, { agentMode: "pure-read", draw: { enabled: true, count: 3, selection } });
const MEMBERS = [member("writer"), drawer("auto"), drawer("manual")];
const MEMBER_IDS = ["writer", "writer", "writer", "auto", "manual"];

/** The main agent's replies have 15 tokens, so the thousands count the children's. */
const CHILD_TOKENS = 1000;
/**
 * 999 and 1 make the round 1000 that expectTokens divides by.
 */
const usage = { input: CHILD_TOKENS - 1, output: 1 };

// Each plan spies on setTimeout again, and must find the real one and not the spy of the plan
// before.
afterEach(() => void vi.restoreAllMocks());

test.each(SEEDS)("random plan %i ends whole, whatever fails", async (seed) => {
  const dice = new Dice(seed);
  const app = await startTeamApp(MEMBERS, { parallel: dice.chance(70) });
  const tasks = randomPlan(dice);
  // -1 never equals the request count, which starts at 0, so about seven plans in ten have no
  // stop.
  const model = new UnreliableModel(app, dice, dice.chance(30) ? dice.below(12) : -1);
  answerAtRandom(app, dice);
  const call = watchCall();

  const result = await delegate(app, tasks, (request) => model.answer(request));
  await Promise.all(app.server.requests.map(({ closed }) => closed));
  expect(app.state.activeRunId).toBe(null);
  expect(pendingQuestion(app)).toBeUndefined();
  expect(app.reply.status).toBe(model.hasStopped ? "cancelled" : "complete");
  expect((await app.restart()).reply).toEqual(app.reply);
  await expectTokens(app, model);
  // The listeners that children and draws put on the run's signal must all be gone.
  expect(getEventListeners(required(call.signal), "abort")).toEqual([]);
  expectOutcomes(tasks, call.settled, call.events, model.hasStopped);
  if (model.hasStopped) return;
  expectOutcomes(tasks, call.settled, app.reply.agentEvents ?? [], false);
  // Two tasks is the smallest plan, so the report has a heading per task, in the order of the
  // plan.
  expect(result?.match(/(?<=^【)k\d+/gm)).toEqual(tasks.map(({ key }) => key));
});

/** After a stop, the outcomes reach neither the model nor the conversation: only the call has them. */
function watchCall() {
  // Taken before the spy is set, so that the replacement reaches the real function and not itself.
  const { runSubagentCall } = spawnCall;
  const call = {
    signal: undefined as AbortSignal | undefined,
    events: [] as AgentProcessEvent[],
    settled: [] as readonly SettledSubagentTask[],
  };
  vi.spyOn(spawnCall, "runSubagentCall").mockImplementation(async (context, tasks) => {
    const { signal, options } = context;
    call.signal = signal;
    // Node suspects a leak from 11 listeners on, but ten children and five draws may listen.
    setMaxListeners(15, signal);
    const process: typeof options.process = (event, ...rest) => {
      call.events.push(event);
      options.process(event, ...rest);
    };
    call.settled = await runSubagentCall({ ...context, options: { ...options, process } }, tasks);
    return call.settled;
  });
  return call;
}

/** Without cycles, but a task may depend on one that stands after it. */
function randomPlan(dice: Dice) {
  const keys = Array.from({ length: 2 + dice.below(10) }, (_, at) => `k${at}`);
  // A key may depend only on keys with a lower number, with a chance of 20 percent each, which
  // rules out cycles.
  const tasks = keys.map((key, at) => ({
    key,
    subagent_id: required(dice.pick(MEMBER_IDS)),
    task: key,
    depends_on: keys.slice(0, at).filter(() => dice.chance(20)),
  }));
  // Draws tasks at random until none is left: there are as many keys as tasks, and splice gives an
  // array of one that flatMap unpacks.
  return keys.flatMap(() => tasks.splice(dice.below(tasks.length), 1));
}

class UnreliableModel {
  hasStopped = false;
  hasTimedOut = false;
  servedTokens = 0;
  private requestCount = 0;
  /**
   * Keys that have had their one passing failure. Only a first retry's delay is shortened, so a
   * second such failure could wait at full length.
   */
  private readonly retried = new Set<string>();
  /** In the order in which the children started. */
  private readonly deadlines: (() => void)[] = [];

  constructor(
    private readonly app: AgentApp,
    private readonly dice: Dice,
    private readonly stopAtRequest: number,
  ) {
    const realSetTimeout = setTimeout;
    vi.spyOn(globalThis, "setTimeout").mockImplementation((callback, delay = 0, ...rest) => {
      // The callback is kept and the timer set as usual, so hangUntilDeadline can end a child
      // without the real wait.
      if (delay === DEFAULT_SUBAGENT_TIMEOUT_MS) this.deadlines.push(() => callback());
      const isFirstRetry = delay >= 1600 && delay <= 2400;
      return realSetTimeout(callback, isFirstRetry ? 1 : delay, ...rest);
    });
  }

  answer(request: ChildRequest): ChildReply {
    const { dice } = this;
    // Counts before the dice are thrown, so failed and hanging requests count as well. The request
    // that stops the run still gets a reply.
    if (this.requestCount++ === this.stopAtRequest) {
      this.hasStopped = true;
      this.app.state.stopRun();
    }
    const key = /k\d+/.exec(request.task)?.[0] ?? "";
    if (dice.chance(7)) return { status: 400 };
    if (dice.chance(6)) return this.hangUntilDeadline(key);
    if (dice.chance(15) && !this.retried.has(key)) {
      this.retried.add(key);
      return dice.chance(50) ? { status: 503 } : { text: "断", cut: "drop" };
    }
    // The replies above carry no usage and those below all do, so the sum grows by exactly what is
    // sent.
    this.servedTokens += CHILD_TOKENS;
    if (dice.chance(10)) return { text: "半", finishReason: "length", usage };
    if (dice.chance(10)) return { usage };
    if (dice.chance(request.isEvaluator ? 30 : 65)) return { text: "好了", thinking: "想", usage };
    const call = request.isEvaluator
      ? toolCall("select_candidate", { candidate: 1 + dice.below(3), reason: "好" })
      : toolCall("create", { kind: "draft_section", meta: { title: `节${this.requestCount}` } });
    return { ...call, usage };
  }

  private hangUntilDeadline(key: string): ChildReply {
    this.hasTimedOut = true;
    // The nth start belongs to the nth deadline. Candidates of one draw share their key, so the
    // deadline is called for all of them that have started.
    const started = replyEvents(this.app, "subagent").filter((e) => e.activity.type === "started");
    started.forEach(({ batchTask }, at) => {
      if (batchTask?.key === key) setImmediate(required(this.deadlines[at]));
    });
    return { text: "写着", cut: "hang" };
  }
}

function pendingQuestion(app: AgentApp) {
  return pendingAgentQuestionForProject(app.state.agentQuestionState, app.open.projectId)?.question;
}

function answerAtRandom(app: AgentApp, dice: Dice): void {
  const seen = new Set<string>();
  app.store.subscribe(({ submitAgentQuestionAnswer, cancelAgentQuestionRequest }) => {
    const question = pendingQuestion(app);
    if (!question || seen.has(question.id)) return;
    // The subscriber runs again on later changes of the store, so this keeps a question from being
    // answered twice.
    seen.add(question.id);
    const { id: questionId, options } = required(question.questions[0]);
    const selections = [{ questionId, optionId: required(dice.pick(options)).id, text: null }];
    setImmediate(() =>
      dice.chance(15)
        ? cancelAgentQuestionRequest(question.id)
        : submitAgentQuestionAnswer({ questionSetId: question.id, selections }),
    );
  });
}

/** A reply that a stop or a deadline cuts off may or may not have got as far as its counts. */
async function expectTokens(app: AgentApp, model: UnreliableModel): Promise<void> {
  await app.state.loadModelUsage("7d");
  const total = required(app.state.modelUsageDashboard).totals.total;
  // 5030 becomes 5000: the main agent's few tokens stay in the remainder.
  const recorded = total - (total % CHILD_TOKENS);
  const shown = replyEvents(app, "subagent").reduce(
    (sum, { activity }) => sum + (activity.type === "usage" ? activity.totalTokens : 0),
    0,
  );
  const isCutOff = model.hasStopped || model.hasTimedOut;
  // Without a cut-off both bounds are servedTokens, so the count must be exact; with one, what was
  // shown is the least that must be recorded.
  expect(recorded).toBeGreaterThanOrEqual(isCutOff ? shown : model.servedTokens);
  expect(recorded).toBeLessThanOrEqual(model.servedTokens);
}

function expectOutcomes(
  tasks: ReturnType<typeof randomPlan>,
  settled: readonly SettledSubagentTask[],
  events: readonly AgentProcessEvent[],
  hasStopped: boolean,
): void {
  expect(settled.map(({ task }) => task.key)).toEqual(tasks.map(({ key }) => key));
  const statusOf = new Map(settled.map(({ task, outcome }) => [task.key, outcome.status]));
  const children = events.filter((event) => event.type === "subagent");
  const completions = children.filter(({ activity }) => activity.type === "completed");
  const childIds = new Set(children.map(({ childId }) => childId));
  // One completion per child: a missing or double one makes the lists differ.
  expect(completions.map(({ childId }) => childId).sort()).toEqual([...childIds].sort());

  const draws = events.filter((event) => event.type === "subagent-draw");
  // A draw ends with its own event, in a phase other than evaluating or selecting; its children's
  // completions don't end the task.
  const ends = [
    ...completions.filter(({ draw }) => !draw),
    ...draws.filter(({ phase }) => !phase.endsWith("ing")),
  ];
  for (const { key, depends_on } of tasks) {
    expect(ends.filter(({ batchTask }) => batchTask?.key === key)).toHaveLength(1);
    // One dependency that is not completed is enough: the task must be skipped, or after a stop
    // may be aborted.
    const isHeldUp = depends_on.some((needed) => statusOf.get(needed) !== "completed");
    const possible = isHeldUp ? ["skipped"] : ["completed", "error"];
    expect(hasStopped ? [...possible, "aborted"] : possible).toContain(statusOf.get(key));
  }
}
