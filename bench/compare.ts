/** What is measured. A task that pauses in between returns the milliseconds that count. */
export type Task = () => unknown;

export interface Comparison {
  readonly what: string;
  /** Our task and its baseline, each with its name in the table. */
  readonly ours: readonly [name: string, task: Task];
  readonly beside: readonly [name: string, task: Task];
  /** More rounds than usual, for a difference that is smaller than the machine's noise. */
  readonly rounds?: number;
}

export interface Result {
  readonly oursMs: number;
  readonly besideMs: number;
}

const LEAST_ROUNDS = 5;
const LONG_ENOUGH_MS = 1000;

/** Alternates the two, so that a slow machine slows both, and takes the median of each. */
export async function measure(comparison: Comparison): Promise<Result> {
  const ours: number[] = [];
  const beside: number[] = [];
  await comparison.ours[1]();
  await comparison.beside[1]();
  const begun = performance.now();
  const { rounds = LEAST_ROUNDS } = comparison;
  while (ours.length < rounds || performance.now() - begun < LONG_ENOUGH_MS) {
    ours.push(await timeOf(comparison.ours[1]));
    beside.push(await timeOf(comparison.beside[1]));
  }
  return { oursMs: middleOf(ours), besideMs: middleOf(beside) };
}

/**
 * Repeats a task that takes a tenth of the other's time. A single run would mostly end before any
 * garbage collection, which the large one pays for every time.
 */
export function meanOfTen(task: Task): Task {
  return async () => {
    let time = 0;
    for (let run = 0; run < 10; run += 1) time += await timeOf(task);
    return time / 10;
  };
}

async function timeOf(task: Task): Promise<number> {
  const begun = performance.now();
  const counted = await task();
  return typeof counted === "number" ? counted : performance.now() - begun;
}

function middleOf(times: readonly number[]): number {
  return times.toSorted((a, b) => a - b)[times.length >> 1] ?? 0;
}
