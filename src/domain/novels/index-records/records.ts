/*
 * Gives agents one text to read and write for each index object that has no file of its own. The
 * target's kind is checked against `RECORD_KINDS`, the record is fetched by kind and id, and the
 * field holding its text is picked by which properties it has. Writing picks the field the same
 * way and returns a new index.
 */
import type { WritingAgentTarget } from "@/domain/agent/targets";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { formatLongForeshadowingBody, longForeshadowingFields } from "./foreshadowing-body";
import { findLongObject, type LongObjects, withLongObjectValues } from "./objects";

// Some objects of a novel have no file: agents read and edit a text of their index record instead.

const RECORD_KINDS = [
  "volume",
  "arc",
  "event",
  "connection",
  "placement",
  "foreshadow",
  "beat",
] as const;

export type LongRecordKind = (typeof RECORD_KINDS)[number];
export type LongRecord = LongObjects[LongRecordKind];
export type LongRecordTarget = Extract<WritingAgentTarget, { readonly kind: LongRecordKind }>;

export function isLongRecordTarget(target: WritingAgentTarget): target is LongRecordTarget {
  return RECORD_KINDS.some((kind) => kind === target.kind);
}

export function longRecord(index: LongWorkspaceIndex, target: WritingAgentTarget): LongRecord {
  // A foreign kind yields false and a missing object undefined; both end in the same error.
  const record = isLongRecordTarget(target) && findLongObject(index, target.kind, target.id);
  if (!record) throw new Error("索引对象不存在。");
  return record;
}

export function longRecordContent(index: LongWorkspaceIndex, target: WritingAgentTarget): string {
  const record = longRecord(index, target);
  // The tests run in the same order as in `contentValues`. If they differed, a text could be
  // written to one field and read from another.
  if ("note" in record) return record.note;
  if ("writingPrompt" in record) return record.writingPrompt;
  if ("coreQuestion" in record) return formatLongForeshadowingBody(record);
  // A record without a summary reads as an empty text.
  return record.summary ?? "";
}

/** The index in which the record has this text. */
export function setLongRecordContent(
  index: LongWorkspaceIndex,
  target: LongRecordTarget,
  text: string,
): LongWorkspaceIndex {
  // Fetching the record first makes an unknown id throw; the edit alone would return the index
  // unchanged.
  const values = contentValues(longRecord(index, target), text);
  return withLongObjectValues(index, target.kind, target.id, values);
}

function contentValues(record: LongRecord, text: string): Partial<LongRecord> {
  if ("note" in record) return { note: text };
  if ("writingPrompt" in record) return { writingPrompt: text };
  // A foreshadowing thread spreads its text over several fields, so the text is parsed back into
  // them.
  if ("coreQuestion" in record) return longForeshadowingFields(text);
  return { summary: text };
}
