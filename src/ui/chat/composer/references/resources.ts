/*
 * Turns the store's view of a work's resources into what the reference menu lists. The open work
 * is compared with the one the state belongs to, and then the available descriptors become
 * references with a label and a detail line.
 */
import type { AgentResourceViewState } from "@/application/proposals/state";
import { introductionLine } from "@/domain/catalog/introduction-line";
import { MATERIAL_CATEGORY_LABELS, SKILL_MEMBER_LABELS } from "@/domain/catalog/labels";
import type { AgentResourceDescriptor } from "@/domain/catalog/resource-descriptors";
import type { ComposerReference } from "./rules";

/** The skills and materials that the reference menu offers. */
export interface ComposerResources {
  /** "unavailable" while no work is open. */
  readonly phase: AgentResourceViewState["phase"] | "unavailable";
  readonly options: readonly ComposerReference[];
  /** How many entries the store left out. */
  readonly omittedCount: number;
}

export const NO_COMPOSER_RESOURCES: ComposerResources = {
  phase: "unavailable",
  options: [],
  omittedCount: 0,
};

const KIND_LABELS = { ...MATERIAL_CATEGORY_LABELS, ...SKILL_MEMBER_LABELS };

export function selectComposerResources(
  { projectId, phase, descriptors }: AgentResourceViewState,
  openProjectId: string | null,
): ComposerResources {
  if (openProjectId === null) return NO_COMPOSER_RESOURCES;
  // The state still belongs to another work, whose entries must not be offered. The menu shows
  // "idle" as loading.
  if (projectId !== openProjectId) return { phase: "idle", options: [], omittedCount: 0 };
  const options = new Map<string, ComposerReference>();
  for (const entry of phase === "ready" ? descriptors.items : []) {
    // The first available entry of an id wins. An unavailable one is skipped without claiming the
    // id, so a later available entry still gets in. Unique ids matter because the menu uses them
    // as keys.
    if (entry.available && !options.has(entry.runtimeId)) {
      options.set(entry.runtimeId, toReference(entry));
    }
  }
  return { phase, options: [...options.values()], omittedCount: descriptors.omittedCount };
}

function toReference(entry: AgentResourceDescriptor): ComposerReference {
  const details = [
    KIND_LABELS[entry.kind],
    entry.libraryTitle,
    introductionLine(entry.description),
    "当前作品已绑定",
  ];
  // Empty parts are dropped before joining, so a missing library title leaves no doubled
  // separator. The menu's filter searches this line too, which makes each part searchable.
  const detail = details.filter(Boolean).join(" · ");
  return { id: entry.runtimeId, domain: entry.domain, label: entry.title, detail };
}
