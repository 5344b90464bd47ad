/*
 * Renders the plot stage as lines, from the whole book down to one foreshadowing thread.
 * plotScopeLines finds which container the id names and hands it to one renderer. The renderers
 * gather arcs, cards, events and placements by filtering the plot's flat arrays on id references,
 * while a thread holds its beats directly. They return a header, counted groups and a closing
 * hint, and leave the index unchanged.
 */
import { LONG_BOOK_LINE_ID, longEntityKindForId } from "@/domain/agent/entity-kinds";
import { byId } from "@/domain/core/lists/by-id";
import { grouped } from "@/domain/core/lists/grouped";
import { inOrder } from "@/domain/core/lists/in-order";
import { beatChapters } from "@/domain/novels/beat-chapters";
import {
  LONG_FORESHADOWING_BEAT_TYPE_LABELS,
  LONG_FORESHADOWING_STATUS_LABELS,
  type LongForeshadowing,
} from "@/domain/novels/foreshadowing";
import type { LongPlot, LongWorkspaceIndex } from "@/domain/novels/long-index";
import {
  LONG_DISCLOSURE_LEVEL_LABELS,
  LONG_EVENT_CONNECTION_LABELS,
  LONG_EXECUTION_STATUS_LABELS,
  LONG_NARRATIVE_MODE_LABELS,
  type LongArc,
  type LongChapterCard,
  type LongStoryEvent,
  type LongVolume,
} from "@/domain/novels/plot";
import { beatsWhere, beatText, beatVolumeIds, chapterBeatLines } from "./beats";
import { cardsWhere, cardText } from "./chapters";
import {
  groupLines,
  itemText,
  listScopeHeader,
  nextReadLine,
  nextStepLine,
  sortedThenById,
  type Titled,
} from "./lines";
import { homeStage, leafScope, unlistedScope } from "./refusals";

/**
 * Kinds that can be read but not expanded. The element type includes undefined so that the result
 * of longEntityKindForId can be passed to has without a check first.
 */
const LEAF_KINDS: ReadonlySet<string | undefined> = new Set([
  "story_plot",
  "event_connection",
  "narrative_placement",
  "foreshadowing_beat",
]);

export function plotScopeLines(index: LongWorkspaceIndex, scopeId: string): readonly string[] {
  const { plot } = index;
  // The book line is a constant id whose title is written out in bookLineLines rather than read
  // from a record, so it is handled before the lookups.
  if (scopeId === LONG_BOOK_LINE_ID) return bookLineLines(plot);
  const volume = byId(plot.volumes).get(scopeId);
  if (volume) return volumeLines(index, volume);
  const arc = byId(plot.arcs).get(scopeId);
  if (arc) return arcLines(index, arc);
  const card = byId(plot.chapterCards).get(scopeId);
  if (card) return chapterLines(plot, card);
  const event = byId(plot.storyEvents).get(scopeId);
  if (event) return eventLines(plot, event);
  const thread = byId(plot.foreshadowing).get(scopeId);
  if (thread) return threadLines(plot, thread);
  // The kind comes from the id alone, so storyplot_9 gets the advice to read it whether or not
  // such a record exists. arc_9 is of a plot kind that can be listed, so it is reported as not
  // found.
  throw LEAF_KINDS.has(longEntityKindForId(scopeId))
    ? leafScope(scopeId, `read(id=${scopeId})`)
    : unlistedScope(scopeId, (kind) => homeStage(kind) === "plot");
}

function bookLineLines(plot: LongPlot): readonly string[] {
  // The book line is itself an item here: its dash adds one to the item count, though neither
  // group's number includes it.
  return [
    listScopeHeader("plot", { id: LONG_BOOK_LINE_ID, title: "全书故事线" }),
    "- book_line 全书故事线（可读取正文）",
    ...groupLines("个故事事件", sortedThenById(plot.storyEvents, "storyOrder"), eventText),
    ...groupLines("条伏笔线", plot.foreshadowing, (thread) =>
      itemText(thread, [
        LONG_FORESHADOWING_STATUS_LABELS[thread.status],
        thread.plannedSpan && `跨度：${thread.plannedSpan}`,
        `触点：${thread.beats.length}`,
      ]),
    ),
    `关系摘要：事件连接 ${plot.eventConnections.length} 条，叙事落点 ${plot.narrativePlacements.length} 个。`,
    nextReadLine(
      "read(id=book_line)，或继续 list(stage=plot, scope_id=<event_id|foreshadowing_id>)",
    ),
  ];
}

