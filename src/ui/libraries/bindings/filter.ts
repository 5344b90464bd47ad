/*
 * Decides which library rows the browser shows, and the words for categories and empty lists. The
 * domain and the ticked-only switch always narrow the rows; after that either the category or the
 * search query applies, not both.
 */
import type { CatalogDomain } from "@/domain/catalog/kinds";
import { MATERIAL_CATEGORY_LABELS } from "@/domain/catalog/labels";
import type { AgentResourceLibraryBinding } from "@/domain/catalog/resource-bindings";
import { type AgentResourceLibraryGroup, resourceLibraryKey } from "./rules";

export type LibraryCategory = AgentResourceLibraryBinding["kind"];

export interface LibraryFilter {
  readonly domain: CatalogDomain;
  /** Ignored while there is a query. */
  readonly category: LibraryCategory;
  /** Trimmed and in lower case. */
  readonly query: string;
  /**
   * Applies to search results too.
   */
  readonly onlyTicked: boolean;
}

const CATEGORY_LABELS: Readonly<Record<LibraryCategory, string>> = {
  ...MATERIAL_CATEGORY_LABELS,
  general: "通用",
  style: "文风写作",
};

/**
 * "plot" exists in both domains but is worded differently for skills; other kinds share one label.
 */
export function categoryLabel(domain: CatalogDomain, category: LibraryCategory): string {
  return domain === "skill" && category === "plot" ? "剧情设计" : CATEGORY_LABELS[category];
}

/**
 * `tickedKeys` must hold keys made by `resourceLibraryKey`. Groups keep their incoming order.
 */
export function filterLibraries(
  groups: readonly AgentResourceLibraryGroup[],
  tickedKeys: ReadonlySet<string>,
  { domain, category, query, onlyTicked }: LibraryFilter,
): readonly AgentResourceLibraryGroup[] {
  return groups.filter((group) => {
    const { binding } = group;
    if (binding.domain !== domain) return false;
    if (onlyTicked && !tickedKeys.has(resourceLibraryKey(binding))) return false;
    return query === "" ? binding.kind === category : mentions(group, query);
  });
}

/**
 * Matches part of a title or description, of the library or of its known entries. The query must
 * already be in lower case.
 */
function mentions(group: AgentResourceLibraryGroup, query: string): boolean {
  const entries = group.descriptors.map(({ title, description }) => `${title} ${description}`);
  return [group.libraryTitle, group.description, ...entries].some((text) =>
    text.toLocaleLowerCase().includes(query),
  );
}

/**
 * A query takes precedence, as in the filter.
 */
export function noLibrariesText({ query, onlyTicked }: LibraryFilter): string {
  if (query !== "") return "没有找到匹配的库，试试其他关键词。";
  return onlyTicked ? "此分类还没有已选的库。" : "此分类暂无可绑定的库。";
}
