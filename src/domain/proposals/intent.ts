/*
 * Validates, with valibot, the two shapes that a proposal's file changes take: the snapshot that
 * restores a work and the intent that applies or undoes a proposal. Both spread the same pair of
 * lists, so a write or a delete has one meaning in either. The intent adds the identity of the
 * operation, project and proposal, and then checks its lists against each other; the snapshot has
 * no such cross-checks.
 */
import * as v from "valibot";
import { contentRevisionSchema } from "@/domain/agent/revisions";
import { wholeNumberSchema, workspaceTimestampSchema } from "@/domain/core/field-schemas";
import { areDistinct } from "@/domain/core/lists/distinct";
import { type RecordOf, rules } from "@/domain/core/schema";
import { prefixedWorkspaceIdSchema, workspaceStableIdSchema } from "@/domain/core/workspace-ids";
import { workspaceRelativePathSchema } from "@/domain/core/workspace-paths";
import { projectMatchesWorkspaceType, workspaceTypeSchema } from "@/domain/core/workspace-records";

export const MAX_INTENT_FILES = 20_000;

/**
 * The extension is checked only for markdown and JSON; a text write may have any path that the
 * path schema accepts.
 */
const intentFileWriteSchema = v.pipe(
  v.strictObject({
    path: workspaceRelativePathSchema,
    contentType: v.picklist(["markdown", "json", "text"]),
    // Null when the file must not exist yet.
    expectedContentRevision: v.nullable(contentRevisionSchema),
    content: v.string(),
  }),
  rules(({ path, contentType }, report) => {
    if (contentType === "markdown" && !path.endsWith(".md")) {
      report(["path"], "Markdown write needs a .md path.");
    }
    if (contentType === "json" && !path.endsWith(".json")) {
      report(["path"], "JSON write needs a .json path.");
    }
  }),
);
export type IntentFileWrite = RecordOf<typeof intentFileWriteSchema>;

/**
 * A delete must state the revision it expects. Null is allowed only for writes, where it means a
 * new file.
 */
const intentFileDeleteSchema = v.strictObject({
  path: workspaceRelativePathSchema,
  expectedContentRevision: contentRevisionSchema,
});
export type IntentFileDelete = RecordOf<typeof intentFileDeleteSchema>;

/**
 * The limit holds for each list on its own, so one record may carry 20,000 writes and 20,000
 * deletes.
 */
const fileChangeEntries = {
  fileWrites: v.pipe(v.array(intentFileWriteSchema), v.maxLength(MAX_INTENT_FILES)),
  fileDeletes: v.pipe(v.array(intentFileDeleteSchema), v.maxLength(MAX_INTENT_FILES)),
};

/** The file changes that restore a work. A novel's index is only named, and computed on undo. */
export const proposalUndoSnapshotSchema = v.strictObject({
  indexPath: v.exactOptional(workspaceRelativePathSchema),
  ...fileChangeEntries,
});
export type ProposalUndoSnapshot = RecordOf<typeof proposalUndoSnapshotSchema>;

/** The write-ahead record of applying or undoing a proposal; a start after a crash replays it. */
export const agentProposalIntentSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(1),
    operationId: prefixedWorkspaceIdSchema("operation"),
    projectId: workspaceStableIdSchema,
    workspaceType: workspaceTypeSchema,
    proposalId: prefixedWorkspaceIdSchema("proposal"),
    proposalRevision: wholeNumberSchema(1),
    ...fileChangeEntries,
    createdAt: workspaceTimestampSchema,
  }),
  rules(({ projectId, workspaceType, fileWrites, fileDeletes }, report) => {
    if (!projectMatchesWorkspaceType(projectId, workspaceType)) {
      report(["projectId"], "Project/type mismatch.");
    }
    // Writes and deletes are pooled so that a path in both lists counts as a duplicate: writing
    // and deleting a.md gives two equal paths and is refused.
    const paths = [...fileWrites, ...fileDeletes].map(({ path }) => path);
    // Reported on the whole record, since either list may be empty as long as the other is not.
    if (paths.length === 0) report([], "Intent contains no file operation.");
    if (!areDistinct(paths)) report([], "Intent paths must be unique.");
  }),
);
export type AgentProposalIntent = RecordOf<typeof agentProposalIntentSchema>;
