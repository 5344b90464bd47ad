import * as v from "valibot";
import { uniqueCatalogValues } from "@/domain/catalog/ids";
import { MATERIAL_KINDS, SKILL_KINDS } from "@/domain/catalog/kinds";
import { trimmedTextSchema } from "@/domain/core/field-schemas";
import { isRecord } from "@/domain/core/is-record";
import { type RecordOf, rules } from "@/domain/core/schema";
import {
  LONG_WORKSPACE_INDEX_FILE_ID,
  LONG_WORKSPACE_INDEX_PATH,
  LongJsonFileReferenceSchema,
  LongProjectManifestSchemaVersionSchema,
  LongTimestampSchema,
  LongTitleSchema,
} from "./files/long-files";
import { LongBookIdSchema } from "./long-ids";

const libraryIdSchema = trimmedTextSchema(1, 512);
const libraryIdsSchema = v.pipe(
  v.array(libraryIdSchema),
  v.check((ids) => uniqueCatalogValues(ids), "Linked library ids must be unique."),
);

/** The libraries that a novel draws on, by what they offer. */
const LinkedMaterialIdsByKindSchema = v.object(v.entriesFromList(MATERIAL_KINDS, libraryIdsSchema));
const LinkedSkillIdsByKindSchema = v.object(v.entriesFromList(SKILL_KINDS, libraryIdsSchema));
export type LinkedMaterialIdsByKind = v.InferOutput<typeof LinkedMaterialIdsByKindSchema>;
export type LinkedSkillIdsByKind = v.InferOutput<typeof LinkedSkillIdsByKindSchema>;

const stageScopesSchema = v.pipe(
  v.array(
    v.picklist(["worldbuilding", "character_design", "plot_design", "draft", "continuity_ledger"]),
  ),
  v.minLength(1),
  v.maxLength(5),
  v.check((stages) => uniqueCatalogValues(stages), "Stage scopes must be unique."),
);

// Parsed entry by entry, since valibot's `record` drops keys such as “constructor”.
const stageScopesByLibrarySchema = v.pipe(
  v.custom<Readonly<Record<string, unknown>>>(isRecord, "Expected a map by library id."),
  v.transform((scopes) => Object.entries(scopes)),
  v.array(v.tuple([libraryIdSchema, stageScopesSchema])),
  v.transform((scopes) => Object.fromEntries(scopes)),
);

/** In which stages of the work each linked library applies. */
const LongLinkedResourceStageScopesSchema = v.strictObject({
  materials: stageScopesByLibrarySchema,
  skills: stageScopesByLibrarySchema,
});

/** What a novel is; its structure lives in the index file that it names. */
export const LongProjectManifestSchema = v.pipe(
  v.strictObject({
    schemaVersion: LongProjectManifestSchemaVersionSchema,
    kind: v.literal("quillmere.long-book"),
    id: LongBookIdSchema,
    title: LongTitleSchema,
    bookType: v.literal("long"),
    genre: trimmedTextSchema(1, 120),
    status: v.picklist(["editing", "completed"]),
    linkedMaterialIdsByKind: LinkedMaterialIdsByKindSchema,
    linkedSkillIdsByKind: LinkedSkillIdsByKindSchema,
    linkedResourceStageScopes: v.exactOptional(LongLinkedResourceStageScopesSchema),
    createdAt: LongTimestampSchema,
    updatedAt: LongTimestampSchema,
    workspaceIndexFile: LongJsonFileReferenceSchema,
  }),
  rules(({ workspaceIndexFile: { id, path } }, report) => {
    if (id !== LONG_WORKSPACE_INDEX_FILE_ID) {
      report(["workspaceIndexFile", "id"], "Invalid workspace index file id.");
    }
    if (path !== LONG_WORKSPACE_INDEX_PATH) {
      report(["workspaceIndexFile", "path"], "Invalid workspace index path.");
    }
  }),
);
export type LongProjectManifest = RecordOf<typeof LongProjectManifestSchema>;

export function emptyLongResourceBindings(): {
  linkedMaterialIdsByKind: LinkedMaterialIdsByKind;
  linkedSkillIdsByKind: LinkedSkillIdsByKind;
} {
  return {
    linkedMaterialIdsByKind: { character: [], gimmick: [], plot: [], draft: [], other: [] },
    linkedSkillIdsByKind: { general: [], plot: [], style: [], other: [] },
  };
}
