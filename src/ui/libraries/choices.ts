/*
 * Holds the words and the rules by which a catalog tree becomes a list of things to choose. A
 * domain picks one of the store's trees, the tree is flattened into its libraries, and a chosen
 * library yields its entries, among which a selection is then found. The functions are pure and
 * keep the order of the nodes.
 */
import type { AppState } from "@/application/state";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import type { LibrarySelection } from "@/domain/catalog/library/selection";
import type { CatalogTreeNode } from "@/domain/catalog/trees";

export interface LibraryChoice {
  readonly node: CatalogTreeNode;
  readonly libraryId: string;
  /** Where the library sits in the tree. */
  readonly detail: string;
}

export const LIBRARY_WORDS = {
  skill: { noun: "技能", library: "技能库", entry: "技能条目", icon: "library" },
  material: { noun: "素材", library: "素材库", entry: "素材条目", icon: "archive" },
} as const;

export function libraryDomainLabel(domain: CatalogDomain): string {
  return LIBRARY_WORDS[domain].library;
}

export function libraryTreeOf(state: AppState, domain: CatalogDomain): readonly CatalogTreeNode[] {
  return domain === "skill" ? state.skillLibraryTree : state.materialLibraryTree;
}

/** The libraries that can be opened, in the tree's order. One that is in two groups comes twice. */
export function libraryChoices(
  nodes: readonly CatalogTreeNode[],
  path: readonly string[] = [],
): readonly LibraryChoice[] {
  return nodes.flatMap((node) => {
    const { unavailable, nodeType, libraryId, categoryTag } = node;
    // Drops the whole branch, even children that are available themselves.
    if (unavailable) return [];
    // A library node without an id can't be opened, so it is walked like a heading and its label
    // joins the path.
    if (nodeType !== "library" || libraryId === undefined) {
      return libraryChoices(node.children, [...path, node.label]);
    }
    // Empty parts are left out before joining: path ["悬疑包"] with the tag "剧情" gives "悬疑包 · 剧情",
    // and without a tag just "悬疑包".
    const detail = [...path, categoryTag].filter(Boolean).join(" · ") || "资料库";
    return [{ node, libraryId, detail }];
  });
}

export function libraryEntryChoices(library?: CatalogTreeNode): readonly CatalogTreeNode[] {
  return (library?.children ?? []).filter(
    ({ unavailable, nodeType, entryId }) =>
      !unavailable && (nodeType === "overview" || (nodeType === "entry" && entryId !== undefined)),
  );
}

/**
 * A null entryId stands for the overview, which is therefore found by its type.
 */
export function selectedLibraryEntry(
  entries: readonly CatalogTreeNode[],
  { entryId }: LibrarySelection,
): CatalogTreeNode | undefined {
  return entries.find((node) =>
    entryId === null ? node.nodeType === "overview" : node.entryId === entryId,
  );
}
