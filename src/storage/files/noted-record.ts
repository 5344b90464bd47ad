import { type Schema, safeParse } from "@/domain/core/schema";
import type { InstantNotes } from "@/platform/platform";

/**
 * A record that is put down at once, for the case that the app is gone before its save has ended.
 * Nothing here fails: the save goes on without the note, and tells of its own failures.
 */
export class NotedRecord<T> {
  constructor(
    private readonly notes: InstantNotes,
    private readonly name: string,
    private readonly schema: Schema<T>,
  ) {}

  keep(record: T): void {
    try {
      this.notes.write(this.name, JSON.stringify(record));
    } catch {
      // No room. An earlier note stays, which is still nearer to the truth than none.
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
      // As after a power cut: whoever reads a note reckons with an old one.
    }
  }
}
