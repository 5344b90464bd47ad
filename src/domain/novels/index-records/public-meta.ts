/*
 * Applies the `meta` of an agent's edit to the index and reports which index fields it touched.
 * The entry point refuses keys that the target's kind does not accept, translates the others to
 * index fields, and then takes one of four ways: chapter order of a volume, character, chapter
 * card, or plain values. Edits to a beat, event or placement are followed by an adjustment of the
 * foreshadowing, because threads and beats hold data that depends on them. An edit that changes
 * nothing is answered for characters, chapters and volume orders with an error of its own class.
 * The module also renders the metadata lines that an agent reads above a character's document.
 */
import type { LongEditMeta } from "@/domain/agent/tools/long-vocabulary";
import { sameEntries } from "@/domain/core/lists/in-order";
import { setLongChapterPrimaryArc } from "@/domain/novels/changes/chapter-mutations";
import {
  applyLongVolumeChapterOrder,
  UnchangedVolumeChapterOrder,
} from "@/domain/novels/changes/chapter-order";
import { changeEach, numberWithin, withValues } from "@/domain/novels/changes/kept-parts";
import { checkpointsInReadingOrder } from "@/domain/novels/documents";
import {
  type LongForeshadowingBeat,
  longForeshadowingStatusWith,
} from "@/domain/novels/foreshadowing";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongTarget } from "@/domain/proposals/batches/novel-targets";
import { findLongObject, withLongObjectValues } from "./objects";
import { isLongRecordTarget, longRecord } from "./records";

type MetaKey = keyof LongEditMeta;

/** What the `meta` of an edit may name, for each kind of target. */
const LONG_PUBLIC_META_KEYS: Readonly<Record<LongTarget["kind"], readonly MetaKey[]>> = {
  worldbuilding: [],
  worldbuilding_item: ["title"],
  character: ["name", "aliases", "type_id"],
  character_overview: [],
  book_line: [],
  volume: ["title", "chapter_order"],
  arc: ["title"],
  story_plot: ["title"],
  chapter: ["title", "primary_arc_id"],
  event: ["title", "time_label", "location", "arc_ids", "character_ids"],
  connection: ["source_event_id", "target_event_id", "type"],
  placement: ["event_id", "mode", "disclosure"],
  foreshadow: ["title", "planned_span", "truth_event_id"],
  beat: ["type", "volume_id", "arc_id", "chapter_card_id", "planned_scope"],
};

/** The field of the index that each key sets. */
const LONG_PUBLIC_META_FIELDS: Readonly<Record<MetaKey, string>> = {
  primary_arc_id: "primaryArcId",
  chapter_order: "chapterOrder",
  type_id: "group",
  title: "title",
  name: "name",
  aliases: "aliases",
  arc_ids: "arcIds",
  character_ids: "characterIds",
  time_label: "timeLabel",
  location: "location",
  source_event_id: "sourceEventId",
  target_event_id: "targetEventId",
  event_id: "eventId",
  truth_event_id: "truthEventId",
  chapter_card_id: "chapterCardId",
  volume_id: "volumeId",
  arc_id: "arcId",
  type: "type",
  mode: "mode",
  disclosure: "disclosure",
  planned_span: "plannedSpan",
  planned_scope: "plannedScope",
};

/** Not a failure for the agent: it is told that nothing needed to change. */
export class UnchangedCharacterMetadata extends Error {
  override readonly name = "UnchangedCharacterMetadata";

  constructor() {
    super("无需修改：人物信息和类型归属未变化。");
  }
}

/** Not a failure for the agent: it is told that nothing needed to change. */
export class UnchangedChapterMetadata extends Error {
  override readonly name = "UnchangedChapterMetadata";

  constructor() {
    super("无需修改：章卡标题和主剧情点未变化。");
  }
}

/** The index after an edit, which the caller still has to validate. */
export interface LongMetadataEdit {
  readonly index: LongWorkspaceIndex;
  /**
   * These are names of index fields, such as `primaryArcId`, not the keys that the agent wrote.
   */
  readonly changedFields: readonly string[];
}

export function applyLongPublicMeta(
  index: LongWorkspaceIndex,
  target: LongTarget,
  meta: LongEditMeta,
): LongMetadataEdit {
  // Of the targets, those located by a chapter are told apart by the presence of this key, and
  // they are turned away before their kind is looked at.
  if ("chapterId" in target) {
    throw new Error("按 chapter_id 定位的人物连续性文档不支持修改 meta。");
  }
  // The order of chapters is not a value to store on the volume, so it is split from the other
  // keys and applied by its own function. An empty list is truthy and goes this way as well; only
  // a missing order does not.
  if (target.kind === "volume" && meta.chapter_order) {
    const { chapter_order: chapterIds, ...others } = meta;
    return applyVolumeOrder(index, target, chapterIds, indexValues(target, others));
  }
  // This runs before the branches for characters and chapters although they do not use the result:
  // it throws on keys that the kind does not accept. Those functions pick their keys by
  // destructuring and would silently drop, for instance, a `name` given for a chapter.
  const values = indexValues(target, meta);
  if (target.kind === "character") return applyLongCharacterMetadata(index, target.id, meta);
  if (target.kind === "chapter") return applyLongChapterMetadata(index, target.id, meta);
  return applyValues(index, target, values);
}

