/*
 * Defines how the registries of works are checked when they are read: one for short works and
 * libraries, one for novels, and a record that holds both. A stored catalog registry first passes
 * through a migration that fills in the library fields, then through the strict object, and last
 * through the rules that compare entries with each other. Both registries share the check for
 * repeated ids and paths.
 */
import * as v from "valibot";
import {
  catalogProjectRegistrationSchema,
  validateCatalogRegistrations,
} from "@/domain/catalog/registrations";
import { wholeNumberSchema, workspaceTimestampSchema } from "@/domain/core/field-schemas";
import { areDistinct } from "@/domain/core/lists/distinct";
import { type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";
import { memoizedSchema } from "@/domain/core/schema-fast-path";
import { catalogProjectSummarySchema, longProjectSummarySchema } from "./project-summaries";

/**
 * The limit holds for each registry, so the two together can list 20,000 works.
 */
const MAX_PROJECTS = 10_000;
const MAX_LIBRARY_PROJECTS = 20_000;

/** The short stories and scripts of the workspace, and its libraries. */
export const catalogRegistrySchema = memoizedSchema(
  v.pipe(
    v.unknown(),
    v.transform(migrateCatalogRegistryLibraries),
    v.strictObject({
      schemaVersion: v.literal(1),
      updatedAt: workspaceTimestampSchema,
      projects: v.pipe(v.array(catalogProjectSummarySchema), v.maxLength(MAX_PROJECTS)),
      /** Rises when libraries come or go. */
      libraryRevision: wholeNumberSchema(0),
      libraryProjects: v.pipe(
        v.array(catalogProjectRegistrationSchema),
        v.maxLength(MAX_LIBRARY_PROJECTS),
      ),
    }),
    rules(({ projects, libraryProjects }, report) => {
      // Repetitions are looked for within each list first; the loop below then compares the
      // libraries with the works.
      reportRepeatedProjects(projects, report);
      validateCatalogRegistrations(libraryProjects, report, ["libraryProjects"]);
      // A set keeps this comparison linear, with up to 20,000 libraries against 10,000 works.
      const bookIds = new Set(projects.map(({ id }) => id));
      libraryProjects.forEach(({ id }, i) => {
        if (bookIds.has(id)) {
          report(
            ["libraryProjects", i, "id"],
            "Book and library project ids must be globally unique.",
          );
        }
      });
    }),
  ),
);
export type CatalogRegistry = RecordOf<typeof catalogRegistrySchema>;

/** Registries from before there were libraries hold none. */
function migrateCatalogRegistryLibraries(stored: unknown): unknown {
  // Whatever is not an object of version 1 passes unchanged, and the strict object then refuses
  // it. Only a missing or wrongly typed library field is replaced: a revision of "3" becomes 0,
  // while -1 is kept and refused later.
  if (!v.is(v.looseObject({ schemaVersion: v.literal(1) }), stored)) return stored;
  const { libraryRevision, libraryProjects } = stored;
  return {
    ...stored,
    libraryRevision: typeof libraryRevision === "number" ? libraryRevision : 0,
    libraryProjects: Array.isArray(libraryProjects) ? libraryProjects : [],
  };
}

export const longProjectRegistrySchema = memoizedSchema(
  v.pipe(
    v.strictObject({
      schemaVersion: v.literal(1),
      updatedAt: workspaceTimestampSchema,
      projects: v.pipe(v.array(longProjectSummarySchema), v.maxLength(MAX_PROJECTS)),
    }),
    rules(({ projects }, report) => reportRepeatedProjects(projects, report)),
  ),
);
export type LongProjectRegistry = RecordOf<typeof longProjectRegistrySchema>;

/** Both registries, as they travel together in memory. */
export const workspaceProjectRegistrySchema = v.strictObject({
  catalog: catalogRegistrySchema,
  longProjects: longProjectRegistrySchema,
});
export type WorkspaceProjectRegistry = RecordOf<typeof workspaceProjectRegistrySchema>;

/**
 * Reports at most one issue of each kind, on the list and not on an entry, however many projects
 * repeat.
 */
function reportRepeatedProjects(
  projects: readonly { readonly id: string; readonly rootPath: string }[],
  report: ReportIssue,
): void {
  if (!areDistinct(projects.map(({ id }) => id))) {
    report(["projects"], "Duplicate project id.");
  }
  if (!areDistinct(projects.map(({ rootPath }) => rootPath))) {
    report(["projects"], "Duplicate project path.");
  }
}
