import type { AgentResourceScope } from "@/domain/agent/profiles";
import type {
  AgentListResult,
  AgentMaterialResult,
  ToolIntentOf,
} from "@/domain/agent/workspace-port";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import type { AgentResourceBindings } from "@/domain/catalog/resource-bindings";
import {
  type AgentResourceDirectoryResult,
  agentResourceDiagnosticText,
} from "@/domain/catalog/resource-descriptors";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import { unlessStopped } from "@/storage/proposals/assert-not-stopped";
import type { AgentResourceStorage } from "./bindings";
import type { AgentCatalogReader } from "./catalog-reader";
import {
  type DomainBindings,
  describeDomain,
  descriptorResult,
  MAX_DIAGNOSTICS,
} from "./descriptions";
import { queryMaterialEntries } from "./material-queries";
import { loadBookSkill } from "./skills/book";
import { loadLongSkill } from "./skills/long";
import type { ResourceToolSource } from "./tool-source";

export interface ResourceDescription {
  readonly materials: AgentResourceDirectoryResult;
  readonly skills: AgentResourceDirectoryResult;
  readonly bindingRevision: number;
}

/** What agents see of the libraries bound to a work. Every call reads the bindings afresh. */
export class AgentResourceGateway {
  constructor(
    private readonly bindings: AgentResourceStorage,
    private readonly catalog: AgentCatalogReader,
  ) {}

  async describe(
    projectId: string,
    type: WorkspaceType,
    scope: AgentResourceScope,
    options = { bounded: true },
  ): Promise<ResourceDescription> {
    const bindings = await this.bindings.load(projectId, type);
    const describe = async (domain: CatalogDomain) =>
      descriptorResult(
        await describeDomain(this.catalog, domainBindings(domain, bindings, scope)),
        options,
      );
    return {
      materials: await describe("material"),
      skills: await describe("skill"),
      bindingRevision: bindings.revision,
    };
  }

  async queryMaterials(
    projectId: string,
    type: WorkspaceType,
    scope: AgentResourceScope,
    query: ToolIntentOf<"query_linked_material_entries">,
    signal: AbortSignal,
  ): Promise<AgentMaterialResult> {
    const source = await this.describeToolDomain(projectId, type, scope, "material", signal);
    const entries = source.entries.filter(
      ({ descriptor: { available, kind } }) => available && kind === (query.materialKind ?? kind),
    );
    return withinLimits(await queryMaterialEntries({ ...source, entries }, query, signal));
  }

  async loadSkill(
    projectId: string,
    type: WorkspaceType,
    scope: AgentResourceScope,
    { reference }: Pick<ToolIntentOf<"load_skill">, "reference">,
    signal: AbortSignal,
  ): Promise<AgentListResult> {
    const source = await this.describeToolDomain(projectId, type, scope, "skill", signal);
    const load = type === "long" ? loadLongSkill : loadBookSkill;
    return withinLimits(await load(source, reference));
  }

  private async describeToolDomain(
    projectId: string,
    type: WorkspaceType,
    scope: AgentResourceScope,
    domain: CatalogDomain,
    signal: AbortSignal,
  ): Promise<ResourceToolSource> {
    const { catalog } = this;
    const bindings = await unlessStopped(signal, () => this.bindings.load(projectId, type));
    const bound = domainBindings(domain, bindings, scope);
    const { entries, diagnostics } = await describeDomain(catalog, bound, signal);
    return {
      entries,
      diagnostics: diagnostics.map(agentResourceDiagnosticText),
      read: ({ descriptor: { libraryId, entryId } }) =>
        unlessStopped(signal, () => catalog.read(domain, libraryId, entryId)),
    };
  }
}

function domainBindings(
  domain: CatalogDomain,
  bindings: AgentResourceBindings,
  { materialKinds, skillKinds }: AgentResourceScope,
): DomainBindings {
  return domain === "material"
    ? { domain, libraryIdsByKind: bindings.linkedMaterialIdsByKind, allowedKinds: materialKinds }
    : { domain, libraryIdsByKind: bindings.linkedSkillIdsByKind, allowedKinds: skillKinds };
}

/** Keeps the last diagnostics, which are about the call itself. */
function withinLimits<T extends AgentListResult>(result: T): T {
  return { ...result, diagnostics: result.diagnostics.slice(-MAX_DIAGNOSTICS) };
}
