import * as v from "valibot";
import type { CatalogLibrarySnapshot } from "@/domain/catalog/registrations";
import {
  type AgentResourceLibraryBinding,
  agentResourceLibraryBindingSchema,
} from "@/domain/catalog/resource-bindings";
import type { AgentResourceDescriptor } from "@/domain/catalog/resource-descriptors";

type Binding = AgentResourceLibraryBinding;

/** A library of the catalog that can be bound. */
export interface AgentResourceLibraryOption {
  readonly binding: Binding;
  readonly description: string;
  readonly entryCount: number;
  readonly libraryTitle: string;
}

/** One row of the library browser. */
export interface AgentResourceLibraryGroup extends AgentResourceLibraryOption {
  /** The entries that the agent knows, which are those of bound libraries only. */
  readonly descriptors: readonly AgentResourceDescriptor[];
  /** False when the library is gone: it can then be unticked, but not ticked. */
  readonly selectable: boolean;
}

/** One instance, as `localeCompare` would make a collator for every comparison on the phone. */
const collator = new Intl.Collator("zh-CN");

/** What counts as the same row: a skill library together with its kind, a material one without. */
export function resourceLibraryKey({ domain, kind, libraryId }: Binding): string {
  return domain === "material" ? `material:${libraryId}` : `skill:${kind}:${libraryId}`;
}

/** What may be bound only once. */
function resourceLibraryIdentity({ domain, libraryId }: Binding): string {
  return `${domain}:${libraryId}`;
}

/** The last binding of each library, sorted. */
export function canonicalBindings(bindings: readonly Binding[]): readonly Binding[] {
  const byLibrary = new Map(bindings.map((binding) => [resourceLibraryIdentity(binding), binding]));
  return [...byLibrary.values()].sort((a, b) =>
    collator.compare(resourceLibraryKey(a), resourceLibraryKey(b)),
  );
}

/** Equal for two lists that tick the same rows. */
export function bindingsSignature(bindings: readonly Binding[]): string {
  return canonicalBindings(bindings).map(resourceLibraryKey).join("\0");
}

/** Ticking a skill library that is bound under another kind moves it to this one. */
export function toggleAgentResourceLibraryBinding(
  bindings: readonly Binding[],
  binding: Binding,
): readonly Binding[] {
  const key = resourceLibraryKey(binding);
  const others = bindings.filter((other) => resourceLibraryKey(other) !== key);
  return others.length < bindings.length ? others : canonicalBindings([...bindings, binding]);
}

export function createAgentResourceLibraryOptions(
  catalog: CatalogLibrarySnapshot | null,
): readonly AgentResourceLibraryOption[] {
  if (catalog === null) return [];
  const materials = catalog.materials.map((library) => {
    const kind = library.materialKind === "mixed" ? "other" : library.materialKind;
    return optionOf({ domain: "material", kind, libraryId: library.id }, library);
  });
  const skills = catalog.skills.map((library) =>
    optionOf({ domain: "skill", kind: library.skillKind, libraryId: library.id }, library),
  );
  return [...materials, ...skills];
}

function optionOf(
  binding: Binding,
  { title, overview, entries }: CatalogLibrarySnapshot["materials" | "skills"][number],
): AgentResourceLibraryOption {
  return { binding, description: overview, entryCount: entries.length, libraryTitle: title };
}

/** Its name went with the library. */
const LOST_TITLES = { material: "已丢失的素材库", skill: "已丢失的技能库" } as const;

/** A row for every library that the agent knows, the catalog lists or the work is bound to. */
export function groupAgentResourceLibraries(
  descriptors: readonly AgentResourceDescriptor[],
  selectedBindings: readonly Binding[] = [],
  options: readonly AgentResourceLibraryOption[] = [],
): readonly AgentResourceLibraryGroup[] {
  const groups = new Map<string, AgentResourceLibraryGroup>();
  for (const descriptor of descriptors) {
    const binding = bindingFromDescriptor(descriptor);
    if (binding === null) continue;
    const key = resourceLibraryKey(binding);
    const group = groups.get(key) ?? emptyGroup(binding, descriptor.libraryTitle);
    groups.set(key, {
      ...group,
      descriptors: [...group.descriptors, descriptor],
      entryCount: group.entryCount + 1,
      selectable: group.selectable || descriptor.available,
    });
  }
  for (const option of options) {
    const key = resourceLibraryKey(option.binding);
    groups.set(key, {
      ...option,
      descriptors: groups.get(key)?.descriptors ?? [],
      selectable: true,
    });
  }
  for (const binding of selectedBindings) {
    const key = resourceLibraryKey(binding);
    if (!groups.has(key)) groups.set(key, emptyGroup(binding, LOST_TITLES[binding.domain]));
  }
  return [...groups.values()].sort((a, b) => collator.compare(a.libraryTitle, b.libraryTitle));
}

/** Null for a kind that the descriptor's domain doesn't have. */
function bindingFromDescriptor({
  domain,
  kind,
  libraryId,
}: AgentResourceDescriptor): Binding | null {
  const binding = { domain, kind, libraryId };
  return v.is(agentResourceLibraryBindingSchema, binding) ? binding : null;
}

function emptyGroup(binding: Binding, libraryTitle: string): AgentResourceLibraryGroup {
  return {
    binding,
    libraryTitle,
    description: "",
    descriptors: [],
    entryCount: 0,
    selectable: false,
  };
}
