import { writingContentTargetId, writingReadContentCountLine } from "@/domain/agent/content-counts";
import type { WritingAgentTarget } from "@/domain/agent/targets";
import { type LongRecord, longRecord } from "@/domain/novels/index-records/records";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";

type MetadataFields = Readonly<Record<string, string | readonly string[] | null | undefined>>;

/** What a model receives when it reads an object of a novel. */
export function renderLongReadResponse(
  target: WritingAgentTarget,
  title: string,
  content: string,
  metadataLines: readonly string[] = [],
  note: string | null = null,
): string {
  return [
    `${title}（${writingContentTargetId(target)}）`,
    ...metadataLines,
    writingReadContentCountLine(content),
    ...(note ? [note] : []),
    "",
    content || "（正文为空）",
  ].join("\n");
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
