import * as v from "valibot";
import { parse, type ReportIssue, rules, type Schema } from "@/domain/core/schema";
import { memoizedSchema } from "@/domain/core/schema-fast-path";
import {
  type FileLists,
  fileListsOf,
  filesPlainlyDiffer,
  validateFileReferences,
} from "@/domain/novels/files/references";
import {
  type LongWorkspaceIndex,
  LongWorkspaceIndexSnapshotObjectSchema,
} from "@/domain/novels/long-index";
import { validateChapterFileIndex } from "./chapter-rules";
import { validateIndexEntities } from "./entity-rules";
import { validateLedger } from "./ledger-rules";
import { memoizedRule } from "./memoized-rule";
import { validatePlot } from "./plot-rules";
import { validateIndexProjection } from "./projection-rules";

export { collectLongWorkspaceFileReferences } from "@/domain/novels/files/references";

/** Validates every index that is read or written. */
const LongWorkspaceIndexSnapshotSchema: Schema<LongWorkspaceIndex> = memoizedSchema(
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

/** The cross-record rules of an index, in the order in which their issues are reported. */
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
  validateIndexEntities(index, addIssue);
  validatePlot(index, addIssue);
  const { chapters, characters, plot } = index;
  validateChapterFileIndex({ chapters, characters, chapterCards: plot.chapterCards }, addIssue);
  const validateFiles = soundSoFar ? validateFilesOfSoundRecords : validateFileReferences;
  validateFiles(fileListsOf(index), addIssue);
  validateLedger(index, addIssue);
  validateIndexProjection(index, addIssue);
}

const validateFilesOfSoundRecords = memoizedRule((files: FileLists, addIssue) => {
  if (!filesPlainlyDiffer(files)) validateFileReferences(files, addIssue);
});
