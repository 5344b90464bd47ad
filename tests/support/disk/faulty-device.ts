import { MemoryDisk } from "@/platform/memory/files";
import { type MemoryPlatform, memoryPlatform } from "@/platform/memory/platform";
import type { DeviceFiles } from "@/platform/platform";

export interface FileCall {
  readonly name: keyof DeviceFiles;
  /** For a move, the target. */
  readonly path: string;
  readonly isRead: boolean;
}

/** A write that "fails" leaves half its text; one that "fails afterwards" has landed whole. */
export type CallFault = "fails" | "fails afterwards" | "dies" | "dies afterwards";

export type FaultPlan = (call: FileCall) => CallFault | undefined;

export const NO_FAULTS: FaultPlan = () => undefined;

export const FULL_DISK: FaultPlan = ({ name }) => (name === "writeText" ? "fails" : undefined);

/** Fails the reads of paths that match, as often as given. */
export function failingReads(pattern: RegExp, times = Number.POSITIVE_INFINITY): FaultPlan {
  let left = times;
  return ({ path, isRead }) => (isRead && pattern.test(path) && left-- > 0 ? "fails" : undefined);
}

/** One run of the app on a memory disk, where any read or write can fail or kill the app. */
export class FaultyDevice {
  readonly platform: MemoryPlatform;
  /** Resolves when a fault kills the app. No call is answered from then on. */
  readonly death: Promise<void>;
  faults = NO_FAULTS;
  private diskAtDeath: MemoryDisk | null = null;
  private announceDeath = () => {};

  constructor(readonly disk = new MemoryDisk()) {
    const platform = memoryPlatform({ disk });
    this.platform = { ...platform, files: this.wrap(platform.files) };
    this.death = new Promise((resolve) => {
      this.announceDeath = resolve;
    });
  }

  get isDead(): boolean {
    return this.diskAtDeath !== null;
  }

  /** Kills the app, unless it is dead already, and gives the device for its next run. */
  restarted(): FaultyDevice {
    this.diskAtDeath ??= this.disk.afterPowerCut();
    return new FaultyDevice(this.diskAtDeath);
  }

  private wrap(files: DeviceFiles): DeviceFiles {
    const read = <T>(name: keyof DeviceFiles, path: string, whole: () => Promise<T>) =>
      this.call({ name, path, isRead: true }, whole);
    const write = (
      name: keyof DeviceFiles,
      path: string,
      whole: () => Promise<void>,
      half?: () => Promise<void>,
    ) => this.call({ name, path, isRead: false }, whole, half);
    return {
      entry: (path) => read("entry", path, () => files.entry(path)),
      list: (path) => read("list", path, () => files.list(path)),
      readText: (path) => read("readText", path, () => files.readText(path)),
      flush: (paths) => write("flush", paths.join(), () => files.flush(paths)),
      createFolder: (path) => write("createFolder", path, () => files.createFolder(path)),
      move: (from, to) => write("move", to, () => files.move(from, to)),
      delete: (path) => write("delete", path, () => files.delete(path)),
      writeText: (path, text) =>
        write(
          "writeText",
          path,
          () => files.writeText(path, text),
          () => files.writeText(path, text.slice(0, text.length / 2)),
        ),
    };
  }

  private async call<T>(
    call: FileCall,
    whole: () => Promise<T>,
    half = async () => {},
  ): Promise<T> {
    if (this.isDead) return new Promise(() => {});
    const fault = this.faults(call);
    if (fault === undefined) return whole();
    await (fault.endsWith("afterwards") ? whole().catch(() => {}) : half());
    if (fault.startsWith("fails")) throw new Error(`The device failed: ${call.name} ${call.path}`);
    this.diskAtDeath ??= this.disk.afterPowerCut();
    this.announceDeath();
    return new Promise(() => {});
  }
}
