import { sha256ContentRevision } from "@/domain/agent/revisions";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import type { MaterialLibraryManifest, SkillLibraryManifest } from "@/domain/catalog/manifests";
import { byId } from "@/domain/core/lists/by-id";
import { codePointCount, truncateUnicode } from "@/domain/core/text/code-points";
import { textFrom } from "@/domain/core/text/cut-text";
import { oneLine } from "@/domain/core/text/one-line";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { catalogProjectEntryPath } from "@/storage/files/layout/catalog-paths";
import type { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { type FoundLibrary, LibraryFinder } from "./library-finder";

/** In code points, as are the next two. */
export const AGENT_RESOURCE_TOOL_BODY_LIMIT = 100_000;
const PREVIEW_LENGTH = 220;
const SNIPPET_LEAD = 110;

type LibraryEntry = FoundLibrary["manifest"]["entries"][number];

export interface AgentCatalogReaderOptions {
  readonly backend: FileTreeBackend;
  readonly queue: ProjectOperationQueue;
  readonly catalogQueueKey: string;
}

interface LibraryFacts {
  readonly domain: CatalogDomain;
  readonly libraryId: string;
  readonly libraryTitle: string;
  readonly libraryKind: MaterialLibraryManifest["materialKind"] | SkillLibraryManifest["skillKind"];
  readonly libraryType: MaterialLibraryManifest["materialType"];
  /** The start of the library's overview. */
  readonly description: string;
}

export interface CatalogEntryDescriptor extends LibraryFacts {
  readonly runtimeId: string;
  readonly entryId: string;
  readonly entryTitle: string;
  readonly entryStageId: string;
  readonly updatedAt: string;
}

export interface CatalogLibraryDescription extends LibraryFacts {
  readonly entries: readonly CatalogEntryDescriptor[];
}

export interface CatalogEntryRead {
  readonly descriptor: CatalogEntryDescriptor;
  readonly content: string;
  /** Of the whole text, as is `originalLength`. */
  readonly contentRevision: string;
  readonly originalLength: number;
  readonly truncated: boolean;
}

export interface CatalogSearchRequest {
  readonly domain: CatalogDomain;
  readonly libraryIds: readonly string[];
  readonly query: string;
  readonly limit?: number;
}

export interface CatalogSearchResult {
  readonly hits: readonly { descriptor: CatalogEntryDescriptor; snippet: string }[];
  readonly complete: boolean;
  readonly missingLibraryIds: readonly string[];
  readonly missingEntryRuntimeIds: readonly string[];
}

export class LibraryNotFoundError extends Error {
  override readonly name = "LibraryNotFoundError";

  constructor() {
    super("绑定的技能库或素材库不存在。");
  }
}

/** Reads libraries for agents. Each call is one task of the catalog's queue, so none sees half an edit. */
export class AgentCatalogReader {
  private readonly libraries: LibraryFinder;

  constructor(private readonly options: AgentCatalogReaderOptions) {
    this.libraries = new LibraryFinder(options.backend);
  }

  describeLibrary(domain: CatalogDomain, libraryId: string): Promise<CatalogLibraryDescription> {
    return this.enqueue(async () => {
      const { manifest } = await this.findLibrary(domain, libraryId);
      const facts = libraryFacts(manifest);
      return { ...facts, entries: manifest.entries.map((entry) => descriptor(facts, entry)) };
    });
  }

  read(domain: CatalogDomain, libraryId: string, entryId: string): Promise<CatalogEntryRead> {
    return this.enqueue(async () => {
      const { library, entry } = await this.findEntry(domain, libraryId, entryId);
      const text = await this.readText(library, entry);
      if (text === null) throw new Error("绑定的技能或素材条目正文不存在。");
      const originalLength = codePointCount(text);
      return {
        descriptor: descriptor(libraryFacts(library.manifest), entry),
        content: truncateUnicode(text, AGENT_RESOURCE_TOOL_BODY_LIMIT),
        // On demand: a search reads every body, and hashing them would cost more than all the rest.
        get contentRevision() {
          return sha256ContentRevision(text);
        },
        originalLength,
        truncated: originalLength > AGENT_RESOURCE_TOOL_BODY_LIMIT,
      };
    });
  }

  /** Ignores letter case. What is missing is reported in the result. */
  search(request: CatalogSearchRequest): Promise<CatalogSearchResult> {
    return this.enqueue(async () => {
      const query = request.query.trim().toLocaleLowerCase();
      if (query === "") throw new Error("技能或素材搜索词不能为空。");
      const limit = Math.min(Math.max(request.limit ?? 20, 1), 100);
      const hits: CatalogSearchResult["hits"][number][] = [];
      const missingLibraryIds: string[] = [];
      const missingEntryRuntimeIds: string[] = [];
      for (const libraryId of new Set(request.libraryIds)) {
        if (hits.length >= limit) break;
        const library = await this.libraries.find(request.domain, libraryId);
        if (!library) {
          missingLibraryIds.push(libraryId);
          continue;
        }
        const facts = libraryFacts(library.manifest);
        for (const entry of library.manifest.entries) {
          if (hits.length >= limit) break;
          const found = descriptor(facts, entry);
          const text = await this.readText(library, entry);
          const snippet = text === null ? null : searchSnippet(entry.title, text, query);
          if (text === null) missingEntryRuntimeIds.push(found.runtimeId);
          if (snippet !== null) hits.push({ descriptor: found, snippet });
        }
      }
      const complete = missingLibraryIds.length + missingEntryRuntimeIds.length === 0;
      return { hits, complete, missingLibraryIds, missingEntryRuntimeIds };
    });
  }

  private enqueue<T>(task: () => Promise<T>): Promise<T> {
    return this.options.queue.enqueue(this.options.catalogQueueKey, task);
  }

  private async findLibrary(domain: CatalogDomain, libraryId: string): Promise<FoundLibrary> {
    const library = await this.libraries.find(domain, libraryId);
    if (!library) throw new LibraryNotFoundError();
    return library;
  }

  private async findEntry(domain: CatalogDomain, libraryId: string, entryId: string) {
    const library = await this.findLibrary(domain, libraryId);
    const entry = byId<LibraryEntry>(library.manifest.entries).get(entryId);
    if (!entry) throw new Error("绑定的技能或素材条目不存在。");
    return { library, entry };
  }

  private async readText(library: FoundLibrary, entry: LibraryEntry): Promise<string | null> {
    const { backend } = this.options;
    const path = catalogProjectEntryPath(library, entry.path);
    return (await backend.exists(path)) ? backend.read(path) : null;
  }
}

function libraryFacts(manifest: FoundLibrary["manifest"]): LibraryFacts {
  const isMaterial = manifest.kind === "quillmere.material-library";
  return {
    domain: isMaterial ? "material" : "skill",
    libraryId: manifest.id,
    libraryTitle: manifest.title,
    libraryKind: isMaterial ? manifest.materialKind : manifest.skillKind,
    libraryType: isMaterial ? manifest.materialType : manifest.skillType,
    description: truncateUnicode(manifest.overview.trim(), PREVIEW_LENGTH),
  };
}

function descriptor(library: LibraryFacts, entry: LibraryEntry): CatalogEntryDescriptor {
  return {
    runtimeId: `${library.domain}:${library.libraryId}:${entry.id}`,
    ...library,
    entryId: entry.id,
    entryTitle: entry.title,
    entryStageId: entry.stageId,
    updatedAt: entry.updatedAt,
  };
}

/** Null when neither the title nor the text holds the query. */
function searchSnippet(title: string, text: string, query: string): string | null {
  const position = text.toLocaleLowerCase().indexOf(query);
  if (position === -1) {
    return title.toLocaleLowerCase().includes(query)
      ? truncateUnicode(title, PREVIEW_LENGTH)
      : null;
  }
  const line = oneLine(text);
  const start = Math.min(position, line.length) - SNIPPET_LEAD;
  return truncateUnicode(textFrom(line, start), PREVIEW_LENGTH);
}
