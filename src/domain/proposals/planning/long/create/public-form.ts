/*
 * Turns one create call into a planned index change by looking its kind up in a table. The entry
 * for the kind gives the ID prefix, the planning function and the `meta` fields that may be
 * filled. The prefix and the fields are checked before the planner runs, so planners need only
 * care about fields that are missing or malformed. Nothing is stored here: the result is a
 * `LongChange` built from the given index.
 */
import type { LongCreateInput, LongCreateMeta } from "@/domain/agent/tools/long-vocabulary";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongChange } from "@/domain/proposals/planning/long/change";
import * as documents from "./documents";
import * as records from "./records";
import type { CreateRequest, PublicCreateIntent } from "./request";

interface KindPlanner {
  readonly idPrefix: string;
  readonly plan: (request: CreateRequest) => LongChange;
  /** What `meta` may name beside a title, which also titles the proposal. */
  readonly fields: readonly (keyof LongCreateMeta)[];
}

/**
 * The two continuity kinds add to an existing chapter or character, so they share a prefix with
 * `chapter_card` and `character`. The prefix check therefore can't tell those kinds apart.
 */
const PLANNERS: Readonly<Record<LongCreateInput["kind"], KindPlanner>> = {
  worldbuilding_item: {
    idPrefix: "worlditem",
    plan: documents.createWorldbuildingItem,
    fields: ["category_id"],
  },
  character: {
    idPrefix: "character",
    plan: documents.createCharacter,
    fields: ["name", "aliases", "type_id"],
  },
  story_plot: { idPrefix: "storyplot", plan: documents.createStoryPlot, fields: ["arc_id"] },
  chapter_card: {
    idPrefix: "chapter",
    plan: documents.createChapter,
    fields: ["volume_id", "primary_arc_id"],
  },
  continuity_world_reveals: {
    idPrefix: "chapter",
    plan: documents.createWorldReveals,
    fields: ["chapter_card_id"],
  },
  continuity_character: {
    idPrefix: "character",
    plan: documents.createCharacterContinuity,
    fields: ["character_id", "document", "chapter_card_id"],
  },
  volume: { idPrefix: "volume", plan: records.createVolume, fields: [] },
  arc: { idPrefix: "arc", plan: records.createArc, fields: ["volume_id"] },
  story_event: {
    idPrefix: "event",
    plan: records.createEvent,
    fields: ["time_mode", "time_label", "location", "arc_ids", "character_ids"],
  },
  event_connection: {
    idPrefix: "connection",
    plan: records.createConnection,
    fields: ["source_event_id", "target_event_id", "type"],
  },
  narrative_placement: {
    idPrefix: "placement",
    plan: records.createPlacement,
    fields: ["event_id", "chapter_card_id", "mode", "disclosure"],
  },
  foreshadowing: {
    idPrefix: "foreshadow",
    plan: records.createThread,
    fields: ["planned_span", "truth_event_id"],
  },
  foreshadowing_beat: {
    idPrefix: "beat",
    plan: records.createBeat,
    fields: [
      "foreshadowing_id",
      "type",
      "volume_id",
      "arc_id",
      "event_id",
      "placement_id",
      "chapter_card_id",
      "planned_scope",
    ],
  },
};

/** Plans a create in the form that the novel's tool produces: a kind, its meta and a text. */
export function planLongPublicCreate(
  index: LongWorkspaceIndex,
  { provisionalId: id, title, input, activeChapterId }: PublicCreateIntent,
  time: string,
): LongChange {
  const { kind, meta, content = "" } = input;
  const { idPrefix, plan, fields } = PLANNERS[kind];
  // The underscore is part of the check: an arc needs an ID such as `arc_1`, while `arcade_1` is
  // refused.
  if (!id.startsWith(`${idPrefix}_`)) throw new Error("创建对象 ID 与类型不匹配。");
  assertFieldsApply(kind, meta, ["title", ...fields]);
  return plan({ index, id, title, meta, content, activeChapterId, time });
}

/** A model may fill in every field, so one that says nothing is no mistake. */
function assertFieldsApply(kind: string, meta: LongCreateMeta, fields: readonly string[]): void {
  // Null, an empty string and an empty list count as unfilled, since `length` serves both strings
  // and lists. For an arc, `{ title: "A", location: "", arc_ids: [] }` passes, but `location:
  // "Harbour"` is refused and named in the error.
  const refused = Object.entries(meta).filter(
    ([name, value]) => !fields.includes(name) && value !== null && value.length > 0,
  );
  if (refused.length === 0) return;
  const names = refused.map(([name]) => name).join("、");
  throw new Error(`未新建：${kind} 的 meta 不接受 ${names}，只接受：${fields.join("、")}。`);
}
