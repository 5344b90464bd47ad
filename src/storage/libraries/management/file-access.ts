import type { LibraryProposal } from "@/domain/catalog/library/proposal";
import {
  type LibraryAddress,
  libraryOverviewSelection,
  librarySelectionSchema,
} from "@/domain/catalog/library/selection";
import type { MaterialGroupManifest, SkillGroupManifest } from "@/domain/catalog/manifests";
import type { CatalogProjectRegistration } from "@/domain/catalog/registrations";
import { QuillmereError, wrapStorageError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { serializeJson } from "@/domain/core/text/json-text";
import type { CatalogRegistry } from "@/domain/workspace/registries";
import { assertFileTreeEntry } from "@/storage/files/backend/file-tree-backend";
import { joinWorkspacePath } from "@/storage/files/backend/file-tree-paths";
import {
  CATALOG_MANIFEST_FILE,
  CATALOG_PROJECT_PARENTS,
} from "@/storage/files/layout/catalog-paths";
import { readListedText, restoreLostFile } from "@/storage/files/listed-text";
import type { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import type { LibrarySyncBlock } from "@/storage/libraries/editor";
import {
  entriesOf,
  isBuiltinLibrary,
  type LibraryEntry,
  type LibraryManifest,
} from "@/storage/libraries/manifest";
import type { CatalogProjectRepository } from "@/storage/libraries/projects";
import { libraryProposalPath } from "@/storage/libraries/proposal-path";
import {
  commitCatalogLibraryTransaction,
  recoverCatalogLibraryTransaction,
} from "@/storage/libraries/transactions/commit";
import {
  type LibraryDeletionOptions,
  recoverDeletedCatalogLibraries,
} from "@/storage/libraries/transactions/deletion";
import type { LibraryFileWrite } from "@/storage/libraries/transactions/intent";

export interface LibraryFileAccessOptions extends LibraryDeletionOptions {
  readonly queue: ProjectOperationQueue;
  readonly catalogQueueKey: string;
  readonly registries: LibraryDeletionOptions["registries"] & {
    loadStoredCatalog(): Promise<CatalogRegistry | null>;
  };
  readonly projects: Pick<CatalogProjectRepository, "open">;
  readonly syncBlock: LibrarySyncBlock & { blocks(projectPath: string): boolean };
  /** The unique part of a new entry's id. */
  createId(): string;
}

/** A library as it is on disk while its locks are held. */
export interface OpenLibrary {
  readonly registration: CatalogProjectRegistration;
  readonly root: string;
  readonly manifest: LibraryManifest;
}

/** What one transaction writes and removes. */
export interface LibraryChange {
  readonly manifest: LibraryManifest;
  readonly entryFile?: LibraryFileWrite | undefined;
  readonly proposal?: LibraryProposal;
  readonly removals?: readonly string[];
}

type Registrations = readonly CatalogProjectRegistration[];

/** Finds, locks, reads and changes the files of libraries. */
export class LibraryFileAccess {
  constructor(readonly options: LibraryFileAccessOptions) {}

  /**
   * Runs a task under the catalog's lock and the library's, after replaying the library's pending
   * transaction. The task must not take either lock again.
   */
  async run<T>(address: LibraryAddress, task: (library: OpenLibrary) => Promise<T>): Promise<T> {
    const { queue, catalogQueueKey } = this.options;
    try {
      const target = parse(librarySelectionSchema, libraryOverviewSelection(address));
      return await queue.enqueue(catalogQueueKey, () =>
        queue.enqueue(target.libraryId, async () => task(await this.open(target))),
      );
    } catch (failure) {
      throw wrapStorageError(failure, "资料库操作失败，请重新打开后重试。");
    }
  }

  /**
   * Finishes the deletions and changes that a crash interrupted, and gives a warning for each that
   * it can't. That blocks only its own library: every operation on one tries the replay again.
   */
  recover(): Promise<readonly string[]> {
    const { backend, queue, catalogQueueKey } = this.options;
    return queue.enqueue(catalogQueueKey, async () => {
      const warnings: string[] = [];
      await recoverDeletedCatalogLibraries(this.options).catch(() => {
        warnings.push("资料库删除尚未完成，请检查存储空间后重新打开应用。");
      });
      for (const domain of ["skill-library", "material-library"] as const) {
        const parent = CATALOG_PROJECT_PARENTS[domain];
        for (const item of await backend.list(parent)) {
          const { name, path, kind } = assertFileTreeEntry(item, parent);
          if (kind !== "directory") continue;
          try {
            if (await recoverCatalogLibraryTransaction(this.options, path)) continue;
            warnings.push(
              `资料库“${name}”上次的修改没有全部写完，修改记录已损坏并换名保留；请核对最近改动的条目。`,
            );
          } catch {
            warnings.push(`资料库“${name}”有未完成的写入，暂时无法打开，请检查存储空间后重试。`);
          }
        }
      }
      return warnings;
    });
  }

  async registrations(): Promise<Registrations> {
    const stored = await this.options.registries.loadStoredCatalog().catch(() => null);
    return stored?.libraryProjects ?? this.scannedRegistrations();
  }

  /** Nothing for a library that isn't registered; a message for one that can't be read. */
  async openKnown(
    registrations: Registrations,
    { domain, libraryId }: LibraryAddress,
  ): Promise<OpenLibrary | { readonly message: string } | undefined> {
    const registration = registrations.find(
      (one) => one.id === libraryId && one.domain === `${domain}-library`,
    );
    if (!registration) return undefined;
    const root = registration.projectPath;
    await recoverCatalogLibraryTransaction(this.options, root);
    const { manifest, diagnostic } = await this.options.projects.open(registration);
    if (manifest && "entries" in manifest) return { registration, root, manifest };
    return { message: diagnostic?.message ?? "目标资料库无法读取。" };
  }

  /** The first readable group that has the library as a member. */
  async group(
    registrations: Registrations,
    { domain, libraryId }: LibraryAddress,
  ): Promise<MaterialGroupManifest | SkillGroupManifest | undefined> {
    for (const registration of registrations) {
      if (registration.domain !== `${domain}-group`) continue;
      const { manifest } = await this.options.projects.open(registration);
      if (!manifest || !("members" in manifest)) continue;
      if (Object.values(manifest.members).includes(libraryId)) return manifest;
    }
    return undefined;
  }

  assertMutable({ manifest, root }: OpenLibrary): void {
    if (isBuiltinLibrary(manifest)) throw new QuillmereError("storage", "内置技能库是只读内容。");
    this.options.syncBlock.assertWritable(root);
  }

  /** The text of an entry; without one, the overview. */
  async content({ manifest, root }: OpenLibrary, entry: LibraryEntry | null): Promise<string> {
    if (entry === null) return manifest.overview;
    return readListedText(this.options.backend, joinWorkspacePath(root, entry.path));
  }

  async isLost({ root }: OpenLibrary, { path }: LibraryEntry): Promise<boolean> {
    return !(await this.options.backend.exists(joinWorkspacePath(root, path)));
  }

  /** Call it before the text of an entry is replaced. */
  restoreLostFile({ root }: OpenLibrary, { path }: LibraryEntry): Promise<void> {
    return restoreLostFile(this.options, joinWorkspacePath(root, path));
  }

  /** An entry's file is written before the manifest that lists it, for readers without the lock. */
  commit({ root }: OpenLibrary, change: LibraryChange): Promise<void> {
    const { manifest, entryFile, proposal, removals } = change;
    const writes = entryFile ? [entryFile] : [];
    writes.push({ path: CATALOG_MANIFEST_FILE, content: serializeJson(manifest) });
    if (proposal) {
      writes.push({ path: libraryProposalPath(proposal.id), content: serializeJson(proposal) });
    }
    return commitCatalogLibraryTransaction(this.options, root, manifest.id, writes, removals);
  }

  /** The folders are scanned only when the stored registry doesn't lead to the library. */
  private async open(address: LibraryAddress): Promise<OpenLibrary> {
    const stored = await this.options.registries.loadStoredCatalog();
    const known = await this.openKnown(stored?.libraryProjects ?? [], address);
    if (known && "manifest" in known) return known;
    const found = await this.openKnown(await this.scannedRegistrations(), address);
    if (found && "manifest" in found) return found;
    throw new QuillmereError("storage", found?.message ?? "目标资料库已不可用。");
  }

  private async scannedRegistrations(): Promise<Registrations> {
    return (await this.options.registries.bootstrap()).registry.catalog.libraryProjects;
  }
}

export function findEntry({ manifest }: OpenLibrary, id: string | null): LibraryEntry | undefined {
  return entriesOf(manifest).find((entry) => entry.id === id);
}

/** The entry that a selection names; null for the overview. */
export function selectedEntry(library: OpenLibrary, entryId: string | null): LibraryEntry | null {
  if (entryId === null) return null;
  const entry = findEntry(library, entryId);
  if (!entry) throw new QuillmereError("storage", "资料库条目不存在，请刷新后重试。");
  return entry;
}
