/**
 * Tells from an id alone what kind of object of a novel it names, using the text before the first
 * underscore. The prefix table feeds both the type and the lookup, so a new row extends the two
 * together.
 */
export const LONG_BOOK_LINE_ID = "book_line";
export const LONG_CHARACTER_OVERVIEW_ID = "character_overview";

const PREFIX_KINDS = [
  ["world", "worldbuilding_category"],
  ["worlditem", "worldbuilding_item"],
  ["character", "character"],
  ["volume", "volume"],
  ["arc", "arc"],
  ["storyplot", "story_plot"],
  ["chapter", "chapter_card"],
  ["event", "story_event"],
  ["connection", "event_connection"],
  ["placement", "narrative_placement"],
  ["foreshadow", "foreshadowing"],
  ["beat", "foreshadowing_beat"],
] as const;

export type LongEntityKind =
  typeof LONG_BOOK_LINE_ID | typeof LONG_CHARACTER_OVERVIEW_ID | (typeof PREFIX_KINDS)[number][1];

const KIND_BY_PREFIX: ReadonlyMap<string, LongEntityKind> = new Map(PREFIX_KINDS);

/** What an id of a novel names, whether or not that object exists. */
export function longEntityKindForId(id: string): LongEntityKind | undefined {
  // This has to come first: by its prefix, `character_overview` would pass for a `character`.
  if (id === LONG_BOOK_LINE_ID || id === LONG_CHARACTER_OVERVIEW_ID) return id;
  const at = id.indexOf("_");
  // Something must stand on both sides of the underscore, so `arc_` and `_arc` give undefined.
  return at > 0 && at < id.length - 1 ? KIND_BY_PREFIX.get(id.slice(0, at)) : undefined;
}
