import { setImmediate } from "node:timers/promises";
import type { DeviceFiles } from "@/platform/platform";

/**
 * Runs a task, and measures the longest stretch for which it kept the thread from everything else.
 * On a busy machine, the time in which the process didn't run is no part of a stretch.
 */
export async function watchThread<Result>(task: () => Promise<Result>) {
  const begun = performance.now();
  let [last, lastCpu, longestMs] = [begun, cpuTime(), 0];
  const tick = () => {
    const [now, cpu] = [performance.now(), cpuTime()];
    longestMs = Math.max(longestMs, Math.min(now - last, cpu - lastCpu));
    [last, lastCpu] = [now, cpu];
  };
  const timer = setInterval(tick, 1);
  const result = await task();
  tick();
  clearInterval(timer);
  return { result, ms: performance.now() - begun, longestMs };
}

function cpuTime(): number {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1000;
}

/** As on a phone, moving a file and reading or writing a text return to the event loop; the rest doesn't. */
export function returningFiles(files: DeviceFiles): DeviceFiles {
  return {
    entry: (path) => files.entry(path),
    list: (folder) => files.list(folder),
    createFolder: (folder) => files.createFolder(folder),
    delete: (path) => files.delete(path),
    flush: (paths) => files.flush(paths),
    readText: async (file) => {
      await setImmediate();
      return files.readText(file);
    },
    writeText: async (file, text) => {
      await setImmediate();
      await files.writeText(file, text);
    },
    move: async (from, to) => {
      await setImmediate();
      await files.move(from, to);
    },
  };
}
