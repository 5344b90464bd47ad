import type {
  AgentResourceSnapshot,
  AgentResourceStatePort,
  SaveResourceBindingsRequest,
} from "@/domain/agent/state-port";
import {
  type AgentResourceBindings,
  type AgentResourceLibraryBinding,
  agentResourceLibraryBindingSchema,
  resourceLibraryBindingsFromState,
} from "@/domain/catalog/resource-bindings";
import type { AgentResourceDirectoryResult } from "@/domain/catalog/resource-descriptors";
import { QuillmereError, wrapStorageError } from "@/domain/core/app-error";
import { areDistinct } from "@/domain/core/lists/distinct";
import { parse } from "@/domain/core/schema";
import type { ProjectIdentity } from "@/storage/workspace/ports";
import type { AgentResourceStorage, LinkedLibraries } from "./resources/bindings";
import { type AgentCatalogReader, LibraryNotFoundError } from "./resources/catalog-reader";
import type { AgentResourceGateway, ResourceDescription } from "./resources/gateway";

export interface AgentResourceStateOptions {
  readonly bindings: AgentResourceStorage;
  readonly catalog: AgentCatalogReader;
  readonly resources: AgentResourceGateway;
  loadProject(projectId: string): Promise<ProjectIdentity>;
}

/** The author's view of the libraries that are bound to a work. */
export class AgentResourceStateAdapter implements AgentResourceStatePort {
  constructor(private readonly options: AgentResourceStateOptions) {}

  async loadResourceState(projectId: string): Promise<AgentResourceSnapshot> {
    const { workspaceType } = await this.options.loadProject(projectId);
    return this.resourceSnapshot(await this.options.bindings.load(projectId, workspaceType));
  }

  /** The bindings alone, without reading the bound libraries' entries. */
  async loadBindings(projectId: string): Promise<readonly AgentResourceLibraryBinding[]> {
    const { workspaceType } = await this.options.loadProject(projectId);
    const stored = await this.options.bindings.load(projectId, workspaceType);
    return resourceLibraryBindingsFromState(stored);
  }

  async saveResourceBindings(request: SaveResourceBindingsRequest): Promise<AgentResourceSnapshot> {
    const { projectId, expectedRevision } = request;
    const { workspaceType } = await this.options.loadProject(projectId);
    const chosen = request.bindings.map((one) => parse(agentResourceLibraryBindingSchema, one));
    assertUniqueLibraryBindings(chosen);
    await this.assertBindingKinds(chosen);
    const libraries = bindingValues(chosen);
    return this.resourceSnapshot(
      await this.options.bindings.save(projectId, workspaceType, expectedRevision, libraries),
    );
  }

  /** A material library may be bound under any kind, a skill library only under its own. */
  private async assertBindingKinds(chosen: readonly AgentResourceLibraryBinding[]): Promise<void> {
    for (const { domain, kind, libraryId } of chosen) {
      const library = await this.options.catalog
        .describeLibrary(domain, libraryId)
        .catch((cause) => {
          if (!(cause instanceof LibraryNotFoundError)) {
            throw wrapStorageError(cause, "素材库或技能库暂时无法读取，请稍后重试。");
          }
          throw new QuillmereError(
            "configuration",
            "[library-not-found] 绑定的素材库或技能库不存在。",
            { cause },
          );
        });
      if (domain === "skill" && library.libraryKind !== kind) {
        throw new QuillmereError(
          "configuration",
          "[library-kind-mismatch] 库的实际 kind 与显式绑定 kind 不一致。",
        );
      }
    }
  }

  private async resourceSnapshot(bindings: AgentResourceBindings): Promise<AgentResourceSnapshot> {
    const { projectId, workspaceType } = bindings;
    const description = await this.options.resources.describe(projectId, workspaceType);
    const descriptors = mergeDescriptors(description);
    const isUnreadable = await this.options.bindings.isUnreadable(projectId, workspaceType);
    return {
      projectId,
      bindings,
      descriptors: isUnreadable ? withDamagedBindings(descriptors) : descriptors,
      selectedBindings: resourceLibraryBindingsFromState(bindings),
    };
  }
}

function assertUniqueLibraryBindings(chosen: readonly AgentResourceLibraryBinding[]): void {
  if (areDistinct(chosen.map(({ domain, libraryId }) => `${domain}:${libraryId}`))) return;
  throw new QuillmereError(
    "configuration",
    "[duplicate-library-binding] 同一库只能显式绑定到一个 kind。",
  );
}

function bindingValues(chosen: readonly AgentResourceLibraryBinding[]): LinkedLibraries {
  const idsOf = (domain: AgentResourceLibraryBinding["domain"], kind: string) =>
    chosen.filter((one) => one.domain === domain && one.kind === kind).map((one) => one.libraryId);
  return {
    linkedMaterialIdsByKind: {
      character: idsOf("material", "character"),
      gimmick: idsOf("material", "gimmick"),
      plot: idsOf("material", "plot"),
      draft: idsOf("material", "draft"),
      other: idsOf("material", "other"),
    },
    linkedSkillIdsByKind: {
      general: idsOf("skill", "general"),
      plot: idsOf("skill", "plot"),
      style: idsOf("skill", "style"),
      other: idsOf("skill", "other"),
    },
  };
}

function withDamagedBindings(found: AgentResourceDirectoryResult): AgentResourceDirectoryResult {
  const damage = {
    code: "library-not-found",
    domain: "material",
    libraryId: null,
    entryId: null,
    message:
      "这部作品的绑定记录已损坏，原来绑定的库已无法得知。请重新选择并保存，原文件会换名保留。",
  } as const;
  return { ...found, complete: false, diagnostics: [damage, ...found.diagnostics] };
}

function mergeDescriptors({
  materials,
  skills,
}: ResourceDescription): AgentResourceDirectoryResult {
  const omittedCount = materials.omittedCount + skills.omittedCount;
  return {
    items: [...materials.items, ...skills.items],
    complete: materials.complete && skills.complete && omittedCount === 0,
    omittedCount,
    diagnostics: [...materials.diagnostics, ...skills.diagnostics],
  };
}