type IndexValues = Readonly<Record<string, unknown>>;

/**
 * Turns agent keys into index fields and keeps the values as given: for an event, `{ time_label:
 * "" }` becomes `{ timeLabel: "" }`. The first key that the kind does not accept ends the whole
 * edit with the list of accepted ones, or 无 when there are none.
 */
function indexValues({ kind }: LongTarget, meta: LongEditMeta): IndexValues {
  const accepted = LONG_PUBLIC_META_KEYS[kind];
  return Object.fromEntries(
    Object.entries(meta).map(([name, value]) => {
      // `find` is used instead of `includes` because it returns the name typed as a `MetaKey`,
      // which the lookup of the field needs.
      const key = accepted.find((one) => one === name);
      if (!key) throw new Error(`${kind} 的 meta 只接受：${accepted.join("、") || "无"}。`);
      return [LONG_PUBLIC_META_FIELDS[key], value];
    }),
  );
}

function applyVolumeOrder(
  index: LongWorkspaceIndex,
  target: LongTarget,
  chapterIds: readonly string[],
  values: IndexValues,
): LongMetadataEdit {
  const ordered = applyLongVolumeChapterOrder(index, target.id, chapterIds);
  // The other values are applied on top of the reordered index, so that both changes end up in one
  // result.
  const edit = applyValues(ordered, target, values);
  // A new identity is the sign that the order changed. With the same order and a new title the
  // fields are `["title"]`; with a new order as well they are `["title", "chapterOrder"]`.
  if (ordered !== index) return { ...edit, changedFields: [...edit.changedFields, "chapterOrder"] };
  // Reached when the order is the old one and no other key was given. With another key the edit
  // stands on that key alone.
  if (edit.changedFields.length === 0) throw new UnchangedVolumeChapterOrder();
  return edit;
}

function applyValues(
  index: LongWorkspaceIndex,
  target: LongTarget,
  values: IndexValues,
): LongMetadataEdit {
  const isRecord = isLongRecordTarget(target);
  // Characters and chapters have left before this point. What is neither a record nor a story plot
  // is looked up among the worldbuilding items, so a target of yet another kind finds no object
  // unless an item has its id.
  const kind = isRecord || target.kind === "story_plot" ? target.kind : "worldbuilding_item";
  // `longRecord` throws by itself when the record is missing; the check below serves story plots
  // and worldbuilding items.
  const object = isRecord ? longRecord(index, target) : findLongObject(index, kind, target.id);
  if (!object) throw new Error("元数据目标不存在。");
  const edited = withLongObjectValues(index, kind, target.id, values);
  // Names every field that was given, without comparing old and new values, unlike the edits of
  // characters and chapters.
  return { index: withBeatsAdjusted(edited, target), changedFields: Object.keys(values) };
}

/**
 * Takes the index after the edit, because the new type, arcs or event must decide. An event's
 * beats are checked since its arcs may have changed, and a placement's beats since it may now tell
 * another event.
 */
function withBeatsAdjusted(index: LongWorkspaceIndex, { kind, id }: LongTarget) {
  if (kind === "beat") return withThreadStatuses(index);
  if (kind === "event") return withBeatsOfEvent(index, id, ({ eventId }) => eventId === id);
  if (kind !== "placement") return index;
  const placement = findLongObject(index, "placement", id);
  // A beat that names a placement can name no event but that one's.
  const isPlaced = (beat: LongForeshadowingBeat) =>
    beat.placementId === id && beat.eventId !== null;
  // A placement that is not found gives undefined here, which matches no event and leaves the
  // index as it is.
  return withBeatsOfEvent(index, placement?.eventId, isPlaced);
}

/** The type of a recorded beat decides how far its thread has come. */
function withThreadStatuses(index: LongWorkspaceIndex): LongWorkspaceIndex {
  // The status is computed from the beats as they now stand, so this must run after the edited
  // beat is in the index. It passes over all threads, since the caller knows the beat but not its
  // thread.
  const foreshadowing = changeEach(index.plot.foreshadowing, (thread) =>
    withValues(thread, { status: longForeshadowingStatusWith(thread, thread.beats) }),
  );
  return withValues(index, { plot: withValues(index.plot, { foreshadowing }) });
}

/**
 * The beats get this event, and leave the volume and the plot point that they were planned for when it
 * is not told there.
 */
