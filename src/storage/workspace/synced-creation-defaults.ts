import { bookProjectManifestSchema } from "@/domain/books/manifest";
import { DEFAULT_BOOK_PLOT_STAGES } from "@/domain/books/plot-stage-templates";
import { inOrder } from "@/domain/core/lists/in-order";
import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import type { BookType } from "@/domain/core/workspace-records";
import type { WorkspaceCreationDefaults } from "@/domain/preferences/creation-defaults";
import { portableBookSchema } from "@/domain/sync/portable-book";
import { mergeImportedPlotDefaults, type SyncedPlotStage } from "@/domain/sync/synced-plot-stages";
import type { WorkspaceProjectSummary } from "@/domain/workspace/project-summaries";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { PROJECT_MANIFEST_FILE, projectFilePath } from "@/storage/files/layout/project-paths";
import { readValidatedJson } from "@/storage/files/validated-json";
import {
  bookIdentityFromLegacy,
  DESKTOP_BOOK_MANIFEST,
  SYNC_BOOK_IDENTITY,
  syncBookIdentitySchema,
} from "@/storage/sync/book-identity";

type Project = Pick<WorkspaceProjectSummary, "id" | "title" | "workspaceType">;
type Book = Project & { readonly workspaceType: BookType };

const BUILT_IN_KEYS = new Set<string>(DEFAULT_BOOK_PLOT_STAGES.map(({ key }) => key));
const BUILT_IN_PATHS = new Set(
  DEFAULT_BOOK_PLOT_STAGES.map(({ filename }) => `stages/${filename}`),
);

/**
 * Adds the plot stages of synced books to the defaults for new works. Returns the same object when
 * there are no new ones.
 */
export async function reconcileSyncedCreationDefaults(
  backend: FileTreeBackend,
  projects: readonly Project[],
  defaults: WorkspaceCreationDefaults,
): Promise<{
  readonly defaults: WorkspaceCreationDefaults;
  readonly skipped: number;
  readonly warnings: readonly string[];
}> {
  const books = await Promise.all(
    projects.filter(isBook).map(async (book) => ({
      ...book,
      stages: await syncedStagesOf(backend, book).catch(() => null),
    })),
  );
  const stagesOf = (type: Book["workspaceType"]) =>
    books.flatMap(({ workspaceType, stages }) => (workspaceType === type && stages) || []);
  const merged = mergeImportedPlotDefaults(defaults, {
    short: stagesOf("short"),
    script: stagesOf("script"),
  });

  const warnings = books
    .filter(({ stages }) => stages === null)
    .map(({ title }) => `作品“${title}”的同步结构无法读取，未导入新建默认结构。`);
  if (merged.skipped > 0) {
    warnings.push("新建默认结构已达容量上限，部分同步阶段未加入；作品中的原有阶段和正文已保留。");
  }
  return { ...merged, warnings };
}

function isBook(project: Project): project is Book {
  return project.workspaceType !== "long";
}

async function syncedStagesOf(
  backend: FileTreeBackend,
  book: Book,
): Promise<readonly SyncedPlotStage[]> {
  const pathOf = (file: string) => projectFilePath(book.workspaceType, book.id, file);
  const hasIdentity = await backend.exists(pathOf(SYNC_BOOK_IDENTITY));
  if (!hasIdentity && !(await backend.exists(pathOf(DESKTOP_BOOK_MANIFEST)))) return [];

  const manifestPath = pathOf(PROJECT_MANIFEST_FILE);
  const manifest = await readValidatedJson(backend, manifestPath, bookProjectManifestSchema);
  const identity = hasIdentity
    ? await readValidatedJson(backend, pathOf(SYNC_BOOK_IDENTITY), syncBookIdentitySchema)
    : bookIdentityFromLegacy(
        manifest,
        await readValidatedJson(backend, pathOf(DESKTOP_BOOK_MANIFEST), portableBookSchema),
      );
  const belongsToBook =
    identity.projectId === book.id &&
    manifest.id === book.id &&
    manifest.bookType === book.workspaceType;
  if (!belongsToBook) throw new Error(`The sync identity belongs to another work: ${book.id}`);

  const documentPaths = new Map(manifest.documents.map(({ id, path }) => [id, path]));
  return inOrder(manifest.plotStages).flatMap(({ id, title, description, documentId }) => {
    const portableId = identity.toPortable[id];
    const isBuiltIn = BUILT_IN_PATHS.has(documentPaths.get(documentId) ?? "");
    if (portableId === undefined || BUILT_IN_KEYS.has(portableId) || isBuiltIn) return [];
    return [{ key: `sync_${sha256Hex(utf8Encode(portableId))}`, title, description }];
  });
}
