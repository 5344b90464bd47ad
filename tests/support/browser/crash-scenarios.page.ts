import { memoryPlatform } from "@/platform/memory/platform";
import type { DeviceFiles, Platform } from "@/platform/platform";
import { CRASH_SCENARIOS, foundOn } from "../disk/crash-scenarios";
import { files, workspace } from "./browser-device.page";

/** The crash scenarios over the browser's real files. Each attempt has its own workspace folder. */
export const scenarios = {
  /**
   * Runs a scenario once for each of its moves and deletions, hanging just before that step; the
   * writes between them go to temporary files. The last attempt completes. Returns the step count.
   */
  async stopAtEveryStep(name: string): Promise<number> {
    const scenario = CRASH_SCENARIOS[name];
    if (!scenario) throw new Error(`No such scenario: ${name}`);
    await workspace.claim();
    for (let attempt = 1; ; attempt += 1) {
      await scenario.before(deviceIn(attempt));
      const isStopped = await new Promise<boolean>((resolve, reject) => {
        const device = deviceIn(attempt, { atStep: attempt, onStop: () => resolve(true) });
        scenario.run(device).then(() => resolve(false), reject);
      });
      if (!isStopped) return attempt - 1;
    }
  },

  async found(attempt: number) {
    await workspace.claim();
    return foundOn(deviceIn(attempt));
  },
};

function deviceIn(attempt: number, stop?: { atStep: number; onStop(): void }): Platform {
  const at = (path: string) => `attempt-${attempt}/${path}`;
  let steps = 0;

  function commitStep(step: () => Promise<void>): Promise<void> {
    steps += 1;
    if (!stop || steps < stop.atStep) return step();
    stop.onStop();
    return new Promise(() => {}); // the page dies before it goes on
  }

  const inFolder: DeviceFiles = {
    entry: (path) => files.entry(at(path)),
    list: (folder) => files.list(at(folder)),
    readText: (file) => files.readText(at(file)),
    writeText: (file, text) => files.writeText(at(file), text),
    flush: () => files.flush(),
    createFolder: (folder) => files.createFolder(at(folder)),
    move: (from, to) => commitStep(() => files.move(at(from), at(to))),
    delete: (path) => commitStep(() => files.delete(at(path))),
  };
  return { ...memoryPlatform(), files: inFolder };
}

export type ScenariosInPage = typeof scenarios;
