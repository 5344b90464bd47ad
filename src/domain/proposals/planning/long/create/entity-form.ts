/*
 * Plans long-novel creates from typed intents, checking the named relations against the index
 * before anything is added. Kinds with files get a branch or function of their own, which also
 * prepares a heading for each document. The remaining kinds are plain index records: they go
 * through addRecord and produce no writes. A failed check throws, and since the index passed in is
 * not modified, nothing has to be undone.
 */
import type { AgentCreateIntent } from "@/domain/agent/tools/create-intents";
import { longStorageKey, longStoryPlotFilePath } from "@/domain/novels/files/long-layout";
import {
  findLongObject,
  type LongObjectKind,
  withLongObject,
} from "@/domain/novels/index-records/objects";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongTarget } from "@/domain/proposals/batches/novel-targets";
import { newDocumentWrite } from "@/domain/proposals/changes";
import type { LongChange } from "@/domain/proposals/planning/long/change";
import {
  chapterTarget,
  characterTarget,
  objectTarget,
} from "@/domain/proposals/planning/long/targets";
import { documentTitle } from "@/domain/proposals/planning/titles";
import {
  addArc,
  addBeat,
  addChapter,
  addCharacter,
  addEvent,
  addPlacement,
  addStoryPlot,
  addVolume,
  addWorldbuildingItem,
  creation,
  findListCategory,
} from "./additions";

type EntityIntent = Exclude<AgentCreateIntent, { readonly entity: "long_object" }>;
type CreateOf<Entity> = Extract<EntityIntent, { readonly entity: Entity }>;
/**
 * The kinds that live only in the index. The default branch of planLongEntityCreate passes what is
 * left of the union to addRecord, so a new entity must be listed here or get its own case before
 * the code type-checks.
 */
type RecordIntent = CreateOf<
  "volume" | "arc" | "event" | "connection" | "placement" | "foreshadow" | "beat"
>;

/** Plans a create that names its entity and relations in typed fields. Texts start as a heading. */
export function planLongEntityCreate(
  index: LongWorkspaceIndex,
  intent: EntityIntent,
  time: string,
): LongChange {
  if (intent.workspaceType !== "long") throw new Error("Expected a long create intent.");
  const { provisionalId: id, parentId, title } = intent;
  switch (intent.entity) {
    // Stages and sections belong to books. Without these cases they would fall through to the
    // default branch and be treated as records.
    case "plot_stage":
    case "draft_section":
      throw new Error("Expected a long entity.");
    case "worldbuilding_item": {
      const category = findListCategory(index, intent.categoryId);
      if (!category) throw new Error("世界观条目需要有效的列表分类 parentId。");
      const added = addWorldbuildingItem(index, category, { id, title }, time);
      const target = objectTarget(intent.entity, id);
      // The operation keeps the parentId of the intent, while the record was placed by the typed
      // categoryId. The two are not compared here, and the same holds for the other kinds.
      return creation(added, target, parentId, [headingWrite(target, title)]);
    }
    case "story_plot": {
      const { arcId } = intent;
      if (!has(index, "arc", arcId)) throw new Error("故事情节需要有效的剧情点 parentId。");
      // Only the path uses the storage key. The record, its file id and the target keep the id as
      // given.
      const path = longStoryPlotFilePath(longStorageKey(id));
      const added = addStoryPlot(index, { id, arcId, title }, path, time);
      const target = objectTarget(intent.entity, id);
      return creation(added, target, parentId, [headingWrite(target, title)]);
    }
    case "character":
      return createCharacter(index, intent, time);
    case "chapter":
      return createChapter(index, intent, time);
    default:
      return creation(addRecord(index, intent), objectTarget(intent.entity, id), parentId);
  }
}

/**
 * The title serves as the character's name, and aliases start empty. Both documents get a heading
 * built from the name and the document's label, unlike the chapter documents below.
 */
function createCharacter(
  index: LongWorkspaceIndex,
  { provisionalId: id, parentId, title, characterTypeId }: CreateOf<"character">,
  time: string,
): LongChange {
  const type = index.characterTypes.find((one) => one.id === characterTypeId);
  if (!type) throw new Error("人物需要有效的人物类型 parentId。");
  const added = addCharacter(index, { id, name: title, group: type.id, aliases: [] }, time);
  const target = characterTarget(id, "core_profile");
  return creation(added, target, parentId, [
    headingWrite(target, documentTitle(title, "核心档案")),
    headingWrite(characterTarget(id, "relationships"), documentTitle(title, "关系")),
  ]);
}

/**
 * The body stands first and is also the target of the operation. The writes follow this order.
 */
const CHAPTER_DOCUMENTS = [
  "body",
  "card",
  "character_state",
  "handoff",
  "foreshadowing_changes",
] as const;

function createChapter(
  index: LongWorkspaceIndex,
  { provisionalId: id, parentId, title, volumeId, primaryArcId }: CreateOf<"chapter">,
  time: string,
): LongChange {
  if (!has(index, "volume", volumeId)) throw new Error("章卡需要有效的分卷 parentId。");
  // One comparison covers two failures: an unknown arc gives undefined, which differs from any
  // volume id, and an arc of another volume gives that volume's id. A chapter in volume_1 with an
  // arc of volume_2 is refused, while a null arc skips the check.
  if (primaryArcId !== null && findLongObject(index, "arc", primaryArcId)?.volumeId !== volumeId) {
    throw new Error("章卡 primaryArcId 必须属于指定分卷。");
  }
  // The label of a write names the document, but the heading in the text is the plain chapter
  // title, so the five files open with the same line.
  const writes = CHAPTER_DOCUMENTS.map((document) =>
    headingWrite(chapterTarget(id, document), documentTitle(title, document), title),
  );
  const added = addChapter(index, { id, volumeId, primaryArcId, title }, time);
  return creation(added, chapterTarget(id, "body"), parentId, writes);
}

