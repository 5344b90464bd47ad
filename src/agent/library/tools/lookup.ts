// How the tools' arguments name entries.
import { Type } from "typebox";
import { kilnStringEnum, textParameter } from "@/agent/toolkit/parameters";
import { readableLibraries } from "@/domain/catalog/agent/snapshot";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import type { ToolScope } from "./scope";
import type { LibraryToolEntry } from "./state";
import { DOMAIN_NOUNS, normalizedName, phrase, stageWithId } from "./wording";

export interface EntryFilter {
  readonly stage_id?: string;
  readonly library_id?: string;
}

export interface EntryAddress extends EntryFilter {
  readonly entry_id?: string;
  readonly name?: string;
}

/**
 * Holds either exactly one entry or a text for the model; callers tell them apart with `"error"
 * in`.
 */
export type EntryLookup = { readonly entry: LibraryToolEntry } | { readonly error: string };

const MAX_SIMILAR_TITLES = 10;

export const ADDRESS_PARAMETERS = {
  entry_id: Type.Optional(textParameter(1, 512)),
  name: Type.Optional(textParameter(1, 256)),
};

/** The run can also read the other libraries of its group. */
export function isGroupMode({ workspace }: ToolScope): boolean {
  return readableLibraries(workspace).length > 1;
}

/**
 * The library filter is offered only in group mode, as a single library leaves nothing to choose.
 */
export function filterParameters(scope: ToolScope) {
  const libraryIds = readableLibraries(scope.workspace).map(({ libraryId }) => libraryId);
  const byStage = { stage_id: Type.Optional(kilnStringEnum(scope.filterStages)) };
  if (!isGroupMode(scope)) return byStage;
  const byLibrary = { library_id: Type.Optional(kilnStringEnum(libraryIds)) };
  return { ...byStage, ...byLibrary };
}

export function filterEntries(
  entries: readonly LibraryToolEntry[],
  filter: EntryFilter,
): readonly LibraryToolEntry[] {
  // A filter that is blank after the trim counts as absent and lets entries through, where a
  // comparison with it would find none.
  const stage = filter.stage_id?.trim();
  const library = filter.library_id?.trim();
  return entries.filter(
    ({ stageId, sourceLibraryId }) =>
      (!stage || stageId === stage) && (!library || sourceLibraryId === library),
  );
}

/** An id goes before a name. An error tells the model how to name one entry. */
export function resolveEntry(
  entries: readonly LibraryToolEntry[],
  domain: CatalogDomain,
  address: EntryAddress,
): EntryLookup {
  // The filters apply before the id or name, so a right id with the wrong stage is reported as not
  // found.
  const candidates = filterEntries(entries, address);
  const id = address.entry_id?.trim();
  // A given id decides alone: if it fails, the name isn't tried, so the model can't end up with a
  // different entry than the id meant.
  if (id) return byId(candidates, domain, id);
  const name = normalizedName(address.name ?? "");
  return name ? byTitle(candidates, domain, name) : { error: "请提供 entry_id 或 name。" };
}

/** Another entry of the run's own library that has this title in this stage. */
export function hasNamesake(
  entries: readonly LibraryToolEntry[],
  { entryId, stageId, title }: { entryId?: string; stageId: string; title: string },
): boolean {
  // Both titles are normalised before comparing. For an existing entry the caller passes its
  // `entryId`, which keeps it from matching itself.
  const name = normalizedName(title);
  return entries.some(
    (other) =>
      other.isCurrentLibrary &&
      other.entryId !== entryId &&
      other.stageId === stageId &&
      normalizedName(other.title) === name,
  );
}

function byId(
  candidates: readonly LibraryToolEntry[],
  domain: CatalogDomain,
  id: string,
): EntryLookup {
  // An id may be given bare or with its library. In library `lib1`, both `e7` and `lib1/e7` find
  // an entry stored under either form. If `lib2` has an `e7` too, the bare id matches twice, while
  // `lib1/e7` still picks one.
  const matches = candidates.filter(({ entryId, sourceLibraryId }) => {
    const prefix = `${sourceLibraryId}/`;
    const bareId = entryId.startsWith(prefix) ? entryId.slice(prefix.length) : entryId;
    return id === bareId || id === prefix + bareId;
  });
  // The first two matches are enough to tell none, one and several apart.
  const [entry, another] = matches;
  if (!entry) return { error: `未找到 entry_id=${id} 的${DOMAIN_NOUNS[domain]}条目。` };
  if (!another) return { entry };
  return choices(`entry_id=${id} 匹配到多个条目，请补充 library_id 或 stage_id：`, matches, domain);
}

function byTitle(
  candidates: readonly LibraryToolEntry[],
  domain: CatalogDomain,
  name: string,
): EntryLookup {
  const matches = candidates.filter(({ title }) => normalizedName(title) === name);
  const [entry, another] = matches;
  if (another) {
    const heading = `找到 ${matches.length} 个同名条目「${name}」，请补充 library_id、stage_id 或 entry_id：`;
    return choices(heading, matches, domain);
  }
  if (entry) return { entry };
  // The title has to contain the name, not the reverse: `Plan` finds `Plan B`, but `Plan B`
  // doesn't find `Plan`. Even a single near match is only suggested, so a read or edit never lands
  // on an entry that the model didn't name exactly.
  const similar = candidates.filter(({ title }) => normalizedName(title).includes(name));
  if (similar.length === 0) {
    return { error: `未找到名为「${name}」的条目，请先调用 list_${domain}_entries。` };
  }
  const heading = `未找到标题完全等于「${name}」的条目。相近条目：`;
  // Of 14 similar entries the first 10 in list order are shown, and the text doesn't mention the
  // other 4.
  return choices(heading, similar.slice(0, MAX_SIMILAR_TITLES), domain);
}

/**
 * Ends on the error side although entries were found, because the model has to choose and call
 * again. Each line shows an `entry_id` that `byId` accepts.
 */
function choices(
  heading: string,
  entries: readonly LibraryToolEntry[],
  domain: CatalogDomain,
): EntryLookup {
  const lines = entries.map((entry) =>
    phrase(
      `- ${entry.title}｜${stageWithId(domain, entry.stageId)}`,
      !entry.isCurrentLibrary &&
        `｜来源库：${entry.sourceLibraryTitle}（${entry.sourceLibraryId}）`,
      `｜entry_id=${entry.entryId}`,
    ),
  );
  return { error: [heading, ...lines].join("\n") };
}