function volumeLines(index: LongWorkspaceIndex, volume: LongVolume): readonly string[] {
  const { plot } = index;
  const arcs = inOrder(plot.arcs.filter(({ volumeId }) => volumeId === volume.id));
  const cards = cardsWhere(index, ({ volumeId }) => volumeId === volume.id);
  // An arc without an entry in these maps counts as 0. The cards are already limited to this
  // volume, so a card elsewhere that names the arc is not counted here, while arcLines would list
  // it.
  const storyPlotsByArc = grouped(plot.storyPlots, ({ arcId }) => arcId);
  const cardsByArc = grouped(cards, ({ primaryArcId }) => primaryArcId);
  // A thread counts once however many of its beats reach the volume, be it directly or through an
  // arc, an event's arcs or a chapter.
  const threads = plot.foreshadowing.filter(({ beats }) =>
    beats.some((beat) => beatVolumeIds(plot, beat).includes(volume.id)),
  );
  return [
    listScopeHeader("plot", volume),
    ...groupLines("个剧情点", arcs, (arc) =>
      itemText(arc, [
        `故事情节：${storyPlotsByArc.get(arc.id)?.length ?? 0}`,
        `主线章卡：${cardsByArc.get(arc.id)?.length ?? 0}`,
      ]),
    ),
    ...groupLines("张章卡", cards, (card) => cardText(index, card)),
    `关系摘要：相关故事事件 ${relatedEvents(plot, arcs, cards).length} 个，相关伏笔线 ${threads.length} 条。`,
    nextStepLine(
      "剧情点和章卡可继续使用 list(stage=plot, scope_id=<arc_id|chapter_id>) 展开；故事情节是叶子对象，只能 read，不要 list",
    ),
  ];
}

/** The events that belong to one of the arcs, or are told in one of the chapters. */
function relatedEvents(
  plot: LongPlot,
  arcs: readonly LongArc[],
  cards: readonly LongChapterCard[],
): readonly LongStoryEvent[] {
  const [arcById, cardById] = [byId(arcs), byId(cards)];
  const placed = plot.narrativePlacements.filter(({ chapterCardId }) =>
    cardById.has(chapterCardId),
  );
  const placedIds = new Set(placed.map(({ eventId }) => eventId));
  // Filtering the events, rather than collecting them from both sides, counts an event once even
  // when it is both told in a chapter and tied to an arc.
  return plot.storyEvents.filter(
    ({ id, arcIds }) => placedIds.has(id) || arcIds.some((arcId) => arcById.has(arcId)),
  );
}

/**
 * For arc_1 in the tests, one story plot, three main chapter cards and three events give the item
 * count of 7.
 */
function arcLines(index: LongWorkspaceIndex, arc: LongArc): readonly string[] {
  const storyPlots = inOrder(index.plot.storyPlots.filter(({ arcId }) => arcId === arc.id));
  const cards = cardsWhere(index, ({ primaryArcId }) => primaryArcId === arc.id);
  const events = index.plot.storyEvents
    .filter(({ arcIds }) => arcIds.includes(arc.id))
    .toSorted((a, b) => a.storyOrder - b.storyOrder);
  return [
    listScopeHeader("plot", arc),
    ...groupLines("条故事情节", storyPlots, itemText),
    ...groupLines("张主线章卡", cards, itemText),
    ...groupLines("个故事事件", events, eventText),
    nextStepLine(
      "剧情点概要使用 read(id=<arc_id>) 读取，不要把概要写成故事情节；故事情节（storyplot_*）是叶子对象，使用 read(id=<storyplot_id>) 读取；章卡或事件可继续使用 list(stage=plot, scope_id=<chapter_id|event_id>) 展开",
    ),
  ];
}

