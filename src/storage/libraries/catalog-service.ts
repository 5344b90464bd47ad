/*
 * Stands between callers and a workspace that may or may not keep libraries. Each change first
 * makes sure that the workspace supports libraries, then parses the input with its schema, and
 * only the parsed value is handed on. Results and failures of the workspace come back unchanged.
 * The service holds no state besides the workspace it was given.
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
} from "@/domain/catalog/catalog-inputs";
import type { CatalogLibrarySnapshot } from "@/domain/catalog/registrations";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";

/** What a workspace that keeps libraries can do with them. */
export interface CatalogWorkspace {
  bootstrapCatalogLibraries(): Promise<CatalogLibrarySnapshot>;
  createCatalogLibrary(input: CreateCatalogLibraryInput): Promise<CatalogLibrarySnapshot>;
  createCatalogGroup(input: CreateCatalogGroupInput): Promise<CatalogLibrarySnapshot>;
  createCatalogEntry(input: CreateCatalogEntryInput): Promise<CatalogLibrarySnapshot>;
  saveCatalogOverview(input: SaveCatalogOverviewInput): Promise<CatalogLibrarySnapshot>;
  saveCatalogEntry(input: SaveCatalogEntryInput): Promise<CatalogLibrarySnapshot>;
}

/** The door to the libraries: whatever comes in is checked here, once. */
export class CatalogService {
  private readonly workspace: Partial<CatalogWorkspace>;

  constructor(workspace: Partial<CatalogWorkspace>) {
    this.workspace = workspace;
  }

  async bootstrap(): Promise<CatalogLibrarySnapshot | undefined> {
    // Lacking support is a normal answer at this point, so it gives undefined, while the methods
    // that change something throw.
    return keepsCatalogs(this.workspace) ? this.workspace.bootstrapCatalogLibraries() : undefined;
  }

  async createLibrary(input: CreateCatalogLibraryInput): Promise<CatalogLibrarySnapshot> {
    // Support is asked for before parsing, so a workspace without libraries gives the same error
    // whatever the input. As the method is async, both failures arrive as rejections, not as
    // synchronous throws.
    const workspace = this.catalogWorkspace();
    // What parse returns is passed on, not the raw input, because the schema may change values: "
    // 文风 " arrives as "文风".
    return workspace.createCatalogLibrary(parse(createCatalogLibraryInputSchema, input));
  }

  async createGroup(input: CreateCatalogGroupInput): Promise<CatalogLibrarySnapshot> {
    const workspace = this.catalogWorkspace();
    return workspace.createCatalogGroup(parse(createCatalogGroupInputSchema, input));
  }

  async createEntry(input: CreateCatalogEntryInput): Promise<CatalogLibrarySnapshot> {
    const workspace = this.catalogWorkspace();
    return workspace.createCatalogEntry(parse(createCatalogEntryInputSchema, input));
  }

  async saveOverview(input: SaveCatalogOverviewInput): Promise<CatalogLibrarySnapshot> {
    const workspace = this.catalogWorkspace();
    return workspace.saveCatalogOverview(parse(saveCatalogOverviewInputSchema, input));
  }

  async saveEntry(input: SaveCatalogEntryInput): Promise<CatalogLibrarySnapshot> {
    const workspace = this.catalogWorkspace();
    return workspace.saveCatalogEntry(parse(saveCatalogEntryInputSchema, input));
  }

  private catalogWorkspace(): CatalogWorkspace {
    if (keepsCatalogs(this.workspace)) return this.workspace;
    throw new QuillmereError("storage", "当前本地存储不支持技能库和素材库。");
  }
}

/**
 * These two methods stand for the whole interface: the narrowed type is what lets callers use the
 * other methods without a check of their own.
 */
function keepsCatalogs(workspace: Partial<CatalogWorkspace>): workspace is CatalogWorkspace {
  return (
    workspace.bootstrapCatalogLibraries !== undefined &&
    workspace.createCatalogLibrary !== undefined
  );
}
