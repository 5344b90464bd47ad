// What passes between a publication and the local skill libraries.
import * as v from "valibot";
import { CATALOG_LIBRARY_TYPES, SKILL_KINDS, type SkillKind } from "@/domain/catalog/kinds";
import { MarketplaceSourceSchema } from "@/domain/catalog/manifests";
import type { CatalogLibrarySnapshot } from "@/domain/catalog/registrations";
import { communityIdSchema } from "@/domain/community/fields";
import { QuillmereError } from "@/domain/core/app-error";
import { textSchema, wholeNumberSchema, workspaceTitleSchema } from "@/domain/core/field-schemas";
import { type RecordOf, safeParse } from "@/domain/core/schema";
import {
  MARKETPLACE_CONTENT_MAX_CHARACTERS,
  MARKETPLACE_LIBRARY_MAX_SKILLS,
  type MarketplaceContentDetail,
  MarketplaceContentRefSchema,
  MarketplaceLibraryTypeSchema,
  type MarketplaceSkillDetail,
  MarketplaceSkillKindSchema,
  MarketplaceSkillStageSchema,
} from "./content";

const contentTextSchema = textSchema(0, MARKETPLACE_CONTENT_MAX_CHARACTERS);

const MarketplaceInstallEntrySchema = v.strictObject({
  marketplaceSkillId: communityIdSchema,
  title: workspaceTitleSchema,
  stageId: MarketplaceSkillStageSchema,
  content: contentTextSchema,
});
export type MarketplaceInstallEntry = RecordOf<typeof MarketplaceInstallEntrySchema>;

/** The skills of one kind, which go into one local library. */
const MarketplaceInstallBucketSchema = v.strictObject({
  kind: MarketplaceSkillKindSchema,
  libraryType: MarketplaceLibraryTypeSchema,
  availableLibraryTypes: v.pipe(
    v.array(MarketplaceLibraryTypeSchema),
    v.minLength(1),
    v.maxLength(CATALOG_LIBRARY_TYPES.length),
  ),
  entries: v.pipe(
    v.array(MarketplaceInstallEntrySchema),
    v.minLength(1),
    v.maxLength(MARKETPLACE_LIBRARY_MAX_SKILLS),
  ),
});
export type MarketplaceInstallBucket = RecordOf<typeof MarketplaceInstallBucketSchema>;

const bucketsSchema = v.pipe(
  v.array(MarketplaceInstallBucketSchema),
  v.minLength(1),
  v.maxLength(SKILL_KINDS.length),
);

export const MarketplaceInstallPackageSchema = v.strictObject({
  source: v.pick(MarketplaceSourceSchema, ["contentType", "contentId", "version"]),
  title: workspaceTitleSchema,
  overview: contentTextSchema,
  buckets: bucketsSchema,
  createGroup: v.boolean(),
  targetLibraryId: v.exactOptional(communityIdSchema),
});
export type MarketplaceInstallPackage = RecordOf<typeof MarketplaceInstallPackageSchema>;
export type MarketplacePackageSource = MarketplaceInstallPackage["source"];

const MarketplaceInstallPreviewSchema = v.strictObject({
  ref: MarketplaceContentRefSchema,
  title: workspaceTitleSchema,
  version: wholeNumberSchema(1),
  alreadyInstalled: v.boolean(),
  buckets: bucketsSchema,
  orderNotice: v.exactOptional(v.string()),
});
export type MarketplaceInstallPreview = RecordOf<typeof MarketplaceInstallPreviewSchema> & {
  /** By it the install tells that the publication is still the one that was previewed. */
  readonly fingerprint: string;
};

const chosenTypeSchema = v.optional(MarketplaceLibraryTypeSchema);

