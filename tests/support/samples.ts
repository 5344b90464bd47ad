import { join } from "node:path";
import { describe, test } from "vitest";

/** Other people's data, which is never copied into the project. */
const FOLDER = process.env.QUILLMERE_SAMPLES;

export function samplePath(...names: string[]): string {
  if (!FOLDER) throw new Error("QUILLMERE_SAMPLES is not set.");
  return join(FOLDER, ...names);
}

/** Without the samples the tests are not even declared, and one skipped test says why. */
export function describeWithSamples(name: string, declare: () => void): void {
  if (FOLDER) describe(name, declare);
  else test.skip(`${name}: skipped, since QUILLMERE_SAMPLES names no folder`, () => {});
}
