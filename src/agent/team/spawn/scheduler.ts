/*
 * Runs planned tasks in dependency order under a concurrency cap. A task moves from pending to
 * running to settled, or straight from pending to settled when a prerequisite did not complete or
 * the run was aborted. The main loop starts whatever it can, waits until one running task ends,
 * and tries again. A starting task receives the summaries of the tasks it depends on.
 */
import { safeWritingAgentToolError } from "@/agent/toolkit/tool-errors";
import {
  failedOutcome,
  type PlannedSubagentTask,
  type SubagentHandoff,
  type SubagentOutcome,
} from "@/domain/teams/subagent-call";

export interface SubagentSchedule {
  /** Without a cycle or an unknown key, as planning leaves them. */
  readonly tasks: readonly PlannedSubagentTask[];
  readonly maxConcurrency: number;
  readonly signal: AbortSignal;
  runTask(
    task: PlannedSubagentTask,
    handoffs: readonly SubagentHandoff[],
  ): Promise<SubagentOutcome>;
  /** For a task that gets its outcome without being started. */
  settleUnstarted(task: PlannedSubagentTask, outcome: SubagentOutcome): void;
}

export interface SettledSubagentTask {
  readonly task: PlannedSubagentTask;
  readonly outcome: SubagentOutcome;
}

const NOT_STARTED: SubagentOutcome = {
  status: "aborted",
  summary: "主智能体运行已中止，该子任务未启动。",
};
const UNSATISFIABLE: SubagentOutcome = {
  status: "skipped",
  summary: "依赖关系无法满足，该子任务已跳过。",
};

/** Gives every task exactly one outcome, and returns them in the plan's order. */
export function runSubagentTasks(
  schedule: SubagentSchedule,
): Promise<readonly SettledSubagentTask[]> {
  return new Scheduler(schedule).runAll();
}

class Scheduler {
  private readonly pending: Set<PlannedSubagentTask>;
  private readonly running = new Map<PlannedSubagentTask, Promise<void>>();
  private readonly settled = new Map<string, SettledSubagentTask>();

  constructor(private readonly schedule: SubagentSchedule) {
    this.pending = new Set(schedule.tasks);
  }

  async runAll(): Promise<readonly SettledSubagentTask[]> {
    this.advanceAll();
    while (this.running.size > 0) {
      // A throwing task does not reject here, because outcomeOf turns the throw into an outcome.
      // When the race resolves, the ended task has already left running and entered settled, so
      // the next pass sees its result.
      await Promise.race(this.running.values());
      this.advanceAll();
    }
    // With nothing running, a task still pending has no way left to start, for instance because it
    // needs an unknown key. It still gets its one outcome.
    for (const task of this.pending) this.settleUnstarted(task, UNSATISFIABLE);
    return this.settledOf(this.schedule.tasks.map(({ key }) => key));
  }

  /** In passes, because a skipped task may skip one that stands before it. */
  private advanceAll(): void {
    let before: number;
    do {
      // Say b needs a, a needs x, x has failed, and b stands first. The first pass finds a still
      // pending and leaves b, then skips a; the second skips b. Deleting from a Set during
      // iteration does not make it miss the remaining entries.
      before = this.pending.size;
      for (const task of this.pending) this.advance(task);
    } while (this.pending.size < before);
  }

  private advance(task: PlannedSubagentTask): void {
    const ended = this.settledOf(task.dependsOn);
    const failed = ended.find(({ outcome }) => outcome.status !== "completed");
    // The abort is tested first, so after a stop even a task with a failed prerequisite reads as
    // aborted. Failure is tested before completeness, so one failed prerequisite skips the task
    // while the others still run.
    if (this.schedule.signal.aborted) {
      this.settleUnstarted(task, NOT_STARTED);
    } else if (failed) {
      const summary = `前置任务 ${failed.task.key} 没有完成，该子任务已跳过。`;
      this.settleUnstarted(task, { status: "skipped", summary });
    } else if (ended.length === task.dependsOn.length && this.hasRoomFor(task)) {
      this.start(task, ended.map(handoffOf));
    }
  }

  private hasRoomFor(task: PlannedSubagentTask): boolean {
    const { size } = this.running;
    if (size >= this.schedule.maxConcurrency) return false;
    // An exclusive task needs an empty field and then keeps it to itself. It gets no precedence:
    // with a, m, b and n, where m and n are exclusive, b starts beside a, then m runs, then n.
    return size === 0 || ![task, ...this.running.keys()].some(({ exclusive }) => exclusive);
  }

  private start(task: PlannedSubagentTask, handoffs: readonly SubagentHandoff[]): void {
    this.pending.delete(task);
    // Promise callbacks run later than this synchronous code, so the task is in running before the
    // callback can remove it, and the next task in the pass already counts it.
    const settling = this.outcomeOf(task, handoffs).then((outcome) => {
      this.running.delete(task);
      this.settled.set(task.key, { task, outcome });
    });
    this.running.set(task, settling);
  }

  private async outcomeOf(task: PlannedSubagentTask, handoffs: readonly SubagentHandoff[]) {
    try {
      return await this.schedule.runTask(task, handoffs);
    } catch (failure) {
      const failed = failedOutcome(safeWritingAgentToolError(failure));
      // An error after an abort counts as aborted but keeps its own summary. An outcome that
      // runTask returns is taken as it is, aborted or not.
      return this.schedule.signal.aborted ? { ...failed, status: "aborted" as const } : failed;
    }
  }

  private settleUnstarted(task: PlannedSubagentTask, outcome: SubagentOutcome): void {
    this.pending.delete(task);
    this.settled.set(task.key, { task, outcome });
    this.schedule.settleUnstarted(task, outcome);
  }

  private settledOf(keys: readonly string[]): readonly SettledSubagentTask[] {
    // Keys without an outcome yet are left out. A result shorter than the list of keys tells
    // advance that a prerequisite is still open.
    return keys.flatMap((key) => this.settled.get(key) ?? []);
  }
}

function handoffOf({ task, outcome }: SettledSubagentTask): SubagentHandoff {
  return { key: task.key, name: task.entry.definition.name, summary: outcome.summary };
}
