// The Kotlin half of the share sheet. Its receiver reads each file only after the sheet has returned.
import * as fs from "node:fs";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";

/** One path a line. On disk, as a test and the app may each have loaded this module. */
const sharedPathsFile = () => join(process.env.PHONE_DOCUMENTS ?? "", "shared-paths");

export function receivedFiles(): Record<string, Uint8Array> {
  const paths = fs.readFileSync(sharedPathsFile(), "utf8").trim().split("\n");
  return Object.fromEntries(paths.map((path) => [basename(path), fs.readFileSync(path)]));
}

export const sharing = {
  async shareAsync(uri: string) {
    fs.appendFileSync(sharedPathsFile(), `${fileURLToPath(uri)}\n`);
  },
};