export const MarketplaceInstallInputSchema = v.strictObject({
  ref: MarketplaceContentRefSchema,
  targetLibraryId: v.optional(communityIdSchema),
  libraryTypesByKind: v.optional(
    v.strictObject({
      general: chosenTypeSchema,
      plot: chosenTypeSchema,
      style: chosenTypeSchema,
      other: chosenTypeSchema,
    }),
  ),
});
export type MarketplaceInstallInput = RecordOf<typeof MarketplaceInstallInputSchema>;

export type MarketplaceInstallRequest = MarketplaceInstallInput & {
  readonly fingerprint: string;
  /** The target library's revision as the author last saw it. */
  readonly expectedRevision?: number | undefined;
};

const CatalogInstallMarketplaceSkillContentResultSchema = v.strictObject({
  source: MarketplaceContentRefSchema,
  version: wholeNumberSchema(1),
  title: v.string(),
  alreadyInstalled: v.boolean(),
  libraryIds: v.array(communityIdSchema),
  groupId: v.exactOptional(communityIdSchema),
});
export type LocalInstallResult = RecordOf<typeof CatalogInstallMarketplaceSkillContentResultSchema>;

const MarketplaceInstallResultSchema = v.strictObject({
  ...CatalogInstallMarketplaceSkillContentResultSchema.entries,
  downloadCounted: v.boolean(),
});
export type MarketplaceInstallResult = RecordOf<typeof MarketplaceInstallResultSchema>;

/** Sorts a publication's skills into one bucket for each kind. */
export function installPackage(
  { contentType, id, version, title, overview }: MarketplaceContentDetail,
  skills: readonly MarketplaceSkillDetail[],
): MarketplaceInstallPackage {
  const buckets = SKILL_KINDS.flatMap((kind) => bucketOf(kind, skills) ?? []);
  if (buckets.length === 0) throw new QuillmereError("configuration", "该内容没有可安装的技能。");
  const source = { contentType, contentId: id, version };
  const createGroup = contentType === "group";
  const planned = { source, title, overview, buckets, createGroup };
  const result = safeParse(MarketplaceInstallPackageSchema, planned);
  if (result.success) return result.output;
  const message =
    "该内容超出安装限制：标题须为 1–256 个字，简介和每个技能正文最多 100,000 字，每类技能最多 4,096 个。";
  throw new QuillmereError("protocol", message, { cause: result.error });
}

function bucketOf(
  kind: SkillKind,
  allSkills: readonly MarketplaceSkillDetail[],
): MarketplaceInstallBucket | undefined {
  const skills = allSkills.filter((skill) => skill.kind === kind);
  const availableLibraryTypes = [...new Set(skills.map(({ libraryType }) => libraryType))];
  const [libraryType] = availableLibraryTypes;
  const entries = skills.map(({ id, title, stageId, content }) => ({
    marketplaceSkillId: id,
    title,
    stageId,
    content: content.toWellFormed(), // JSON can carry half a character, a file can't
  }));
  return libraryType && { kind, libraryType, availableLibraryTypes, entries };
}

/** Where this very version is installed, if anywhere. */
export function installedVersion(
  { skills, skillGroups }: Pick<CatalogLibrarySnapshot, "skills" | "skillGroups">,
  source: MarketplacePackageSource,
): LocalInstallResult | null {
  const matches = ({
    marketplaceSource: stamp,
  }: {
    marketplaceSource?: MarketplacePackageSource;
  }) =>
    stamp?.contentType === source.contentType &&
    stamp.contentId === source.contentId &&
    stamp.version === source.version;
  const libraries = skills.filter((library) => matches(library) || library.entries.some(matches));
  const group = skillGroups.find(matches);
  const first = group ?? libraries[0];
  if (!first) return null;
  return {
    ...installedSource(source),
    title: first.title,
    alreadyInstalled: true,
    libraryIds: libraries.map(({ id }) => id),
    ...(group && { groupId: group.id }),
  };
}

/** How an install's result names what was installed. */
export function installedSource({ contentType, contentId, version }: MarketplacePackageSource) {
  return { source: { contentType, id: contentId }, version };
}
