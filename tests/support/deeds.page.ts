import { memoryPlatform } from "@/platform/memory/platform";
import type { DeviceFiles, Platform } from "@/platform/platform";
import { files, workspace } from "./browser-device.page";
import { DEEDS, foundOn } from "./deeds";

/** The deeds over the browser's real files. Each attempt has a workspace in a folder of its own. */
export const deeds = {
  /**
   * Begins a deed once for each of its moves and deletions, and stops it dead before that step: what
   * it writes between them lies out of sight. A last attempt has its time. Gives the number of steps.
   */
  async stopAtEveryStep(name: string): Promise<number> {
    const deed = DEEDS[name];
    if (!deed) throw new Error(`No such deed: ${name}`);
    await workspace.claim();
    for (let attempt = 1; ; attempt += 1) {
      await deed.before(deviceIn(attempt));
      const isStopped = await new Promise<boolean>((resolve, reject) => {
        const device = deviceIn(attempt, { atStep: attempt, tell: () => resolve(true) });
        deed.deed(device).then(() => resolve(false), reject);
      });
      if (!isStopped) return attempt - 1;
    }
  },

  async found(attempt: number) {
    await workspace.claim();
    return foundOn(deviceIn(attempt));
  },
};

function deviceIn(attempt: number, stop?: { atStep: number; tell(): void }): Platform {
  const at = (path: string) => `attempt-${attempt}/${path}`;
  let steps = 0;

  function decide(step: () => Promise<void>): Promise<void> {
    steps += 1;
    if (!stop || steps < stop.atStep) return step();
    stop.tell();
    return new Promise(() => {}); // the page dies before it goes on
  }

  const inFolder: DeviceFiles = {
    entry: (path) => files.entry(at(path)),
    list: (folder) => files.list(at(folder)),
    readText: (file) => files.readText(at(file)),
    writeText: (file, text) => files.writeText(at(file), text),
    createFolder: (folder) => files.createFolder(at(folder)),
    move: (from, to) => decide(() => files.move(at(from), at(to))),
    delete: (path) => decide(() => files.delete(at(path))),
  };
  return { ...memoryPlatform(), files: inFolder };
}

export type DeedsInPage = typeof deeds;
