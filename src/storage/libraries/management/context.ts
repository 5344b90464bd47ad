import {
  LIBRARY_AGENT_ENTRY_MAX_CHARACTERS,
  LIBRARY_AGENT_MAX_ENTRIES,
  LIBRARY_AGENT_OVERVIEW_MAX_CHARACTERS,
  LIBRARY_AGENT_TOTAL_SNAPSHOT_MAX_CHARACTERS,
} from "@/domain/catalog/agent/limits";
import {
  type LibraryAgentWorkspaceSnapshot,
  LibraryAgentWorkspaceSnapshotSchema,
} from "@/domain/catalog/agent/snapshot";
import { createShortWorkspaceContentRevision } from "@/domain/catalog/content-revision";
import { type LibrarySelection, libraryDocumentId } from "@/domain/catalog/library/selection";
import { parse } from "@/domain/core/schema";
import { textStart } from "@/domain/core/text/cut-text";
import { mapConcurrently } from "@/storage/files/map-concurrently";
import {
  entriesOf,
  isBuiltinLibrary,
  type LibraryEntry,
  type LibraryManifest,
  libraryKind,
} from "@/storage/libraries/manifest";
import { type LibraryFileAccess, type OpenLibrary, selectedEntry } from "./file-access";

interface SourcedEntry {
  readonly source: OpenLibrary;
  readonly entry: LibraryEntry;
}

interface EntryText extends SourcedEntry {
  readonly text: string;
}

/**
 * What an agent is given of a library and of the others in its group. Only the texts that have a
 * place in it are read: the selected entry's first, then the rest in order.
 */
export async function buildLibraryContext(
  files: LibraryFileAccess,
  library: OpenLibrary,
  selection: LibrarySelection,
): Promise<LibraryAgentWorkspaceSnapshot> {
  const { manifest } = library;
  const registrations = await files.registrations();
  const group = await files.group(registrations, selection);
  const readable = [library];
  for (const libraryId of Object.values(group?.members ?? {})) {
    if (libraryId === manifest.id) continue;
    const peer = await files
      .openKnown(registrations, { domain: selection.domain, libraryId })
      .catch(() => undefined); // a member whose replay fails must not block the rest of its group
    if (peer && "manifest" in peer) readable.push(peer);
  }

  const included = includedEntries(library, readable, selection);
  const read = await mapConcurrently(included, async ({ source, entry }) => ({
    source,
    entry,
    // An unreadable entry is omitted: it must not keep the author from the others, or from the group.
    text: await files.content(source, entry).catch(() => null),
  }));
  const texts = read.flatMap(({ text, ...rest }) => (text === null ? [] : [{ ...rest, text }]));
  const total = readable.reduce((sum, one) => sum + one.manifest.entries.length, 0);
  const overview = cut(manifest.overview, LIBRARY_AGENT_OVERVIEW_MAX_CHARACTERS);
  const budget = LIBRARY_AGENT_TOTAL_SNAPSHOT_MAX_CHARACTERS - overview.length;

  return parse(LibraryAgentWorkspaceSnapshotSchema, {
    domain: selection.domain,
    ...describe(manifest),
    libraryType: "skillType" in manifest ? manifest.skillType : manifest.materialType,
    projectRevision: manifest.revision,
    overview,
    overviewDocumentId: libraryDocumentId({ ...selection, entryId: null }),
    overviewRevision: createShortWorkspaceContentRevision(overview),
    ...(overview.length < manifest.overview.length && {
      overviewTruncated: true,
      overviewOriginalLength: manifest.overview.length,
    }),
    readOnly: isBuiltinLibrary(manifest),
    ...(selection.entryId !== null && { activeEntryId: selection.entryId }),
    ...(group && { groupId: group.id, groupTitle: group.title }),
    readableLibraries: readable.map((one) => describe(one.manifest)),
    entries: entrySnapshots(texts, library, selection, budget),
    ...(total > texts.length && { omittedEntryCount: total - texts.length }),
  });
}

function includedEntries(
  library: OpenLibrary,
  readable: readonly OpenLibrary[],
  { entryId }: LibrarySelection,
): readonly SourcedEntry[] {
  const selected = selectedEntry(library, entryId);
  const others = readable.flatMap((source) =>
    entriesOf(source.manifest)
      .slice(0, LIBRARY_AGENT_MAX_ENTRIES)
      .filter((entry) => entry !== selected)
      .map((entry) => ({ source, entry })),
  );
  const all = selected ? [{ source: library, entry: selected }, ...others] : others;
  return all.slice(0, LIBRARY_AGENT_MAX_ENTRIES);
}

/** Once the budget of characters is spent, entries are listed without their text. */
function entrySnapshots(
  texts: readonly EntryText[],
  library: OpenLibrary,
  { domain }: LibrarySelection,
  budget: number,
) {
  let left = budget;
  return texts.map(({ source, entry, text }) => {
    const { id: libraryId, title: libraryTitle } = source.manifest;
    const isOwn = source === library;
    const content = cut(text, Math.min(left, LIBRARY_AGENT_ENTRY_MAX_CHARACTERS));
    left -= content.length;
    return {
      id: isOwn ? entry.id : `${libraryId}/${entry.id}`,
      documentId: libraryDocumentId({ domain, libraryId, entryId: entry.id }),
      title: entry.title,
      stageId: entry.stageId,
      content,
      revision: createShortWorkspaceContentRevision(content),
      readOnly: !isOwn || isBuiltinLibrary(library.manifest),
      sourceLibraryId: libraryId,
      sourceLibraryTitle: libraryTitle,
      ...(content.length < text.length && { truncated: true, originalLength: text.length }),
    };
  });
}

function describe(manifest: LibraryManifest) {
  return { libraryId: manifest.id, title: manifest.title, kind: libraryKind(manifest) };
}

function cut(text: string, most: number): string {
  return text.length <= most ? text : textStart(text, most);
}
