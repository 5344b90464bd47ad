/*
 * Assembles the registries, the catalog libraries and the coordinator over one set of device
 * files. The coordinator and the registries get the same library repository, so a block on a
 * folder applies through both. Times come from the device's clock, and ids from a counter, which
 * keeps results repeatable.
 */
import {
  createCatalogProjectSummary,
  createLongProjectSummary,
} from "@/domain/workspace/project-summaries";
import type { Platform } from "@/platform/platform";
import { webDigests } from "@/platform/web-digests";
import { BookProjectRepository } from "@/storage/books/repository";
import { projectRootPath } from "@/storage/files/layout/project-paths";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { LongProjectTransactions } from "@/storage/files/transactions/long-project-transactions";
import { marketplaceInstalls } from "@/storage/libraries/installs/transaction";
import { CatalogProjectRepository } from "@/storage/libraries/projects";
import { LongProjectRepository } from "@/storage/novels/repository";
import { CatalogCoordinator } from "@/storage/workspace/catalog-coordinator";
import { type MarketplaceInstalls, RegistryRepository } from "@/storage/workspace/registries";
import { storageOn } from "./files";

/** The registries and libraries of a device, as the app has them. */
export function registriesOn(
  device: Pick<Platform, "files" | "clock" | "random">,
  marketplace?: MarketplaceInstalls,
) {
  const storage = storageOn(device);
  const now = () => new Date(device.clock.now()).toISOString();
  // Returned to the test, which adds a folder to make writes to it fail and deletes it to allow
  // them again. The set is consulted at each check, so changes count at once.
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

  // Books, novels and registries share the files and the clock; the novels also need the
  // transactions.
  const works = { ...storage, now };
  const transactions = new LongProjectTransactions(storage);
  const registries = new RegistryRepository({
    ...works,
    catalogLibraries: projects,
    books: new BookProjectRepository(works),
    longProjects: new LongProjectRepository({ ...works, transactions }),
    // Summaries need the project's root path, which is computed from the type and id and not
    // stored in the manifest.
    createCatalogSummary: (manifest) =>
      createCatalogProjectSummary(manifest, projectRootPath(manifest.bookType, manifest.id)),
    createLongSummary: (manifest, index) =>
      createLongProjectSummary(manifest, index, projectRootPath("long", manifest.id)),
    marketplace: marketplace ?? marketplaceInstalls({ ...storage, digests: webDigests }),
  });

  // One counter serves all prefixes: after "library_1" an entry would get "entry_2", so ids depend
  // on the order of creation.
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
  return { ...storage, now, blocked, projects, registries, coordinator };
}
