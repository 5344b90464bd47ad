export interface ConcurrencyLimiter {
  run<Result>(work: () => Promise<Result>): Promise<Result>;
}

/** Lets at most `limit` works run at once; the others start in the order of their calls. */
export function createConcurrencyLimiter(limit: number): ConcurrencyLimiter {
  const waiting: (() => void)[] = [];
  let running = 0;
  return {
    async run(work) {
      if (running < limit) running += 1;
      else await new Promise<void>((admit) => waiting.push(admit));
      try {
        return await work();
      } finally {
        // The slot is handed over, not freed: a new caller could take it first.
        const admitNext = waiting.shift();
        if (admitNext) admitNext();
        else running -= 1;
      }
    },
  };
}
