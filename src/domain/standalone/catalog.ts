import { createCatalogStableId, isCatalogInteropId, TOKEN } from "@/domain/catalog/ids";
import type { CatalogDomain, MaterialKind, SkillKind } from "@/domain/catalog/kinds";
import type { AgentResourceDescriptor } from "@/domain/catalog/resource-descriptors";
import { countingIdFactory, type IdFactory } from "@/domain/core/workspace-ids";

const SEED_MAX_LENGTH = 90;

/** Gives the same ids for the same seed, so that building a library is reproducible. */
export function createDeterministicCatalogIdFactory(seed: string): IdFactory {
  if (!TOKEN.test(seed) || seed.length > SEED_MAX_LENGTH) {
    throw new Error(`Invalid deterministic catalog id seed: ${JSON.stringify(seed)}`);
  }
  return countingIdFactory(seed, createCatalogStableId);
}

export function createAgentResourceRuntimeId(
  domain: CatalogDomain,
  libraryId: string,
  entryId: string,
): string {
  if (!isCatalogInteropId(libraryId) || !isCatalogInteropId(entryId)) {
    throw new Error("Invalid agent resource identifier.");
  }
  return `${domain}:${libraryId}:${entryId}`;
}

export function descriptorIsInScope(
  { domain, kind }: AgentResourceDescriptor,
  materialKinds: readonly MaterialKind[],
  skillKinds: readonly SkillKind[],
): boolean {
  const allowed: readonly string[] = domain === "material" ? materialKinds : skillKinds;
  return allowed.includes(kind);
}
