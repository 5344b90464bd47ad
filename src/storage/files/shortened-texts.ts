import * as v from "valibot";
import { isCutOff } from "@/domain/core/text/damaged-text";
import type { InstantNotes } from "@/platform/platform";
import { JournaledRecord } from "./journaled-record";

/** The oldest are forgotten first: without its note, the author is asked about a text once. */
const MAX_TEXTS = 1000;

export interface TextChange {
  readonly path: string;
  readonly before: string;
  readonly after: string;
}

/**
 * Remembers the texts that this app emptied, or whose end it removed. A damaged file looks just the
 * same, and sync asks before it sends one to the other devices.
 */
export class ShortenedTexts {
  private readonly note: JournaledRecord<readonly (readonly [path: string, length: number])[]>;
  private known: Map<string, number> | null = null;

  constructor(notes: InstantNotes) {
    const schema = v.array(v.tuple([v.string(), v.number()]));
    this.note = new JournaledRecord(notes, "shortened-texts", schema);
  }

  /** Call it before the texts are written: they may land although their write fails. */
  record(changes: readonly TextChange[]): void {
    const lengths = this.lengths();
    let isNew = false;
    for (const { path, before, after } of changes) {
      if (before === after) continue;
      const length = isCutOff(after, before) ? after.length : undefined;
      if (lengths.get(path) === length) continue;
      isNew = true;
      lengths.delete(path);
      if (length !== undefined) lengths.set(path, length);
    }
    if (isNew) this.note.keep([...lengths].slice(-MAX_TEXTS));
  }

  /** Those of a folder's texts that are as they were left. Takes and gives paths within the folder. */
  in(folder: string, texts: Readonly<Record<string, string>>): ReadonlySet<string> {
    const left = [...this.lengths()]
      .filter(([path]) => path.startsWith(`${folder}/`))
      .map(([path, length]) => [path.slice(folder.length + 1), length] as const)
      .filter(([path, length]) => texts[path]?.length === length);
    return new Set(left.map(([path]) => path));
  }

  private lengths(): Map<string, number> {
    this.known ??= new Map(this.note.read());
    return this.known;
  }
}
