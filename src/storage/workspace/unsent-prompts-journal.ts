import * as v from "valibot";
import type { InstantNotes } from "@/platform/platform";
import { JournaledRecord } from "@/storage/files/journaled-record";

/** The prompts that were typed but not sent, each with the key of its conversation. */
export type UnsentPrompts = ReadonlyMap<string, string>;

type Entries = readonly (readonly [key: string, text: string])[];

const entriesSchema = v.array(v.strictTuple([v.string(), v.string()]));

/** Keeps unsent prompts while the app is away, since the system may end it then. */
export class UnsentPromptsJournal {
  private readonly note: JournaledRecord<Entries>;

  constructor(notes: InstantNotes) {
    this.note = new JournaledRecord<Entries>(notes, "unsent-prompts", entriesSchema);
  }

  read(): UnsentPrompts {
    return new Map(this.note.read());
  }

  write(prompts: UnsentPrompts): void {
    this.note.forget(); // on a full disk the old note would stay, and bring back a sent prompt
    if (prompts.size > 0) this.note.keep([...prompts]);
  }
}
