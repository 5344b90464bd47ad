/*
 * Defines the record that lets an interrupted marketplace install be completed, and the paths its
 * folders take meanwhile. The schema is checked when the record is written and again when it is
 * read back, so recovery moves only folders that pass these rules. A project's position in the
 * list also names its staged folder, which ties the order of the list to the disk.
 */
import * as v from "valibot";
import { catalogEntryPathSchema, catalogProjectPathSchema } from "@/domain/catalog/paths";
import { digestSchema, textSchema } from "@/domain/core/field-schemas";
import { areDistinct } from "@/domain/core/lists/distinct";
import { type RecordOf, rules } from "@/domain/core/schema";
import { CATALOG_MANIFEST_FILE } from "@/storage/files/layout/catalog-paths";

export const MARKETPLACE_INSTALL_INTENT = "transactions/marketplace-install-intent.json";
const MARKETPLACE_STAGE = "catalog-projects/.marketplace-staging";

/**
 * One folder directly below either parent, whose name does not begin with a dot:
 * "catalog-projects/skills/a" passes, "catalog-projects/skills/a/b" and
 * "catalog-projects/skills/.a" do not.
 */
const PROJECT_ROOT = /^catalog-projects\/(?:skills|skill-groups)\/[^./][^/]*$/;

const intentProjectSchema = v.pipe(
  v.strictObject({
    root: catalogProjectPathSchema,
    id: textSchema(1, 512),
    files: v.pipe(
      v.array(v.strictObject({ path: v.string(), hash: digestSchema })),
      v.minLength(1),
      v.maxLength(4097),
    ),
  }),
  rules(({ files }, report) => {
    const paths = files.map(({ path }) => path);
    // Recovery joins these paths to a folder, so each has to be the manifest or a catalog entry.
    // "A.md" and "a.md" count as one, since some file systems would let the second overwrite the
    // first.
    if (!paths.every(isProjectFile) || !areDistinctInAnyCase(paths)) {
      report(["files"], "Invalid marketplace install file.");
    }
  }),
);
export type IntentProject = RecordOf<typeof intentProjectSchema>;

/** The staged folders of one install, and where each belongs: the libraries, then their group. */
export const marketplaceInstallIntentSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(1),
    operationId: v.pipe(v.string(), v.regex(/^[a-z0-9_-]{1,128}$/)),
    projects: v.pipe(v.array(intentProjectSchema), v.minLength(1), v.maxLength(5)),
  }),
  rules(({ projects }, report) => {
    const roots = projects.map(({ root }) => root);
    // Two projects may share neither a folder, whatever the case of its letters, nor an id.
    const isSound =
      roots.every((root) => PROJECT_ROOT.test(root)) &&
      areDistinctInAnyCase(roots) &&
      areDistinct(projects.map(({ id }) => id));
    if (!isSound) report(["projects"], "Invalid marketplace install target.");
  }),
);
export type MarketplaceInstallIntent = RecordOf<typeof marketplaceInstallIntentSchema>;

export function stagingFolder(operationId: string): string {
  return `${MARKETPLACE_STAGE}/${operationId}`;
}

/**
 * The index is the project's place in the intent, so the third project of "op" waits in
 * ".marketplace-staging/op/2".
 */
export function stagedProjectFolder(operationId: string, index: number): string {
  return `${stagingFolder(operationId)}/${index}`;
}

function isProjectFile(path: string): boolean {
  return path === CATALOG_MANIFEST_FILE || v.is(catalogEntryPathSchema, path);
}

function areDistinctInAnyCase(paths: readonly string[]): boolean {
  return areDistinct(paths.map((path) => path.toLowerCase()));
}
