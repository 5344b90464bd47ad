import * as v from "valibot";
import {
  LIBRARY_AGENT_ENTRY_MAX_CHARACTERS,
  LIBRARY_AGENT_OVERVIEW_MAX_CHARACTERS,
} from "@/domain/catalog/agent/limits";
import { catalogInteropIdSchema } from "@/domain/catalog/ids";
import { catalogDomainSchema, catalogTitleSchema } from "@/domain/catalog/kinds";
import { textSchema, trimmedTextSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import type { RecordOf } from "@/domain/core/schema";
import type { LibrarySelection } from "./selection";

export const libraryContentRevisionSchema = v.pipe(v.string(), v.regex(/^v1:\d+:[0-9a-f]{8}$/));

const stageIdSchema = textSchema(1, 64);
const documentIdSchema = textSchema(1, 4096);

const commonFields = {
  domain: catalogDomainSchema,
  libraryId: catalogInteropIdSchema,
  title: catalogTitleSchema,
  /** The whole new text. */
  text: textSchema(0, LIBRARY_AGENT_ENTRY_MAX_CHARACTERS),
  /** Of the text that the agent saw; for a new entry, of the empty text. */
  baseRevision: libraryContentRevisionSchema,
  baseProjectRevision: v.exactOptional(wholeNumberSchema(0)),
  summary: trimmedTextSchema(1, 2000),
};

const entryFields = {
  stageId: stageIdSchema,
  /** What the agent knew as the title. Older edits lack it, and set their title in any case. */
  baseTitle: v.exactOptional(catalogTitleSchema),
};

/** One change that a library agent asks for. */
export const libraryMutationSchema = v.variant("operation", [
  v.strictObject({
    kind: v.literal("library-entry-mutation"),
    operation: v.literal("create"),
    ...commonFields,
    ...entryFields,
    /** The same in successive calls of one run that shape one new entry. */
    creationId: v.exactOptional(textSchema(1, 512)),
  }),
  v.strictObject({
    kind: v.literal("library-entry-mutation"),
    operation: v.literal("edit"),
    ...commonFields,
    ...entryFields,
    entryId: catalogInteropIdSchema,
    documentId: documentIdSchema,
  }),
  v.strictObject({
    kind: v.literal("library-overview-mutation"),
    operation: v.literal("edit-overview"),
    ...commonFields,
    text: textSchema(0, LIBRARY_AGENT_OVERVIEW_MAX_CHARACTERS),
    documentId: documentIdSchema,
  }),
]);
export type LibraryMutation = RecordOf<typeof libraryMutationSchema>;
export type LibraryCreateMutation = Extract<LibraryMutation, { operation: "create" }>;
export type LibraryEditMutation = Exclude<LibraryMutation, { operation: "create" }>;

/** Whether a mutation gives an existing entry another title. */
export function renamesEntry(mutation: LibraryMutation): boolean {
  return mutation.operation === "edit" && mutation.title !== mutation.baseTitle;
}

/** The document that a mutation changes. A new entry has none yet, so the overview stands in. */
export function libraryMutationSelection(mutation: LibraryMutation): LibrarySelection {
  const { domain, libraryId } = mutation;
  return { domain, libraryId, entryId: mutation.operation === "edit" ? mutation.entryId : null };
}
