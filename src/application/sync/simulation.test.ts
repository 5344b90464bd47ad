import { afterEach, beforeEach, test, vi } from "vitest";
import { simulateSync } from "../../../tests/support/sync/simulation/run";

// QUILLMERE_SYNC_RUNS=500 runs the long version; QUILLMERE_FIRST_SYNC_RUN=<seed> repeats a failed run.
const COUNT = Number(process.env.QUILLMERE_SYNC_RUNS ?? 4);
const FIRST = Number(process.env.QUILLMERE_FIRST_SYNC_RUN ?? 1);
const SEEDS = Array.from({ length: COUNT }, (_, at) => FIRST + at);

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each(SEEDS)(
  "three devices in run %i lose no saved word, and agree in the end",
  simulateSync,
  120_000,
);