function withBeatsOfEvent(
  index: LongWorkspaceIndex,
  eventId: string | undefined,
  isOfEvent: (beat: LongForeshadowingBeat) => boolean,
): LongWorkspaceIndex {
  const { plot } = index;
  const event = plot.storyEvents.find(({ id }) => id === eventId);
  if (!event) return index; // refused by the index's rules
  // The event reaches its volumes through its arcs, so these arcs decide both checks below.
  const arcs = plot.arcs.filter(({ id }) => event.arcIds.includes(id));
  const follow = (beat: LongForeshadowingBeat) => {
    if (!isOfEvent(beat)) return beat;
    // Say a beat is planned for volume 1 and arc A. If its event lies on arc B of volume 1, the
    // volume stays and the arc becomes null; if it lies only on an arc of volume 2, both become
    // null.
    const isInVolume = arcs.some(({ volumeId }) => volumeId === beat.volumeId);
    const isOnArc = arcs.some(({ id }) => id === beat.arcId);
    // Spreading null or false adds no key, so a plan that still fits, or was never set, is left
    // untouched.
    return withValues(beat, {
      eventId: event.id,
      ...(beat.volumeId && !isInVolume && { volumeId: null }),
      ...(beat.arcId && !isOnArc && { arcId: null }),
    });
  };
  const foreshadowing = changeEach(plot.foreshadowing, (thread) =>
    withValues(thread, { beats: changeEach(thread.beats, follow) }),
  );
  return withValues(index, { plot: withValues(plot, { foreshadowing }) });
}

function applyLongCharacterMetadata(
  index: LongWorkspaceIndex,
  characterId: string,
  { name, aliases, type_id: group }: LongEditMeta,
): LongMetadataEdit {
  const character = findLongObject(index, "character", characterId);
  if (!character) throw new Error("人物不存在。");
  // Checked before the comparison with the old values, so an unknown type is refused even when the
  // name changes too.
  if (group !== undefined && !index.characterTypes.some(({ id }) => id === group)) {
    throw new Error("目标人物类型不存在。");
  }
  // Keeps only what differs from the stored character. A missing key means no change, whereas an
  // empty alias list is a value and clears the aliases.
  const values = {
    ...(name !== undefined && name !== character.name && { name }),
    ...(aliases && !sameEntries(aliases, character.aliases) && { aliases }),
    ...(group !== undefined && group !== character.group && { group }),
  };
  // Taken before `order` is added, so that the renumbering is not reported to the agent as a
  // change of its own.
  const changedFields = Object.keys(values);
  if (changedFields.length === 0) throw new UnchangedCharacterMetadata();

  // In a new type it comes last; renumbering then closes the gaps in both types.
  const order = values.group ? Number.MAX_SAFE_INTEGER : character.order;
  const edited = withLongObjectValues(index, "character", characterId, { ...values, order });
  // Numbers the characters separately within each type. A character moved from passerby to a
  // protagonist type with one member gets 2 there, and the passersby left behind close up from 1.
  const characters = numberWithin(edited.characters, "order", (one) => one.group);
  return { index: { ...edited, characters }, changedFields };
}

function applyLongChapterMetadata(
  index: LongWorkspaceIndex,
  chapterCardId: string,
  { title, primary_arc_id: arcId }: LongEditMeta,
): LongMetadataEdit {
  if (!findLongObject(index, "chapter", chapterCardId)) throw new Error("章卡不存在。");
  // A title equal to the stored one gives back the same index, so identity shows below whether the
  // title changed.
  const titled =
    title === undefined ? index : withLongObjectValues(index, "chapter", chapterCardId, { title });
  // Null is a value here and takes the primary arc away; undefined means that the key was not
  // given. The arc is set on the titled index, so the new title is kept.
  const bound =
    arcId === undefined ? titled : setLongChapterPrimaryArc(titled, chapterCardId, arcId);
  // Both steps returned what they were given, so there is nothing to save.
  if (bound === index) throw new UnchangedChapterMetadata();
  // Each step is compared with its own input: `titled` with `index`, `bound` with `titled`.
  // Comparing `bound` with `index` would report the arc when only the title changed.
  const changedFields = [
    ...(titled === index ? [] : ["title"]),
    ...(bound === titled ? [] : ["primaryArcId"]),
  ];
  return { index: bound, changedFields };
}

/** What an agent reads above a character's document, under the keys that its edits use. */
export function longCharacterMetadataLines(
  index: LongWorkspaceIndex,
  { id, document, chapterId }: Extract<LongTarget, { readonly kind: "character" }>,
): string[] {
  const character = findLongObject(index, "character", id);
  if (!character) return [];
  const { name, aliases, group } = character;
  // Without a chapter these two documents stand for the latest state, so a line names the last
  // checkpoint in reading order.
  const isLatestState = !chapterId && (document === "current_state" || document === "history");
  return [
    `name: ${name}`,
    ...(aliases.length > 0 ? [`aliases: ${aliases.join("、")}`] : []),
    `type_id: ${group}`,
    ...(isLatestState ? [`chapter_id: ${checkpointsInReadingOrder(index).at(-1)?.id}`] : []),
  ];
}
