/*
 * Checks which nodes of a catalog tree are offered as choices, and with what place text. Small
 * trees are built by a helper and passed straight to the functions, without a store.
 */
import { expect, test } from "vitest";
import type { CatalogTreeNode } from "@/domain/catalog/trees";
import { libraryChoices, libraryEntryChoices } from "./choices";

/**
 * The label doubles as the id, and the fields in more are spread last, so they can override any
 * default.
 */
function node(
  nodeType: CatalogTreeNode["nodeType"],
  label: string,
  more: Partial<CatalogTreeNode> = {},
): CatalogTreeNode {
  return { id: label, nodeType, label, children: [], ...more };
}

// The first category is unavailable and hides its member, so "a" comes only once, through the
// group. "c" has neither a heading nor a tag and gets the fallback text.
test("the libraries that can be opened are offered with their place", () => {
  const member = node("library", "桥段", { libraryId: "a", categoryTag: "剧情" });
  const missing = node("library", "丢失", { libraryId: "b", unavailable: true });
  const choices = libraryChoices([
    node("category", "无法读取", { unavailable: true, children: [member] }),
    node("group", "悬疑包", { children: [member, missing] }),
    node("library", "散页", { libraryId: "c" }),
  ]);
  expect(choices.map(({ libraryId, detail }) => [libraryId, detail])).toEqual([
    ["a", "悬疑包 · 剧情"],
    ["c", "资料库"],
  ]);
});

test("of a library, the overview and the entries that can be opened are offered", () => {
  // 无名 has no entryId and is dropped just like the unavailable entry.
  const children = [
    node("overview", "库介绍"),
    node("entry", "雨夜", { entryId: "a" }),
    node("entry", "无名"),
    node("entry", "丢失", { entryId: "b", unavailable: true }),
  ];
  const entries = libraryEntryChoices(node("library", "桥段", { children }));
  expect(entries.map(({ label }) => label)).toEqual(["库介绍", "雨夜"]);
});
