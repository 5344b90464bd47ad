import { writingAgentProfileForWorkspace } from "@/domain/agent/profiles";
import type {
  AgentListResult,
  AgentMaterialResult,
  ToolIntentOf,
} from "@/domain/agent/workspace-port";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import type { AgentResourceBindings } from "@/domain/catalog/resource-bindings";
import {
  type AgentResourceDescriptor,
  type AgentResourceDirectoryResult,
  agentResourceDiagnosticText,
} from "@/domain/catalog/resource-descriptors";
import { truncateUnicode } from "@/domain/core/text/code-points";
import { oneLine } from "@/domain/core/text/one-line";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import { mapConcurrently } from "@/storage/files/map-concurrently";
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
import { skillDescriptionIn } from "./skills/front-matter";
import { loadLongSkill } from "./skills/long";
import type { ResourceToolSource } from "./tool-source";

/** In code points: 64 skills take as much as a few pages of a chapter. */
const SKILL_DESCRIPTION_LENGTH = 200;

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

  /** Every entry of the bound libraries. */
  async describe(projectId: string, type: WorkspaceType): Promise<ResourceDescription> {
    const { materials, skills, bindingRevision } = await this.describeDomains(projectId, type);
    return {
      materials: descriptorResult(materials, { bounded: false }),
      skills: descriptorResult(skills, { bounded: false }),
      bindingRevision,
    };
  }

  /** As many as a run's context takes. Each skill comes with its own description, to choose it by. */
  async describeForRun(projectId: string, type: WorkspaceType): Promise<ResourceDescription> {
    const { materials, skills, bindingRevision } = await this.describeDomains(projectId, type);
    const listed = descriptorResult(skills, { bounded: true });
    const items = await mapConcurrently(listed.items, async (skill) => ({
      ...skill,
      description: await this.skillDescription(skill),
    }));
    return {
      materials: descriptorResult(materials, { bounded: true }),
      skills: { ...listed, items },
      bindingRevision,
    };
  }

  async queryMaterials(
    projectId: string,
    type: WorkspaceType,
    query: ToolIntentOf<"query_linked_material_entries">,
    signal: AbortSignal,
  ): Promise<AgentMaterialResult> {
    const source = await this.describeToolDomain(projectId, type, "material", signal);
    const entries = source.entries.filter(
      ({ descriptor: { available, kind } }) => available && kind === (query.materialKind ?? kind),
    );
    return withinLimits(await queryMaterialEntries({ ...source, entries }, query, signal));
  }

  async loadSkill(
    projectId: string,
    type: WorkspaceType,
    { reference }: Pick<ToolIntentOf<"load_skill">, "reference">,
    signal: AbortSignal,
  ): Promise<AgentListResult> {
    const source = await this.describeToolDomain(projectId, type, "skill", signal);
    const load = type === "long" ? loadLongSkill : loadBookSkill;
    return withinLimits(await load(source, reference));
  }

  private async describeDomains(projectId: string, type: WorkspaceType) {
    const bindings = await this.bindings.load(projectId, type);
    const describe = (domain: CatalogDomain) =>
      describeDomain(this.catalog, domainBindings(domain, type, bindings));
    return {
      materials: await describe("material"),
      skills: await describe("skill"),
      bindingRevision: bindings.revision,
    };
  }

  /** Empty for a skill that says nothing, or that can't be read: loading it tells why. */
  private async skillDescription({ libraryId, entryId }: AgentResourceDescriptor): Promise<string> {
    const read = await this.catalog.read("skill", libraryId, entryId).catch(() => null);
    const description = read ? skillDescriptionIn(read.content) : "";
    return truncateUnicode(oneLine(description), SKILL_DESCRIPTION_LENGTH);
  }

  private async describeToolDomain(
    projectId: string,
    type: WorkspaceType,
    domain: CatalogDomain,
    signal: AbortSignal,
  ): Promise<ResourceToolSource> {
    const { catalog } = this;
    const bindings = await unlessStopped(signal, () => this.bindings.load(projectId, type));
    const bound = domainBindings(domain, type, bindings);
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
  type: WorkspaceType,
  bindings: AgentResourceBindings,
): DomainBindings {
  const { materialKinds, skillKinds } = writingAgentProfileForWorkspace(type).maximumResourceScope;
  return domain === "material"
    ? { domain, libraryIdsByKind: bindings.linkedMaterialIdsByKind, allowedKinds: materialKinds }
    : { domain, libraryIdsByKind: bindings.linkedSkillIdsByKind, allowedKinds: skillKinds };
}

/** Keeps the last diagnostics, which are about the call itself. */
function withinLimits<T extends AgentListResult>(result: T): T {
  return { ...result, diagnostics: result.diagnostics.slice(-MAX_DIAGNOSTICS) };
}
