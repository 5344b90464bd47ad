/*
 * Describes an open document with its text, and the workspace as a whole. The parts of the
 * workspace are checked by their own schemas, and the rules here compare them: the listed works
 * with both registries, and the session's project with the registered ones.
 */
import * as v from "valibot";
import { workspaceTimestampSchema } from "@/domain/core/field-schemas";
import { type RecordOf, rules } from "@/domain/core/schema";
import { workspaceDocumentSelectionSchema } from "@/domain/core/workspace-records";
import { workspaceProjectSummarySchema } from "./project-summaries";
import { workspaceProjectRegistrySchema } from "./registries";
import { workspaceSessionSchema } from "./session";

/**
 * Room for two full registries of 10,000 works each.
 */
const MAX_PROJECTS = 20_000;

/** An open document with its text. */
export const workspaceDocumentSnapshotSchema = v.strictObject({
  selection: workspaceDocumentSelectionSchema,
  content: v.string(),
  updatedAt: workspaceTimestampSchema,
});
export type WorkspaceDocumentSnapshot = RecordOf<typeof workspaceDocumentSnapshotSchema>;

/** All works of the workspace, and which of them is open. */
export const workspaceCatalogSnapshotSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(1),
    registry: workspaceProjectRegistrySchema,
    projects: v.pipe(v.array(workspaceProjectSummarySchema), v.maxLength(MAX_PROJECTS)),
    session: workspaceSessionSchema,
  }),
  rules(({ registry, projects, session }, report) => {
    // The map makes a new array, so sorting leaves the parsed registries in their own order.
    const registered = [...registry.catalog.projects, ...registry.longProjects.projects]
      .map(({ id }) => id)
      .sort();
    const listed = projects.map(({ id }) => id).sort();
    // Once the lengths agree, comparing the sorted ids place by place finds omissions and
    // repetitions alike: a, a, b against a, b, c differs at the second place.
    if (listed.length !== registered.length || listed.some((id, i) => id !== registered[i])) {
      report(
        ["projects"],
        "Catalog projection must contain every registered project exactly once.",
      );
    }
    const { currentProjectId } = session;
    // Looks in the registries and not in the listed works, so a wrong list does not cause a second
    // issue here.
    if (currentProjectId !== null && !registered.includes(currentProjectId)) {
      report(["session", "currentProjectId"], "Current project is not registered.");
    }
  }),
);
export type WorkspaceCatalogSnapshot = RecordOf<typeof workspaceCatalogSnapshotSchema>;
