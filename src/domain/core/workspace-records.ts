import * as v from "valibot";
import { workspaceTimestampSchema, workspaceTitleSchema } from "./field-schemas";
import { rules } from "./schema";
import {
  prefixedWorkspaceIdSchema,
  workspaceIdHasPrefix,
  workspaceStableIdSchema,
} from "./workspace-ids";
import { workspaceMarkdownPathSchema, workspaceRelativePathSchema } from "./workspace-paths";

/** The kinds of work: a short story, a script, a novel. */
export const WORKSPACE_TYPES = ["short", "script", "long"] as const;
export type WorkspaceType = (typeof WORKSPACE_TYPES)[number];
/** Short stories and scripts are called books here, and long works novels. */
export type BookType = Exclude<WorkspaceType, "long">;
export const workspaceTypeSchema = v.picklist(WORKSPACE_TYPES);

/** How the id of a work begins, by its kind. */
export const PROJECT_PREFIX: Readonly<Record<WorkspaceType, string>> = {
  short: "book",
  script: "script",
  long: "longbook",
};

/** The folder in which the works of a kind lie, each in one named after its id. */
export const PROJECTS_FOLDER: Readonly<Record<WorkspaceType, string>> = {
  short: "catalog-projects/books",
  script: "catalog-projects/books",
  long: "catalog-projects/long-books",
};

export function projectMatchesWorkspaceType(
  projectId: string,
  workspaceType: WorkspaceType,
): boolean {
  return workspaceIdHasPrefix(projectId, PROJECT_PREFIX[workspaceType]);
}

export function documentMatchesWorkspaceType(
  documentId: string,
  workspaceType: WorkspaceType,
): boolean {
  return workspaceIdHasPrefix(documentId, workspaceType === "long" ? "file" : "doc");
}

export const workspaceFileReferenceSchema = v.strictObject({
  id: prefixedWorkspaceIdSchema("file"),
  path: workspaceRelativePathSchema,
  updatedAt: workspaceTimestampSchema,
});
export type WorkspaceFileReference = Readonly<v.InferOutput<typeof workspaceFileReferenceSchema>>;

export const workspaceMarkdownFileReferenceSchema = v.strictObject({
  ...workspaceFileReferenceSchema.entries,
  path: workspaceMarkdownPathSchema,
});

export const workspaceDocumentReferenceSchema = v.strictObject({
  id: prefixedWorkspaceIdSchema("doc"),
  title: workspaceTitleSchema,
  path: workspaceMarkdownPathSchema,
  createdAt: workspaceTimestampSchema,
  updatedAt: workspaceTimestampSchema,
});
export type WorkspaceDocumentReference = Readonly<
  v.InferOutput<typeof workspaceDocumentReferenceSchema>
>;

/** The open document of a work. */
export const workspaceDocumentSelectionSchema = v.pipe(
  v.strictObject({
    projectId: workspaceStableIdSchema,
    workspaceType: workspaceTypeSchema,
    documentId: workspaceStableIdSchema,
    documentPath: workspaceMarkdownPathSchema,
    title: workspaceTitleSchema,
  }),
  rules((selection, report) => {
    const { workspaceType, projectId, documentId } = selection;
    if (!projectMatchesWorkspaceType(projectId, workspaceType)) {
      report(["projectId"], "Project id/type mismatch.");
    }
    if (!documentMatchesWorkspaceType(documentId, workspaceType)) {
      report(["documentId"], "Document id/type mismatch.");
    }
  }),
);
export type WorkspaceDocumentSelection = Readonly<
  v.InferOutput<typeof workspaceDocumentSelectionSchema>
>;

/** The identity of a document, without its title. */
export function selectionKey(selection: WorkspaceDocumentSelection): string {
  const { workspaceType, projectId, documentId, documentPath } = selection;
  return [workspaceType, projectId, documentId, documentPath].join(":");
}