function chapterLines(plot: LongPlot, card: LongChapterCard): readonly string[] {
  const placements = plot.narrativePlacements
    .filter(({ chapterCardId }) => chapterCardId === card.id)
    .toSorted((a, b) => a.orderInChapter - b.orderInChapter);
  // A placement is shown under a borrowed title: here that of its event, in eventLines that of its
  // chapter.
  return [
    listScopeHeader("plot", card),
    `定位：分卷 ${card.volumeId}；主剧情点 ${card.primaryArcId ?? "未关联"}。`,
    ...groupLines("个叙事落点", placements, (placement) =>
      itemText({ id: placement.id, title: titleIn(plot.storyEvents, placement.eventId) }, [
        `顺序：${placement.orderInChapter}`,
        LONG_NARRATIVE_MODE_LABELS[placement.mode],
        LONG_DISCLOSURE_LEVEL_LABELS[placement.disclosure],
        LONG_EXECUTION_STATUS_LABELS[placement.status],
      ]),
    ),
    ...chapterBeatLines(plot, card.id, "个伏笔触点"),
    nextReadLine(`read(id=${card.id}, document=card)`),
  ];
}

function eventLines(plot: LongPlot, event: LongStoryEvent): readonly string[] {
  const connections = plot.eventConnections.filter(
    ({ sourceEventId, targetEventId }) => sourceEventId === event.id || targetEventId === event.id,
  );
  const placements = plot.narrativePlacements.filter(({ eventId }) => eventId === event.id);
  // A beat belongs to the event if it names the event or one of its placements. A single filter
  // keeps a beat that does both from appearing twice.
  const beats = beatsWhere(
    plot,
    ({ eventId, placementId }) => eventId === event.id || byId(placements).has(placementId ?? ""),
  );
  return [
    listScopeHeader("plot", event),
    eventText(event),
    ...groupLines("条事件连接", connections, ({ id, sourceEventId, targetEventId, type }) => {
      // Direction is seen from the listed event: connection_1 runs from event_1 to event_5, so
      // under event_5 it is incoming, yet the ends are still printed source first. A connection
      // from an event to itself shows as outgoing.
      const direction = sourceEventId === event.id ? "出边" : "入边";
      const ends = [sourceEventId, targetEventId].map((end) => titleIn(plot.storyEvents, end));
      return `${id} ${direction}：${ends.join(" → ")}（${LONG_EVENT_CONNECTION_LABELS[type]}）`;
    }),
    ...groupLines("个叙事落点", placements, ({ id, chapterCardId, status }) =>
      itemText({ id, title: titleIn(plot.chapterCards, chapterCardId) }, [
        `章卡：${chapterCardId}`,
        LONG_EXECUTION_STATUS_LABELS[status],
      ]),
    ),
    ...groupLines("个伏笔触点", beats, beatText),
    nextReadLine(`read(id=${event.id})`),
  ];
}

function threadLines(plot: LongPlot, thread: LongForeshadowing): readonly string[] {
  // The chapter of a beat is worked out by this lookup, whereas its volume, arc, event and
  // placement are printed from the beat's own fields and left out when unset.
  const chapterOf = beatChapters(plot);
  const span = thread.plannedSpan ? `；计划跨度：${thread.plannedSpan}` : "";
  return [
    listScopeHeader("plot", thread),
    `状态：${LONG_FORESHADOWING_STATUS_LABELS[thread.status]}${span}。`,
    ...groupLines("个伏笔触点", inOrder(thread.beats), (beat) =>
      itemText({ id: beat.id, title: LONG_FORESHADOWING_BEAT_TYPE_LABELS[beat.type] }, [
        LONG_EXECUTION_STATUS_LABELS[beat.status],
        labelled("卷", beat.volumeId),
        labelled("剧情点", beat.arcId),
        labelled("事件", beat.eventId),
        labelled("落点", beat.placementId),
        labelled("章卡", chapterOf(beat)),
        labelled("计划范围", beat.plannedScope),
      ]),
    ),
    nextReadLine(`read(id=${thread.id})`),
  ];
}

function eventText(event: LongStoryEvent): string {
  // An empty id list joins to an empty string, which labelled turns into null, so itemText leaves
  // the fact out.
  return itemText(event, [
    labelled("时间", event.timeLabel),
    labelled("地点", event.location),
    labelled("剧情点", event.arcIds.join("、")),
    labelled("人物", event.characterIds.join("、")),
  ]);
}

function labelled(label: string, value: string | null | undefined): string | null {
  return value ? `${label}：${value}` : null;
}

/**
 * Falls back to the id, so a reference to a missing record still gives a usable line.
 */
function titleIn(records: readonly Titled[], id: string): string {
  return byId(records).get(id)?.title ?? id;
}
