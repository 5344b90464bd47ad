import * as v from "valibot";
import type { RecordOf } from "@/domain/core/schema";
import { memoizedSchema } from "@/domain/core/schema-fast-path";
import { syncClockSchema } from "./clock";
import { syncConfigSchema } from "./config";
import { syncIdSchema, syncItemSchema, syncMapSchema, syncTimeSchema } from "./item";
import { syncCommitSchema, syncDeviceCommitSchema, syncRevisionSchema } from "./remote-records";

const itemOrDeletionSchema = v.nullable(syncItemSchema);

/**
 * The last state of an item on which this device and the storage agreed. Each text of `item` is
 * exactly the one that `revision` refers to under the same path, so its hash is known.
 */
const syncBaselineSchema = memoizedSchema(
  v.strictObject({ revision: syncRevisionSchema, item: itemOrDeletionSchema }),
);
export type SyncBaseline = RecordOf<typeof syncBaselineSchema>;

/** An earlier version that the author can restore, unless it is a deletion. */
const syncHistorySchema = v.strictObject({
  id: syncIdSchema,
  key: v.string(),
  title: v.string(),
  at: syncTimeSchema,
  description: v.string(),
  item: itemOrDeletionSchema,
  /** It may hold text that is nowhere else, so it stays until all of that has been published. */
  isOnlyCopy: v.exactOptional(v.boolean()),
});
export type SyncHistoryEntry = RecordOf<typeof syncHistorySchema>;

/** The key and token of the issue that asks the author to confirm the first sync. */
export const FIRST_SYNC_KEY = "__first__";

/** A problem with one item that sync leaves to the author. */
export const syncIssueSchema = v.strictObject({
  key: v.string(),
  title: v.string(),
  /** Identifies the exact situation, so that an answer applies to no other. May be empty. */
  token: v.string(),
  reason: v.picklist(["conflict", "delete", "unsupported", "busy", "failed", "first-sync"]),
  message: v.string(),
  paths: v.array(v.string()),
  local: itemOrDeletionSchema,
  /** The common ancestor of the merge. */
  base: v.exactOptional(itemOrDeletionSchema),
  versions: v.array(
    v.strictObject({ deviceName: v.string(), item: itemOrDeletionSchema, clock: syncClockSchema }),
  ),
});
export type SyncIssue = RecordOf<typeof syncIssueSchema>;

/** Whether the author settles the issue by taking one side. The others have advice instead. */
export function asksForSide({ reason }: Pick<SyncIssue, "reason">): boolean {
  return reason === "conflict" || reason === "delete";
}

/** An issue without a token; what isn't given is empty. */
export function syncIssue(
  fields: Pick<SyncIssue, "key" | "title" | "reason" | "message"> & Partial<SyncIssue>,
): SyncIssue {
  return { token: "", paths: [], local: null, versions: [], ...fields };
}

/** This device's whole sync state. */
export const syncMetadataSchema = v.strictObject({
  schemaVersion: v.literal(1),
  deviceId: syncIdSchema,
  config: v.nullable(syncConfigSchema),
  baselines: syncMapSchema(v.string(), syncBaselineSchema),
  /** Earlier baselines, oldest first, for merging with a device that synced at the same time. */
  ancestors: v.optional(syncMapSchema(v.string(), v.array(syncBaselineSchema)), () => ({})),
  published: v.nullable(syncCommitSchema),
  /** Newest first. */
  history: v.array(syncHistorySchema),
  lastSuccessAt: v.nullable(syncTimeSchema),
  firstSyncConfirmed: v.boolean(),
  lastCheckedAt: v.optional(v.nullable(syncTimeSchema), null),
  /** As last read, this device included. */
  devices: v.optional(v.array(syncDeviceCommitSchema), () => []),
  pendingIssues: v.optional(v.array(syncIssueSchema), () => []),
});
export type SyncMetadata = RecordOf<typeof syncMetadataSchema>;

/** The part of the metadata that belongs to one space, before anything was synced with it. */
export const UNSYNCED_STATE = {
  baselines: {},
  ancestors: {},
  published: null,
  lastSuccessAt: null,
  firstSyncConfirmed: false,
  lastCheckedAt: null,
  devices: [],
  pendingIssues: [],
} as const satisfies Partial<SyncMetadata>;

export function newSyncMetadata(deviceId: string): SyncMetadata {
  return { schemaVersion: 1, deviceId, config: null, history: [], ...UNSYNCED_STATE };
}
