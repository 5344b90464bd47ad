import { fork } from "node:child_process";
import { once } from "node:events";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import type { Comparison } from "./compare";

/** What a `*.bench.ts` file exports as its default. */
export type Bench = (compare: (comparison: Comparison) => Promise<void>) => Promise<void>;

const wanted = process.argv.slice(2);
const files = (await readdir(import.meta.dirname)).filter(
  (file) =>
    file.endsWith(".bench.ts") && (wanted.length === 0 || wanted.some((w) => file.includes(w))),
);

const rows: unknown[] = [];
for (const file of files) {
  // Each in a process of its own: none inherits the garbage or the settings of the one before.
  // "<name>.jitless.bench.ts" runs without the JIT, as all script does on the phone.
  const execArgv = [...process.execArgv, ...(file.includes(".jitless.") ? ["--jitless"] : [])];
  const measuring = fork(join(import.meta.dirname, "run-file.ts"), [file], { execArgv });
  measuring.on("message", (row) => rows.push(row));
  const [status] = await once(measuring, "close");
  if (status !== 0) process.exitCode = 1;
}
console.table(rows);
