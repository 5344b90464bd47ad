/*
 * Plans the deletion of one target together with what depends on it. `Deletion` holds a working
 * index that each step replaces with a smaller one, while it collects the cascade targets, the
 * dropped commits and the chapters these belonged to. Dependents are looked up in that working
 * index, so they must be found before the objects that lead to them are taken out. At the end the
 * index is tidied, compared with the base index and returned with the collected sets; the base
 * index is the reference for that comparison.
 */
import { agentTargetLane } from "@/domain/agent/targets";
import type { ToolIntentOf } from "@/domain/agent/workspace-port";
import { byId } from "@/domain/core/lists/by-id";
import {
  type InvalidatedLongCommits,
  invalidateLongCommits,
  type LongLedgerProjections,
  removeLongChapters,
  tidyLongDeletedReferences,
} from "@/domain/novels/changes/chapter-deletion";
import { changeEach, keepOnly } from "@/domain/novels/changes/kept-parts";
import { assertLedgerSubjectsKept } from "@/domain/novels/changes/ledger-subjects";
import type { LongChapterFiles } from "@/domain/novels/chapters";
import {
  findLongObject,
  type LongObjectKind,
  withoutLongObjects,
} from "@/domain/novels/index-records/objects";
import { HOW_TO_RECORD_AGAIN } from "@/domain/novels/ledger/commits";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongTarget } from "@/domain/proposals/batches/novel-targets";
import { assertFitsProposal } from "@/domain/proposals/changes";
import type { LongChange } from "./change";
import {
  findChapterFiles,
  hasCharacterContinuity,
  withChapterFiles,
  withoutCharacterContinuity,
} from "./chapter-files";
import { eventDependents, idsOf, type LedgerDependents, ledgerDependentsOf } from "./invalidation";
import {
  chapterTarget,
  characterTarget,
  continuityTarget,
  objectTarget,
  type SingleTextKind,
} from "./targets";

/**
 * Removes an object, all that cannot exist without it, and the ledger commits that rest on it.
 * Files are deleted on acceptance, because the index no longer names them.
 */
export function planLongDelete(
  baseIndex: LongWorkspaceIndex,
  { target }: ToolIntentOf<"delete">,
  projections: LongLedgerProjections,
): LongChange {
  if (target.workspaceType !== "long") throw new Error("Expected a long delete target.");
  const deletion = new Deletion(baseIndex, projections);
  deletion.remove(target);
  // Tidying comes after the whole cascade, so that references to everything removed are handled in
  // one pass, and the ledger check sees the final index.
  const index = tidyLongDeletedReferences(deletion.index);
  assertLedgerSubjectsKept(baseIndex, index);
  const cascadeTargets = [...deletion.cascade.values()];
  assertFitsProposal(cascadeTargets.length);
  // The cards come from the final index. A chapter that lost its commit but was itself deleted has
  // no card here, so the filter below leaves it out of the invalidated targets.
  const cards = byId(index.plot.chapterCards);
  return {
    index,
    operation: { kind: "delete", target, cascadeTargets },
    documentWrites: [],
    invalidatedTargets: [...deletion.invalidatedChapterIds]
      .filter((id) => cards.has(id))
      .map((id) => chapterTarget(id, "body")),
    invalidatedCommitIds: [...deletion.droppedCommitIds],
  };
}

/**
 * The body is missing on purpose of the cascade: a directly deleted chapter is already the target
 * of the operation, and `removeArcs` adds the body for chapters that go with an arc or volume.
 */
const CHAPTER_CASCADE = [
  "card",
  "character_state",
  "handoff",
  "foreshadowing_changes",
  "world_reveals",
] as const;

/** The state of one delete while it spreads through the index. */
class Deletion {
  /** By lane, in the order in which they were first added. */
  readonly cascade = new Map<string, LongTarget>();
  /**
   * May also hold chapters that this same delete removes; `planLongDelete` filters those out.
   */
  readonly invalidatedChapterIds = new Set<string>();
  readonly droppedCommitIds = new Set<string>();

  constructor(
    public index: LongWorkspaceIndex,
    private readonly projections: LongLedgerProjections,
  ) {}

