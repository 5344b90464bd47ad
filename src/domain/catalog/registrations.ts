import * as v from "valibot";
import { trimmedTextSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import { type IssuePath, type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";
import {
  CATALOG_PROJECT_PREFIX,
  catalogIdHasPrefix,
  catalogInteropIdSchema,
  uniqueCatalogValues,
} from "./ids";
import {
  CATALOG_PROJECT_DOMAINS,
  catalogProjectDomainSchema,
  catalogTimestampSchema,
} from "./kinds";
import {
  materialGroupManifestSchema,
  materialLibraryManifestSchema,
  skillGroupManifestSchema,
  skillLibraryManifestSchema,
} from "./manifests";
import { catalogProjectPathSchema } from "./paths";

const MAX_PROJECTS = 10_000;

/** A library or group that belongs to the workspace, and its folder. */
export const catalogProjectRegistrationSchema = v.pipe(
  v.strictObject({
    id: catalogInteropIdSchema,
    domain: catalogProjectDomainSchema,
    projectPath: catalogProjectPathSchema,
    registeredAt: catalogTimestampSchema,
  }),
  rules(({ id, domain }, report) => {
    // Ids from elsewhere may look like anything, only not like one of another domain.
    const isOfOtherDomain = CATALOG_PROJECT_DOMAINS.some(
      (other) => other !== domain && catalogIdHasPrefix(id, CATALOG_PROJECT_PREFIX[other]),
    );
    if (isOfOtherDomain) report(["id"], "Catalog id/domain mismatch.");
  }),
);
export type CatalogProjectRegistration = RecordOf<typeof catalogProjectRegistrationSchema>;

/** Why a registered project can't be shown, in the author's words. */
const catalogProjectDiagnosticSchema = v.strictObject({
  projectId: trimmedTextSchema(1, 2048),
  domain: catalogProjectDomainSchema,
  projectPath: catalogProjectPathSchema,
  code: v.picklist(["unavailable", "invalid"]),
  message: trimmedTextSchema(1, 2048),
});
export type CatalogProjectDiagnostic = RecordOf<typeof catalogProjectDiagnosticSchema>;

/** All libraries and groups as they were found, broken ones as diagnostics beside them. */
export const catalogLibrarySnapshotSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(1),
    revision: wholeNumberSchema(0),
    updatedAt: catalogTimestampSchema,
    materials: v.pipe(v.array(materialLibraryManifestSchema), v.maxLength(MAX_PROJECTS)),
    materialGroups: v.pipe(v.array(materialGroupManifestSchema), v.maxLength(MAX_PROJECTS)),
    skills: v.pipe(v.array(skillLibraryManifestSchema), v.maxLength(MAX_PROJECTS)),
    skillGroups: v.pipe(v.array(skillGroupManifestSchema), v.maxLength(MAX_PROJECTS)),
    projectDiagnostics: v.pipe(v.array(catalogProjectDiagnosticSchema), v.maxLength(MAX_PROJECTS)),
  }),
  rules((snapshot, report) => validateSnapshotIds(snapshot, report)),
);
export type CatalogLibrarySnapshot = RecordOf<typeof catalogLibrarySnapshotSchema>;

/** Ids must be unique only within a domain. */
function validateSnapshotIds(
  { materials, materialGroups, skills, skillGroups }: CatalogLibrarySnapshot,
  report: ReportIssue,
): void {
  const domains = [materials, materialGroups, skills, skillGroups];
  if (!domains.every((projects) => uniqueCatalogValues(projects.map(({ id }) => id)))) {
    report([], "Catalog project ids must be unique.");
  }
}

export function validateCatalogRegistrations(
  registrations: readonly CatalogProjectRegistration[],
  report: ReportIssue,
  path: IssuePath = [],
): void {
  // No domain contains a NUL, so the key is unambiguous.
  if (!uniqueCatalogValues(registrations.map(({ domain, id }) => `${domain}\0${id}`))) {
    report(path, "Catalog registrations must be unique.");
  }
  if (!uniqueCatalogValues(registrations.map(({ projectPath }) => projectPath))) {
    report(path, "Catalog project paths must be unique.");
  }
}
