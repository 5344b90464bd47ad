import * as v from "valibot";
import { textSchema } from "@/domain/core/field-schemas";
import { validateUniqueValues } from "@/domain/core/lists/distinct";
import { type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";
import {
  LongMarkdownFileReferenceSchema,
  LongShortTextSchema,
  LongTextSchema,
  LongTitleSchema,
  longStoryPlotBodyFileId,
} from "./files/long-files";
import {
  LongArcIdSchema,
  LongChapterCardIdSchema,
  LongCharacterIdSchema,
  LongEventConnectionIdSchema,
  LongLedgerCommitIdSchema,
  LongNarrativePlacementIdSchema,
  LongStoryEventIdSchema,
  LongStoryPlotIdSchema,
  LongVolumeIdSchema,
  positionSchema,
} from "./long-ids";

export const LongVolumeSchema = v.strictObject({
  id: LongVolumeIdSchema,
  title: LongTitleSchema,
  order: positionSchema,
  summary: LongTextSchema,
});
export type LongVolume = RecordOf<typeof LongVolumeSchema>;

/** A plot point of one volume. */
export const LongArcSchema = v.strictObject({
  id: LongArcIdSchema,
  volumeId: LongVolumeIdSchema,
  title: LongTitleSchema,
  order: positionSchema, // within the volume
  summary: v.exactOptional(LongTextSchema),
  outline: LongTextSchema,
});
export type LongArc = RecordOf<typeof LongArcSchema>;

/** The plan of one chapter. Its id also identifies the chapter's files. */
export const LongChapterCardSchema = v.strictObject({
  id: LongChapterCardIdSchema,
  volumeId: LongVolumeIdSchema,
  primaryArcId: v.nullable(LongArcIdSchema),
  title: LongTitleSchema,
  narrativeOrder: positionSchema, // within the volume
});
export type LongChapterCard = RecordOf<typeof LongChapterCardSchema>;

export const LongStoryTimeModeSchema = v.picklist(["exact", "relative", "sequence", "unknown"]);

/** What really happens, whenever and however the reader learns of it. */
export const LongStoryEventSchema = v.pipe(
  v.strictObject({
    id: LongStoryEventIdSchema,
    title: LongTitleSchema,
    summary: LongTextSchema,
    timeMode: LongStoryTimeModeSchema,
    timeLabel: textSchema(0, 1000),
    timeValue: v.exactOptional(textSchema(0, 1000)),
    storyOrder: positionSchema, // in the whole book
    location: textSchema(0, 1000),
    arcIds: v.pipe(v.array(LongArcIdSchema), v.maxLength(1024)),
    characterIds: v.pipe(v.array(LongCharacterIdSchema), v.maxLength(1024)),
  }),
  rules(({ arcIds, characterIds }, addIssue) => {
    validateUniqueValues(arcIds, (i) => ["arcIds", i], "arc reference", addIssue);
    validateUniqueValues(characterIds, (i) => ["characterIds", i], "character reference", addIssue);
  }),
);
export type LongStoryEvent = RecordOf<typeof LongStoryEventSchema>;

/** The chain of scenes that carries out an arc; its text lies in a file. */
export const LongStoryPlotSchema = v.pipe(
  v.strictObject({
    id: LongStoryPlotIdSchema,
    arcId: LongArcIdSchema,
    title: LongTitleSchema,
    order: positionSchema, // within the arc
    file: LongMarkdownFileReferenceSchema,
  }),
  rules(({ id, file }, addIssue) => {
    if (file.id !== longStoryPlotBodyFileId(id)) {
      addIssue(
        ["file", "id"],
        "Story-plot file id must match its stable story-plot id and body role.",
      );
    }
  }),
);

export const LONG_EVENT_CONNECTION_TYPES = [
  "before",
  "same_time",
  "overlaps",
  "causes",
  "enables",
  "conceals",
] as const;
export const LongEventConnectionTypeSchema = v.picklist(LONG_EVENT_CONNECTION_TYPES);
export type LongEventConnectionType = (typeof LONG_EVENT_CONNECTION_TYPES)[number];

export const LONG_EVENT_CONNECTION_LABELS: Record<LongEventConnectionType, string> = {
  before: "先于",
  same_time: "同时",
  overlaps: "时间重叠",
  causes: "导致",
  enables: "促成",
  conceals: "掩盖",
};

export const LongEventConnectionSchema = v.pipe(
  v.strictObject({
    id: LongEventConnectionIdSchema,
    sourceEventId: LongStoryEventIdSchema,
    targetEventId: LongStoryEventIdSchema,
    type: LongEventConnectionTypeSchema,
    note: LongShortTextSchema,
  }),
  rules(({ sourceEventId, targetEventId }, addIssue) => {
    if (sourceEventId === targetEventId) {
      addIssue(["targetEventId"], "Event connections cannot reference the same event twice.");
    }
  }),
);
export type LongEventConnection = RecordOf<typeof LongEventConnectionSchema>;

const LONG_NARRATIVE_MODES = [
  "scene",
  "flashback",
  "retelling",
  "clue",
  "misdirection",
  "reveal",
  "dream",
  "prophecy",
] as const;
export const LongNarrativeModeSchema = v.picklist(LONG_NARRATIVE_MODES);
export type LongNarrativeMode = (typeof LONG_NARRATIVE_MODES)[number];

export const LONG_NARRATIVE_MODE_LABELS: Record<LongNarrativeMode, string> = {
  scene: "场景",
  flashback: "闪回",
  retelling: "转述",
  clue: "线索",
  misdirection: "误导",
  reveal: "揭示",
  dream: "梦境",
  prophecy: "预言",
};

export const LongDisclosureLevelSchema = v.picklist(["hint", "partial", "full", "false"]);
export type LongDisclosureLevel = v.InferOutput<typeof LongDisclosureLevelSchema>;

export const LONG_DISCLOSURE_LEVEL_LABELS: Record<LongDisclosureLevel, string> = {
  hint: "暗示",
  partial: "部分披露",
  full: "完整披露",
  false: "虚假披露",
};

export const LongExecutionStatusSchema = v.picklist(["planned", "written", "committed", "missed"]);
export type LongExecutionStatus = v.InferOutput<typeof LongExecutionStatusSchema>;

export const LONG_EXECUTION_STATUS_LABELS: Record<LongExecutionStatus, string> = {
  planned: "计划中",
  written: "已写入正文",
  committed: "已记录",
  missed: "已遗漏",
};

/** Where and how far one event is told. */
export const LongNarrativePlacementSchema = v.pipe(
  v.strictObject({
    id: LongNarrativePlacementIdSchema,
    eventId: LongStoryEventIdSchema,
    chapterCardId: LongChapterCardIdSchema,
    orderInChapter: positionSchema,
    mode: LongNarrativeModeSchema,
    disclosure: LongDisclosureLevelSchema,
    writingPrompt: LongShortTextSchema,
    status: LongExecutionStatusSchema,
    commitId: v.nullable(LongLedgerCommitIdSchema),
  }),
  rules((placement, addIssue) => validateExecutionCommit(placement, addIssue)),
);
export type LongNarrativePlacement = RecordOf<typeof LongNarrativePlacementSchema>;

/** A record has a commit id exactly when its status is "committed" or "missed". */
export function validateExecutionCommit(
  { status, commitId }: { readonly status: LongExecutionStatus; readonly commitId: string | null },
  addIssue: ReportIssue,
): void {
  const decided = status === "committed" || status === "missed";
  if (decided !== (commitId !== null)) {
    addIssue(
      ["commitId"],
      "Only committed or missed execution records may reference a ledger commit.",
    );
  }
}
