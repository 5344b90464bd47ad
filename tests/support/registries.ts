import { bookProjectManifestSchema } from "@/domain/books/book-manifest";
import { parse } from "@/domain/core/schema";
import { LongProjectManifestSchema } from "@/domain/novels/long-manifest";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";
import {
  createCatalogProjectSummary,
  createLongProjectSummary,
} from "@/domain/workspace/project-summaries";
import type { Platform } from "@/platform/platform";
import { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import {
  CATALOG_PROJECTS_DIRECTORY,
  LONG_PROJECTS_DIRECTORY,
  projectRootPath,
} from "@/storage/files/project-paths";
import { RememberedFiles } from "@/storage/files/remembered-files";
import { CatalogProjectRepository } from "@/storage/libraries/library-projects";
import { CatalogCoordinator } from "@/storage/workspace/catalog-coordinator";
import { NO_MARKETPLACE } from "@/storage/workspace/ports";
import { type MarketplaceInstalls, RegistryRepository } from "@/storage/workspace/registries";
import { storageOn } from "./storage";

/** The registries and libraries of a device, with works that are read plainly from their folders. */
export function registriesOn(
  device: Pick<Platform, "files" | "clock" | "random">,
  marketplace: MarketplaceInstalls = NO_MARKETPLACE,
) {
  const storage = storageOn(device);
  const { backend } = storage;
  const now = () => new Date(device.clock.now()).toISOString();
  const corruptBackup = new CorruptFileBackup({ backend, clock: device.clock });
  const blocked = new Set<string>();
  const projects = new CatalogProjectRepository({
    ...storage,
    now,
    syncBlock: {
      assertWritable(folder) {
        if (blocked.has(folder)) throw new Error("blocked");
      },
    },
  });

  const json = <T>(read: (stored: unknown) => T) =>
    new RememberedFiles(backend, async (path) => read(JSON.parse(await backend.read(path))));
  const books = json((stored) => parse(bookProjectManifestSchema, stored));
  const novels = json((stored) => parse(LongProjectManifestSchema, stored));
  const indexes = json(parseLongWorkspaceIndex);
  const load = async (folder: string) => {
    const manifest = await novels.read(`${folder}/quillmere.json`);
    const index = await indexes.read(`${folder}/long/index.json`);
    if (!manifest || !index) throw new Error(`No novel: ${folder}`);
    return { manifest, index };
  };
  const foldersIn = async (parent: string) => (await backend.list(parent)).map(({ path }) => path);

  const registries = new RegistryRepository({
    ...storage,
    now,
    corruptBackup,
    catalogLibraries: projects,
    books: {
      async scan() {
        const found = (await foldersIn(CATALOG_PROJECTS_DIRECTORY)).map((folder) =>
          books.read(`${folder}/quillmere.json`),
        );
        const manifests = (await Promise.all(found)).filter((manifest) => manifest !== null);
        return { manifests, warnings: [] };
      },
    },
    longProjects: {
      async scan() {
        const folders = await foldersIn(LONG_PROJECTS_DIRECTORY);
        return { projects: await Promise.all(folders.map(load)), warnings: [] };
      },
      load: (id) => load(projectRootPath("long", id)),
    },
    createCatalogSummary: (manifest) =>
      createCatalogProjectSummary(manifest, projectRootPath(manifest.bookType, manifest.id)),
    createLongSummary: (manifest, index) =>
      createLongProjectSummary(manifest, index, projectRootPath("long", manifest.id)),
    marketplace,
  });

  let count = 0;
  const coordinator = new CatalogCoordinator({
    projects,
    registries,
    queue: new ProjectOperationQueue(),
    catalogQueueKey: "__workspace_catalog__",
    createId: (prefix) => {
      count += 1;
      return `${prefix}_${count}`;
    },
  });
  return { ...storage, now, corruptBackup, blocked, projects, registries, coordinator };
}
