/*
 * Lists what an agent could address in one work, so that a walk can make tool calls that fit it.
 * The work's records are loaded through an app started on the given disk, and the workspace type
 * decides whether a novel's index or a book's manifest is read. Both are turned into the same
 * shape: existing documents with their address and owner, and a function that makes arguments for
 * new objects from a title.
 */
import type { BookProjectManifest } from "@/domain/books/manifest";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { MemoryDisk } from "@/platform/memory/files";
import { startOnCopy } from "./inspection";

/** What an agent can do in a work, as the arguments of its tools. */
export interface AgentTargets {
  readonly documents: readonly AgentDocument[];
  creations(title: string): readonly object[];
}

export interface AgentDocument {
  readonly documentId: string;
  readonly address: object;
  /** Deletes the object that owns the document. */
  readonly owner: object;
}

export async function agentTargets(
  disk: MemoryDisk,
  { workspaceType, projectId }: WorkspaceDocumentSelection,
): Promise<AgentTargets> {
  const { books, longProjects } = await startOnCopy(disk);
  return workspaceType === "long"
    ? novelTargets((await longProjects.load(projectId)).index)
    : bookTargets(await books.loadManifest(workspaceType, projectId));
}

function bookTargets({ draft, plotStages, characterStructure }: BookProjectManifest): AgentTargets {
  // A structure in any other format adds no characters to the documents, though one can still be
  // created.
  const characters = characterStructure.format === "list" ? characterStructure.items : [];
  return {
    documents: [
      ...draft.sections.flatMap(({ id, body, characterState }) => [
        documentOf({ kind: "draft_section", id }, body.id, "body"),
        documentOf({ kind: "draft_section", id }, characterState.id, "character_state"),
      ]),
      ...plotStages.map(({ id, documentId }) => documentOf({ kind: "plot_stage", id }, documentId)),
      ...characters.map(({ id, documentId }) => documentOf({ kind: "character", id }, documentId)),
    ],
    creations: (title) => [
      { kind: "draft_section", meta: { title } },
      { kind: "character", meta: { title } },
    ],
  };
}

function novelTargets({ chapters, characterFiles, characterTypes, plot }: LongWorkspaceIndex) {
  // A chapter without a card in the plot falls back to its own id.
  const volumeOf = (chapterId: string) =>
    plot.chapterCards.find(({ id }) => id === chapterId)?.volumeId ?? chapterId;
  return {
    documents: [
      ...chapters.flatMap(({ chapterCardId: id, body, card }) => [
        documentOf({ id }, body.id, "body"),
        { ...documentOf({ id }, card.id, "card"), owner: { id: volumeOf(id) } },
      ]),
      ...characterFiles.flatMap(({ characterId: id, coreProfile, relationships }) => [
        documentOf({ id }, coreProfile.id, "core_profile"),
        documentOf({ id }, relationships.id, "relationships"),
      ]),
    ],
    // A chapter card needs a volume to go into, so a novel without one is offered a new volume
    // instead.
    creations: (title: string) => [
      plot.volumes[0]
        ? { kind: "chapter_card", meta: { title, volume_id: plot.volumes[0].id } }
        : { kind: "volume", meta: { title } },
      { kind: "character", meta: { name: title, type_id: characterTypes[0]?.id } },
    ],
  };
}

/**
 * An owner { id: "c1" } with the part "body" gives the address { id: "c1", document: "body" }.
 * Without a part, the address is the same as the owner.
 */
function documentOf(owner: object, documentId: string, document?: string): AgentDocument {
  return { documentId, owner, address: { ...owner, ...(document && { document }) } };
}
