import { readdir } from "node:fs/promises";
import { type Comparison, measure, type Result } from "./compare";

/** What a `*.bench.ts` file exports as its default. */
export type Bench = (compare: (comparison: Comparison) => Promise<void>) => Promise<void>;

const wanted = process.argv.slice(2);
const files = (await readdir(import.meta.dirname)).filter(
  (file) =>
    file.endsWith(".bench.ts") && (wanted.length === 0 || wanted.some((w) => file.includes(w))),
);

const results: Result[] = [];
for (const file of files) {
  const bench: Bench = (await import(`./${file}`)).default;
  await bench(async (comparison) => {
    results.push(await measure(comparison));
  });
}
console.table(
  results.map(({ comparison: { what, ours, beside }, oursMs, besideMs }) => ({
    what,
    ours: `${inMs(oursMs)} ${ours[0]}`,
    beside: `${inMs(besideMs)} ${beside[0]}`,
    times: Number((oursMs / besideMs).toFixed(2)),
  })),
);

function inMs(time: number): string {
  return `${time < 10 ? time.toPrecision(2) : Math.round(time)} ms`;
}