  /**
   * Routes the target to the steps of its kind. The target itself isn't put into the cascade here,
   * which is for what goes along with it.
   */
  remove(target: LongTarget): void {
    const { id } = target;
    switch (target.kind) {
      case "character_overview":
      case "book_line":
        throw new Error("该长篇根文档不能删除。");
      case "chapter":
        if (target.document === "world_reveals") this.removeWorldReveals(id);
        else this.removeChapters([id]);
        break;
      case "character":
        // Without a chapter the whole character goes, whichever of its documents is named. With
        // one, only the continuity files of that chapter go.
        if (target.chapterId === undefined) this.removeCharacter(target);
        else this.removeContinuity(id, target.document, target.chapterId);
        break;
      case "volume":
        this.removeVolume(id);
        break;
      case "arc": {
        // Chapters whose primary arc is this one go with it.
        const cards = this.index.plot.chapterCards.filter((card) => card.primaryArcId === id);
        this.removeArcs([id], idsOf(cards));
        break;
      }
      case "story_plot":
        this.takeOut("story_plot", [id]);
        break;
      case "event":
        this.removeEvents([id]);
        break;
      default:
        // Both lookups need the object to be present still: a thread's beats, for instance, can't
        // be found once the thread is out.
        this.dropCommits(ledgerDependentsOf(this.index, target));
        this.cascadeChildren(target);
        this.takeOut(target.kind, [id]);
    }
  }

  /**
   * Only reports the children. Items and beats are held inside their category or thread, so taking
   * out the parent removes them too.
   */
  private cascadeChildren({ kind, id }: LongTarget): void {
    const category = kind === "worldbuilding" && findLongObject(this.index, kind, id);
    if (category && category.format === "list") {
      this.cascadeObjects("worldbuilding_item", idsOf(category.items));
    }
    const thread = kind === "foreshadow" && findLongObject(this.index, kind, id);
    if (thread) this.cascadeObjects("beat", idsOf(thread.beats));
  }

  /**
   * Clears the file reference and leaves the chapter in place. A chapter with a commit is refused
   * rather than having that commit dropped.
   */
  private removeWorldReveals(chapterId: string): void {
    const chapter = findChapterFiles(this.index, chapterId);
    if (!chapter?.worldReveals) throw new Error("本章没有世界观揭露文件。");
    assertNotRecorded(chapter);
    this.index = withChapterFiles(this.index, { ...chapter, worldReveals: null });
  }

  private removeContinuity(characterId: string, document: string, chapterId: string): void {
    const chapter = findChapterFiles(this.index, chapterId);
    if (!chapter || !hasCharacterContinuity(chapter, characterId)) {
      throw new Error("本章没有该人物的连续性文件。");
    }
    assertNotRecorded(chapter);
    // The two continuity documents of a character in a chapter go together. Deleting
    // `current_state` therefore lists `history` in the cascade, and the other way round.
    const sibling = document === "current_state" ? "history" : "current_state";
    this.addCascade(continuityTarget(characterId, sibling, chapterId));
    this.index = withChapterFiles(this.index, withoutCharacterContinuity(chapter, characterId));
  }

  private removeCharacter(target: LongTarget): void {
    const { id } = target;
    this.dropCommits(ledgerDependentsOf(this.index, target));
    this.addCascade(characterTarget(id, "relationships"));
    // Read only after `dropCommits`, which replaces `this.index`. Chapters taken from the earlier
    // index would bring back the state from before the commits were dropped.
    const { chapters, characterFiles } = this.index;
    for (const chapter of chapters) {
      if (hasCharacterContinuity(chapter, id)) this.cascadeContinuity(id, chapter.chapterCardId);
    }
    this.index = {
      ...this.index,
      characterFiles: keepOnly(characterFiles, ({ characterId }) => characterId !== id),
      chapters: changeEach(chapters, (chapter) => withoutCharacterContinuity(chapter, id)),
    };
    this.takeOut("character", [id]);
  }

  /**
   * Chapters are chosen by their volume, not through the arcs, so one whose primary arc isn't
   * among the removed arcs goes as well. The arcs enter the cascade here because `removeArcs`
   * doesn't add them: in the delete of a single arc, that arc is the target.
   */
  private removeVolume(id: string): void {
    const { arcs, chapterCards } = this.index.plot;
    const isInVolume = ({ volumeId }: { readonly volumeId: string }) => volumeId === id;
    const arcIds = idsOf(arcs.filter(isInVolume));
    this.cascadeObjects("arc", arcIds);
    this.removeArcs(arcIds, idsOf(chapterCards.filter(isInVolume)));
    this.takeOut("volume", [id]);
  }

