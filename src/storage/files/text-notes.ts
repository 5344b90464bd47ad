import * as v from "valibot";
import { endOfText, endsDamaged, isCutOff, type TextEnd } from "@/domain/core/text/damaged-text";
import type { SyncTextNotes } from "@/domain/sync/ports";
import type { InstantNotes } from "@/platform/platform";
import { JournaledRecord } from "./journaled-record";

/**
 * Of each kind. The oldest are forgotten first: then the author is asked about a text that they made
 * shorter, and damage that was typed over passes for an edit.
 */
const MAX_TEXTS = 1000;

export interface TextChange {
  readonly path: string;
  readonly before: string;
  readonly after: string;
}

type ShortenedText = readonly [path: string, length: number];
type FoundText = readonly [path: string, length: number, end: string];

/**
 * Remembers the texts that this app emptied, or whose end it removed. A damaged file looks just the
 * same, and sync asks before it sends one to the other devices.
 *
 * What is typed into a damaged text hides its damage. So this also remembers how each text ended that
 * was found in a file, not written by this process, when it was first typed over.
 */
export class TextNotes {
  private readonly shortenedNote: JournaledRecord<readonly ShortenedText[]>;
  private readonly foundNote: JournaledRecord<readonly FoundText[]>;
  private shortened: Map<string, number> | null = null;
  private found: readonly FoundText[] | null = null;
  /** The lengths that a file may have after this process's last write. */
  private readonly written = new Map<string, readonly number[]>();

  constructor(notes: InstantNotes) {
    const shortened = v.array(v.tuple([v.string(), v.number()]));
    const found = v.array(v.tuple([v.string(), v.number(), v.string()]));
    this.shortenedNote = new JournaledRecord(notes, "shortened-texts", shortened);
    this.foundNote = new JournaledRecord(notes, "found-texts", found);
  }

  /** Call it before the text is written: it may land although its write fails. */
  recordEdit(change: TextChange): void {
    const { path, before, after } = change;
    if (before === after) return;
    const isOwn =
      this.written.get(path)?.includes(before.length) ||
      this.shortenedLengths().get(path) === before.length;
    if (!isOwn) this.recordFound(path, before);
    this.written.set(path, [before.length, after.length]);
    this.recordShorter([change]);
  }

  /** A text that was there before this process, and is about to be typed over. */
  recordFound(path: string, text: string): void {
    const { length, end } = endOfText(text);
    this.keepFound([...this.foundTexts(), [path, length, end]]);
  }

  /** Call it when sync has written these texts: what was found there is gone. */
  forgetFound(paths: readonly string[]): void {
    const written = new Set(paths);
    const left = this.foundTexts().filter(([path]) => !written.has(path));
    if (left.length < this.foundTexts().length) this.keepFound(left);
  }

  /** For when all works have been replaced. */
  discardFound(): void {
    this.keepFound([]);
  }

  /** For texts that sync writes: it has compared those that they replace. */
  recordShorter(changes: readonly TextChange[]): void {
    const lengths = this.shortenedLengths();
    let isNew = false;
    for (const { path, before, after } of changes) {
      if (before === after) continue;
      // An author who removes the end may type some of it anew, or take back a part of the removal.
      const isCut = isCutOff(after, before) || endsDamaged(endOfText(after), before);
      const isLeftSo = lengths.get(path) === before.length || isCut;
      const length = isLeftSo ? after.length : undefined;
      if (lengths.get(path) === length) continue;
      isNew = true;
      lengths.delete(path);
      if (length !== undefined) lengths.set(path, length);
    }
    if (isNew) this.shortenedNote.keep([...lengths].slice(-MAX_TEXTS));
  }

  /** Those of a folder's texts. Takes and gives paths within the folder. */
  in(folder: string, texts: Readonly<Record<string, string>>): SyncTextNotes {
    const root = `${folder}/`;
    // What this process wrote last is sound, whatever the text was before.
    const own = [...this.written].map(([path, lengths]) => [path, lengths.at(-1)] as const);
    const shortened = [...this.shortenedLengths(), ...own]
      .filter(([path]) => path.startsWith(root))
      .map(([path, length]) => [path.slice(root.length), length] as const)
      .filter(([path, length]) => texts[path]?.length === length);
    const found = this.foundTexts().filter(([path]) => path.startsWith(root));
    const typedOver = new Map<string, readonly TextEnd[]>();
    for (const [path, length, end] of found) {
      const name = path.slice(root.length);
      typedOver.set(name, [...(typedOver.get(name) ?? []), { length, end }]);
    }
    return {
      shortened: new Set(shortened.map(([path]) => path)),
      typedOver,
      settled: () => {
        if (found.length === 0) return;
        this.keepFound(this.foundTexts().filter((text) => !found.includes(text)));
      },
    };
  }

  private keepFound(texts: readonly FoundText[]): void {
    this.found = texts.slice(-MAX_TEXTS);
    this.foundNote.keep(this.found);
  }

  private foundTexts(): readonly FoundText[] {
    this.found ??= this.foundNote.read() ?? [];
    return this.found;
  }

  private shortenedLengths(): Map<string, number> {
    this.shortened ??= new Map(this.shortenedNote.read());
    return this.shortened;
  }
}
