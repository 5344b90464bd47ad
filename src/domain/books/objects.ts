import type { BookProjectManifest } from "./manifest";

/** All that has a title of its own in a short story or script. */
export function titledBookObjects({ plotStages, characterStructure, draft }: BookProjectManifest) {
  const characters = characterStructure.format === "list" ? characterStructure.items : [];
  return [...plotStages, ...characters, ...draft.sections];
}
