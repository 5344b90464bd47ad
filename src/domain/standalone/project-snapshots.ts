/*
 * Defines the schema for a whole loaded project, with one branch for short stories and scripts and
 * another for novels. Each branch first checks the shape of its parts and then how they agree: the
 * ids or types must match, and each open document must be one that the work itself names. Both
 * branches leave that last question to the same helper, which they give their own list of files.
 */
import * as v from "valibot";
import { bookFileReferences, bookProjectManifestSchema } from "@/domain/books/manifest";
import { conversationSchema } from "@/domain/conversation/conversation";
import { rules } from "@/domain/core/schema";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import { collectLongWorkspaceFileReferences } from "@/domain/novels/files/references";
import { LongProjectManifestSchema } from "@/domain/novels/long-manifest";
import { canonicalLongWorkspaceIndexSchema } from "@/domain/novels/rules/index-validation";
import { longStructureViews } from "@/domain/novels/structure-views";
import {
  type WorkspaceDocumentSnapshot,
  workspaceDocumentSnapshotSchema,
} from "@/domain/workspace/snapshots";

/** A short story or script as it was loaded. */
const bookWorkspaceProjectSnapshotSchema = v.pipe(
  v.strictObject({
    workspaceType: v.picklist(["short", "script"]),
    manifest: bookProjectManifestSchema,
    conversation: conversationSchema,
    documents: v.pipe(v.array(workspaceDocumentSnapshotSchema), v.maxLength(4096)),
  }),
  rules(({ workspaceType, manifest, documents }, report) => {
    // The outer type has already chosen the branch, but both "short" and "script" lead to this
    // one, so the manifest must still confirm which of the two it is.
    if (workspaceType !== manifest.bookType) {
      report(["workspaceType"], "Workspace type mismatch.");
    }
    // Built once for the work, so that checking many documents costs one lookup each.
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
    // Structure views count as the novel's own documents beside its files; without them, an open
    // view would be reported as foreign.
    const own = belongsTo(manifest.id, "long", [
      ...collectLongWorkspaceFileReferences(index),
      ...longStructureViews(index),
    ]);
    // Each stray document is reported under its own position, so one error doesn't stand for
    // several.
    documents.forEach((document, i) => {
      if (!own(document)) {
        const message = "Document selection does not belong to the long index.";
        report(["documents", i, "selection"], message);
      }
    });
  }),
);

/**
 * `workspaceType` alone selects the branch, so a faulty novel is reported by the novel's rules
 * only.
 */
export const workspaceProjectSnapshotSchema = v.variant("workspaceType", [
  bookWorkspaceProjectSnapshotSchema,
  longWorkspaceProjectSnapshotSchema,
]);

/** Whether an open document is one that its work names, in the place that the work gives it. */
function belongsTo(
  projectId: string,
  workspaceType: WorkspaceType,
  documents: readonly { readonly id: string; readonly path: string }[],
): (document: WorkspaceDocumentSnapshot) => boolean {
  // If an id were listed twice, the later path would hold.
  const pathById = new Map(documents.map(({ id, path }) => [id, path]));
  // An id that the work doesn't name looks up as undefined and so matches no path text. A known id
  // under an old path fails as well.
  return ({ selection }) =>
    selection.projectId === projectId &&
    selection.workspaceType === workspaceType &&
    selection.documentPath === pathById.get(selection.documentId);
}
