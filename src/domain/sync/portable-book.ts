import * as v from "valibot";
import { MAX_BOOK_CHARACTER_DOCUMENTS, MAX_BOOK_PLOT_STAGES } from "@/domain/books/manifest";
import { MATERIAL_KINDS, SKILL_KINDS } from "@/domain/catalog/kinds";
import { digestSchema, textSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import { isRecord } from "@/domain/core/is-record";
import { areDistinct } from "@/domain/core/lists/distinct";
import { type RecordOf, rules } from "@/domain/core/schema";
import { type SyncItem, syncPathSchema, syncTimeSchema } from "./item";

/** The id that the characters' text, or the overview of their list, has on every device. */
export const CHARACTER_DESIGN_ID = "character_design";

export const PORTABLE_STAGE_TITLE_MAX_LENGTH = 120;

export function sectionBodyId(sectionId: string): string {
  return `draft-section:${sectionId}:body`;
}

export function sectionCharacterStateId(sectionId: string): string {
  return `draft-section:${sectionId}:character-state`;
}

const idSchema = textSchema(1, 512);
const titleSchema = textSchema(1, 256);
const times = { createdAt: syncTimeSchema, updatedAt: syncTimeSchema };

const distinctIdsSchema = v.pipe(
  v.array(idSchema),
  v.check((ids) => areDistinct(ids), "Ids must be distinct."),
);

const links = {
  linkedMaterialIdsByKind: v.strictObject(v.entriesFromList(MATERIAL_KINDS, distinctIdsSchema)),
  linkedSkillIdsByKind: v.strictObject(v.entriesFromList(SKILL_KINDS, distinctIdsSchema)),
};

/** The libraries that a work uses, out of any record that names them. */
export const portableLinksSchema = v.object(links);
export type PortableLinks = RecordOf<typeof portableLinksSchema>;

const documentSchema = v.strictObject({
  id: idSchema,
  title: titleSchema,
  path: v.pipe(syncPathSchema, v.endsWith(".md")),
  ...times,
});

const sectionSchema = v.pipe(
  v.strictObject({
    id: idSchema,
    title: titleSchema,
    wordCountRequirement: textSchema(0, 1000),
    body: documentSchema,
    characterState: documentSchema,
    ...times,
  }),
  rules(({ id, body, characterState }, report) => {
    if (body.id !== sectionBodyId(id)) report(["body", "id"], "Expected the section's id.");
    if (characterState.id !== sectionCharacterStateId(id)) {
      report(["characterState", "id"], "Expected the section's id.");
    }
  }),
);

const creationOperationSchema = v.strictObject({
  operationId: idSchema,
  requestHash: digestSchema,
  sections: v.pipe(
    v.array(v.strictObject({ clientSectionId: idSchema, sectionId: idSchema })),
    v.minLength(1),
    v.maxLength(100),
  ),
  createdAt: syncTimeSchema,
});

/**
 * A short story or script as all devices and the desktop edition know it. The document of a plot
 * stage or character has that one's id; stages and sections stand in their order.
 */
export const portableBookSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(4),
    revision: wholeNumberSchema(0),
    kind: v.literal("quillmere.book"),
    id: idSchema,
    title: titleSchema,
    ...times,
    bookType: v.picklist(["short", "script"]),
    genre: v.picklist(["世情", "追妻", "科幻", "悬疑", "其他"]),
    status: v.picklist(["editing", "completed"]),
    ...links,
    documents: v.pipe(v.array(documentSchema), v.maxLength(MAX_BOOK_CHARACTER_DOCUMENTS)),
    characterStructure: v.variant("format", [
      v.strictObject({ format: v.literal("text") }),
      v.strictObject({
        format: v.literal("list"),
        items: v.pipe(
          v.array(
            v.strictObject({ id: idSchema, title: titleSchema, order: wholeNumberSchema(1) }),
          ),
          v.maxLength(MAX_BOOK_CHARACTER_DOCUMENTS),
        ),
      }),
    ]),
    plotStages: v.pipe(
      v.array(
        v.strictObject({
          id: textSchema(1, 120),
          title: textSchema(1, PORTABLE_STAGE_TITLE_MAX_LENGTH),
          description: textSchema(1, 20_000),
          enabled: v.boolean(),
        }),
      ),
      v.minLength(1),
      v.maxLength(MAX_BOOK_PLOT_STAGES),
    ),
    draft: v.strictObject({
      id: v.literal("draft"),
      title: titleSchema,
      sections: v.pipe(v.array(sectionSchema), v.minLength(1), v.maxLength(100)),
      ...times,
    }),
    /** Of the desktop edition; other devices only pass them on. */
    draftSectionCreationOperations: v.exactOptional(
      v.pipe(v.array(creationOperationSchema), v.maxLength(256)),
    ),
  }),
  rules((book, report) => {
    if (!hasSoundReferences(book)) report([], "作品包含重复或缺失的结构引用。");
  }),
);
export type PortableBook = RecordOf<typeof portableBookSchema>;

/** Tells apart two books that have the same id. */
export function bookCreationTime({ files }: SyncItem): unknown {
  const manifest: unknown = JSON.parse(files["quillmere.json"] ?? "null");
  return isRecord(manifest) ? manifest.createdAt : undefined;
}

function hasSoundReferences({
  documents,
  characterStructure,
  plotStages,
  draft: { sections },
}: PortableBook): boolean {
  const characters = characterStructure.format === "list" ? characterStructure.items : [];
  const owners = [{ id: CHARACTER_DESIGN_ID }, ...characters, ...plotStages];
  const known = new Set(documents.map(({ id }) => id));
  const files = [
    ...documents,
    ...sections.flatMap(({ body, characterState }) => [body, characterState]),
  ];
  return (
    owners.every(({ id }) => known.has(id)) &&
    areDistinct(files.map(({ id }) => id)) &&
    areDistinct(files.map(({ path }) => path)) &&
    areDistinct(sections.map(({ id }) => id)) &&
    areDistinct(plotStages.map(({ id }) => id)) &&
    plotStages.some(({ enabled }) => enabled)
  );
}
