/*
 * Walks library trees without changing them: it trims a tree for the drawer, collects headings to
 * unfold, finds a library or the open text, and turns a node into a selection. Groups and
 * categories are headings, libraries sit below them, and overviews and entries are the texts
 * inside a library. The two predicates at the end draw those lines for the walks, so a new node
 * type has to be considered there first.
 */
import type { CatalogDomain } from "@/domain/catalog/kinds";
import {
  MATERIAL_CATEGORY_LABELS,
  MATERIAL_CATEGORY_ORDER,
  SKILL_CATEGORY_LABELS,
  SKILL_ORDER,
} from "@/domain/catalog/labels";
import type { LibrarySelection } from "@/domain/catalog/library/selection";
import type { CatalogTreeNode } from "@/domain/catalog/trees";

type Nodes = readonly CatalogTreeNode[];

export interface CatalogTreeSelection {
  /** The row of the open library text. */
  readonly selectedId?: string;
  /** The ids of that row's ancestors. */
  readonly expandedKeys: readonly string[];
}

const CATEGORIES = {
  skill: SKILL_ORDER.map((kind) => ({ kind, label: SKILL_CATEGORY_LABELS[kind] })),
  material: MATERIAL_CATEGORY_ORDER.map((kind) => ({
    kind,
    label: MATERIAL_CATEGORY_LABELS[kind],
  })),
};

const NO_SELECTION: CatalogTreeSelection = { expandedKeys: [] };

/** The tree down to the libraries' names, with every category listed even when it is empty. */
export function compactCatalogTree(nodes: Nodes, domain: CatalogDomain): Nodes {
  const compact = withoutTexts(nodes);
  // An existing top-level category is recognised by its label, and its node is kept with its id
  // and badge. A category without a match gets a placeholder whose id is built from domain and
  // kind, so it stays the same between calls.
  const categories = CATEGORIES[domain].map(
    ({ kind, label }): CatalogTreeNode =>
      compact.find((node) => node.nodeType === "category" && node.label === label) ?? {
        id: `sidebar:${domain}:category:${kind}`,
        nodeType: "category",
        label,
        badge: "0",
        children: [],
      },
  );
  // Other top-level nodes keep their order and come first; the categories follow in the fixed
  // order of `CATEGORIES`.
  return [...compact.filter(({ nodeType }) => nodeType !== "category"), ...categories];
}

/**
 * Emptying a library's children is what makes its row select the library: a row without children
 * has no `expanded` value and so isn't a branch.
 */
function withoutTexts(nodes: Nodes): Nodes {
  return nodes
    .filter((node) => !isLibraryText(node))
    .map((node) => ({
      ...node,
      children: node.nodeType === "library" ? [] : withoutTexts(node.children),
    }));
}

/**
 * Libraries are left out, so they start folded even when their headings are open.
 */
export function expandedCatalogHeadings(nodes: Nodes): readonly string[] {
  return nodes
    .filter(isHeading)
    .flatMap((node) => [node.id, ...expandedCatalogHeadings(node.children)]);
}

/**
 * Searches depth first and returns the first match, so a library in two groups is found in the
 * upper one. It descends through headings only.
 */
export function findCatalogLibraryNode(
  nodes: Nodes,
  libraryId: string,
): CatalogTreeNode | undefined {
  for (const node of nodes) {
    if (node.nodeType === "library" && node.libraryId === libraryId) return node;
    const found = isHeading(node) && findCatalogLibraryNode(node.children, libraryId);
    if (found) return found;
  }
  return undefined;
}

/** The ids of the headings above each library that the tree did not have before. */
export function headingsOfNewLibraries(before: Nodes, after: Nodes): readonly string[] {
  // Libraries are compared by node id, so one that merely moves to another heading doesn't count
  // as new.
  const known = new Set(librariesIn(before, []).map(({ id }) => id));
  return librariesIn(after, [])
    .filter(({ id }) => !known.has(id))
    .flatMap(({ headings }) => headings);
}

interface PlacedLibrary {
  readonly id: string;
  /**
   * Outermost heading first.
   */
  readonly headings: readonly string[];
}

function librariesIn(nodes: Nodes, headings: readonly string[]): readonly PlacedLibrary[] {
  return nodes.flatMap((node) => {
    if (node.nodeType === "library") return [{ id: node.id, headings }];
    return isHeading(node) ? librariesIn(node.children, [...headings, node.id]) : [];
  });
}

export function catalogTreeSelection(
  domain: CatalogDomain,
  nodes: Nodes,
  selection: LibrarySelection | null,
): CatalogTreeSelection {
  // A null selection gives undefined here, which equals no domain, so this line covers both
  // "nothing open" and "open in the other domain".
  if (selection?.domain !== domain) return NO_SELECTION;
  return findText(nodes, selection, []) ?? NO_SELECTION;
}

/**
 * Searches depth first and collects the ids passed on the way down. For "free" with entry null it
 * goes through "梗" and "free" and returns "free/overview" with those two as `expandedKeys`.
 */
function findText(
  nodes: Nodes,
  selection: LibrarySelection,
  ancestors: readonly string[],
): CatalogTreeSelection | undefined {
  for (const node of nodes) {
    // Skips everything below the node too.
    if (node.unavailable) continue;
    // Headings without a `libraryId` pass this test and are searched; another library is skipped
    // with all its texts.
    if (node.libraryId !== undefined && node.libraryId !== selection.libraryId) continue;
    if (isLibraryText(node)) {
      // An overview has no `entryId`, while a selection says null for it, so the two are brought
      // to one form before comparing.
      const isSelected = (node.entryId ?? null) === selection.entryId;
      if (isSelected) return { selectedId: node.id, expandedKeys: ancestors };
    } else {
      const found = findText(node.children, selection, [...ancestors, node.id]);
      if (found) return found;
    }
  }
  return undefined;
}

/** What a row opens; null for a heading, and for a library that is missing or can't be read. */
export function selectionOfNode(
  domain: CatalogDomain,
  { libraryId, entryId, unavailable }: CatalogTreeNode,
): LibrarySelection | null {
  if (libraryId === undefined || unavailable) return null;
  // A library and its overview both lack an entry id and so give the same selection.
  return { domain, libraryId, entryId: entryId ?? null };
}

export function isLibraryText({ nodeType }: CatalogTreeNode): boolean {
  return nodeType === "overview" || nodeType === "entry";
}

function isHeading({ nodeType }: CatalogTreeNode): boolean {
  return nodeType === "group" || nodeType === "category";
}
