/*
 * Plans the creates whose content becomes a field of an index object, such as a summary, a note or
 * a writing prompt. Each planner takes its values from `meta`, adds the object to the index and
 * hands the result to `creation` with the target of the new object. `required` throws on a missing
 * field, so no change is returned for an incomplete request. The object's title comes from `meta`,
 * not from the request's own `title`.
 */
import { parse } from "@/domain/core/schema";
import { LongForeshadowingBeatTypeSchema } from "@/domain/novels/foreshadowing";
import { longForeshadowingFields } from "@/domain/novels/index-records/foreshadowing-body";
import { withLongObject } from "@/domain/novels/index-records/objects";
import { LongEventConnectionTypeSchema } from "@/domain/novels/plot";
import type { LongChange } from "@/domain/proposals/planning/long/change";
import { objectTarget } from "@/domain/proposals/planning/long/targets";
import { addArc, addBeat, addEvent, addPlacement, addVolume, creation } from "./additions";
import { type CreateRequest, required } from "./request";

// The kinds of the create tool whose text lies in the index.

export function createVolume({ index, id, meta, content }: CreateRequest): LongChange {
  const added = addVolume(index, { id, title: required(meta, "title"), summary: content });
  return creation(added, objectTarget("volume", id));
}

export function createArc({ index, id, meta, content }: CreateRequest): LongChange {
  const added = addArc(index, {
    id,
    volumeId: required(meta, "volume_id"),
    title: required(meta, "title"),
    summary: content,
  });
  return creation(added, objectTarget("arc", id));
}

export function createEvent({ index, id, meta, content }: CreateRequest): LongChange {
  // Only the title is demanded. A null or absent field falls back to a neutral value, so an event
  // can be created before its time, place, arcs or characters are settled.
  const added = addEvent(index, {
    id,
    title: required(meta, "title"),
    summary: content,
    timeMode: meta.time_mode ?? "unknown",
    timeLabel: meta.time_label ?? "",
    location: meta.location ?? "",
    arcIds: meta.arc_ids ?? [],
    characterIds: meta.character_ids ?? [],
  });
  return creation(added, objectTarget("event", id));
}

export function createConnection({ index, id, meta, content }: CreateRequest): LongChange {
  // `required` only proves that a type was given; `parse` then holds it to the connection types of
  // the schema.
  const added = withLongObject(index, "connection", {
    id,
    sourceEventId: required(meta, "source_event_id"),
    targetEventId: required(meta, "target_event_id"),
    type: parse(LongEventConnectionTypeSchema, required(meta, "type")),
    note: content,
  });
  return creation(added, objectTarget("connection", id));
}

export function createPlacement({ index, id, meta, content }: CreateRequest): LongChange {
  // A new placement starts as "planned", whatever `meta` says.
  const added = addPlacement(index, {
    id,
    chapterCardId: required(meta, "chapter_card_id"),
    eventId: required(meta, "event_id"),
    mode: required(meta, "mode"),
    disclosure: required(meta, "disclosure"),
    writingPrompt: content,
    status: "planned",
  });
  return creation(added, objectTarget("placement", id));
}

export function createThread({ index, id, meta, content }: CreateRequest): LongChange {
  // The content is split into fields first, so keys that follow the spread win over equal ones
  // from the text. An empty `planned_span` adds no key, whereas a missing `truth_event_id` is
  // stored as an explicit null.
  const added = withLongObject(index, "foreshadow", {
    id,
    title: required(meta, "title"),
    ...longForeshadowingFields(content),
    ...(meta.planned_span && { plannedSpan: meta.planned_span }),
    truthEventId: meta.truth_event_id ?? null,
    status: "planned",
    beats: [],
  });
  return creation(added, objectTarget("foreshadow", id));
}

export function createBeat({ index, id, meta, content }: CreateRequest): LongChange {
  // A beat belongs to a thread, so the thread must already be in this index. With no threads at
  // all the callback never runs, and a missing `foreshadowing_id` is then reported as a missing
  // thread.
  const thread = index.plot.foreshadowing.find(
    (one) => one.id === required(meta, "foreshadowing_id"),
  );
  if (!thread) throw new Error("伏笔线不存在。");
  // The links to a volume, arc, event, placement or chapter are optional and become null when
  // absent.
  const added = addBeat(index, thread, {
    id,
    type: parse(LongForeshadowingBeatTypeSchema, required(meta, "type")),
    volumeId: meta.volume_id ?? null,
    arcId: meta.arc_id ?? null,
    eventId: meta.event_id ?? null,
    placementId: meta.placement_id ?? null,
    chapterCardId: meta.chapter_card_id ?? null,
    plannedScope: meta.planned_scope ?? "",
    note: content,
  });
  return creation(added, objectTarget("beat", id));
}
