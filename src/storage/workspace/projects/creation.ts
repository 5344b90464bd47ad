/*
 * Turns a template into a stored and registered work. The template is first checked and split into
 * parsed records and plain texts, before any lock is taken. Under the catalog's key the id is then
 * compared with the current registry, the files are written, and the registry entry is added. The
 * caller's `finish` runs last, and its result becomes the result of the creation.
 */
import { bookProjectManifestSchema } from "@/domain/books/manifest";
import { conversationSchema } from "@/domain/conversation/conversation";
import { parse, type Schema } from "@/domain/core/schema";
import { LONG_WORKSPACE_INDEX_PATH } from "@/domain/novels/files/long-files";
import { LongProjectManifestSchema } from "@/domain/novels/long-manifest";
import { canonicalLongWorkspaceIndexSchema } from "@/domain/novels/rules/index-validation";
import type { BookTemplate } from "@/domain/templates/book-template";
import type { LongProjectTemplate } from "@/domain/templates/novel-template";
import {
  createCatalogProjectSummary,
  createLongProjectSummary,
} from "@/domain/workspace/project-summaries";
import type { WorkspaceProjectRegistry } from "@/domain/workspace/registries";
import type { BookProjectRepository, BookProjectSeed } from "@/storage/books/repository";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import {
  PROJECT_CONVERSATION_FILE,
  PROJECT_MANIFEST_FILE,
  projectRootPath,
} from "@/storage/files/layout/project-paths";
import type { CreateOperationId } from "@/storage/files/operation-ids";
import type { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { removeProject } from "@/storage/files/transactions/staged-project";
import type { LongProjectRepository, LongProjectSeed } from "@/storage/novels/repository";
import type { RegistryRepository } from "@/storage/workspace/registries";
import type { SessionRepository } from "@/storage/workspace/session";
import { projectSummaries } from "./bootstrap";

export type NewProject = BookTemplate | LongProjectTemplate;

export interface ProjectCreationOptions {
  readonly backend: FileTreeBackend;
  readonly books: BookProjectRepository;
  /**
   * The key that structural changes also use, so a creation and a change to the catalog take
   * turns.
   */
  readonly catalogQueueKey: string;
  readonly createOperationId: CreateOperationId;
  readonly longProjects: LongProjectRepository;
  readonly queue: ProjectOperationQueue;
  readonly registries: RegistryRepository;
  readonly sessions: SessionRepository;
  now(): string;
}

/** Creates and registers a work. `finish` runs afterwards, still under the catalog lock. */
export async function createWorkspaceProject<T>(
  template: NewProject,
  options: ProjectCreationOptions,
  finish: () => Promise<T>,
): Promise<T> {
  const { catalogQueueKey, queue, registries } = options;
  // Runs before queueing, so a faulty template is rejected without waiting for the lock and before
  // anything is written.
  const seed = prepareWorkspaceProjectSeed(template);
  return queue.enqueue(catalogQueueKey, async () => {
    // Read inside the lock, so that a second creation with the same id, which had to wait, sees
    // the first one's entry and fails below.
    const { registry } = await registries.bootstrap();
    if (projectSummaries(registry).some(({ id }) => id === seed.manifest.id)) {
      throw new Error(`Workspace project is already registered: ${seed.manifest.id}`);
    }
    await createAndRegister(seed, registry, options);
    // Must not take the catalog's key again, as the queue would wait for itself. If it fails, the
    // new work stays, since it is already registered.
    return finish();
  });
}

type ProjectSeed = BookProjectSeed | LongProjectSeed;

async function createAndRegister(
  seed: ProjectSeed,
  registry: WorkspaceProjectRegistry,
  options: ProjectCreationOptions,
): Promise<void> {
  const { books, longProjects, registries } = options;
  // Only novel seeds carry an index, and this check also narrows the type. Novel seeds are built
  // without a `workspaceType`, so that field could not be used instead.
  if ("index" in seed) {
    const { manifest, index } = seed;
    const root = projectRootPath("long", manifest.id);
    // Stands outside `removeOnFailure`: if creation fails because the folder exists, removing it
    // would delete files that were there before.
    await longProjects.create(seed);
    const summary = createLongProjectSummary(manifest, index, root);
    // The registration starts when this argument is evaluated, and `removeOnFailure` merely waits
    // for its outcome.
    await removeOnFailure(registries.addLongProject(summary, registry), root, options);
  } else {
    const { manifest } = seed;
    const root = projectRootPath(manifest.bookType, manifest.id);
    await books.create(seed);
    const summary = createCatalogProjectSummary(manifest, root);
    await removeOnFailure(registries.addCatalogProject(summary, registry), root, options);
  }
}

/** Removes a work whose registration failed, or the author's retry would create a duplicate. */
async function removeOnFailure(
  registering: Promise<unknown>,
  root: string,
  { backend, createOperationId }: ProjectCreationOptions,
): Promise<void> {
  try {
    await registering;
  } catch (failure) {
    await removeProject(backend, root, createOperationId()).catch(() => {}); // the first failure is the one reported
    throw failure;
  }
}

/** Separates a template's records, which the repositories validate and write, from its plain texts. */
function prepareWorkspaceProjectSeed(template: NewProject): ProjectSeed {
  const { initialDocument, directories } = template;
  // A copy, because `take` deletes entries and the caller's template must stay whole.
  const files = new Map(template.files);
  // Each record taken leaves the map, so it is not handed over both parsed and as text. Of five
  // files, a book keeps three as plain texts and a novel two, since its index is taken as well.
  const conversation = take(files, PROJECT_CONVERSATION_FILE, conversationSchema);
  const common = { conversation, directories, files, initialDocument };
  if (template.workspaceType !== "long") {
    const manifest = take(files, PROJECT_MANIFEST_FILE, bookProjectManifestSchema);
    assertSame(manifest, template.manifest, "manifest");
    return { ...common, workspaceType: template.workspaceType, manifest };
  }
  const manifest = take(files, PROJECT_MANIFEST_FILE, LongProjectManifestSchema);
  const index = take(files, LONG_WORKSPACE_INDEX_PATH, canonicalLongWorkspaceIndexSchema);
  assertSame(manifest, template.manifest, "manifest");
  assertSame(index, template.index, "long index");
  return { ...common, manifest, index };
}

function take<T>(files: Map<string, string>, path: string, schema: Schema<T>): T {
  const text = files.get(path);
  // Only an absent entry counts as missing. An empty text passes this check, fails in `JSON.parse`
  // and is reported as invalid JSON.
  if (text === undefined) throw new Error(`Project template is missing ${path}.`);
  files.delete(path);
  try {
    return parse(schema, JSON.parse(text));
  } catch (failure) {
    // Schema failures pass through unchanged. A syntax error gets the path added, since the
    // parser's own message does not name the file.
    if (!(failure instanceof SyntaxError)) throw failure;
    throw new Error(`Project template contains invalid JSON in ${path}.`, { cause: failure });
  }
}

function assertSame(serialized: unknown, record: unknown, name: string): void {
  // Compares the JSON texts, so key order counts: {"a":1,"b":2} and {"b":2,"a":1} differ.
  // Properties that are undefined are dropped from both sides and do not.
  if (JSON.stringify(serialized) !== JSON.stringify(record)) {
    throw new Error(`Project template ${name} does not match its serialized file.`);
  }
}
