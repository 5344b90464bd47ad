/*
 * Turns requests to create or change libraries, groups and entries into queued operations on the
 * catalog repository, then answers with a freshly loaded snapshot. Input is parsed and new ids are
 * drawn before anything is queued, so a rejected input never takes a lock. Creations add their
 * result to the registry; edits look their library up there first.
 */
import {
  type CreateCatalogEntryInput,
  type CreateCatalogGroupInput,
  type CreateCatalogLibraryInput,
  createCatalogEntryInputSchema,
  createCatalogGroupInputSchema,
  createCatalogLibraryInputSchema,
  type SaveCatalogEntryInput,
  type SaveCatalogOverviewInput,
  saveCatalogEntryInputSchema,
  saveCatalogOverviewInputSchema,
} from "@/domain/catalog/inputs";
import type {
  CatalogLibrarySnapshot,
  CatalogProjectRegistration,
} from "@/domain/catalog/registrations";
import { QuillmereError, wrapStorageError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import type { WorkspaceProjectRegistry } from "@/domain/workspace/registries";
import type { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import type { CatalogProjectRepository } from "@/storage/libraries/projects";
import type { CatalogScan, ScannedCatalogProject } from "@/storage/libraries/scan";
import type { RegistryRepository } from "./registries";

export interface CatalogCoordinatorOptions {
  readonly projects: CatalogProjectRepository;
  readonly registries: RegistryRepository;
  readonly queue: ProjectOperationQueue;
  /** The lock for everything that adds or removes a work or a library. */
  readonly catalogQueueKey: string;
  createId(prefix: string): string;
}

/**
 * Creates and edits libraries and groups. Input is validated here, once; each change returns the
 * new snapshot.
 */
export class CatalogCoordinator {
  private readonly options: CatalogCoordinatorOptions;

  constructor(options: CatalogCoordinatorOptions) {
    this.options = options;
  }

  /** Reuses the registry and the scan of a load, when given. */
  async bootstrap(load?: {
    readonly registry: WorkspaceProjectRegistry;
    readonly catalogScan?: CatalogScan;
  }): Promise<CatalogLibrarySnapshot> {
    const { projects, registries } = this.options;
    try {
      // A load that carries only the registry leaves catalogScan undefined; the libraries shown
      // and the revision come from the registry either way.
      const { registry, catalogScan } = load ?? (await registries.bootstrap());
      const { libraryProjects, libraryRevision } = registry.catalog;
      return await projects.loadSnapshot(libraryProjects, libraryRevision, catalogScan);
    } catch (failure) {
      // create and edit end in this method too, so this error can also follow a change that was
      // already written and only failed to reload.
      throw wrapStorageError(failure, "技能库或素材库初始化失败，请重试。");
    }
  }

  async createLibrary(input: CreateCatalogLibraryInput): Promise<CatalogLibrarySnapshot> {
    const library = parse(createCatalogLibraryInputSchema, input);
    const id = this.options.createId(input.domain === "skill" ? "skilllib" : "materiallib");
    // The id is fixed by now, but the repository is not called until the queue reaches the
    // callback.
    return this.create(() => this.options.projects.createLibrary(library, id));
  }

  async createGroup(input: CreateCatalogGroupInput): Promise<CatalogLibrarySnapshot> {
    const group = parse(createCatalogGroupInputSchema, input);
    const id = this.options.createId(input.domain === "skill" ? "skillgroup" : "materialgroup");
    return this.create(() => this.options.projects.createGroup(group, id));
  }

  async createEntry(input: CreateCatalogEntryInput): Promise<CatalogLibrarySnapshot> {
    const entry = parse(createCatalogEntryInputSchema, input);
    const id = this.options.createId("entry");
    return this.edit(entry, (library) => this.options.projects.createEntry(library, entry, id));
  }

  async saveOverview(input: SaveCatalogOverviewInput): Promise<CatalogLibrarySnapshot> {
    const overview = parse(saveCatalogOverviewInputSchema, input);
    return this.edit(overview, (library) => this.options.projects.saveOverview(library, overview));
  }

  async saveEntry(input: SaveCatalogEntryInput): Promise<CatalogLibrarySnapshot> {
    const entry = parse(saveCatalogEntryInputSchema, input);
    return this.edit(entry, (library) => this.options.projects.saveEntry(library, entry));
  }

  /**
   * Shared path of createLibrary and createGroup. Reading the registry, writing the project,
   * registering it and reloading all happen under one lock, so nothing else queued under that key
   * can change the registry in between.
   */
  private create(make: () => Promise<ScannedCatalogProject>): Promise<CatalogLibrarySnapshot> {
    const { queue, catalogQueueKey, registries } = this.options;
    return queue.enqueue(catalogQueueKey, async () => {
      // Read before make runs: if this fails, nothing has been created that would have to be
      // removed.
      const { registry } = await registries.bootstrap();
      const { registration } = await make();
      await this.registerCreated(registration, registry);
      return this.bootstrap();
    });
  }

  /**
   * A project that can't be registered is deleted again, so that a failed creation doesn't leave
   * files behind that the registry doesn't list.
   */
  private async registerCreated(
    registration: CatalogProjectRegistration,
    registry: WorkspaceProjectRegistry,
  ): Promise<void> {
    const { projects, registries } = this.options;
    try {
      await registries.addLibraryProject(registration, registry);
    } catch (failure) {
      await projects.deleteCreatedProject(registration).catch(() => {}); // the first failure is the one reported
      throw failure;
    }
  }

  /**
   * Shared path of the three edits. They all take the catalog's lock first and the library's
   * second; an operation that took them in the opposite order could wait for an edit that waits
   * for it.
   */
  private edit(
    { domain, libraryId }: { readonly domain: "material" | "skill"; readonly libraryId: string },
    change: (library: CatalogProjectRegistration) => Promise<void>,
  ): Promise<CatalogLibrarySnapshot> {
    const { queue, catalogQueueKey } = this.options;
    // The catalog's lock too: loading another library of the group may replay this one's intent.
    return queue.enqueue(catalogQueueKey, () =>
      queue.enqueue(libraryId, async () => {
        // The lookup runs inside both locks, so a library that was removed while the edit waited
        // is refused here. The domain "skill" becomes "skill-library", the form that registrations
        // carry.
        await change(await this.requireRegistration(`${domain}-library`, libraryId));
        return this.bootstrap();
      }),
    );
  }

  /**
   * Id and domain must both match: a skill edit that names the id of a material library fails just
   * like one with an unknown id.
   */
  private async requireRegistration(
    domain: "material-library" | "skill-library",
    libraryId: string,
  ): Promise<CatalogProjectRegistration> {
    const { registry } = await this.options.registries.bootstrap();
    const registration = registry.catalog.libraryProjects.find(
      (library) => library.id === libraryId && library.domain === domain,
    );
    if (!registration) throw new QuillmereError("storage", "技能库或素材库未注册。");
    return registration;
  }
}
