// What one run of a library agent is given of its library.
import * as v from "valibot";
import { catalogInteropIdSchema } from "@/domain/catalog/ids";
import {
  catalogLibraryTypeSchema,
  catalogTitleSchema,
  materialLibraryKindSchema,
  materialStageIdSchema,
  skillKindSchema,
  skillStageIdSchema,
} from "@/domain/catalog/kinds";
import { libraryContentRevisionSchema } from "@/domain/catalog/library/mutation";
import { textSchema, trimmedTextSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import { validateUniqueValues } from "@/domain/core/lists/distinct";
import { type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";
import {
  LIBRARY_AGENT_ENTRY_MAX_CHARACTERS,
  LIBRARY_AGENT_MAX_ENTRIES,
  LIBRARY_AGENT_OVERVIEW_MAX_CHARACTERS,
  LIBRARY_AGENT_TOTAL_SNAPSHOT_MAX_CHARACTERS,
} from "./limits";

const documentIdSchema = trimmedTextSchema(1, 4096);
const originalLengthSchema = wholeNumberSchema(0, 33_554_432);

/**
 * The fields that both domains share. This stays a plain object schema without a pipe, because the
 * two schemas below spread its `entries` and add their own `stageId`.
 */
const entrySchema = v.strictObject({
  /** An entry of another library in the group has that library's id and "/" in front. */
  id: catalogInteropIdSchema,
  documentId: documentIdSchema,
  title: catalogTitleSchema,
  content: textSchema(0, LIBRARY_AGENT_ENTRY_MAX_CHARACTERS),
  /** Of `content`, even when that is cut. */
  revision: libraryContentRevisionSchema,
  readOnly: v.boolean(),
  sourceLibraryId: v.exactOptional(catalogInteropIdSchema),
  sourceLibraryTitle: v.exactOptional(catalogTitleSchema),
  truncated: v.exactOptional(v.boolean()),
  originalLength: v.exactOptional(originalLengthSchema),
});

/**
 * A stage of the other domain is refused here: "outline" is a skill stage, so a material entry
 * can't have it.
 */
const MaterialLibraryAgentEntrySnapshotSchema = v.pipe(
  v.strictObject({ ...entrySchema.entries, stageId: materialStageIdSchema }),
  rules((entry, report) => validateEntry(entry, report)),
);

const SkillLibraryAgentEntrySnapshotSchema = v.pipe(
  v.strictObject({ ...entrySchema.entries, stageId: skillStageIdSchema }),
  rules((entry, report) => validateEntry(entry, report)),
);

const readableLibrarySchema = v.strictObject({
  libraryId: catalogInteropIdSchema,
  title: catalogTitleSchema,
  kind: trimmedTextSchema(1, 64),
});
export type ReadableLibrary = RecordOf<typeof readableLibrarySchema>;

const libraryFields = {
  libraryId: catalogInteropIdSchema,
  title: catalogTitleSchema,
  libraryType: catalogLibraryTypeSchema,
  overviewDocumentId: documentIdSchema,
  overview: textSchema(0, LIBRARY_AGENT_OVERVIEW_MAX_CHARACTERS),
  overviewRevision: libraryContentRevisionSchema,
  overviewTruncated: v.exactOptional(v.boolean()),
  overviewOriginalLength: v.exactOptional(originalLengthSchema),
  readOnly: v.boolean(),
  /** The entry that is open in the editor. */
  activeEntryId: v.exactOptional(catalogInteropIdSchema),
  projectRevision: v.exactOptional(wholeNumberSchema(0)),
  /** Of all readable libraries, so it may exceed what one library can hold. */
  omittedEntryCount: v.exactOptional(wholeNumberSchema(0)),
  groupId: v.exactOptional(catalogInteropIdSchema),
  groupTitle: v.exactOptional(catalogTitleSchema),
  readableLibraries: v.exactOptional(
    v.pipe(v.array(readableLibrarySchema), v.minLength(1), v.maxLength(8)),
  ),
};

/**
 * `domain` selects the branch, and with it the allowed library kinds and the stages of the
 * entries. A snapshot therefore can't mix material and skill entries.
 */
const snapshotSchema = v.variant("domain", [
  v.strictObject({
    domain: v.literal("material"),
    ...libraryFields,
    kind: materialLibraryKindSchema,
    entries: v.pipe(
      v.array(MaterialLibraryAgentEntrySnapshotSchema),
      v.maxLength(LIBRARY_AGENT_MAX_ENTRIES),
    ),
  }),
  v.strictObject({
    domain: v.literal("skill"),
    ...libraryFields,
    kind: skillKindSchema,
    entries: v.pipe(
      v.array(SkillLibraryAgentEntrySnapshotSchema),
      v.maxLength(LIBRARY_AGENT_MAX_ENTRIES),
    ),
  }),
]);
export type LibraryAgentWorkspaceSnapshot = RecordOf<typeof snapshotSchema>;
/**
 * Covers the entries of both domains, since indexing the union of snapshots gives the union of
 * their entry types.
 */
export type LibraryAgentEntrySnapshot = LibraryAgentWorkspaceSnapshot["entries"][number];

/**
 * These rules need the whole snapshot, as they compare entries with each other and with the
 * library. What one entry can break by itself is checked in its own schema.
 */
export const LibraryAgentWorkspaceSnapshotSchema = v.pipe(
  snapshotSchema,
  rules((snapshot, report) => {
    validateLibrary(snapshot, report);
    validateEntryList(snapshot, report);
    validateSources(snapshot, report);
  }),
);

/** The libraries whose entries a run may read: those of the group, or its own alone. */
export function readableLibraries(
  snapshot: LibraryAgentWorkspaceSnapshot,
): readonly ReadableLibrary[] {
  const { libraryId, title, kind } = snapshot;
  // The list is optional, and a library without one reads itself. An empty list never gets this
  // far in a parsed snapshot, because the schema asks for at least one library.
  return snapshot.readableLibraries ?? [{ libraryId, title, kind }];
}

/**
 * Checks that the optional fields of one entry agree with each other. It serves both domains, as
 * it needs none but the shared fields.
 */
function validateEntry(entry: RecordOf<typeof entrySchema>, report: ReportIssue): void {
  const { truncated, originalLength, content, sourceLibraryId, sourceLibraryTitle } = entry;
  // A missing length counts as 0, which is never above the content length, so one condition
  // catches both a missing length and one that is too small. For content of 2 characters, an
  // `originalLength` of 2 is refused and 3 passes.
  if (truncated && (originalLength ?? 0) <= content.length) {
    report(["originalLength"], "A truncated library entry must report its original length.");
  }
  // An absent `truncated` means the same as false, so a length may not stand without the flag.
  if (!truncated && originalLength !== undefined) {
    report(["originalLength"], "An untruncated library entry must omit originalLength.");
  }
  // Compares presence alone: both fields or neither pass, and one without the other is reported.
  if ((sourceLibraryId === undefined) !== (sourceLibraryTitle === undefined)) {
    report(
      ["sourceLibraryId"],
      "Peer library entries must include both sourceLibraryId and sourceLibraryTitle.",
    );
  }
}

/**
 * Applies the truncation rule of the entries to the overview, and asks that the group's id and
 * title come together.
 */
function validateLibrary(snapshot: LibraryAgentWorkspaceSnapshot, report: ReportIssue): void {
  const { overview, overviewTruncated, overviewOriginalLength, groupId, groupTitle } = snapshot;
  // Both overview issues point at the same field. At most one of them can occur, since they need
  // opposite values of `overviewTruncated`.
  const path = ["overviewOriginalLength"];
  if (overviewTruncated && (overviewOriginalLength ?? 0) <= overview.length) {
    report(path, "A truncated library overview must report its original length.");
  }
  if (!overviewTruncated && overviewOriginalLength !== undefined) {
    report(path, "An untruncated library overview must omit its original length.");
  }
  if ((groupId === undefined) !== (groupTitle === undefined)) {
    report(["groupId"], "A library group must include both groupId and groupTitle.");
  }
}

/**
 * Checks the entries as one list: no id or document id twice, an active entry that exists, and a
 * total size within the budget.
 */
function validateEntryList(snapshot: LibraryAgentWorkspaceSnapshot, report: ReportIssue): void {
  const { activeEntryId, overview } = snapshot;
  // `snapshot.entries` is a union of two array types. The annotation turns it into one array of
  // either entry, so the callbacks below work on a single element type.
  const entries: readonly LibraryAgentEntrySnapshot[] = snapshot.entries;
  // The path holds the position of the entry, so an issue leads to the entry that repeats a value
  // and not just to the list.
  const unique = (field: "id" | "documentId", label: string) => {
    const values = entries.map((entry) => entry[field]);
    validateUniqueValues(values, (at) => ["entries", at, field], label, report);
  };
  unique("id", "library entry id");
  unique("documentId", "library entry document id");
  // No active entry is fine, but an id that is given must belong to an entry of this snapshot. An
  // entry left out of the snapshot can't be the active one.
  if (activeEntryId !== undefined && !entries.some(({ id }) => id === activeEntryId)) {
    report(["activeEntryId"], "The active library entry must be present in the snapshot.");
  }
  // The sum starts at the overview's length, so overview and contents share one budget while
  // titles and ids are free. Three entries of 100,000 and an overview of 20,000 make 320,000,
  // which still passes; one character more is refused. Lengths count UTF-16 units.
  const total = entries.reduce((sum, { content }) => sum + content.length, overview.length);
  if (total > LIBRARY_AGENT_TOTAL_SNAPSHOT_MAX_CHARACTERS) {
    report(["entries"], "The library agent snapshot exceeds its total character budget.");
  }
}

/**
 * Ties each entry to a library that the run may read, and keeps the entries of other libraries
 * read-only.
 */
function validateSources(snapshot: LibraryAgentWorkspaceSnapshot, report: ReportIssue): void {
  const { libraryId } = snapshot;
  // Without a `readableLibraries` list this set holds the library itself, so an entry from any
  // other source is then refused.
  const readable = new Set(readableLibraries(snapshot).map((library) => library.libraryId));
  if (!readable.has(libraryId)) {
    report(["readableLibraries"], "readableLibraries must include the current libraryId.");
  }
  // An entry without a source belongs to the snapshot's own library. Naming the own library as the
  // source has the same effect.
  for (const [at, { sourceLibraryId = libraryId, readOnly }] of snapshot.entries.entries()) {
    if (!readable.has(sourceLibraryId)) {
      report(
        ["entries", at, "sourceLibraryId"],
        "Entry sourceLibraryId must be listed in readableLibraries.",
      );
    }
    // Own entries may be writable or not; the rule concerns entries whose source is another
    // library, even one that is listed as readable.
    if (sourceLibraryId !== libraryId && !readOnly) {
      report(["entries", at, "readOnly"], "Peer group library entries must be read-only.");
    }
  }
}
