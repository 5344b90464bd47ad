import { QuillmereError } from "@/domain/core/app-error";
import { workspaceTitleSchema } from "@/domain/core/field-schemas";
import { type MoveDirection, moved } from "@/domain/core/lists/in-order";
import { safeParse } from "@/domain/core/schema";

/** One entry of a list that the author names and arranges: a category, a character type. */
interface TitledEntry {
  readonly id: string;
  readonly title: string;
}

/** What the author is told when an edit of such a list is refused. */
export interface TitledEntryRefusals {
  readonly title: string;
  readonly missing: string;
  readonly boundary: string;
}

export function entryById<T extends TitledEntry>(
  entries: readonly T[],
  id: string,
  refusals: TitledEntryRefusals,
): T {
  const entry = entries.find((other) => other.id === id);
  if (!entry) throw new QuillmereError("configuration", refusals.missing);
  return entry;
}

/** Returns the trimmed title; fails when another entry has it. */
export function checkedTitle(
  title: string,
  others: readonly TitledEntry[],
  refusals: TitledEntryRefusals,
): string {
  const checked = safeParse(workspaceTitleSchema, title);
  if (!checked.success) throw new QuillmereError("configuration", refusals.title);
  if (others.some((other) => other.title === checked.output)) {
    throw new QuillmereError("configuration", `“${checked.output}”已经存在。`);
  }
  return checked.output;
}

export function moveEntry<T extends TitledEntry>(
  entries: readonly T[],
  entry: T,
  direction: MoveDirection,
  refusals: TitledEntryRefusals,
): readonly T[] {
  const arranged = moved(entries, entry, direction);
  if (!arranged) throw new QuillmereError("configuration", refusals.boundary);
  return arranged;
}
