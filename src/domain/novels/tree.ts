import { byId } from "@/domain/core/lists/by-id";
import { grouped } from "@/domain/core/lists/grouped";
import { inOrder } from "@/domain/core/lists/in-order";
import { memoizeWeakly } from "@/domain/core/memoize-weakly";
import {
  documentNodeId,
  groupNodeId,
  projectNodeId,
  type WorkspaceTreeNode,
} from "@/domain/core/tree-node";
import { type LongChapterFiles, placesOfChapterFiles } from "./chapters";
import { isLongChapterContinuityReadOnly } from "./documents";
import type { LongWorkspaceFileReference } from "./files/long-files";
import type { LongWorkspaceIndex } from "./long-index";
import type { LongProjectManifest } from "./long-manifest";
import type { LongArc, LongChapterCard } from "./plot";
import { longStructureView } from "./structure-views";

/** A novel as the drawer shows it. */
export function projectLongWorkspaceTree(
  { id, title }: LongProjectManifest,
  index: LongWorkspaceIndex,
): WorkspaceTreeNode {
  return {
    id: projectNodeId(id),
    nodeType: "project",
    label: title,
    projectId: id,
    workspaceType: "long",
    badge: "长篇",
    children: sectionsOf(index),
  };
}

/** Cached by the identity of the index, since the tree has thousands of nodes. */
const sectionsOf = memoizeWeakly((index: LongWorkspaceIndex): readonly WorkspaceTreeNode[] => {
  const sections = new TreeSections(index);
  return [
    sections.worldbuilding(),
    sections.characters(),
    sections.plot(),
    sections.draft(),
    sections.continuity(),
  ];
});

/** The nodes of one chapter, with the inputs that they were built from besides its files. */
interface ChapterNodes {
  readonly title: string;
  readonly isSealed: boolean;
  readonly characters: LongWorkspaceIndex["characters"];
  readonly card: WorkspaceTreeNode;
  readonly body: WorkspaceTreeNode;
  readonly continuity: WorkspaceTreeNode;
}

/** Cached by the identity of the chapter's records, since these are most of a novel's nodes. */
const knownChapters = new WeakMap<LongChapterFiles, ChapterNodes>();

const NO_CHILDREN: readonly WorkspaceTreeNode[] = [];

class TreeSections {
  private readonly index: LongWorkspaceIndex;
  /** In the order of the index's chapter files. */
  private readonly chapters: readonly ChapterNodes[];
  private readonly chaptersOf: ListsBy<LongChapterCard>;
  private readonly characterNames: ReadonlyMap<string, string>;

  constructor(index: LongWorkspaceIndex) {
    const { chapterCards } = index.plot;
    this.index = index;
    this.characterNames = new Map(index.characters.map(({ id, name }) => [id, name]));
    const cards = byId(chapterCards);
    this.chapters = index.chapters.map((files) =>
      this.chapter(files, cards.get(files.chapterCardId)?.title ?? files.chapterCardId),
    );
    this.chaptersOf = listsBy(
      chapterCards.toSorted((a, b) => a.narrativeOrder - b.narrativeOrder),
      ({ volumeId }) => volumeId,
    );
  }

  worldbuilding(): WorkspaceTreeNode {
    const { worldbuilding } = this.index;
    const categories = inOrder(worldbuilding).map((category) => {
      const { id, title } = category;
      if (category.format === "text") return this.document(category.file, title);
      return this.group(`world:${id}`, title, [
        ...(category.overview ? [this.document(category.overview, "概览")] : []),
        ...inOrder(category.items).map((item) => this.document(item.file, item.title)),
      ]);
    });
    return this.group("worldbuilding", "世界观", categories, badge(worldbuilding.length));
  }

  characters(): WorkspaceTreeNode {
    const { characterOverview, characterTypes, characters, characterFiles } = this.index;
    const filesOf = new Map(characterFiles.map((files) => [files.characterId, files]));
    const charactersOf = listsBy(inOrder(characters), ({ group }) => group);
    const types = inOrder(characterTypes).map((type) => {
      const members = charactersOf(type.id).flatMap(({ id, name }) => {
        const files = filesOf.get(id);
        if (!files) return [];
        return this.group(`character:${id}`, name, [
          this.document(files.coreProfile, "核心档案"),
          this.document(files.relationships, "人物关系"),
        ]);
      });
      return this.group(`character-type:${type.id}`, type.title, members);
    });
    const overview = characterOverview ? [this.document(characterOverview, "概览")] : [];
    return this.group("characters", "人物设计", [...overview, ...types], badge(characters.length));
  }

  plot(): WorkspaceTreeNode {
    const { volumes, arcs, foreshadowing, chapterCards } = this.index.plot;
    const entries = [volumes, arcs, foreshadowing, chapterCards];
    return this.group(
      "plot",
      "剧情设计",
      [
        this.document(this.index.bookLine, "全书故事线"),
        this.group("arcs", "剧情点", this.arcsByVolume()),
        this.group(
          "foreshadows",
          "伏笔线",
          foreshadowing.map(({ id, title }) => this.view(id, title)),
        ),
        this.group("cards", "章卡", this.chaptersByVolume("card")),
      ],
      badge(entries.reduce((count, { length }) => count + length, 0)),
    );
  }

