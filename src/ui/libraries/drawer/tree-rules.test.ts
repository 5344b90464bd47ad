/*
 * Checks the tree rules and the flattening of rows against one small tree. The tree holds the
 * awkward cases together: a library placed in two groups, a diagnostic for a library that isn't
 * there, and a category with a single library.
 */
import { expect, test } from "vitest";
import type { CatalogTreeNode } from "@/domain/catalog/trees";
import {
  catalogTreeSelection,
  compactCatalogTree,
  expandedCatalogHeadings,
  findCatalogLibraryNode,
  headingsOfNewLibraries,
} from "./tree-rules";
import { visibleCatalogRows } from "./visible-rows";

function node(
  nodeType: CatalogTreeNode["nodeType"],
  id: string,
  more: Partial<CatalogTreeNode> = {},
): CatalogTreeNode {
  return { id, nodeType, label: id, children: [], ...more };
}

/**
 * Each library has an entry "rain", so a search by entry id alone would find the wrong library's
 * text.
 */
function library(libraryId: string): CatalogTreeNode {
  const children = [
    node("overview", `${libraryId}/overview`, { libraryId }),
    node("entry", `${libraryId}/rain`, { libraryId, entryId: "rain" }),
  ];
  return node("library", libraryId, { libraryId, children });
}

/**
 * Carries a `libraryId` although it is no library, so a lookup by id must check the node type as
 * well.
 */
const MISSING = node("diagnostic", "missing", { libraryId: "gone", unavailable: true });
/**
 * Only the first copy of "shared" has a category tag, which lets a test tell which copy was found.
 */
const TREE = [
  node("group", "first", { children: [MISSING, { ...library("shared"), categoryTag: "剧情" }] }),
  node("group", "second", { children: [library("shared")] }),
  node("category", "梗", { badge: "1", children: [library("free")] }),
];

test("the headings above a new library open, and no others", () => {
  // "梗" is present but empty here, so "free" is the one library that counts as new. The filter
  // satisfies the type checker, as indexing may yield undefined.
  const before = [TREE[0], TREE[1], node("category", "梗")].filter((entry) => entry !== undefined);
  expect(headingsOfNewLibraries(before, TREE)).toEqual(["梗"]);
  expect(headingsOfNewLibraries(TREE, TREE)).toEqual([]);
  // With nothing known before, "shared" is new in both of its places and each heading is returned.
  expect(headingsOfNewLibraries([], TREE)).toEqual(["first", "second", "梗"]);
});

test("the compact tree stops at libraries, and lists every category in order", () => {
  const compact = compactCatalogTree(TREE, "material");
  // "梗" keeps its own badge "1", the categories added by the function show "0", and groups have no
  // badge.
  expect(compact.map(({ label, badge = "" }) => label + badge)).toEqual([
    "first",
    "second",
    "人设0",
    "剧情0",
    "梗1",
    "正文0",
    "其他0",
  ]);
  expect(findCatalogLibraryNode(compact, "shared")).toMatchObject({
    categoryTag: "剧情",
    children: [],
  });
  expect(findCatalogLibraryNode(compact, "gone")).toBeUndefined();
  // Two groups and five categories make seven; libraries are not headings.
  expect(expandedCatalogHeadings(compact)).toHaveLength(7);
});

test.each([
  ["material", "shared", "rain", { selectedId: "shared/rain", expandedKeys: ["first", "shared"] }],
  ["material", "free", null, { selectedId: "free/overview", expandedKeys: ["梗", "free"] }],
  ["material", "free", "deleted", { expandedKeys: [] }],
  ["material", "gone", null, { expandedKeys: [] }],
  ["skill", "free", null, { expandedKeys: [] }],
] as const)("the row of the open text %s/%s/%s", (domain, libraryId, entryId, expected) => {
  // The tree is always asked as "material", so the "skill" case must find nothing even though
  // "free" exists.
  expect(catalogTreeSelection("material", TREE, { domain, libraryId, entryId })).toEqual(expected);
});

test("a library in two groups unfolds in both, with a key of its own for every row", () => {
  const rows = visibleCatalogRows(TREE, new Set(["first", "second", "shared"]));
  // Ten rows come out, with seven distinct ids: "shared", its overview and "rain" occur twice
  // each.
  expect(rows.filter((row) => row.node.id === "shared/rain")).toHaveLength(2);
  expect(new Set(rows.map(({ key }) => key)).size).toBe(rows.length);
});