  /** An event that also belongs to another arc stays. */
  private removeArcs(arcIds: readonly string[], chapterIds: readonly string[]): void {
    const { storyPlots, storyEvents } = this.index.plot;
    const arcs = new Set(arcIds);
    const storyPlotIds = idsOf(storyPlots.filter(({ arcId }) => arcs.has(arcId)));
    // With `arcIds` of `["a1", "a2"]`, an event survives the deletion of a1 but goes with a volume
    // that holds both arcs. The length check is needed because `every` is true for an empty list,
    // which would sweep up events that belong to no arc.
    const eventIds = idsOf(
      storyEvents.filter(
        (event) => event.arcIds.length > 0 && event.arcIds.every((id) => arcs.has(id)),
      ),
    );
    this.cascadeObjects("story_plot", storyPlotIds);
    this.cascadeObjects("event", eventIds);
    for (const id of chapterIds) this.addCascade(chapterTarget(id, "body"));

    this.removeEvents(eventIds);
    this.removeChapters(chapterIds);
    this.takeOut("story_plot", storyPlotIds);
    this.takeOut("arc", arcIds);
  }

  /**
   * Takes the events out along with the connections at either end, the placements that tell them
   * and the beats anchored to them.
   */
  private removeEvents(eventIds: readonly string[]): void {
    const { eventConnections, narrativePlacements } = this.index.plot;
    const events = new Set(eventIds);
    const connections = eventConnections.filter(
      ({ sourceEventId, targetEventId }) => events.has(sourceEventId) || events.has(targetEventId),
    );
    const placements = narrativePlacements.filter(({ eventId }) => events.has(eventId));
    // Must precede the removals below, since it finds the chapters through the placements of these
    // events.
    const dependents = eventDependents(this.index, events);
    this.dropCommits(dependents);
    const attached = [
      ["connection", idsOf(connections)],
      ["placement", idsOf(placements)],
      ["beat", dependents.beatIds],
    ] as const;
    for (const [kind, ids] of attached) {
      this.cascadeObjects(kind, ids);
      this.takeOut(kind, ids);
    }
    this.takeOut("event", eventIds);
  }

  private removeChapters(chapterIds: readonly string[]): void {
    const removedIds = new Set(chapterIds);
    // The continuity files are listed before the chapters leave the index, because afterwards
    // there would be nothing to read the character IDs from.
    for (const { chapterCardId: id, characterContinuity } of this.index.chapters) {
      if (!removedIds.has(id)) continue;
      for (const document of CHAPTER_CASCADE) this.addCascade(chapterTarget(id, document));
      for (const { characterId } of characterContinuity) this.cascadeContinuity(characterId, id);
    }
    const removed = removeLongChapters(this.index, removedIds, this.projections);
    this.adopt({ index: removed.index, ...removed.invalidated });
    // The removal itself reports which placements and beats it affected, so they are only added to
    // the cascade here.
    this.cascadeObjects("placement", removed.placementIds);
    this.cascadeObjects("beat", removed.beatIds);
  }

  private dropCommits({ chapterIds, beatIds }: LedgerDependents): void {
    this.adopt(
      invalidateLongCommits(this.index, new Set(chapterIds), new Set(beatIds), this.projections),
    );
  }

  /**
   * Moves on to the new index and adds to the sets. A delete can pass here several times, and an
   * ID that turns up again counts once.
   */
  private adopt({ index, commitIds, chapterIds }: InvalidatedLongCommits): void {
    this.index = index;
    for (const id of commitIds) this.droppedCommitIds.add(id);
    for (const id of chapterIds) this.invalidatedChapterIds.add(id);
  }

  private takeOut(kind: LongObjectKind, ids: readonly string[]): void {
    this.index = withoutLongObjects(this.index, kind, new Set(ids));
  }

  private cascadeObjects(kind: SingleTextKind, ids: Iterable<string>): void {
    for (const id of ids) this.addCascade(objectTarget(kind, id));
  }

  private cascadeContinuity(characterId: string, chapterId: string): void {
    this.addCascade(continuityTarget(characterId, "current_state", chapterId));
    this.addCascade(continuityTarget(characterId, "history", chapterId));
  }

  /**
   * Adding a lane again replaces its target but keeps its first position, so overlapping steps,
   * such as a beat found through both its event and its chapter, count once towards the size of
   * the proposal.
   */
  private addCascade(target: LongTarget): void {
    this.cascade.set(agentTargetLane(target), target);
  }
}

/** The record names these files, and they couldn't be created again. */
function assertNotRecorded({ commitId }: LongChapterFiles): void {
  if (commitId === null) return;
  throw new Error(`本章已写入连续性账本，不能删除其中的连续性文件。${HOW_TO_RECORD_AGAIN}`);
}
