/*
 * Carries out the changes of the catalog, one at a time through the gate, and publishes the
 * resulting snapshot to the store. The four actions differ only in the catalog call that they hand
 * to `change`, which saves the open library first and reloads it afterwards.
 */
import type { WorkspaceGate } from "@/application/gate";
import type { Outcome } from "@/application/outcome";
import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import { catalogViewState } from "@/application/workspace/view-state";
import type {
  CreateCatalogEntryInput,
  CreateCatalogGroupInput,
  CreateCatalogLibraryInput,
  SaveCatalogOverviewInput,
} from "@/domain/catalog/inputs";
import type { CatalogLibrarySnapshot } from "@/domain/catalog/registrations";
import type { LibrarySyncHooks } from "./sync-hooks";

export interface CatalogActions {
  createCatalogLibrary(input: CreateCatalogLibraryInput): Promise<Outcome>;
  createCatalogGroup(input: CreateCatalogGroupInput): Promise<Outcome>;
  createCatalogEntry(input: CreateCatalogEntryInput): Promise<Outcome>;
  saveCatalogOverview(input: SaveCatalogOverviewInput): Promise<Outcome>;
}

interface CatalogActionsOptions extends LibrarySyncHooks {
  readonly store: StoreAccess;
  readonly gate: WorkspaceGate;
  readonly service: Pick<QuillmereService, "catalog">;
}

export function createCatalogActions({
  store,
  gate,
  service: { catalog },
  flushLibraryBeforeSync,
  reloadLibraryAfterSync,
}: CatalogActionsOptions): CatalogActions {
  // Takes a function, not a promise, so that nothing is written before the gate has let the change
  // in and the library is flushed. When the gate is busy, `write` is not called.
  function change(write: () => Promise<CatalogLibrarySnapshot>): Promise<Outcome> {
    return gate.changeCatalog(async () => {
      await flushLibraryBeforeSync();
      // After a failure too: the change may have reached the open document all the same.
      const snapshot = await write().finally(reloadLibraryAfterSync);
      // Reached only when both the write and the reload succeed; otherwise the gate reports the
      // failure and the store keeps its earlier catalog view.
      store.set(catalogViewState(snapshot));
    });
  }

  return {
    createCatalogLibrary: (input) => change(() => catalog.createLibrary(input)),
    createCatalogGroup: (input) => change(() => catalog.createGroup(input)),
    createCatalogEntry: (input) => change(() => catalog.createEntry(input)),
    saveCatalogOverview: (input) => change(() => catalog.saveOverview(input)),
  };
}
