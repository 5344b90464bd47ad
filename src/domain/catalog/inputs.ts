/*
 * Describes the input of each change to the catalog: creating a library, group or entry, and
 * saving an overview or entry. The create schemas are variants on `domain`, so each branch has its
 * own fields and refuses those of the other. The save schemas have the same fields for both
 * domains, so they use one object and let `libraryOfItsDomain` compare the library id with the
 * domain afterwards.
 */
import * as v from "valibot";
import { textSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import { type RecordOf, rules } from "@/domain/core/schema";
import { CATALOG_PROJECT_PREFIX, catalogIdHasPrefix, prefixedCatalogIdSchema } from "./ids";
import {
  type CatalogDomain,
  catalogDomainSchema,
  catalogLibraryTypeSchema,
  catalogTitleSchema,
  materialLibraryKindSchema,
  materialStageIdSchema,
  skillKindSchema,
  skillStageIdSchema,
} from "./kinds";
import { genreSchema, materialGroupMembersSchema, skillGroupMembersSchema } from "./manifests";

const overviewSchema = textSchema(0, 40_000);

/** The revision that the author saw; a later one refuses the change. */
const expectedRevisionSchema = v.exactOptional(wholeNumberSchema(0));

/**
 * Genres exist for materials and `isBuiltin` for skills. As the objects are strict, a skill with a
 * `parentGenre` is refused and not silently stripped.
 */
export const createCatalogLibraryInputSchema = v.variant("domain", [
  v.strictObject({
    domain: v.literal("material"),
    title: catalogTitleSchema,
    libraryType: catalogLibraryTypeSchema,
    materialKind: materialLibraryKindSchema,
    parentGenre: v.exactOptional(genreSchema),
    subGenre: v.exactOptional(genreSchema),
    overview: v.exactOptional(overviewSchema),
  }),
  v.strictObject({
    domain: v.literal("skill"),
    title: catalogTitleSchema,
    libraryType: catalogLibraryTypeSchema,
    skillKind: skillKindSchema,
    overview: v.exactOptional(overviewSchema),
    isBuiltin: v.exactOptional(v.boolean()),
  }),
]);
export type CreateCatalogLibraryInput = RecordOf<typeof createCatalogLibraryInputSchema>;

/**
 * The members follow the domain too, because material and skill groups have different slots.
 */
export const createCatalogGroupInputSchema = v.variant("domain", [
  v.strictObject({
    domain: v.literal("material"),
    title: catalogTitleSchema,
    members: v.exactOptional(materialGroupMembersSchema),
  }),
  v.strictObject({
    domain: v.literal("skill"),
    title: catalogTitleSchema,
    members: v.exactOptional(skillGroupMembersSchema),
  }),
]);
export type CreateCatalogGroupInput = RecordOf<typeof createCatalogGroupInputSchema>;

/**
 * Each branch knows its domain, so the prefix of the library id can be checked on the field
 * itself. An id such as "skilllib_abc" fails in the material branch.
 */
export const createCatalogEntryInputSchema = v.variant("domain", [
  v.strictObject({
    domain: v.literal("material"),
    libraryId: prefixedCatalogIdSchema(CATALOG_PROJECT_PREFIX["material-library"]),
    title: catalogTitleSchema,
    stageId: materialStageIdSchema,
    content: v.string(),
    expectedRevision: expectedRevisionSchema,
  }),
  v.strictObject({
    domain: v.literal("skill"),
    libraryId: prefixedCatalogIdSchema(CATALOG_PROJECT_PREFIX["skill-library"]),
    title: catalogTitleSchema,
    stageId: skillStageIdSchema,
    content: v.string(),
    expectedRevision: expectedRevisionSchema,
  }),
]);
export type CreateCatalogEntryInput = RecordOf<typeof createCatalogEntryInputSchema>;

/**
 * `libraryId` is a plain string at first, since its prefix depends on the value of `domain`. The
 * rule at the end of the pipe checks both its form and its prefix.
 */
export const saveCatalogOverviewInputSchema = v.pipe(
  v.strictObject({
    domain: catalogDomainSchema,
    libraryId: v.string(),
    content: overviewSchema,
    expectedRevision: expectedRevisionSchema,
  }),
  libraryOfItsDomain(),
);
export type SaveCatalogOverviewInput = RecordOf<typeof saveCatalogOverviewInputSchema>;

/**
 * Entry ids have the same prefix in both domains, so that field needs no later rule. The entry's
 * content has no length limit here, unlike an overview with its 40,000 characters.
 */
export const saveCatalogEntryInputSchema = v.pipe(
  v.strictObject({
    domain: catalogDomainSchema,
    libraryId: v.string(),
    entryId: prefixedCatalogIdSchema("entry"),
    content: v.string(),
    expectedRevision: expectedRevisionSchema,
  }),
  libraryOfItsDomain(),
);
export type SaveCatalogEntryInput = RecordOf<typeof saveCatalogEntryInputSchema>;

/**
 * Makes the rule that a library id must fit its domain. The type parameter asks for just these two
 * fields, so the schemas for overviews and entries can share it and keep their own output types.
 */
function libraryOfItsDomain<
  T extends { readonly domain: CatalogDomain; readonly libraryId: string },
>() {
  return rules<T>(({ domain, libraryId }, report) => {
    // For "skill" the key is "skill-library" and the prefix "skilllib", so "skilllib_abc" passes
    // and "materiallib_abc" is reported. A malformed id gets the same message, because
    // `catalogIdHasPrefix` checks the whole form as well.
    if (!catalogIdHasPrefix(libraryId, CATALOG_PROJECT_PREFIX[`${domain}-library`])) {
      report(["libraryId"], "Library id/domain mismatch.");
    }
  });
}
