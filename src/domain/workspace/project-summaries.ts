import * as v from "valibot";
import type { BookProjectManifest } from "@/domain/books/manifest";
import {
  wholeNumberSchema,
  workspaceTimestampSchema,
  workspaceTitleSchema,
} from "@/domain/core/field-schemas";
import { memoizeWeakly } from "@/domain/core/memoize-weakly";
import { parse, type RecordOf, rules } from "@/domain/core/schema";
import { memoizedSchema } from "@/domain/core/schema-fast-path";
import { prefixedWorkspaceIdSchema, workspaceStableIdSchema } from "@/domain/core/workspace-ids";
import {
  assertSafeWorkspaceRelativePath,
  workspaceRelativePathSchema,
} from "@/domain/core/workspace-paths";
import {
  PROJECTS_FOLDER,
  projectMatchesWorkspaceType,
  type WorkspaceType,
  workspaceTypeSchema,
} from "@/domain/core/workspace-records";
import { chapterFileCount } from "@/domain/novels/chapters";
import { collectLongWorkspaceFileReferences } from "@/domain/novels/files/references";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongProjectManifest } from "@/domain/novels/long-manifest";
import {
  createLongBookNavigationSummary,
  longBookNavigationSummarySchema,
} from "./novel-navigation";

const countSchema = wholeNumberSchema(0);

const summaryFields = {
  id: workspaceStableIdSchema,
  title: workspaceTitleSchema,
  workspaceType: workspaceTypeSchema,
  status: v.picklist(["editing", "completed"]),
  updatedAt: workspaceTimestampSchema,
  rootPath: workspaceRelativePathSchema,
  documentCount: countSchema,
};

/** What the lists of works show without opening the work. */
export const workspaceProjectSummarySchema = v.pipe(
  v.strictObject(summaryFields),
  idAndPathRules("Unexpected project path."),
);
export type WorkspaceProjectSummary = RecordOf<typeof workspaceProjectSummarySchema>;

/** A short story or script in the registry. */
export const catalogProjectSummarySchema = v.pipe(
  v.strictObject({
    ...summaryFields,
    workspaceType: v.picklist(["short", "script"]),
    draftSectionCount: countSchema,
  }),
  idAndPathRules("Unexpected catalog project path."),
);
export type CatalogProjectSummary = RecordOf<typeof catalogProjectSummarySchema>;

/** A novel in the registry, with what the drawer needs of its index. */
export const longProjectSummarySchema = memoizedSchema(
  v.pipe(
    v.strictObject({
      ...summaryFields,
      id: prefixedWorkspaceIdSchema("longbook"),
      workspaceType: v.literal("long"),
      navigation: longBookNavigationSummarySchema,
    }),
    rules(({ id, navigation }, report) => {
      if (navigation.bookId !== id) report(["navigation", "bookId"], "Book id mismatch.");
    }),
    idAndPathRules("Unexpected long project path."),
  ),
);
export type LongProjectSummary = RecordOf<typeof longProjectSummarySchema>;

export function createCatalogProjectSummary(
  manifest: BookProjectManifest,
  rootPath: string,
): CatalogProjectSummary {
  const draftSectionCount = manifest.draft.sections.length;
  return parse(catalogProjectSummarySchema, {
    id: manifest.id,
    title: manifest.title,
    workspaceType: manifest.bookType,
    status: manifest.status,
    updatedAt: manifest.updatedAt,
    rootPath: assertSafeWorkspaceRelativePath(rootPath),
    documentCount: manifest.documents.length + 2 * draftSectionCount, // body and character state
    draftSectionCount,
  });
}

export function createLongProjectSummary(
  manifest: LongProjectManifest,
  index: LongWorkspaceIndex,
  rootPath: string,
): LongProjectSummary {
  return parse(longProjectSummarySchema, {
    id: manifest.id,
    title: manifest.title,
    workspaceType: "long",
    status: manifest.status,
    updatedAt: manifest.updatedAt,
    rootPath: assertSafeWorkspaceRelativePath(rootPath),
    ...summarizeLongWorkspace(index),
  });
}

/**
 * Memoized by the identity of the novel's records, since both the registry and the drawer need it.
 */
const summarizeLongWorkspace = memoizeWeakly((index: LongWorkspaceIndex) => ({
  documentCount: countLongWorkspaceDocuments(index),
  navigation: createLongBookNavigationSummary(index),
}));

/**
 * A chapter's files are all Markdown and a commit has none, so they are counted without listing
 * them.
 */
function countLongWorkspaceDocuments(index: LongWorkspaceIndex): number {
  const ledger = { ...index.ledger, commits: [] };
  const others = collectLongWorkspaceFileReferences({ ...index, chapters: [], ledger });
  return index.chapters.reduce((count, files) => count + chapterFileCount(files), others.length);
}

export function toWorkspaceProjectSummary(
  summary: CatalogProjectSummary | LongProjectSummary,
): WorkspaceProjectSummary {
  const { id, title, workspaceType, status, updatedAt, rootPath, documentCount } = summary;
  return { id, title, workspaceType, status, updatedAt, rootPath, documentCount };
}

/** A work's id prefix gives its type, and its folder is named after the id. */
function idAndPathRules<
  T extends {
    readonly id: string;
    readonly workspaceType: WorkspaceType;
    readonly rootPath: string;
  },
>(unexpectedPath: string) {
  return rules<T>(({ id, workspaceType, rootPath }, report) => {
    if (!projectMatchesWorkspaceType(id, workspaceType)) {
      report(["id"], "Project id/type mismatch.");
    }
    if (rootPath !== `${PROJECTS_FOLDER[workspaceType]}/${id}`) {
      report(["rootPath"], unexpectedPath);
    }
  });
}
