/**
 * Damages files that were sound, as flash errors and power cuts do:
 *
 *   const damaged = await damageFiles(app.disk, /conversation\.json$/, DAMAGES.emptied);
 *   const next = await app.restart();
 */
import type { MemoryDisk } from "@/platform/memory/files";
import { memoryPlatform } from "@/platform/memory/platform";
import { required } from "../required";
import { storageOn, textsIn } from "../storage/files";

/** Null for a file that is gone. */
export type Damage = (text: string) => string | null;

export const DAMAGES = {
  emptied: () => "",
  "cut in half": (text) => text.slice(0, text.length / 2),
  zeroed: (text) => "\0".repeat(text.length),
} as const satisfies Readonly<Record<string, Damage>>;

export const gone: Damage = () => null;

export interface DamagedFile {
  readonly path: string;
  /** The damaged text, which must outlast whatever the app does. */
  readonly text: string;
}

export async function damageFiles(
  disk: MemoryDisk,
  pattern: RegExp,
  damage: Damage,
): Promise<readonly DamagedFile[]> {
  const { backend } = storageOf(disk);
  const damaged: DamagedFile[] = [];
  let matched = 0;
  for (const [path, text] of Object.entries(await textsIn(backend))) {
    if (!pattern.test(path)) continue;
    const left = damage(text);
    if (left === null) {
      await backend.delete(path);
    } else {
      damaged.push({ path, text: left });
      await backend.write(path, left);
    }
    matched += 1;
  }
  if (matched === 0) throw new Error(`No file matches ${pattern}.`);
  return damaged;
}

/** Of these files, those whose damaged text is neither in place nor kept under another name. */
export async function lostFiles(
  disk: MemoryDisk,
  damaged: readonly DamagedFile[],
): Promise<readonly string[]> {
  const texts = Object.entries(await textsIn(storageOf(disk).backend));
  const isKept = ({ path, text }: DamagedFile) =>
    texts.some(([other, stored]) => {
      const original = other.replace(/\.corrupt-[\w-]+/, "");
      return original === path && stored === text;
    });
  return damaged.filter((file) => !isKept(file)).map(({ path }) => path);
}

/** The files of a running app's disk, past its own platform and the faults in it. */
export function storageOf(disk: MemoryDisk) {
  return storageOn({ ...memoryPlatform(), files: required(disk.owner) });
}
