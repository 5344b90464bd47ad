/*
 * Describes the shape of a version 2 index by extending the version 1 records: the plot gains
 * events with their links, placements and foreshadowing, and a ledger commit covers a list of
 * chapters. The schemas judge what can be seen within one record, such as an event linked to
 * itself. Whether an id names an existing record is left to the rules that run on the whole index.
 * The exported types are derived from the schemas, so a changed field shows up in the rules and
 * the migration when they are type-checked.
 */
import * as v from "valibot";
import { workspaceTitleSchema } from "@/domain/core/field-schemas";
import { areDistinct } from "@/domain/core/lists/distinct";
import { type RecordOf, rules } from "@/domain/core/schema";
import { prefixedWorkspaceIdSchema } from "@/domain/core/workspace-ids";
import {
  commitEntries,
  firstIndexSchema,
  listOf,
  longLedgerIndexSchema,
  longPlotIndexSchema,
  markdownFileSchema,
  orderSchema,
  proseSchema,
} from "./version-1-records";

/** What version 2 added to the first format: events, foreshadowing, and commits of many chapters. */
const longStoryEventV2Schema = v.strictObject({
  id: prefixedWorkspaceIdSchema("event"),
  storyPlotId: prefixedWorkspaceIdSchema("storyplot"),
  title: workspaceTitleSchema,
  order: orderSchema,
  summary: proseSchema,
  file: markdownFileSchema,
});

const longEventConnectionV2Schema = v.pipe(
  v.strictObject({
    id: prefixedWorkspaceIdSchema("connection"),
    fromEventId: prefixedWorkspaceIdSchema("event"),
    toEventId: prefixedWorkspaceIdSchema("event"),
    kind: v.picklist(["causal", "temporal", "reveal", "parallel", "contrast"]),
    order: orderSchema,
    summary: proseSchema,
  }),
  rules(({ fromEventId, toEventId }, addIssue) => {
    // Only a direct loop is refused: event_1 to event_1 fails, while a second connection leading
    // back from event_2 to event_1 is not looked at here.
    if (fromEventId === toEventId) {
      addIssue(["toEventId"], "An event cannot connect to itself.");
    }
  }),
);
export type OldConnection = RecordOf<typeof longEventConnectionV2Schema>;

/**
 * Ties an event to a chapter card. A foreshadow beat that names only an event reaches its chapters
 * through these records.
 */
const longNarrativePlacementV2Schema = v.strictObject({
  id: prefixedWorkspaceIdSchema("placement"),
  eventId: prefixedWorkspaceIdSchema("event"),
  chapterCardId: prefixedWorkspaceIdSchema("chapter"),
  order: orderSchema,
  purpose: proseSchema,
  status: v.picklist(["planned", "landed"]),
});
export type OldPlacement = RecordOf<typeof longNarrativePlacementV2Schema>;

const longForeshadowLineV2Schema = v.strictObject({
  id: prefixedWorkspaceIdSchema("foreshadow"),
  title: workspaceTitleSchema,
  order: orderSchema,
  status: v.picklist(["open", "resolved", "abandoned"]),
  overview: markdownFileSchema,
});

const longForeshadowBeatV2Schema = v.pipe(
  v.strictObject({
    id: prefixedWorkspaceIdSchema("beat"),
    foreshadowId: prefixedWorkspaceIdSchema("foreshadow"),
    eventId: v.nullable(prefixedWorkspaceIdSchema("event")),
    chapterCardId: v.nullable(prefixedWorkspaceIdSchema("chapter")),
    kind: v.picklist(["plant", "reinforce", "misdirect", "payoff"]),
    order: orderSchema,
    summary: proseSchema,
  }),
  rules(({ eventId, chapterCardId }, addIssue) => {
    // Either reference may be null, but not both, since such a beat could touch no commit. The
    // empty path puts the issue on the beat itself, as neither field alone is at fault.
    if (eventId === null && chapterCardId === null) {
      addIssue([], "A foreshadow beat needs an event or chapter.");
    }
  }),
);
export type OldBeat = RecordOf<typeof longForeshadowBeatV2Schema>;

/**
 * The version 1 plot fields come first, then the five lists that version 2 adds. A migrated index
 * gets these lists empty.
 */
const longPlotIndexV2Schema = v.strictObject({
  ...longPlotIndexSchema.entries,
  events: listOf(longStoryEventV2Schema),
  connections: listOf(longEventConnectionV2Schema),
  placements: listOf(longNarrativePlacementV2Schema),
  foreshadows: listOf(longForeshadowLineV2Schema),
  foreshadowBeats: listOf(longForeshadowBeatV2Schema),
});

const longLedgerBatchCommitReferenceV2Schema = v.pipe(
  v.strictObject({
    ...commitEntries,
    batchId: prefixedWorkspaceIdSchema("batch"),
    chapterCardIds: v.pipe(listOf(prefixedWorkspaceIdSchema("chapter"), 1000), v.minLength(1)),
    checkpointChapterId: prefixedWorkspaceIdSchema("chapter"),
    verifiedForeshadowBeatIds: listOf(prefixedWorkspaceIdSchema("beat")),
  }),
  rules(({ chapterCardIds, checkpointChapterId, verifiedForeshadowBeatIds }, addIssue) => {
    if (!areDistinct(chapterCardIds)) addIssue(["chapterCardIds"], "Duplicate chapter id.");
    // The order of the list matters: for chapter_1, chapter_2 the checkpoint has to be chapter_2.
    // The ledger's committed-through chapter is later compared with this field.
    if (chapterCardIds.at(-1) !== checkpointChapterId) {
      addIssue(["checkpointChapterId"], "Checkpoint must be last.");
    }
    if (!areDistinct(verifiedForeshadowBeatIds)) {
      addIssue(["verifiedForeshadowBeatIds"], "Duplicate beat id.");
    }
  }),
);
export type OldCommit = RecordOf<typeof longLedgerBatchCommitReferenceV2Schema>;

/** The fields of a version 2 index, without the cross-record rules. */
export const secondIndexSchema = v.strictObject({
  ...firstIndexSchema.entries,
  schemaVersion: v.literal(2),
  plot: longPlotIndexV2Schema,
  ledger: v.strictObject({
    ...longLedgerIndexSchema.entries,
    commits: listOf(longLedgerBatchCommitReferenceV2Schema),
  }),
});
export type SecondIndex = RecordOf<typeof secondIndexSchema>;
