import * as v from "valibot";
import {
  wholeNumberSchema,
  workspaceTimestampSchema,
  workspaceTitleSchema,
} from "@/domain/core/field-schemas";
import { areDistinct } from "@/domain/core/lists/distinct";
import { type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";
import { prefixedWorkspaceIdSchema, workspaceStableIdSchema } from "@/domain/core/workspace-ids";
import {
  projectMatchesWorkspaceType,
  type WorkspaceDocumentReference,
  workspaceDocumentReferenceSchema,
} from "@/domain/core/workspace-records";

/** How many plot stages the author can have. Manifests made elsewhere may hold more. */
export const MAX_BOOK_PLOT_STAGES = 32;
/** How many documents a book can have outside its draft. */
export const MAX_BOOK_CHARACTER_DOCUMENTS = 4096;
export const PLOT_STAGE_DESCRIPTION_MAX_LENGTH = 20_000;

const orderSchema = wholeNumberSchema(1);
const documentIdSchema = prefixedWorkspaceIdSchema("doc");

const bookCharacterItemSchema = v.strictObject({
  id: prefixedWorkspaceIdSchema("character"),
  title: workspaceTitleSchema,
  order: orderSchema,
  documentId: documentIdSchema,
});
export type BookCharacterItem = RecordOf<typeof bookCharacterItemSchema>;

/** All characters in one text, or an overview and a document for each. */
const bookCharacterStructureSchema = v.variant("format", [
  v.strictObject({ format: v.literal("text"), documentId: documentIdSchema }),
  v.pipe(
    v.strictObject({
      format: v.literal("list"),
      overviewDocumentId: documentIdSchema,
      items: v.pipe(v.array(bookCharacterItemSchema), v.maxLength(MAX_BOOK_CHARACTER_DOCUMENTS)),
    }),
    rules(({ overviewDocumentId, items }, report) => {
      const titles = new Set(items.map(({ title }) => title.toLowerCase()));
      const distinct =
        differ(items, "id", "documentId", "order") &&
        titles.size === items.length &&
        items.every(({ documentId }) => documentId !== overviewDocumentId);
      if (!distinct) {
        report(["items"], "Character items require unique ids, documents, and order values.");
      }
    }),
  ),
]);
export type BookCharacterStructure = RecordOf<typeof bookCharacterStructureSchema>;

const bookPlotStageSchema = v.strictObject({
  id: prefixedWorkspaceIdSchema("stage"),
  title: workspaceTitleSchema,
  description: v.pipe(v.string(), v.maxLength(PLOT_STAGE_DESCRIPTION_MAX_LENGTH)),
  enabled: v.boolean(),
  order: orderSchema,
  documentId: documentIdSchema,
});
export type BookPlotStage = RecordOf<typeof bookPlotStageSchema>;

const bookDraftSectionSchema = v.pipe(
  v.strictObject({
    id: prefixedWorkspaceIdSchema("section"),
    title: workspaceTitleSchema,
    order: orderSchema,
    /** In the author's words, such as “两千字左右”. */
    wordCountRequirement: v.pipe(v.string(), v.maxLength(1000)),
    body: workspaceDocumentReferenceSchema,
    /** Where the characters stand when the section ends. */
    characterState: workspaceDocumentReferenceSchema,
    createdAt: workspaceTimestampSchema,
    updatedAt: workspaceTimestampSchema,
  }),
  rules(({ body, characterState }, report) => {
    if (body.id === characterState.id) report(["characterState", "id"], "Duplicate id.");
    if (body.path === characterState.path) {
      report(
        ["characterState", "path"],
        "Draft body and character state must use different files.",
      );
    }
  }),
);
export type BookDraftSection = RecordOf<typeof bookDraftSectionSchema>;

const bookDraftDirectorySchema = v.strictObject({
  id: v.literal("draft"),
  title: workspaceTitleSchema,
  sections: v.pipe(v.array(bookDraftSectionSchema), v.minLength(1), v.maxLength(100)),
  createdAt: workspaceTimestampSchema,
  updatedAt: workspaceTimestampSchema,
});
export type BookDraftDirectory = RecordOf<typeof bookDraftDirectorySchema>;

/**
 * The structure of a short story or script. Every write raises `revision`, and a change names the
 * revision it is based on, so that two editors never overwrite each other.
 */
export const bookProjectManifestSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(1),
    revision: wholeNumberSchema(0),
    kind: v.literal("quillmere.book"),
    id: v.pipe(
      workspaceStableIdSchema,
      v.regex(/^(?:book|script)_/, "Expected an id with the book_ or script_ prefix."),
    ),
    title: workspaceTitleSchema,
    bookType: v.picklist(["short", "script"]),
    genre: workspaceTitleSchema,
    status: v.picklist(["editing", "completed"]),
    createdAt: workspaceTimestampSchema,
    updatedAt: workspaceTimestampSchema,
    characterStructure: bookCharacterStructureSchema,
    plotStages: v.pipe(v.array(bookPlotStageSchema), v.maxLength(128)),
    /** Those of the characters and plot stages; draft sections hold their own two. */
    documents: v.pipe(
      v.array(workspaceDocumentReferenceSchema),
      v.maxLength(MAX_BOOK_CHARACTER_DOCUMENTS),
    ),
    draft: bookDraftDirectorySchema,
    /** Only on the book made from the one document that the first versions kept. */
    migration: v.exactOptional(
      v.strictObject({
        source: v.literal("legacy-single-workspace-v1"),
        migratedAt: workspaceTimestampSchema,
      }),
    ),
  }),
  rules((manifest, report) => {
    if (!projectMatchesWorkspaceType(manifest.id, manifest.bookType)) {
      report(["id"], "Book id must match its book type.");
    }
    reportSharedDocuments(bookFileReferences(manifest), report);
    reportMissingDocuments(manifest, report);
    if (!differ(manifest.draft.sections, "id", "order")) {
      report(["draft", "sections"], "Duplicate section id.");
    }
    if (!differ(manifest.plotStages, "id", "order", "documentId")) {
      report(["plotStages"], "Duplicate stage id.");
    }
  }),
);
export type BookProjectManifest = RecordOf<typeof bookProjectManifestSchema>;

