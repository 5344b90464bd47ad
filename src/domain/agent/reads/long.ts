/*
 * Builds the text a model receives when it reads part of a novel, and the error for a document
 * that is missing. longRecordMetadata gives lines in the form that renderLongReadResponse places
 * between the title and the character count. missingLongDocument chooses its advice by the target
 * and by whether the chapter is committed.
 */
import type { WritingAgentTarget } from "@/domain/agent/targets";
import {
  writingContentTargetId,
  writingReadContentCountLine,
} from "@/domain/agent/tools/content-counts";
import { type LongRecord, longRecord } from "@/domain/novels/index-records/records";
import { HOW_TO_RECORD_AGAIN } from "@/domain/novels/ledger/commits";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { bookDocumentBody } from "./book";

type MetadataFields = Readonly<Record<string, string | readonly string[] | null | undefined>>;

/** What a model receives when it reads an object of a novel. */
export function renderLongReadResponse(
  target: WritingAgentTarget,
  title: string,
  content: string,
  metadataLines: readonly string[] = [],
  note: string | null = null,
): string {
  // The same prepared body is counted and printed, so the number agrees with the text below it.
  const body = bookDocumentBody(target, content);
  return [
    `${title}（${writingContentTargetId(target)}）`,
    ...metadataLines,
    writingReadContentCountLine(body),
    ...(note ? [note] : []),
    "",
    body || "（正文为空）",
  ].join("\n");
}

/** Refuses a document that an existing object lacks. A continuity file can still be created. */
export function missingLongDocument(index: LongWorkspaceIndex, target: WritingAgentTarget): Error {
  // An empty string means that there is no special advice for the target, and the general message
  // takes its place.
  const advice = missingFileAdvice(index, target);
  return new Error(advice || "当前长篇持久化版本尚不支持该目标，不能伪造读取结果。");
}

function missingFileAdvice(index: LongWorkspaceIndex, target: WritingAgentTarget): string {
  if (target.kind === "chapter" && target.document === "world_reveals") {
    const create = `create（kind=continuity_world_reveals，meta.chapter_card_id=${target.id}）`;
    return `本章还没有世界观揭露文件；${howToAdd(index, target.id, create)}`;
  }
  if (target.workspaceType !== "long" || target.kind !== "character") return "";
  const { id, document, chapterId } = target;
  // The create call needs a chapter_card_id, so without a chapter the advice is to look for an
  // earlier record instead.
  if (!chapterId) {
    return `最新的连续性记录里没有该人物；可用 list（stage=continuity, scope_id=${id}）查找更早的章节，再带 chapter_id 读取。`;
  }
  const create = `create（kind=continuity_character，meta.character_id=${id}，meta.chapter_card_id=${chapterId}，meta.document=${document}）`;
  return `本章还没有该人物的连续性文件；${howToAdd(index, chapterId, create)}`;
}

function howToAdd({ chapters }: LongWorkspaceIndex, chapterId: string, create: string): string {
  // A committed chapter gets the advice on recording again in place of the create call. A chapter
  // without a file record counts as uncommitted.
  const chapter = chapters.find(({ chapterCardId }) => chapterCardId === chapterId);
  return chapter?.commitId
    ? `本章已写入连续性账本，不能再新建。${HOW_TO_RECORD_AGAIN}`
    : `需要写入时，用 ${create}新建。`;
}

/** The fields of an index record that are set, under the names by which the model edits them. */
export function longRecordMetadata(
  index: LongWorkspaceIndex,
  target: WritingAgentTarget,
): readonly string[] {
  const fields = metadataFields(index, longRecord(index, target));
  // Null, undefined, an empty string and an empty array all end without text and give no line. A
  // list is joined into one value.
  return Object.entries(fields).flatMap(([key, value]) => {
    const text = typeof value === "string" ? value : value?.join("、");
    return text ? [`${key}: ${text}`] : [];
  });
}

function metadataFields({ plot }: LongWorkspaceIndex, record: LongRecord): MetadataFields {
  // A record is recognised by a key that it has, even if the value is null. The order matters: a
  // beat can have volumeId too, so plannedScope is tested first, or a beat would be shown as a
  // record with a title and a volume.
  if ("timeLabel" in record) {
    return {
      title: record.title,
      arc_ids: record.arcIds,
      character_ids: record.characterIds,
      time_label: record.timeLabel,
      location: record.location,
    };
  }
  if ("sourceEventId" in record) {
    return {
      source_event_id: record.sourceEventId,
      target_event_id: record.targetEventId,
      type: record.type,
    };
  }
  if ("writingPrompt" in record) {
    return {
      event_id: record.eventId,
      chapter_card_id: record.chapterCardId,
      mode: record.mode,
      disclosure: record.disclosure,
    };
  }
  if ("coreQuestion" in record) {
    return {
      title: record.title,
      planned_span: record.plannedSpan,
      truth_event_id: record.truthEventId,
    };
  }
  if ("plannedScope" in record) {
    // The thread is found by object identity, so the record must be the very object held in
    // plot.foreshadowing. A copy with the same id would match nothing, and the line would be
    // dropped.
    return {
      foreshadowing_id: plot.foreshadowing.find(({ beats }) => beats.includes(record))?.id,
      type: record.type,
      chapter_card_id: record.chapterCardId,
      arc_id: record.arcId,
      volume_id: record.volumeId,
      planned_scope: record.plannedScope,
    };
  }
  // Records with a volume show it beside their title, as arc_3 does with volume_2; the rest show
  // their title alone.
  if ("volumeId" in record) return { title: record.title, volume_id: record.volumeId };
  return { title: record.title };
}
