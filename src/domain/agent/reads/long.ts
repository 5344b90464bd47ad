import type { WritingAgentTarget } from "@/domain/agent/targets";
import {
  writingContentTargetId,
  writingReadContentCountLine,
} from "@/domain/agent/tools/content-counts";
import { type LongRecord, longRecord } from "@/domain/novels/index-records/records";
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
export function missingLongDocument(target: WritingAgentTarget): Error {
  return new Error(fileAdvice(target) || "当前长篇持久化版本尚不支持该目标，不能伪造读取结果。");
}

function fileAdvice(target: WritingAgentTarget): string {
  if (target.kind === "chapter" && target.document === "world_reveals") {
    return `本章还没有世界观揭露文件；需要写入时，用 create（kind=continuity_world_reveals，meta.chapter_card_id=${target.id}）新建。`;
  }
  if (target.workspaceType !== "long" || target.kind !== "character") return "";
  return target.chapterId
    ? `本章还没有该人物的连续性文件；需要写入时，用 create（kind=continuity_character，meta.character_id=${target.id}，meta.chapter_card_id=${target.chapterId}，meta.document=${target.document}）新建。`
    : `最新的连续性记录里没有该人物；可用 list（stage=continuity, scope_id=${target.id}）查找更早的章节，再带 chapter_id 读取。`;
}

/** The fields of an index record that are set, under the names by which the model edits them. */
export function longRecordMetadata(
  index: LongWorkspaceIndex,
  target: WritingAgentTarget,
): readonly string[] {
  const fields = metadataFields(index, longRecord(index, target));
  return Object.entries(fields).flatMap(([key, value]) => {
    const text = typeof value === "string" ? value : value?.join("、");
    return text ? [`${key}: ${text}`] : [];
  });
}

function metadataFields({ plot }: LongWorkspaceIndex, record: LongRecord): MetadataFields {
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
    return {
      foreshadowing_id: plot.foreshadowing.find(({ beats }) => beats.includes(record))?.id,
      type: record.type,
      chapter_card_id: record.chapterCardId,
      arc_id: record.arcId,
      volume_id: record.volumeId,
      planned_scope: record.plannedScope,
    };
  }
  if ("volumeId" in record) return { title: record.title, volume_id: record.volumeId };
  return { title: record.title };
}
