/**
 * Injects a fault at every disk write of an operation, and checks what the next start finds:
 *
 *   testEveryFault("a chapter is saved whole", { before, run, after });
 *
 * `before` prepares the disk, `run` runs once for each way to break, `after` sees the app's next start
 * and whether the operation had been confirmed. `faultyFiles` alone lists all calls: for "what was read?".
 */
import { describe, expect, test } from "vitest";
import { MemoryDisk } from "@/platform/memory/files";
import { memoryPlatform } from "@/platform/memory/platform";
import type { DeviceFiles, Platform } from "@/platform/platform";

export interface Scenario {
  before?(device: Platform): Promise<unknown>;
  run(device: Platform): Promise<unknown>;
  after(device: Platform, confirmed: boolean): Promise<unknown>;
}

/**
 * "Half-way" writes half of a text, or deletes one child of a folder. A device that loses power
 * afterwards also finds zero bytes in place of every text that was not flushed. One that loses it at
 * once finds its disk as it was at the last flush, so that later moves and deletions are undone.
 */
const WAYS_TO_BREAK = [
  "fails half-way",
  "dies half-way",
  "dies afterwards",
  "loses power afterwards",
  "loses power at once",
] as const;

export interface Fault {
  readonly way: (typeof WAYS_TO_BREAK)[number];
  /** Counted from 1, over everything that changes the disk. */
  readonly step: number;
}

export function testEveryFault(name: string, scenario: Scenario): void {
  describe(name, () => {
    test("when nothing breaks", async () => {
      expect(await play(scenario)).not.toEqual([]);
    });
    test.each(WAYS_TO_BREAK)("when the device %s", async (way) => {
      const steps = await play(scenario);
      // At the end, when the operation has been confirmed, only this one can still cost anything.
      const places = way === "loses power at once" ? [...steps, "the end"] : steps;
      for (const [at, step] of places.entries()) {
        await play(scenario, { way, step: at + 1 }).catch((cause) => {
          throw new Error(`The device ${way}: ${at + 1}. ${step}\n${cause}`, { cause });
        });
      }
    });
  });
}

/** Returns the disk writes that the operation made. */
async function play({ before, run, after }: Scenario, fault?: Fault): Promise<readonly string[]> {
  const disk = new MemoryDisk();
  const device = await started(disk);
  await before?.(device);

  let flushedDisk = disk.afterPowerCut();
  const files = faultyFiles(device.files, fault, () => {
    flushedDisk = disk.afterPowerCut();
  });
  const done = run({ ...device, files }).then(() => true);
  const confirmed = await Promise.race([
    fault === undefined ? done : done.catch(() => false),
    files.death.then(() => false),
  ]);
  const left = fault?.way === "loses power at once" ? flushedDisk : disk.afterPowerCut();
  await after(await started(left), confirmed);
  return files.steps;
}

async function started(disk: MemoryDisk): Promise<Platform> {
  const device = memoryPlatform({ disk });
  await device.claimWorkspace();
  return device;
}

export interface FaultyFiles extends DeviceFiles {
  /** Each call so far, as "readText works/a.md" or "move a.tmp b". */
  readonly calls: readonly string[];
  /** Those of them that change the disk. */
  readonly steps: readonly string[];
  /** Resolves when the app is killed. Later calls never settle, so none of its code continues. */
  readonly death: Promise<void>;
}

export function faultyFiles(files: DeviceFiles, fault?: Fault, onFlushed = () => {}): FaultyFiles {
  const calls: string[] = [];
  const steps: string[] = [];
  const unflushed = new UnflushedFiles();
  let dead = false;
  let die = () => {};
  const death = new Promise<void>((resolve) => {
    die = resolve;
  });

  async function read<T>(call: string, answer: () => Promise<T>): Promise<T> {
    if (dead) return neverSettles();
    calls.push(call);
    return answer();
  }

  async function change(call: string, whole: () => Promise<void>, half = async () => {}) {
    if (dead) return neverSettles<void>();
    calls.push(call);
    const way = fault?.step === steps.push(call) ? fault.way : undefined;
    await (way?.endsWith("half-way") ? half() : whole());
    if (way === "fails half-way") throw new Error(`The device failed: ${call}`);
    if (way === undefined) return;
    dead = true;
    if (way === "loses power afterwards") await unflushed.lose(files);
    die();
    return neverSettles<void>();
  }

  return {
    calls,
    steps,
    death,
    entry: (path) => read(`entry ${path}`, () => files.entry(path)),
    list: (folder) => read(`list ${folder}`, () => files.list(folder)),
    readText: (file) => read(`readText ${file}`, () => files.readText(file)),
    writeText: (file, text) =>
      change(
        `writeText ${file}`,
        () => {
          unflushed.written(file);
          return files.writeText(file, text);
        },
        () => files.writeText(file, text.slice(0, text.length / 2)),
      ),
    flush: (paths) =>
      read(`flush ${paths}`, async () => {
        await files.flush(paths);
        unflushed.flushed(paths);
        onFlushed();
      }),
    createFolder: (folder) => change(`createFolder ${folder}`, () => files.createFolder(folder)),
    move: (from, to) =>
      change(`move ${from} ${to}`, async () => {
        await files.move(from, to);
        unflushed.moved(from, to);
      }),
    delete: (path) =>
      change(
        `delete ${path}`,
        () => files.delete(path),
        () => deleteHalf(files, path),
      ),
  };
}

class UnflushedFiles {
  private paths = new Set<string>();

  written(file: string): void {
    this.paths.add(file);
  }

  flushed(places: readonly string[]): void {
    const isIn = (path: string) => places.some((place) => `${path}/`.startsWith(`${place}/`));
    this.paths = new Set([...this.paths].filter((path) => !isIn(path)));
  }

  moved(from: string, to: string): void {
    const wasReplaced = (path: string) => path === to && from !== to;
    const moved = (path: string) =>
      `${path}/`.startsWith(`${from}/`) ? to + path.slice(from.length) : path;
    this.paths = new Set([...this.paths].filter((path) => !wasReplaced(path)).map(moved));
  }

  async lose(files: DeviceFiles): Promise<void> {
    for (const path of this.paths) {
      const text = await files.readText(path).catch(() => null); // null: it was deleted
      if (text !== null) await files.writeText(path, "\0".repeat(text.length));
    }
  }
}

async function deleteHalf(files: DeviceFiles, path: string): Promise<void> {
  if ((await files.entry(path))?.kind !== "folder") return;
  const [child] = await files.list(path);
  if (child) await files.delete(`${path}/${child.name}`);
}

function neverSettles<T>(): Promise<T> {
  return new Promise(() => {});
}
