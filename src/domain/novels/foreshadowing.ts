import * as v from "valibot";
import { textSchema } from "@/domain/core/field-schemas";
import { type RecordOf, rules } from "@/domain/core/schema";
import { LongShortTextSchema, LongTextSchema, LongTitleSchema } from "./files/long-files";
import {
  LongArcIdSchema,
  LongChapterCardIdSchema,
  LongForeshadowingBeatIdSchema,
  LongForeshadowingIdSchema,
  LongLedgerCommitIdSchema,
  LongNarrativePlacementIdSchema,
  LongStoryEventIdSchema,
  LongVolumeIdSchema,
  positionSchema,
} from "./long-ids";
import { LongExecutionStatusSchema, validateExecutionCommit } from "./plot";

const LONG_FORESHADOWING_SPANS = ["local", "within_volume", "cross_volume"] as const;
export const LongForeshadowingSpanSchema = v.picklist(LONG_FORESHADOWING_SPANS);

export const LONG_FORESHADOWING_BEAT_TYPES = [
  "source",
  "plant",
  "reinforce",
  "misdirect",
  "partial_reveal",
  "reveal",
  "payoff",
  "aftermath",
] as const;
export const LongForeshadowingBeatTypeSchema = v.picklist(LONG_FORESHADOWING_BEAT_TYPES);
export type LongForeshadowingBeatType = (typeof LONG_FORESHADOWING_BEAT_TYPES)[number];

export const LONG_FORESHADOWING_BEAT_TYPE_LABELS: Record<LongForeshadowingBeatType, string> = {
  source: "来源",
  plant: "埋设",
  reinforce: "强化",
  misdirect: "误导",
  partial_reveal: "部分揭示",
  reveal: "揭示",
  payoff: "回收",
  aftermath: "余波",
};

export const LongForeshadowingStatusSchema = v.picklist([
  "planned",
  "open",
  "progressing",
  "resolved",
  "abandoned",
]);
export type LongForeshadowingStatus = v.InferOutput<typeof LongForeshadowingStatusSchema>;

export const LONG_FORESHADOWING_STATUS_LABELS: Record<LongForeshadowingStatus, string> = {
  planned: "计划中",
  open: "已埋设",
  progressing: "推进中",
  resolved: "已回收",
  abandoned: "已放弃",
};

/** One touch of a thread in the text: first planned loosely, later bound to a chapter. */
const LongForeshadowingBeatSchema = v.pipe(
  v.strictObject({
    id: LongForeshadowingBeatIdSchema,
    type: LongForeshadowingBeatTypeSchema,
    order: positionSchema,
    volumeId: v.exactOptional(v.nullable(LongVolumeIdSchema)),
    arcId: v.exactOptional(v.nullable(LongArcIdSchema)),
    eventId: v.nullable(LongStoryEventIdSchema),
    placementId: v.nullable(LongNarrativePlacementIdSchema),
    chapterCardId: v.nullable(LongChapterCardIdSchema),
    plannedScope: textSchema(0, 1000),
    note: LongShortTextSchema,
    status: LongExecutionStatusSchema,
    commitId: v.nullable(LongLedgerCommitIdSchema),
  }),
  rules((beat, addIssue) => {
    validateExecutionCommit(beat, addIssue);
    const toldIn = beat.chapterCardId ?? beat.placementId;
    if (beat.commitId !== null && toldIn === null) {
      addIssue(
        ["chapterCardId"],
        "A finalized foreshadowing beat must resolve to a concrete chapter.",
      );
    }
    const anchor = toldIn ?? beat.eventId ?? beat.volumeId ?? beat.arcId ?? null;
    if (anchor === null && beat.plannedScope.trim() === "") {
      addIssue(
        ["plannedScope"],
        "A foreshadowing beat must reference a planning/execution anchor or a planned scope.",
      );
    }
  }),
);
export type LongForeshadowingBeat = RecordOf<typeof LongForeshadowingBeatSchema>;

/** What the book hides first and discloses later. */
export const LongForeshadowingSchema = v.strictObject({
  id: LongForeshadowingIdSchema,
  title: LongTitleSchema,
  coreQuestion: LongTextSchema,
  hiddenTruth: v.exactOptional(LongTextSchema),
  plannedSpan: v.exactOptional(LongForeshadowingSpanSchema),
  truthEventId: v.nullable(LongStoryEventIdSchema),
  expectedReaderEffect: LongTextSchema,
  status: LongForeshadowingStatusSchema,
  beats: v.pipe(v.array(LongForeshadowingBeatSchema), v.maxLength(10_000)),
});
export type LongForeshadowing = RecordOf<typeof LongForeshadowingSchema>;

/** The first row with a committed beat of one of its types gives the status of a thread. */
const STATUS_BY_BEAT_TYPES: readonly (readonly [
  LongForeshadowingStatus,
  readonly LongForeshadowingBeatType[],
])[] = [
  ["resolved", ["reveal", "payoff"]],
  ["progressing", ["reinforce", "misdirect", "partial_reveal"]],
  ["open", ["plant"]],
];

/** The status of a thread with these beats. The author alone takes up an abandoned one. */
export function longForeshadowingStatusWith(
  { status }: Pick<LongForeshadowing, "status">,
  beats: readonly Pick<LongForeshadowingBeat, "type" | "status">[],
): LongForeshadowingStatus {
  return status === "abandoned" ? status : deriveLongForeshadowingStatusFromCommittedBeats(beats);
}

export function deriveLongForeshadowingStatusFromCommittedBeats(
  beats: readonly Pick<LongForeshadowingBeat, "type" | "status">[],
): LongForeshadowingStatus {
  const told = new Set(beats.filter(({ status }) => status === "committed").map((b) => b.type));
  const reached = STATUS_BY_BEAT_TYPES.find(([, types]) => types.some((type) => told.has(type)));
  return reached?.[0] ?? "planned";
}
