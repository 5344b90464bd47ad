/*
 * Defines what the manifest of a library or a group must look like: four strict schemas, told
 * apart by `kind` and joined in one union at the end. Common fields are spread into them, while
 * rules that span several values, such as distinct entry ids, run as a later step of a pipe. A
 * library lists its own entries; a group only refers to libraries by id, and nothing here checks
 * that such a library exists.
 */
import * as v from "valibot";
import { textSchema, trimmedTextSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import { type RecordOf, rules } from "@/domain/core/schema";
import { catalogInteropIdSchema, uniqueCatalogValues } from "./ids";
import {
  catalogLibraryTypeSchema,
  catalogTimestampSchema,
  catalogTitleSchema,
  materialLibraryKindSchema,
  materialStageIdSchema,
  skillKindSchema,
  skillStageIdSchema,
} from "./kinds";
import { catalogEntryPathSchema } from "./paths";

export const LIBRARY_MAX_ENTRIES = 4096;
/**
 * A manifest with more receipts than this fails validation as a whole; the list is not cut short.
 */
const MAX_RECEIPTS = 100_000;

const revisionSchema = wholeNumberSchema(0);
export const genreSchema = textSchema(0, 256);

/** Where a library, group or entry from the community came from. */
export const MarketplaceSourceSchema = v.strictObject({
  contentType: v.picklist(["group", "library", "skill"]),
  contentId: trimmedTextSchema(1, 512),
  version: wholeNumberSchema(1),
  installedAt: catalogTimestampSchema,
  bucketKind: v.exactOptional(skillKindSchema),
});

/**
 * An entry carries the path of its text, not the text itself, so changing the text alone need not
 * change anything here but `updatedAt`.
 */
const entryFields = {
  id: catalogInteropIdSchema,
  title: catalogTitleSchema,
  path: catalogEntryPathSchema,
  createdAt: catalogTimestampSchema,
  updatedAt: catalogTimestampSchema,
};

const materialEntryManifestSchema = v.strictObject({
  ...entryFields,
  stageId: materialStageIdSchema,
});

/**
 * The source fields are optional independently of each other: the schema accepts one without the
 * rest.
 */
const skillEntryManifestSchema = v.strictObject({
  ...entryFields,
  stageId: skillStageIdSchema,
  marketplaceSource: v.exactOptional(MarketplaceSourceSchema),
  sourceCommonSkillId: v.exactOptional(catalogInteropIdSchema),
  sourceSkillId: v.exactOptional(catalogInteropIdSchema),
  sourceSkillEntryId: v.exactOptional(catalogInteropIdSchema),
});

/**
 * Spread into all four manifests, so a field added here as required makes every stored manifest
 * without it invalid. The receipt pattern allows no further slash or dot in the name:
 * "receipts/ab-1.md" passes, "receipts/a/b.md" doesn't.
 */
const projectFields = {
  schemaVersion: v.literal(1),
  /** Counts the writes of the manifest. */
  revision: revisionSchema,
  writeReceipts: v.exactOptional(
    v.pipe(
      v.array(
        v.strictObject({
          id: catalogInteropIdSchema,
          path: v.pipe(v.string(), v.regex(/^receipts\/[a-z0-9_-]+\.md$/i)),
        }),
      ),
      v.maxLength(MAX_RECEIPTS),
    ),
  ),
  title: catalogTitleSchema,
  createdAt: catalogTimestampSchema,
  updatedAt: catalogTimestampSchema,
};

/**
 * Both genres must be present but may be empty strings. The overview is stored inline and has no
 * length limit here.
 */
export const materialLibraryManifestSchema = v.pipe(
  v.strictObject({
    ...projectFields,
    kind: v.literal("quillmere.material-library"),
    id: catalogInteropIdSchema,
    materialType: catalogLibraryTypeSchema,
    materialKind: materialLibraryKindSchema,
    parentGenre: genreSchema,
    subGenre: genreSchema,
    overview: v.string(),
    entries: v.pipe(v.array(materialEntryManifestSchema), v.maxLength(LIBRARY_MAX_ENTRIES)),
  }),
  distinctEntries(),
);
export type MaterialLibraryManifest = RecordOf<typeof materialLibraryManifestSchema>;

export const skillLibraryManifestSchema = v.pipe(
  v.strictObject({
    ...projectFields,
    kind: v.literal("quillmere.skill-library"),
    id: catalogInteropIdSchema,
    skillType: catalogLibraryTypeSchema,
    skillKind: skillKindSchema,
    overview: v.string(),
    /** Built-in libraries are read-only. */
    isBuiltin: v.boolean(),
    marketplaceSource: v.exactOptional(MarketplaceSourceSchema),
    entries: v.pipe(v.array(skillEntryManifestSchema), v.maxLength(LIBRARY_MAX_ENTRIES)),
  }),
  distinctEntries(),
);
export type SkillLibraryManifest = RecordOf<typeof skillLibraryManifestSchema>;

/**
 * An empty slot is a key that is absent; a key set to undefined is rejected. The check for
 * distinct members therefore sees only ids of filled slots.
 */
const memberSchema = v.exactOptional(catalogInteropIdSchema);

/** One library at most for each slot of a group. */
export const materialGroupMembersSchema = v.pipe(
  v.strictObject({
    character: memberSchema,
    gimmick: memberSchema,
    plot: memberSchema,
    draft: memberSchema,
    other: memberSchema,
  }),
  validateUniqueMemberIds(),
);

/** Unlike the material slots, unknown ones are dropped. */
export const skillGroupMembersSchema = v.pipe(
  v.object({
    general: memberSchema,
    plot: memberSchema,
    style: memberSchema,
    other: memberSchema,
  }),
  validateUniqueMemberIds(),
);

export const materialGroupManifestSchema = v.strictObject({
  ...projectFields,
  kind: v.literal("quillmere.material-group"),
  id: catalogInteropIdSchema,
  members: materialGroupMembersSchema,
});
export type MaterialGroupManifest = RecordOf<typeof materialGroupManifestSchema>;

export const skillGroupManifestSchema = v.strictObject({
  ...projectFields,
  kind: v.literal("quillmere.skill-group"),
  id: catalogInteropIdSchema,
  members: skillGroupMembersSchema,
  marketplaceSource: v.exactOptional(MarketplaceSourceSchema),
});
export type SkillGroupManifest = RecordOf<typeof skillGroupManifestSchema>;

/**
 * `kind` selects the one schema to apply, so its errors concern that kind alone. The checks for
 * distinct entries and members belong to the member schemas and run here as well.
 */
export const catalogProjectManifestSchema = v.variant("kind", [
  materialLibraryManifestSchema,
  skillLibraryManifestSchema,
  materialGroupManifestSchema,
  skillGroupManifestSchema,
]);
export type CatalogProjectManifest = RecordOf<typeof catalogProjectManifestSchema>;

/**
 * Has to stay a hoisted function declaration: the schemas above call it while the module loads,
 * when a `const` down here would not be initialised yet.
 */
function distinctEntries<
  T extends { readonly entries: readonly { readonly id: string; readonly path: string }[] },
>() {
  return rules<T>(({ entries }, report) => {
    // Ids and paths are checked independently, because two entries with different ids could still
    // point at the same file.
    if (!uniqueCatalogValues(entries.map(({ id }) => id))) {
      report(["entries"], "Entry ids must be unique.");
    }
    if (!uniqueCatalogValues(entries.map(({ path }) => path))) {
      report(["entries"], "Entry paths must be unique.");
    }
  });
}

/**
 * Keeps one library from filling two slots, such as `plot` and `other` of the same group. It looks
 * at values only, so it serves both kinds of group.
 */
function validateUniqueMemberIds<T extends Readonly<Record<string, string>>>() {
  return v.check<T, string>(
    (members) => uniqueCatalogValues(Object.values(members)),
    "Group member ids must be unique.",
  );
}
