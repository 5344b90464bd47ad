import { type Schema, safeParse } from "@/domain/core/schema";
import { LONG_WORKSPACE_INDEX_PATH } from "@/domain/novels/files/long-files";
import { LongProjectManifestSchema } from "@/domain/novels/long-manifest";
import { canonicalLongWorkspaceIndexSchema } from "@/domain/novels/rules/index-validation";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { joinWorkspacePath } from "@/storage/files/backend/file-tree-paths";
import { PROJECT_MANIFEST_FILE } from "@/storage/files/layout/project-paths";
import { LONG_PROJECT_STAGING } from "@/storage/files/transactions/long-project-intent";
import type {
  LongProjectFiles,
  LongProjectStorage,
  LongProjectTransactions,
} from "@/storage/files/transactions/long-project-transactions";
import { recoverLegacyLongBeforeMigration } from "./old-formats/interrupted-append";
import { markedJson } from "./old-formats/marked-json";
import { migrateMobileLongProject } from "./old-formats/mobile-migration";
import { OLD_NOVEL_COPY } from "./old-formats/old-novel-copy";
import type { LoadedLongProject, LongProjectParseCache, LongProjectVersions } from "./parse-cache";

export interface LongProjectAccess extends LongProjectStorage {
  readonly transactions: LongProjectTransactions;
}

/**
 * Opens a novel: replays an interrupted change, and migrates an older format. All of it holds the
 * novel's lock, since a scan may open it while its author is typing.
 */
export function ensureDesktopLongProject(
  { backend, writer, transactions }: LongProjectAccess,
  projectRoot: string,
  cache?: LongProjectParseCache,
): Promise<LoadedLongProject> {
  return transactions.withLock(projectRoot, async (files) => {
    await files.recoverLongProjectFiles();
    const novel = await readNovel(backend, projectRoot, cache);
    if (novel) return novel;
    await migrate({ backend, writer }, projectRoot, files);
    const migrated = await readNovel(backend, projectRoot, cache);
    if (!migrated) throw new Error(`Long project could not be migrated: ${projectRoot}`);
    return migrated;
  });
}

/** Nothing for a novel that is not in today's format. Only what has changed is read. */
async function readNovel(
  backend: FileTreeBackend,
  root: string,
  cache: LongProjectParseCache | undefined,
): Promise<LoadedLongProject | undefined> {
  // The versions are read before the texts, so a change in between invalidates the cache entry.
  const versions = await readFileVersions(backend, root);
  const known = cache?.get(root);
  const unchanged = <File extends keyof LongProjectVersions>(file: File) =>
    versions && versions[file] === known?.versions[file] ? known.novel[file] : undefined;
  const [knownManifest, knownIndex] = [unchanged("manifest"), unchanged("index")];
  if (known && knownManifest && knownIndex) return known.novel;

  await removeUndecidedChange(backend, root);
  const manifest =
    knownManifest ?? (await readRecord(backend, manifestIn(root), LongProjectManifestSchema));
  const index =
    knownIndex ?? (await readRecord(backend, indexIn(root), canonicalLongWorkspaceIndexSchema));
  if (!manifest || !index) return undefined;
  const novel = { manifest, index };
  if (versions) cache?.put(root, { novel, versions });
  return novel;
}

/** Deletes files staged before a crash and never committed. The lock is held, so none is in use. */
async function removeUndecidedChange(backend: FileTreeBackend, root: string): Promise<void> {
  const staging = joinWorkspacePath(root, LONG_PROJECT_STAGING);
  // What can't be removed does no harm, and must not keep the author from the novel.
  if (await backend.exists(staging)) await backend.delete(staging).catch(() => {});
}

export async function readFileVersions(
  backend: FileTreeBackend,
  root: string,
): Promise<LongProjectVersions | undefined> {
  const [manifest, index] = await Promise.all([
    backend.fileVersion(manifestIn(root)),
    backend.fileVersion(indexIn(root)),
  ]);
  return manifest === null || index === null ? undefined : { manifest, index };
}

async function readRecord<T>(
  backend: FileTreeBackend,
  path: string,
  schema: Schema<T>,
): Promise<T | undefined> {
  const result = safeParse(schema, await readJson(backend, path));
  return result.success ? result.output : undefined;
}

async function readJson(backend: FileTreeBackend, path: string): Promise<unknown> {
  return markedJson(await backend.read(path));
}

async function migrate(
  { backend, writer }: LongProjectStorage,
  root: string,
  files: LongProjectFiles,
): Promise<void> {
  const manifest = await readJson(backend, manifestIn(root));
  const index = await readJson(backend, indexIn(root));
  await recoverLegacyLongBeforeMigration(backend, writer, root, manifest, index);
  const { writes } = migrateMobileLongProject(await files.readLongProjectFiles());
  await files.replaceLongProjectFolder("long", OLD_NOVEL_COPY, writes);
}

function manifestIn(root: string): string {
  return joinWorkspacePath(root, PROJECT_MANIFEST_FILE);
}

function indexIn(root: string): string {
  return joinWorkspacePath(root, LONG_WORKSPACE_INDEX_PATH);
}