/** Every document of a book: those of its structure, then body and character state by section. */
export function bookFileReferences(
  manifest: Pick<BookProjectManifest, "documents" | "draft">,
): readonly WorkspaceDocumentReference[] {
  const drafted = manifest.draft.sections.flatMap(({ body, characterState }) => [
    body,
    characterState,
  ]);
  return [...manifest.documents, ...drafted];
}

// Positions count the draft's documents too, so they may exceed the length of `documents`.
function reportSharedDocuments(
  documents: readonly WorkspaceDocumentReference[],
  report: ReportIssue,
): void {
  const ids = new Set<string>();
  const paths = new Set<string>();
  documents.forEach(({ id, path }, position) => {
    if (ids.has(id)) report(["documents", position, "id"], "Duplicate id.");
    if (paths.has(path)) {
      report(
        ["documents", position, "path"],
        "Two editable documents cannot reference the same file.",
      );
    }
    ids.add(id);
    paths.add(path);
  });
}

function reportMissingDocuments(
  { documents, characterStructure, plotStages }: BookProjectManifest,
  report: ReportIssue,
): void {
  const known = new Set(documents.map(({ id }) => id));
  const characterDocumentIds =
    characterStructure.format === "text"
      ? [characterStructure.documentId]
      : [
          characterStructure.overviewDocumentId,
          ...characterStructure.items.map(({ documentId }) => documentId),
        ];
  for (const id of [...characterDocumentIds, ...plotStages.map(({ documentId }) => documentId)]) {
    if (!known.has(id)) report(["documents"], `Missing document: ${id}`);
  }
}

/** Whether no two records share the value of any of these fields. */
function differ<T>(records: readonly T[], ...fields: readonly (keyof T)[]): boolean {
  return fields.every((field) => areDistinct(records.map((record) => record[field])));
}
