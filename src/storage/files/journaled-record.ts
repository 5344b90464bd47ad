import { type Schema, safeParse } from "@/domain/core/schema";
import type { InstantNotes } from "@/platform/platform";

/**
 * A record that is journaled synchronously, in case the app is killed before its save ends. Nothing
 * here throws: the save goes on without the note, and reports its own failures.
 */
export class JournaledRecord<T> {
  constructor(
    private readonly notes: InstantNotes,
    private readonly name: string,
    private readonly schema: Schema<T>,
  ) {}

  keep(record: T): void {
    try {
      this.notes.write(this.name, JSON.stringify(record));
    } catch {
      // The disk is full. An earlier note stays, which is better than none.
    }
  }

  read(): T | null {
    try {
      const noted = safeParse(this.schema, JSON.parse(this.notes.read(this.name) ?? "null"));
      return noted.success ? noted.output : null;
    } catch {
      return null; // half a note, or a device that keeps none
    }
  }

  forget(): void {
    try {
      this.notes.delete(this.name);
    } catch {
      // Readers expect a stale note anyway, as after a power cut.
    }
  }
}
