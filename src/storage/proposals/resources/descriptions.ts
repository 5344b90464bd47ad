import { type CatalogDomain, MATERIAL_KINDS } from "@/domain/catalog/kinds";
import {
  type AgentResourceDescriptor,
  type AgentResourceDiagnostic,
  type AgentResourceDirectoryResult,
  materialStageToKind,
} from "@/domain/catalog/resource-descriptors";
import { resourceDisplayTitle } from "@/domain/catalog/resource-titles";
import { assertNotStopped } from "@/storage/proposals/assert-not-stopped";
import {
  type AgentCatalogReader,
  type CatalogEntryDescriptor,
  LibraryNotFoundError,
} from "./catalog-reader";

const DESCRIPTOR_CAPACITY = 64;
/** What a result's schema takes. One large library out of scope has more. */
export const MAX_DIAGNOSTICS = 1000;

/** An entry of a bound library. A display title may be shortened, so its own title comes along. */
export interface BoundEntry {
  readonly descriptor: AgentResourceDescriptor;
  readonly entryTitle: string;
}

export interface DomainDescription {
  readonly domain: CatalogDomain;
  readonly entries: readonly BoundEntry[];
  readonly diagnostics: readonly AgentResourceDiagnostic[];
}

export interface DomainBindings {
  readonly domain: CatalogDomain;
  readonly libraryIdsByKind: Readonly<Record<string, readonly string[]>>;
  readonly allowedKinds: readonly string[];
}

type Problem = Pick<AgentResourceDiagnostic, "code" | "message">;

const LIBRARY_NOT_FOUND: Problem = {
  code: "library-not-found",
  message: "显式绑定的技能库或素材库不存在。",
};
/** The author must not be led to unbind or recreate a library that is still there. */
const LIBRARY_UNREADABLE: Problem = {
  code: "library-not-found",
  message: "显式绑定的技能库或素材库暂时无法读取，请稍后重试。",
};
const KIND_MISMATCH: Problem = {
  code: "library-kind-mismatch",
  message: "库的实际 kind 与作品绑定 kind 不一致。",
};
const OUT_OF_SCOPE = {
  reason: "当前智能体无权读取。",
  message: "条目不在当前智能体的资源读取范围内。",
};
const BOUND_UNDER_OTHER_KIND = {
  reason: "库 kind 与绑定 kind 不一致。",
  message: "技能库 kind 与绑定 kind 不一致。",
};

/** Every entry of the bound libraries. What is wrong with a library is a diagnostic, not a failure. */
export async function describeDomain(
  catalog: Pick<AgentCatalogReader, "describeLibrary">,
  { domain, libraryIdsByKind, allowedKinds }: DomainBindings,
  signal?: AbortSignal,
): Promise<DomainDescription> {
  const entries: BoundEntry[] = [];
  const diagnostics = new Map<string, AgentResourceDiagnostic>();
  const report = ({ code, message }: Problem, libraryId: string, entryId: string | null = null) =>
    diagnostics.set(`${code}\0${libraryId}\0${entryId}`, {
      code,
      domain,
      libraryId,
      entryId,
      message,
    });
  const firstKinds = new Map<string, string>();
  const bound = Object.entries(libraryIdsByKind).flatMap(([kind, ids]) =>
    ids.map((libraryId) => ({ kind, libraryId })),
  );
  for (const { kind, libraryId } of bound) {
    const firstKind = firstKinds.get(libraryId);
    if (firstKind !== undefined) {
      if (domain === "skill") report(boundTwice(firstKind, kind), libraryId);
      continue;
    }
    firstKinds.set(libraryId, kind);
    assertNotStopped(signal);
    const library = await catalog.describeLibrary(domain, libraryId).catch((failure) => {
      const isMissing = failure instanceof LibraryNotFoundError;
      report(isMissing ? LIBRARY_NOT_FOUND : LIBRARY_UNREADABLE, libraryId);
    });
    if (!library) continue;
    const isMismatch = domain === "skill" && library.libraryKind !== kind;
    if (isMismatch) report(KIND_MISMATCH, libraryId);
    const refusal = isMismatch ? BOUND_UNDER_OTHER_KIND : OUT_OF_SCOPE;
    for (const entry of library.entries) {
      const isAvailable = !isMismatch && allowedKinds.includes(effectiveKind(entry));
      entries.push(boundEntry(entry, isAvailable ? null : refusal.reason));
      if (isAvailable) continue;
      report({ code: "out-of-scope", message: refusal.message }, libraryId, entry.entryId);
    }
  }
  assertNotStopped(signal);
  return { domain, entries, diagnostics: [...diagnostics.values()] };
}

/** With `bounded`, only as many descriptors as a run's context takes. */
export function descriptorResult(
  { domain, entries, diagnostics }: DomainDescription,
  { bounded }: { readonly bounded: boolean },
): AgentResourceDirectoryResult {
  const kept = bounded ? entries.slice(0, DESCRIPTOR_CAPACITY) : entries;
  const omittedCount = entries.length - kept.length;
  const overflow = omittedCount > 0 ? [capacityExceeded(domain, omittedCount)] : [];
  return {
    items: kept.map(({ descriptor }) => descriptor),
    complete: diagnostics.length === 0 && omittedCount === 0,
    omittedCount,
    diagnostics: [...diagnostics.slice(0, MAX_DIAGNOSTICS - overflow.length), ...overflow],
  };
}

function boundTwice(firstKind: string, kind: string): Problem {
  const message = `同一库同时绑定到 ${firstKind} 与 ${kind}，本次不会替用户选择 kind。`;
  return { code: "duplicate-library-binding", message };
}

function capacityExceeded(domain: CatalogDomain, count: number): AgentResourceDiagnostic {
  const message = `资源 descriptor 超出容量，省略 ${count} 项。`;
  return { code: "capacity-exceeded", domain, libraryId: null, entryId: null, message };
}

function boundEntry(entry: CatalogEntryDescriptor, unavailableReason: string | null): BoundEntry {
  const { domain, runtimeId, libraryId, entryId, libraryTitle, entryTitle } = entry;
  return {
    entryTitle,
    descriptor: {
      domain,
      runtimeId,
      libraryId,
      entryId,
      libraryTitle,
      title: resourceDisplayTitle(libraryTitle, entryTitle, entryId),
      kind: effectiveKind(entry),
      description: entry.description,
      revision: entry.updatedAt,
      available: unavailableReason === null,
      unavailableReason,
    },
  };
}

function effectiveKind(entry: CatalogEntryDescriptor): AgentResourceDescriptor["kind"] {
  if (entry.libraryKind !== "mixed") return entry.libraryKind;
  const ofStage = materialStageToKind(entry.entryStageId);
  return MATERIAL_KINDS.find((kind) => kind === ofStage) ?? "other";
}
