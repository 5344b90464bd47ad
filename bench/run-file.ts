// Measures one file for `run.ts`, and sends it the rows of the table.
import { measure } from "./compare";
import type { Bench } from "./run";

const bench: Bench = (await import(`./${process.argv[2]}`)).default;
await bench(async (comparison) => {
  const { what, ours, beside } = comparison;
  const { oursMs, besideMs } = await measure(comparison);
  const row = {
    what,
    ours: `${inMs(oursMs)} ${ours[0]}`,
    beside: `${inMs(besideMs)} ${beside[0]}`,
    times: Number((oursMs / besideMs).toFixed(2)),
  };
  await new Promise((sent) => process.send?.(row, sent));
});
process.exit(); // the app's idle timers would keep the process alive

function inMs(time: number): string {
  return `${time < 10 ? time.toPrecision(2) : Math.round(time)} ms`;
}
