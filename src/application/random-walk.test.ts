import { afterEach, beforeEach, test, vi } from "vitest";
import { walk } from "../../tests/support/walk/walk";

// QUILLMERE_WALKS=1000 runs the long version; QUILLMERE_FIRST_WALK=<seed> repeats a failed walk.
const COUNT = Number(process.env.QUILLMERE_WALKS ?? 30);
const FIRST = Number(process.env.QUILLMERE_FIRST_WALK ?? 1);
const SEEDS = Array.from({ length: COUNT }, (_, at) => FIRST + at);

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each(SEEDS)(
  "random walk %i loses nothing that was called saved, and brings back nothing deleted",
  (seed) => walk(seed, "alone"),
);

test.each(SEEDS)(
  "random walk %i with an agent loses no word to a proposal",
  (seed) => walk(seed, "with an agent"),
  60_000,
);

test.each(SEEDS)(
  "random walk %i with libraries loses no word of an entry",
  (seed) => walk(seed, "with libraries"),
  60_000,
);
