/*
 * Applies a metadata edit that uses the same few field names for every kind of object. The names
 * are translated to the fields of the object concerned, values that change nothing are dropped,
 * and the rest are stored in a new index. Refused fields, a missing object, an invalid status and
 * an edit without effect all throw before anything is stored.
 */
import type { AgentEditChange } from "@/domain/agent/tools/intents";
import { parse, type Schema } from "@/domain/core/schema";
import {
  LongForeshadowingBeatTypeSchema,
  LongForeshadowingStatusSchema,
} from "@/domain/novels/foreshadowing";
import { findLongObject, withLongObjectValues } from "@/domain/novels/index-records/objects";
import type { LongMetadataEdit } from "@/domain/novels/index-records/public-meta";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { LongEventConnectionTypeSchema, LongExecutionStatusSchema } from "@/domain/novels/plot";
import type { LongTarget } from "@/domain/proposals/batches/novel-targets";

type MetadataChange = Extract<AgentEditChange, { readonly mode: "metadata" }>;

/** For each kind, the field of its object that a field of the change sets. */
const OBJECT_FIELDS: Readonly<Record<LongTarget["kind"], Readonly<Record<string, string>>>> = {
  worldbuilding: { title: "title", order: "order" },
  worldbuilding_item: { title: "title", order: "order" },
  character: { title: "name", order: "order" },
  volume: { title: "title", order: "order", summary: "summary" },
  arc: { title: "title", order: "order", summary: "summary" },
  story_plot: { title: "title", order: "order" },
  chapter: { title: "title", order: "narrativeOrder" },
  event: { title: "title", order: "storyOrder", summary: "summary" },
  connection: { summary: "note", status: "type" },
  placement: { order: "orderInChapter", summary: "writingPrompt", status: "status" },
  foreshadow: { title: "title", status: "status" },
  beat: { order: "order", summary: "note", status: "type" },
  character_overview: {},
  book_line: {},
};

/**
 * Covers exactly the kinds that accept `status` in the table above. For connections and beats that
 * field sets the `type`, hence the type schemas.
 */
const STATUS_SCHEMAS: Partial<Record<LongTarget["kind"], Schema<string>>> = {
  connection: LongEventConnectionTypeSchema,
  placement: LongExecutionStatusSchema,
  foreshadow: LongForeshadowingStatusSchema,
  beat: LongForeshadowingBeatTypeSchema,
};

/** Applies a change in the general "metadata" form, and reports the fields that really changed. */
export function applyLongMetadata(
  index: LongWorkspaceIndex,
  { kind, id }: LongTarget,
  { mode: _, ...requested }: MetadataChange,
): LongMetadataEdit {
  const fields = OBJECT_FIELDS[kind];
  const refused = Object.keys(requested).filter((name) => !(name in fields));
  if (refused.length > 0) throw new Error(`${kind} 不支持元数据字段：${refused.join("、")}。`);

  // The two root documents have no object to look up. As they accept no fields, only an empty
  // request for them gets this far.
  const hasMetadata = kind !== "character_overview" && kind !== "book_line";
  const object: Readonly<Record<string, unknown>> | undefined = hasMetadata
    ? findLongObject(index, kind, id)
    : undefined;
  if (!hasMetadata || !object) throw new Error("元数据目标不存在或不支持修改。");
  // Runs before unchanged values are dropped, so even repeating the current status is checked.
  if (requested.status !== undefined) assertStatus(kind, object.commitId, requested.status);

  // An arc that is stored without a summary gains none this way.
  const changes = Object.entries(requested)
    .map(([name, value]) => ({ name, field: fields[name] ?? name, value }))
    .filter(({ field, value }) => field in object && object[field] !== value);
  if (changes.length === 0) throw new Error("元数据修改没有产生任何真实变化。");
  // The object's own field names are stored, but the requested names are reported. For a chapter
  // titled "A" at position 2, `{ title: "A", order: 3 }` stores `{ narrativeOrder: 3 }` and
  // reports `["order"]`.
  const values = Object.fromEntries(changes.map(({ field, value }) => [field, value]));
  return {
    index: withLongObjectValues(index, kind, id, values),
    changedFields: changes.map(({ name }) => name),
  };
}

function assertStatus(kind: LongTarget["kind"], commitId: unknown, status: string): void {
  const schema = STATUS_SCHEMAS[kind];
  if (schema) parse(schema, status);
  // A placement that carries a commit accepts no status at all, and one without a commit can't be
  // given "committed" or "missed" by hand. Its order and writing prompt don't pass through this
  // check.
  if (
    kind === "placement" &&
    (commitId !== null || status === "committed" || status === "missed")
  ) {
    throw new Error("已记账状态由连续性提交维护，不能通过元数据修改。");
  }
}
