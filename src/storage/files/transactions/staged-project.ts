import { parse, type Schema } from "@/domain/core/schema";
import { serializeJson } from "@/domain/core/text/json-text";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import {
  assertSafeWorkspacePath,
  joinWorkspacePath,
} from "@/storage/files/backend/file-tree-paths";
import { safeSuffix } from "@/storage/files/operation-ids";

export interface StagedProjectOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly destination: string;
  readonly operationId: string;
  /** Folders that the work has even while they are empty. */
  readonly directories?: readonly string[];
  readonly files: ReadonlyMap<string, string>;
  /** Files that the work's records reference. */
  readonly requiredFiles: readonly string[];
  /** The work's records, written last and in this order. */
  readonly jsonFiles: readonly StagedRecord[];
}

interface StagedRecord {
  readonly path: string;
  readonly value: unknown;
  readonly schema: Schema<unknown>;
}

/** Builds a new work beside its place and moves it there: it exists whole or not at all. */
export async function createStagedProject(options: StagedProjectOptions): Promise<void> {
  const { backend, operationId } = options;
  const destination = assertSafeWorkspacePath(options.destination);
  if (await backend.exists(destination)) {
    throw new Error(`Workspace project already exists: ${destination}`);
  }
  assertComplete(options);
  const staging = `${destination}.creating-${safeSuffix(operationId)}`;
  await backend.delete(staging); // an earlier attempt of the same operation
  try {
    await writeProject(staging, options);
    await backend.flush([staging]);
    await backend.move(staging, destination);
  } catch (failure) {
    // The first failure is the one reported; the next start removes a leftover folder.
    await backend.delete(staging).catch(() => {});
    throw failure;
  }
}

/** Deletes a work. It is renamed first, so that a crash never leaves half of it visible. */
export async function removeProject(
  backend: FileTreeBackend,
  root: string,
  operationId: string,
): Promise<void> {
  const leftover = `${root}.deleting-${safeSuffix(operationId)}`;
  await backend.move(root, leftover); // commit point
  // Nobody waits for the tens of thousands of files of a novel; what stays, the next start removes.
  void backend.delete(leftover).catch(() => {});
}

function assertComplete({ files, requiredFiles, jsonFiles }: StagedProjectOptions): void {
  const reserved = new Set(jsonFiles.map(({ path }) => path));
  const missing = requiredFiles.find((path) => !files.has(path) && !reserved.has(path));
  if (missing !== undefined) {
    throw new Error(`Project seed is missing required file: ${missing}`);
  }
  for (const path of files.keys()) {
    assertSafeWorkspacePath(path);
    if (reserved.has(path)) throw new Error(`Project seed overrides reserved file: ${path}`);
  }
}

async function writeProject(staging: string, options: StagedProjectOptions): Promise<void> {
  const { backend, writer, destination, directories = [], files, jsonFiles } = options;
  await backend.ensureDirectory(staging);
  for (const folder of directories) {
    await backend.ensureDirectory(joinWorkspacePath(staging, assertSafeWorkspacePath(folder)));
  }
  const texts = Array.from(files).sort(([a], [b]) => a.localeCompare(b));
  const records = jsonFiles.map(
    ({ path, value, schema }) => [path, serializeJson(parse(schema, value))] as const,
  );
  for (const [path, text] of [...texts, ...records]) {
    await writer.stage(
      joinWorkspacePath(staging, path),
      joinWorkspacePath(destination, path),
      text,
    );
  }
}
