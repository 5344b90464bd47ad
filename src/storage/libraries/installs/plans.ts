/*
 * Turns a marketplace package into folders to create, with all their texts held in memory and
 * nothing written. Each bucket becomes a library manifest with its entry files; a group manifest
 * follows when the package asks for one, because it needs the ids of those libraries. Titles are
 * made free against the snapshot, and folder names against both the disk and the plans already
 * made. Both can go stale, so the plans should be staged under the same catalog lock in which the
 * snapshot was read.
 */
import type { SkillKind } from "@/domain/catalog/kinds";
import { skillGroupManifestSchema, skillLibraryManifestSchema } from "@/domain/catalog/manifests";
import type { CatalogLibrarySnapshot } from "@/domain/catalog/registrations";
import type {
  MarketplaceInstallEntry,
  MarketplaceInstallPackage,
} from "@/domain/community/marketplace/install";
import { FreeTitles } from "@/domain/community/marketplace/titles";
import { parse } from "@/domain/core/schema";
import { utf8Encode } from "@/domain/core/sha256";
import { textStart } from "@/domain/core/text/cut-text";
import { serializeJson } from "@/domain/core/text/json-text";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import {
  CATALOG_ENTRIES_DIRECTORY,
  CATALOG_MANIFEST_FILE,
  CATALOG_PROJECT_PARENTS,
} from "@/storage/files/layout/catalog-paths";
import { sanitizeCatalogDirectoryName } from "@/storage/libraries/catalog-names";
import type { LibraryFileWrite } from "@/storage/libraries/transactions/intent";

/** One folder to create. Its manifest is the last file. */
export interface ProjectPlan {
  /**
   * A workspace path that was free when the plan was made.
   */
  readonly root: string;
  readonly id: string;
  /**
   * Paths are relative to the root.
   */
  readonly files: readonly LibraryFileWrite[];
}

export interface InstallPlans {
  readonly plans: readonly ProjectPlan[];
  /**
   * In the order of the buckets, without the group.
   */
  readonly libraryIds: readonly string[];
  /**
   * Absent when the package is not a group.
   */
  readonly groupId?: string;
}

export type CreateCatalogId = (prefix: string) => string;

const BUCKET_LABELS: Readonly<Record<SkillKind, string>> = {
  general: "通用",
  plot: "剧情",
  style: "风格",
  other: "其他",
};
const LABELLED_TITLE_MAX_LENGTH = 248;
/** A phone allows 255 in a name; the rest is for a number. */
const FOLDER_NAME_MAX_BYTES = 240;

/** One new library for each bucket, and a group around them where the package is one. */
export async function marketplaceProjectPlans(
  { source, title, overview, buckets, createGroup }: MarketplaceInstallPackage,
  snapshot: CatalogLibrarySnapshot,
  backend: FileTreeBackend,
  now: string,
  createId: CreateCatalogId,
): Promise<InstallPlans> {
  const plans: ProjectPlan[] = [];
  // Keyed by kind, so the group can point to one library of each kind.
  const members: Partial<Record<SkillKind, string>> = {};
  const common = { schemaVersion: 1, revision: 0, createdAt: now, updatedAt: now };
  const stamp = { ...source, installedAt: now };
  // Shared by all the buckets, so that two new libraries cannot take the same title either.
  const libraryTitles = new FreeTitles(snapshot.skills.map((library) => library.title));

  for (const { kind, libraryType, entries } of buckets) {
    const id = createId("skilllib");
    // The title is cut before the label is added, so a long title never costs the label: "甲" in
    // the general bucket becomes "甲 · 通用".
    const labelled = `${textStart(title, LABELLED_TITLE_MAX_LENGTH)} · ${BUCKET_LABELS[kind]}`;
    // New for each library: an entry title has to be free within its own library, and may recur in
    // another.
    const entryTitles = new FreeTitles();
    const skills = entries.map((skill) =>
      planEntry(skill, entryTitles.take(skill.title), createId("entry"), now),
    );
    // Parsing here stops a package that makes an invalid manifest before anything reaches the
    // disk. The bucket's label joins the title only in a group or where there are several buckets;
    // a lone library keeps the plain title.
    const manifest = parse(skillLibraryManifestSchema, {
      ...common,
      kind: "quillmere.skill-library",
      id,
      title: libraryTitles.take(createGroup || buckets.length > 1 ? labelled : title),
      skillType: libraryType,
      skillKind: kind,
      overview,
      isBuiltin: false,
      marketplaceSource: createGroup ? { ...stamp, bucketKind: kind } : stamp,
      entries: skills.map(({ entry }) => entry),
    });
    members[kind] = id;
    await addPlan(
      "skill-library",
      manifest,
      skills.map(({ file }) => file),
    );
  }
  // Taken before the group's plan is added, or its id would be listed as a library.
  const libraryIds = plans.map(({ id }) => id);
  if (!createGroup) return { plans, libraryIds };

  const group = parse(skillGroupManifestSchema, {
    ...common,
    kind: "quillmere.skill-group",
    id: createId("skillgroup"),
    title: new FreeTitles(snapshot.skillGroups.map((one) => one.title)).take(title),
    members,
    marketplaceSource: stamp,
  });
  await addPlan("skill-group", group, []);
  return { plans, libraryIds, groupId: group.id };

  async function addPlan(
    domain: "skill-library" | "skill-group",
    manifest: { readonly id: string; readonly title: string },
    entryFiles: readonly LibraryFileWrite[],
  ): Promise<void> {
    const wanted = `${CATALOG_PROJECT_PARENTS[domain]}/${folderName(manifest.title)}`;
    const files = [
      ...entryFiles,
      { path: CATALOG_MANIFEST_FILE, content: serializeJson(manifest) },
    ];
    // Awaited for each plan in turn, because the search for a free folder has to see the roots of
    // all earlier plans.
    plans.push({ root: await freeFolder(backend, wanted, plans), id: manifest.id, files });
  }
}

/** The file is named by our own id: nothing of a publication becomes part of its path. */
export function planEntry(skill: MarketplaceInstallEntry, title: string, id: string, now: string) {
  const { stageId, marketplaceSkillId: sourceSkillId, content } = skill;
  const path = `${CATALOG_ENTRIES_DIRECTORY}/${id}.md`;
  const entry = { id, path, title, stageId, sourceSkillId, createdAt: now, updatedAt: now };
  return { entry, file: { path, content } };
}

/** A name that the device refuses would fail every recovery, and so keep the app from starting. */
function folderName(title: string): string {
  let name = sanitizeCatalogDirectoryName(title.replace(/[\ud800-\udfff]/gu, "-"));
  // The limit is in bytes but the cut is in characters, hence the loop: 128 emoji take 512 bytes
  // and are cut to 60, which take 240.
  while (utf8Encode(name).length > FOLDER_NAME_MAX_BYTES) name = textStart(name, name.length - 1);
  // The cut gives the name a new ending that the first pass has not seen.
  return sanitizeCatalogDirectoryName(name);
}

async function freeFolder(
  backend: FileTreeBackend,
  wanted: string,
  plans: readonly ProjectPlan[],
): Promise<string> {
  // The earlier plans are not on disk yet, so the backend cannot report them. Case is ignored to
  // match the rule of the intent's schema.
  const planned = new Set(plans.map(({ root }) => root.toLowerCase()));
  for (let number = 1; ; number += 1) {
    // The bare name is tried first, then "name-2", "name-3" and so on until one is free.
    const root = number === 1 ? wanted : `${wanted}-${number}`;
    if (!planned.has(root.toLowerCase()) && !(await backend.exists(root))) return root;
  }
}
