/*
 * Builds the tool that lets a writing run delegate tasks. The entries, the parallel flag, the
 * schema and the description are fixed when the tool is built. Each execution normalizes and plans
 * its arguments, sets up a fresh context, runs the tasks through the scheduler and returns their
 * outcomes as one text. Only the child counter and the in-flight flag carry over from one
 * execution to the next.
 */
import type { AgentTool } from "@/agent/loop/tool";
import type { SpawnToolOptions } from "@/agent/team/call-context";
import { resolveSubagentTimeoutMs } from "@/agent/team/child-run";
import { createConcurrencyLimiter } from "@/agent/team/limiter";
import { WORKSPACE_WRITE_TOOL_NAMES } from "@/agent/team/modes";
import { createSubagentWriteLock } from "@/agent/team/write-lock";
import { kilnStrictToolSampling } from "@/agent/toolkit/parameters";
import type { WritingAgentRunContext } from "@/agent/writing/run-context";
import type { ApiKeySource } from "@/agent/writing/session/services";
import { SPAWN_SUBAGENT_TOOL_NAME } from "@/domain/agent/tools/names";
import { isRecord } from "@/domain/core/is-record";
import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import { textStart } from "@/domain/core/text/cut-text";
import { SUBAGENT_CHILD_RUN_MAX_CONCURRENCY } from "@/domain/teams/profile";
import type { SubagentEntry, SubagentOutcome } from "@/domain/teams/subagent-call";
import { runSubagentCall } from "./call";
import { normalizeSpawnArguments, spawnDescription, spawnParameters } from "./declaration";
import { planSubagentTasks } from "./planning";
import type { SettledSubagentTask } from "./scheduler";

/**
 * The tool through which one writing run hands tasks to its team and its library managers; none
 * when it has neither. Only the session builds it, so a child never delegates in its turn.
 */
export function createSpawnSubagentTool(
  spec: WritingAgentRunContext,
  secrets: ApiKeySource,
  options: SpawnToolOptions,
): AgentTool | undefined {
  const entries = entriesOf(spec);
  if (entries.length === 0) return undefined;
  // Managers alone gain nothing from this flag, since planning makes each of their tasks
  // exclusive.
  const parallel = spec.team?.parallel === true && entries.some(({ kind }) => kind === "member");
  // Affects nothing but the wording of the description: it takes an executor and at least one
  // write tool for the advice on parallel writes to appear.
  const writable =
    spec.toolExecutor !== null &&
    spec.toolNames.some((name) => WORKSPACE_WRITE_TOOL_NAMES.has(name));
  const parameters = spawnParameters(entries);
  let childCount = 0;
  let isInFlight = false;

  async function call(parentToolCallId: string, args: unknown, signal: AbortSignal) {
    const prepared = normalizeSpawnArguments(args);
    // Planning throws before the context exists, so a refused call sends no plan event and uses up
    // no child number. Arguments that are no record arrive as undefined and get the refusal for an
    // empty list.
    const tasks = planSubagentTasks(isRecord(prepared) ? prepared.tasks : undefined, entries);
    // The limiter and the write lock are made anew here and shared by all tasks of this call.
    // Calls cannot overlap, so no two sets are in use at once.
    const context = {
      spec,
      secrets,
      options,
      parentToolCallId,
      signal,
      batch: tasks.length > 1,
      parallel,
      timeoutMs: resolveSubagentTimeoutMs(options.timeoutMs),
      limiter: createConcurrencyLimiter(SUBAGENT_CHILD_RUN_MAX_CONCURRENCY),
      writeLock: createSubagentWriteLock(),
      now: () => new Date(options.platform.clock.now()).toISOString(),
      nextChildId() {
        // The count runs on across the calls of this tool, so no two children share the hashed
        // text. The same run, call and count give the same id, cut to 32 hex digits.
        childCount += 1;
        const digest = sha256Hex(utf8Encode(`${spec.runId}:${parentToolCallId}:${childCount}`));
        return `subrun_${digest.slice(0, 32)}`;
      },
    };
    return formatSpawnResult(await runSubagentCall(context, tasks));
  }

  return {
    name: SPAWN_SUBAGENT_TOOL_NAME,
    label: "调用子智能体",
    parameters,
    ...kilnStrictToolSampling(parameters),
    executionMode: "sequential",
    description: spawnDescription(entries, parallel, writable),
    prepareArguments: normalizeSpawnArguments,
    // If the caller gives no signal, a fresh one stands in that nothing aborts.
    async execute(toolCallId, args, signal = new AbortController().signal) {
      // Enforces what executionMode asks for. The flag is set before the first await, so an
      // overlapping call is turned away. That throw stands outside the try, or it would clear the
      // flag of the call still running. The finally clears it after a failure too; otherwise one
      // refused plan would block every later call.
      if (isInFlight) throw new Error("子智能体必须串行调用。");
      isInFlight = true;
      try {
        const text = await call(toolCallId, args, signal);
        return { content: [{ type: "text", text }], details: { kind: "subagent-result" } };
      } finally {
        isInFlight = false;
      }
    },
  };
}

function entriesOf({ team, libraryManagement }: WritingAgentRunContext): readonly SubagentEntry[] {
  // The enabled filter applies to team members alone. Members stand before managers, and planning
  // takes the first entry whose id matches.
  const members = team?.definitions.filter(({ enabled }) => enabled) ?? [];
  const managers = libraryManagement?.definitions ?? [];
  return [
    ...members.map((definition) => ({ kind: "member", definition }) as const),
    ...managers.map((definition) => ({ kind: "manager", definition }) as const),
  ];
}

/** Shared between the summaries of a batch, which all go into the calling agent's context. */
const BATCH_BUDGET = 40_000;
const SUMMARY_MIN_BUDGET = 600;

const STATUS_LABELS = { completed: "已完成", error: "失败", aborted: "已中止", skipped: "已跳过" };

export function formatSpawnResult(settled: readonly SettledSubagentTask[]): string {
  const [first] = settled;
  // A lone summary goes out whole, without label or cut; the budget applies from two tasks up.
  if (first && settled.length === 1) return first.outcome.summary;
  // Two tasks may show 20000 characters each. The shares are fixed: what a short summary leaves
  // unused does not go to a longer one.
  const budget = Math.max(SUMMARY_MIN_BUDGET, Math.floor(BATCH_BUDGET / settled.length));
  const count = (status: SubagentOutcome["status"]) =>
    settled.filter(({ outcome }) => outcome.status === status).length;
  return [
    `子智能体任务已全部结束：共 ${settled.length} 个，完成 ${count("completed")} 个，失败 ${count("error")} 个，中止 ${count("aborted")} 个，跳过 ${count("skipped")} 个。`,
    ...settled.map(({ task, outcome: { status, summary } }) => {
      // The note about the cut comes on top of the share, so a cut block can run slightly over it.
      const shown = summary.length > budget ? `${textStart(summary, budget)}…（已截断）` : summary;
      return `【${task.key}｜${task.entry.definition.name}｜${STATUS_LABELS[status]}】\n${shown}`;
    }),
  ].join("\n\n");
}
