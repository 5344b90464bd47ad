import * as v from "valibot";
import { textSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import type { RecordOf } from "@/domain/core/schema";
import { syncConfigSchema } from "./config";
import {
  syncHashSchema,
  syncIdSchema,
  syncKindSchema,
  syncMapSchema,
  syncTimeSchema,
} from "./item";
import { syncIssueSchema } from "./metadata";

const syncProgressSchema = v.strictObject({
  phase: v.picklist([
    "idle",
    "saving",
    "checking",
    "transferring",
    "applying",
    "complete",
    "partial",
    "cancelled",
    "failed",
  ]),
  completed: v.number(),
  total: v.number(),
  title: v.string(),
  /** What the run is doing with which item. */
  item: v.exactOptional(
    v.strictObject({
      step: v.picklist(["reading", "uploading", "downloading"]),
      title: v.string(),
    }),
  ),
  /** Within one item. */
  filesCompleted: v.exactOptional(v.number()),
  filesTotal: v.exactOptional(v.number()),
});
export type SyncProgress = RecordOf<typeof syncProgressSchema>;

export const IDLE_SYNC_PROGRESS: SyncProgress = {
  phase: "idle",
  completed: 0,
  total: 0,
  title: "",
};

export const conversationSyncIssueSchema = v.strictObject({
  /** A work's key, "device:" and a device's id, or "conversations". */
  key: textSchema(0, 1024),
  title: textSchema(0, 512),
  code: v.picklist([
    "conversationsBusy",
    "conversationsChanged",
    "conversationsFailed",
    "conversationsUnreadable",
    "conversationsWorkMissing",
  ]),
});
export type ConversationSyncIssue = RecordOf<typeof conversationSyncIssueSchema>;

const syncConversationStatusSchema = v.strictObject({
  enabledKeys: v.array(v.string()),
  /** For each work, the largest conversation that another device publishes. */
  remoteBooks: syncMapSchema(
    v.string(),
    v.strictObject({ sessions: v.number(), bytes: v.number() }),
  ),
  remoteDevices: v.number(),
  localSessions: syncMapSchema(v.string(), v.number()),
  lastRun: v.nullable(
    v.strictObject({ at: v.string(), uploaded: v.number(), downloaded: v.number() }),
  ),
  issues: v.array(conversationSyncIssueSchema),
});
export type SyncConversationStatus = RecordOf<typeof syncConversationStatusSchema>;

/** All that the sync screen shows. */
export const syncStatusSchema = v.strictObject({
  config: v.nullable(syncConfigSchema),
  credentialSaved: v.boolean(),
  deviceId: v.string(),
  lastSuccessAt: v.nullable(v.string()),
  lastCheckedAt: v.nullable(v.string()),
  firstSyncConfirmed: v.boolean(),
  progress: syncProgressSchema,
  items: v.array(
    v.strictObject({
      key: v.string(),
      title: v.string(),
      kind: syncKindSchema,
      included: v.boolean(),
      /** Changed here since the last sync. */
      dirty: v.boolean(),
      /** Changed on another device. */
      remoteDirty: v.boolean(),
      /** Which side's change is a deletion. Absent when neither is, or both are. */
      deletedOn: v.exactOptional(v.picklist(["local", "remote"])),
    }),
  ),
  issues: v.array(syncIssueSchema),
  devices: v.array(
    v.strictObject({
      id: v.string(),
      name: v.string(),
      updatedAt: v.string(),
      /** It has taken in what this device published last. */
      receivedCurrent: v.boolean(),
    }),
  ),
  history: v.array(
    v.strictObject({
      id: v.string(),
      key: v.string(),
      title: v.string(),
      at: v.string(),
      description: v.string(),
      canRestore: v.boolean(),
    }),
  ),
  conversations: v.exactOptional(syncConversationStatusSchema),
});
export type SyncStatus = RecordOf<typeof syncStatusSchema>;

const movedModelSchema = v.strictObject({
  title: v.string(),
  /** Where its requests would go. */
  address: v.string(),
});
export type MovedModel = RecordOf<typeof movedModelSchema>;

/** What initialising this device from another one would replace, for the author to confirm. */
export const syncInitializationPreviewSchema = v.strictObject({
  token: syncIdSchema,
  deviceId: syncIdSchema,
  deviceName: v.string(),
  remoteUpdatedAt: syncTimeSchema,
  remoteHash: syncHashSchema,
  itemCount: wholeNumberSchema(0),
  fileCount: wholeNumberSchema(0),
  localItemCount: wholeNumberSchema(0),
  /** This device's models that would get another address. Absent when there are none. */
  movedModels: v.exactOptional(v.array(movedModelSchema)),
  expiresAt: syncTimeSchema,
});
export type SyncInitializationPreview = RecordOf<typeof syncInitializationPreviewSchema>;