/**
 * Returns only the new index; the caller builds the operation. There is no default branch, so the
 * return type makes the compiler object when a record kind lacks a case.
 */
function addRecord(index: LongWorkspaceIndex, intent: RecordIntent): LongWorkspaceIndex {
  const { provisionalId: id, title, summary } = intent;
  switch (intent.entity) {
    case "volume":
      return addVolume(index, { id, title, summary });
    case "arc":
      // The helper in additions does not look up the volume, so it has to be checked before the
      // call.
      if (!has(index, "volume", intent.volumeId))
        throw new Error("剧情点需要有效的分卷 parentId。");
      return addArc(index, { id, volumeId: intent.volumeId, title, summary });
    case "event":
      return addEventOfStoryPlot(index, intent);
    case "connection":
      return addConnection(index, intent);
    case "placement":
      return addScene(index, intent);
    case "foreshadow":
      // Added directly, as a thread has no position number to derive. The summary becomes the core
      // question, and the thread starts without beats, which are later creates that refer to its
      // id.
      return withLongObject(index, "foreshadow", {
        id,
        title,
        coreQuestion: summary,
        hiddenTruth: "",
        expectedReaderEffect: "",
        truthEventId: null,
        status: intent.foreshadowStatus,
        beats: [],
      });
    case "beat":
      return addAnchoredBeat(index, intent);
  }
}

/**
 * An event stores arcs, not its story plot, so the plot serves only to find the arc. The time and
 * place start unknown or empty, and no characters are linked.
 */
function addEventOfStoryPlot(
  index: LongWorkspaceIndex,
  { provisionalId: id, title, summary, storyPlotId }: CreateOf<"event">,
): LongWorkspaceIndex {
  const storyPlot = findLongObject(index, "story_plot", storyPlotId);
  if (!storyPlot) throw new Error("故事事件需要有效的故事情节 parentId。");
  return addEvent(index, {
    id,
    title,
    summary,
    timeMode: "unknown",
    timeLabel: "",
    location: "",
    arcIds: [storyPlot.arcId],
    characterIds: [],
  });
}

function addConnection(
  index: LongWorkspaceIndex,
  { provisionalId: id, summary, fromEventId, toEventId, connectionKind }: CreateOf<"connection">,
): LongWorkspaceIndex {
  if (!has(index, "event", fromEventId) || !has(index, "event", toEventId)) {
    throw new Error("事件连接的 fromEventId/toEventId 必须存在。");
  }
  // The direction matters: the from event becomes the source and the to event the target. The
  // summary is kept as the note, and the intent's title is not stored.
  return withLongObject(index, "connection", {
    id,
    sourceEventId: fromEventId,
    targetEventId: toEventId,
    type: connectionKind,
    note: summary,
  });
}

/**
 * This form offers no choice of mode or disclosure, so a placement starts as a fully disclosed
 * scene. The purpose becomes the writing prompt.
 */
function addScene(
  index: LongWorkspaceIndex,
  { provisionalId: id, eventId, chapterId, purpose, placementStatus }: CreateOf<"placement">,
): LongWorkspaceIndex {
  if (!has(index, "event", eventId) || !has(index, "chapter", chapterId)) {
    throw new Error("叙事落点的 eventId/chapterId 必须存在。");
  }
  return addPlacement(index, {
    id,
    eventId,
    chapterCardId: chapterId,
    mode: "scene",
    disclosure: "full",
    writingPrompt: purpose,
    status: placementStatus,
  });
}

function addAnchoredBeat(index: LongWorkspaceIndex, intent: CreateOf<"beat">): LongWorkspaceIndex {
  const { provisionalId: id, title, summary, eventId, chapterId } = intent;
  const thread = findLongObject(index, "foreshadow", intent.foreshadowId);
  // Each anchor may be null, which leaves the beat unattached on that side, but an id that is
  // given must exist. The thread itself is not optional.
  const anchorsExist =
    (eventId === null || has(index, "event", eventId)) &&
    (chapterId === null || has(index, "chapter", chapterId));
  if (!thread || !anchorsExist) {
    throw new Error("伏笔触点的 foreshadow/event/chapter 关联必须存在。");
  }
  // The planned scope falls back to the title when the summary is empty: title "Lost key" with no
  // summary gives the scope "Lost key" and an empty note. The volume, arc and placement stay null
  // because this form sets only the event and chapter.
  return addBeat(index, thread, {
    id,
    type: intent.beatKind,
    volumeId: null,
    arcId: null,
    eventId,
    placementId: null,
    chapterCardId: chapterId,
    plannedScope: summary || title,
    note: summary,
  });
}

function has(index: LongWorkspaceIndex, kind: LongObjectKind, id: string): boolean {
  return findLongObject(index, kind, id) !== undefined;
}

/**
 * The heading defaults to the label of the write. A title "Rain" gives "# Rain" followed by a
 * blank line, so text added after it begins a paragraph of its own.
 */
function headingWrite(target: LongTarget, title: string, heading = title) {
  return newDocumentWrite(target, title, `# ${heading}\n\n`);
}
