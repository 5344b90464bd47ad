import * as v from "valibot";
import { bookFileReferences, bookProjectManifestSchema } from "@/domain/books/manifest";
import { conversationSchema } from "@/domain/conversation/conversation";
import { workspaceTimestampSchema } from "@/domain/core/field-schemas";
import { type RecordOf, rules } from "@/domain/core/schema";
import {
  type WorkspaceType,
  workspaceDocumentSelectionSchema,
} from "@/domain/core/workspace-records";
import { collectLongWorkspaceFileReferences } from "@/domain/novels/files/references";
import { LongProjectManifestSchema } from "@/domain/novels/long-manifest";
import { canonicalLongWorkspaceIndexSchema } from "@/domain/novels/rules/index-validation";
import { longStructureViews } from "@/domain/novels/structure-views";
import { workspaceProjectSummarySchema } from "./project-summaries";
import { workspaceProjectRegistrySchema } from "./registries";
import { workspaceSessionSchema } from "./session";

const MAX_PROJECTS = 20_000;

/** An open document with its text. */
const workspaceDocumentSnapshotSchema = v.strictObject({
  selection: workspaceDocumentSelectionSchema,
  content: v.string(),
  updatedAt: workspaceTimestampSchema,
});
export type WorkspaceDocumentSnapshot = RecordOf<typeof workspaceDocumentSnapshotSchema>;

/** A short story or script as it was loaded. */
const bookWorkspaceProjectSnapshotSchema = v.pipe(
  v.strictObject({
    workspaceType: v.picklist(["short", "script"]),
    manifest: bookProjectManifestSchema,
    conversation: conversationSchema,
    documents: v.pipe(v.array(workspaceDocumentSnapshotSchema), v.maxLength(4096)),
  }),
  rules(({ workspaceType, manifest, documents }, report) => {
    if (workspaceType !== manifest.bookType) {
      report(["workspaceType"], "Workspace type mismatch.");
    }
    const own = belongsTo(manifest.id, workspaceType, bookFileReferences(manifest));
    documents.forEach((document, i) => {
      if (!own(document)) {
        const message = "Document selection does not belong to the book manifest.";
        report(["documents", i, "selection"], message);
      }
    });
  }),
);

/** A novel as it was loaded. */
const longWorkspaceProjectSnapshotSchema = v.pipe(
  v.strictObject({
    workspaceType: v.literal("long"),
    manifest: LongProjectManifestSchema,
    index: canonicalLongWorkspaceIndexSchema,
    conversation: conversationSchema,
    documents: v.pipe(v.array(workspaceDocumentSnapshotSchema), v.maxLength(100_000)),
  }),
  rules(({ manifest, index, documents }, report) => {
    if (manifest.id !== index.bookId) report(["index", "bookId"], "Book id mismatch.");
    const own = belongsTo(manifest.id, "long", [
      ...collectLongWorkspaceFileReferences(index),
      ...longStructureViews(index),
    ]);
    documents.forEach((document, i) => {
      if (!own(document)) {
        const message = "Document selection does not belong to the long index.";
        report(["documents", i, "selection"], message);
      }
    });
  }),
);

export const workspaceProjectSnapshotSchema = v.variant("workspaceType", [
  bookWorkspaceProjectSnapshotSchema,
  longWorkspaceProjectSnapshotSchema,
]);

/** All works of the workspace, and which of them is open. */
export const workspaceCatalogSnapshotSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(1),
    registry: workspaceProjectRegistrySchema,
    projects: v.pipe(v.array(workspaceProjectSummarySchema), v.maxLength(MAX_PROJECTS)),
    session: workspaceSessionSchema,
  }),
  rules(({ registry, projects, session }, report) => {
    const registered = [...registry.catalog.projects, ...registry.longProjects.projects]
      .map(({ id }) => id)
      .sort();
    const listed = projects.map(({ id }) => id).sort();
    if (listed.length !== registered.length || listed.some((id, i) => id !== registered[i])) {
      report(
        ["projects"],
        "Catalog projection must contain every registered project exactly once.",
      );
    }
    const { currentProjectId } = session;
    if (currentProjectId !== null && !registered.includes(currentProjectId)) {
      report(["session", "currentProjectId"], "Current project is not registered.");
    }
  }),
);
export type WorkspaceCatalogSnapshot = RecordOf<typeof workspaceCatalogSnapshotSchema>;

/** Whether an open document is one that its work names, in the place that the work gives it. */
function belongsTo(
  projectId: string,
  workspaceType: WorkspaceType,
  documents: readonly { readonly id: string; readonly path: string }[],
): (document: WorkspaceDocumentSnapshot) => boolean {
  const pathById = new Map(documents.map(({ id, path }) => [id, path]));
  return ({ selection }) =>
    selection.projectId === projectId &&
    selection.workspaceType === workspaceType &&
    selection.documentPath === pathById.get(selection.documentId);
}
