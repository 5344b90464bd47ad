import * as v from "valibot";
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
export const workspaceTypeSchema = v.picklist(WORKSPACE_TYPES);

/** How the id of a work begins, by its kind. */
export const PROJECT_PREFIX: Readonly<Record<WorkspaceType, string>> = {
  short: "book",
  script: "script",
  long: "longbook",
};

export const UTC_TIME =
  /^\d{4}-(?:0[1-9]|1[0-2])-(?:0[1-9]|[12]\d|3[01])T(?:[01]\d|2[0-3]):[0-5]\d:[0-5]\d(?:\.\d+)?Z$/;

/** An ISO 8601 time in UTC. */
export const workspaceTimestampSchema = v.pipe(
  v.string(),
  v.regex(UTC_TIME, "Expected a UTC date and time."),
);

/** A text of `least` to `most` UTF-16 units. */
export function textSchema(least: number, most: number) {
  return v.pipe(v.string(), v.minLength(least), v.maxLength(most));
}

/** The same for what remains of a text without the white space around it. */
export function trimmedTextSchema(least: number, most: number) {
  return v.pipe(v.string(), v.trim(), v.minLength(least), v.maxLength(most));
}

export const nonEmptyTextSchema = v.pipe(v.string(), v.minLength(1));

/** A SHA-256 digest as names and records hold it. */
export const digestSchema = v.pipe(v.string(), v.regex(/^[a-f0-9]{64}$/));

export function wholeNumberSchema(least: number, most = Number.MAX_SAFE_INTEGER) {
  return v.pipe(v.number(), v.integer(), v.minValue(least), v.maxValue(most));
}

export const workspaceTitleSchema = trimmedTextSchema(1, 256);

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
    if (!workspaceIdHasPrefix(projectId, PROJECT_PREFIX[workspaceType])) {
      report(["projectId"], "Project id/type mismatch.");
    }
    if (!workspaceIdHasPrefix(documentId, workspaceType === "long" ? "file" : "doc")) {
      report(["documentId"], "Document id/type mismatch.");
    }
  }),
);
export type WorkspaceDocumentSelection = Readonly<
  v.InferOutput<typeof workspaceDocumentSelectionSchema>
>;