  draft(): WorkspaceTreeNode {
    const volumes = this.chaptersByVolume("body");
    return this.group("draft", "正文", volumes, badge(this.index.plot.chapterCards.length));
  }

  continuity(): WorkspaceTreeNode {
    const groups = this.chapters.map(({ continuity }) => continuity);
    return this.group("continuity", "连续性账本", groups, badge(this.index.ledger.commits.length));
  }

  private arcsByVolume(): readonly WorkspaceTreeNode[] {
    const { volumes, arcs, storyPlots } = this.index.plot;
    const arcsOf = listsBy(inOrder(arcs), ({ volumeId }) => volumeId);
    const storyPlotsOf = listsBy(inOrder(storyPlots), ({ arcId }) => arcId);
    const arcNode = ({ id, title }: LongArc) =>
      this.group(`arc:${id}`, title, [
        this.view(id, "概要"),
        ...storyPlotsOf(id).map((storyPlot) =>
          this.group(`story-plot:${storyPlot.id}`, storyPlot.title, [
            this.document(storyPlot.file, "故事线正文"),
          ]),
        ),
      ]);
    return volumes.map(({ id, title }) =>
      this.group(`plot-volume:${id}`, title, arcsOf(id).map(arcNode)),
    );
  }

  private chaptersByVolume(role: "card" | "body"): readonly WorkspaceTreeNode[] {
    const key = role === "card" ? "card-volume" : "draft-volume";
    const places = placesOfChapterFiles(this.index.chapters);
    const chapterNode = ({ id }: LongChapterCard) =>
      this.chapters[places.get(id) ?? -1]?.[role] ?? [];
    return this.index.plot.volumes.map(({ id, title }) =>
      this.group(`${key}:${id}`, title, this.chaptersOf(id).flatMap(chapterNode), {
        reorderableChildren: true,
      }),
    );
  }

  private chapter(files: LongChapterFiles, title: string): ChapterNodes {
    const isSealed = isLongChapterContinuityReadOnly(this.index, files);
    const { characters } = this.index;
    const known = knownChapters.get(files);
    const isOurs = known?.body.projectId === this.index.bookId; // a copy of a novel shares records
    const isCurrent = known?.characters === characters && known.isSealed === isSealed;
    if (isOurs && isCurrent && known.title === title) return known;
    // A chapter that the ledger has recorded cannot be dragged.
    const inVolume = (node: WorkspaceTreeNode): WorkspaceTreeNode =>
      files.commitId === null ? node : { ...node, orderLocked: true };
    const nodes = {
      title,
      isSealed,
      characters,
      card: inVolume(this.document(files.card, title)),
      body: inVolume(this.document(files.body, title)),
      continuity: this.group(
        `continuity:${files.chapterCardId}`,
        title,
        this.continuityOf(files, isSealed),
      ),
    };
    knownChapters.set(files, nodes);
    return nodes;
  }

  private continuityOf(chapter: LongChapterFiles, readOnly: boolean): readonly WorkspaceTreeNode[] {
    const file = (reference: LongWorkspaceFileReference, title: string) =>
      this.document(reference, title, readOnly);
    return [
      file(chapter.characterState, "章末人物状态"),
      file(chapter.handoff, "下一章接续包"),
      file(chapter.foreshadowingChanges, "伏笔变化"),
      ...(chapter.worldReveals ? [file(chapter.worldReveals, "世界观揭露")] : []),
      ...chapter.characterContinuity.flatMap(({ characterId, currentState, history }) => {
        const name = this.characterNames.get(characterId) ?? "人物";
        return [file(currentState, `${name} · 当前状态`), file(history, `${name} · 历史轨迹`)];
      }),
    ];
  }

  private view(entityId: string, title: string): WorkspaceTreeNode {
    return this.document(longStructureView(entityId, this.index.updatedAt), title, true);
  }

  private group(
    key: string,
    label: string,
    children: readonly WorkspaceTreeNode[],
    marks: Pick<WorkspaceTreeNode, "badge" | "reorderableChildren"> = {},
  ): WorkspaceTreeNode {
    const projectId = this.index.bookId;
    return {
      id: groupNodeId(projectId, key),
      nodeType: "group",
      label,
      projectId,
      workspaceType: "long",
      children,
      ...marks,
    };
  }

  private document(
    { id, path }: LongWorkspaceFileReference,
    title: string,
    readOnly = false,
  ): WorkspaceTreeNode {
    const projectId = this.index.bookId;
    return {
      id: documentNodeId(projectId, id),
      nodeType: "document",
      label: title,
      projectId,
      workspaceType: "long",
      readOnly,
      document: {
        projectId,
        workspaceType: "long",
        documentId: id,
        documentPath: path,
        title,
      },
      children: NO_CHILDREN,
    };
  }
}

function badge(count: number): Pick<WorkspaceTreeNode, "badge"> {
  return { badge: String(count) };
}

type ListsBy<T> = (owner: string) => readonly T[];

/** Gives the entries of each owner, in the order of the whole list. */
function listsBy<T>(entries: readonly T[], ownerOf: (entry: T) => string): ListsBy<T> {
  const lists = grouped(entries, ownerOf);
  return (owner) => lists.get(owner) ?? [];
}
