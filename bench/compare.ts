/** What is measured. A deed that rests in between gives the milliseconds that count itself. */
export type Deed = () => unknown;

export interface Comparison {
  readonly what: string;
  /** Ours, and what it is measured beside: both under the name they have in the table. */
  readonly ours: readonly [name: string, deed: Deed];
  readonly beside: readonly [name: string, deed: Deed];
  /** More turns than usual, for a difference that is smaller than what disturbs the machine. */
  readonly rounds?: number;
}

export interface Result {
  readonly oursMs: number;
  readonly besideMs: number;
}

const LEAST_ROUNDS = 5;
const LONG_ENOUGH_MS = 1000;

/** Takes turns, so that a machine that slows down slows both, and keeps the middle of each. */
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
 * For a deed that is a tenth of the one beside it. Alone it would mostly end before any garbage is
 * collected, and the middle of its times would leave out what the large one pays every time.
 */
export function meanOfTen(deed: Deed): Deed {
  return async () => {
    let time = 0;
    for (let run = 0; run < 10; run += 1) time += await timeOf(deed);
    return time / 10;
  };
}

async function timeOf(deed: Deed): Promise<number> {
  const begun = performance.now();
  const counted = await deed();
  return typeof counted === "number" ? counted : performance.now() - begun;
}

function middleOf(times: readonly number[]): number {
  return times.toSorted((a, b) => a - b)[times.length >> 1] ?? 0;
}
