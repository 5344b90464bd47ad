/*
 * Merges plot stages from other devices into the creation defaults of short and script works. Each
 * of the two kinds goes through `withStages` with its own list of keys already imported, and that
 * list decides what counts as new. The stages and the keys are then written back together and
 * parsed as a whole. The given defaults aren't changed.
 */
import { MAX_BOOK_CHARACTER_DOCUMENTS, MAX_BOOK_PLOT_STAGES } from "@/domain/books/manifest";
import { parse } from "@/domain/core/schema";
import { textStart } from "@/domain/core/text/cut-text";
import {
  type BookCreationDefaults,
  MAX_IMPORTED_PLOT_STAGE_KEYS,
  type WorkspaceCreationDefaults,
  workspaceCreationDefaultsSchema,
} from "@/domain/preferences/creation-defaults";

/** A plot stage that the author has made on another device. */
export interface SyncedPlotStage {
  readonly key: string;
  readonly title: string;
  readonly description: string;
}

export type SyncedPlotStages = Readonly<Record<"short" | "script", readonly SyncedPlotStage[]>>;

const TITLE_MAX_LENGTH = 256;

/**
 * Adds synced plot stages to the defaults, switched off and only once, so that a deleted one stays
 * deleted. Stages over the limit are counted and tried again later. Returns the same defaults when
 * nothing is new.
 */
export function mergeImportedPlotDefaults(
  defaults: WorkspaceCreationDefaults,
  stages: SyncedPlotStages,
): { readonly defaults: WorkspaceCreationDefaults; readonly skipped: number } {
  const { importedPlotStageKeys } = defaults;
  const short = withStages(defaults.short, importedPlotStageKeys?.short, stages.short);
  const script = withStages(defaults.script, importedPlotStageKeys?.script, stages.script);
  const skipped = short.skipped + script.skipped;
  // `skipped` is reported even when nothing was added, as when all the new stages are over the
  // limit.
  if (!short.hasNews && !script.hasNews) return { defaults, skipped };
  // Both key lists are written even if only one kind has news; the other keeps its keys, or gets
  // an empty list if it had none.
  const merged = {
    ...defaults,
    short: short.defaults,
    script: script.defaults,
    importedPlotStageKeys: { short: short.importedKeys, script: script.importedKeys },
  };
  return { defaults: parse(workspaceCreationDefaultsSchema, merged), skipped };
}

function withStages(
  defaults: BookCreationDefaults,
  alreadyImported: readonly string[] = [],
  candidates: readonly SyncedPlotStage[],
) {
  const plotStages = [...defaults.plotStages];
  const keys = new Set(plotStages.map(({ key }) => key));
  const titles = new Set(plotStages.map(({ title }) => title.toLowerCase()));
  // Holds the titles of all candidates up front, so that a numbered title doesn't take one that a
  // later candidate brings.
  const wantedTitles = new Set(candidates.map(({ title }) => title.trim().toLowerCase()));
  const imported = new Set(alreadyImported);
  // Taken from the set and not from the list, so a repeated key in the list can't hide an
  // addition.
  const importedBefore = imported.size;
  let skipped = 0;

  for (const { key, title, description } of candidates) {
    // Also passes over a key that this loop has just imported. It isn't counted as skipped.
    if (imported.has(key)) continue;
    const isNew = !keys.has(key);
    // Worked out again for each candidate, since the stages grow as the loop goes on.
    const documents = plotStages.length + defaults.characterStructure.items.length + 1;
    const isFull =
      plotStages.length >= MAX_BOOK_PLOT_STAGES || documents >= MAX_BOOK_CHARACTER_DOCUMENTS;
    // A stage that is here already needs no room, only a place in the key list. A skipped key
    // isn't recorded, which is why a later merge can try it again.
    if (imported.size >= MAX_IMPORTED_PLOT_STAGE_KEYS || (isNew && isFull)) {
      skipped += 1;
      continue;
    }
    if (isNew) {
      const free = freeTitle(title.trim(), titles, wantedTitles);
      plotStages.push({ key, title: free, description, enabled: false });
      keys.add(key);
      titles.add(free.toLowerCase());
    }
    // Recorded even when the stage was here already; otherwise deleting it later would let the
    // next merge bring it back.
    imported.add(key);
  }
  return {
    defaults: { ...defaults, plotStages },
    importedKeys: [...imported],
    hasNews: imported.size > importedBefore,
    skipped,
  };
}

/** A number distinguishes it from the stages there are, and from those still to come. */
function freeTitle(title: string, taken: ReadonlySet<string>, wanted: ReadonlySet<string>): string {
  if (!taken.has(title.toLowerCase())) return title;
  for (let number = 2; ; number += 1) {
    // The suffix counts towards the 256: "（2）" takes 3, which leaves 253 for the title.
    const suffix = `（${number}）`;
    const free = textStart(title, TITLE_MAX_LENGTH - suffix.length).trimEnd() + suffix;
    // With "Act" taken and "Act" and "Act（2）" as candidates, the first becomes "Act（3）" and the
    // second keeps its title.
    if (!taken.has(free.toLowerCase()) && !wanted.has(free.toLowerCase())) return free;
  }
}
