import * as v from "valibot";
import { parse, type ReportIssue, rules, type Schema } from "@/domain/core/schema";
import { remembering } from "@/domain/core/shortcut";
import { filesPlainlyDiffer, validateFileReferences } from "@/domain/novels/file-references";
import type { LongForeshadowing, LongForeshadowingBeat } from "@/domain/novels/foreshadowing";
import {
  type LongWorkspaceIndex,
  LongWorkspaceIndexSnapshotObjectSchema,
} from "@/domain/novels/long-index";
import { validateChapterFileIndex, validateLedger } from "./chapter-rules";
import { validateIndexEntities } from "./entity-rules";
import { plotTables, validatePlot } from "./plot-rules";
import { validateIndexProjection } from "./projection-rules";

export { collectLongWorkspaceFileReferences } from "@/domain/novels/file-references";

/** The door through which every index passes, on its way in and on its way out. */
export const LongWorkspaceIndexSnapshotSchema: Schema<LongWorkspaceIndex> = remembering(
  v.pipe(
    LongWorkspaceIndexSnapshotObjectSchema,
    rules((index, addIssue, recordsAreSound) =>
      validateLongWorkspaceIndexSnapshot(index, addIssue, recordsAreSound),
    ),
  ),
);
export const canonicalLongWorkspaceIndexSchema = LongWorkspaceIndexSnapshotSchema;

export function parseLongWorkspaceIndex(value: unknown): LongWorkspaceIndex {
  return parse(canonicalLongWorkspaceIndexSchema, value);
}

/** Whether the records of an index fit together. What stands first is reported first. */
export function validateLongWorkspaceIndexSnapshot(
  index: LongWorkspaceIndex,
  report: ReportIssue,
  recordsAreSound = false,
): void {
  let soundSoFar = recordsAreSound;
  const addIssue: ReportIssue = (path, message) => {
    soundSoFar = false;
    report(path, message);
  };
  const entities = validateIndexEntities(index, addIssue);
  const tables = plotTables(index.plot);
  validatePlot(index.plot, tables, entities.characterIds, addIssue);
  validateChapterFileIndex(index, tables, entities.characterIds, addIssue);
  if (!soundSoFar || !filesPlainlyDiffer(index)) validateFileReferences(index, addIssue);
  validateLedger(index, tables, addIssue);
  validateIndexProjection(index, entities, tables, addIssue);
}

export function longForeshadowBeats(index: LongWorkspaceIndex): LongForeshadowingBeat[] {
  return index.plot.foreshadowing.flatMap(({ beats }) => beats);
}

export function longForeshadowForBeat(
  index: LongWorkspaceIndex,
  beatId: string,
): LongForeshadowing | undefined {
  return index.plot.foreshadowing.find(({ beats }) => beats.some(({ id }) => id === beatId));
}
