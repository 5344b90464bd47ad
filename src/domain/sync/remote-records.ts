// The records in the remote folder. The desktop edition reads and writes the same ones.
import * as v from "valibot";
import { DIGEST_PATTERN, textSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import { isRecord } from "@/domain/core/is-record";
import type { RecordOf } from "@/domain/core/schema";
import { memoizedSchema } from "@/domain/core/schema-fast-path";
import { syncClockSchema } from "./clock";
import {
  syncFilesSchema,
  syncHashSchema,
  syncIdSchema,
  syncKindSchema,
  syncMapSchema,
  syncTimeSchema,
} from "./item";

/** A text's hash, and the hash of the pack that holds it. */
export const syncFileRefSchema = v.strictObject({ hash: syncHashSchema, pack: syncHashSchema });
export type SyncFileRef = RecordOf<typeof syncFileRefSchema>;

function isFileRef(value: unknown): boolean {
  return (
    isRecord(value) && Object.keys(value).length === 2 && isHash(value.hash) && isHash(value.pack)
  );
}

function isHash(value: unknown): boolean {
  return typeof value === "string" && DIGEST_PATTERN.test(value);
}

/** One item's state as one device published it. */
export const syncRevisionSchema = memoizedSchema(
  v.strictObject({
    kind: syncKindSchema,
    id: textSchema(1, 512),
    title: textSchema(1, 512),
    clock: syncClockSchema,
    /** Null when the item was deleted. */
    files: v.nullable(syncFilesSchema(syncFileRefSchema, isFileRef)),
  }),
);
export type SyncRevision = RecordOf<typeof syncRevisionSchema>;

/** All that one device has published in a space. */
export const syncCommitSchema = memoizedSchema(
  v.strictObject({
    schemaVersion: v.literal(1),
    spaceId: syncIdSchema,
    deviceId: syncIdSchema,
    deviceName: textSchema(1, 80),
    sequence: wholeNumberSchema(1),
    createdAt: syncTimeSchema,
    items: syncMapSchema(textSchema(0, 1024), syncRevisionSchema),
    /** For each device whose commit was taken in completely, the hash of that commit's `items`. */
    receipts: syncMapSchema(syncIdSchema, syncHashSchema),
  }),
);
export type SyncCommit = RecordOf<typeof syncCommitSchema>;

/** A device's latest commit, with the hash of its file. */
export const syncDeviceCommitSchema = v.strictObject({
  hash: syncHashSchema,
  commit: syncCommitSchema,
});
export type SyncDeviceCommit = RecordOf<typeof syncDeviceCommitSchema>;

export const syncSpaceSchema = v.strictObject({
  schemaVersion: v.literal(1),
  id: syncIdSchema,
  name: textSchema(1, 80),
  createdAt: syncTimeSchema,
  itemCount: v.optional(wholeNumberSchema(0), 0),
  lastUpdatedAt: v.optional(v.nullable(syncTimeSchema), null),
});
export type SyncSpace = RecordOf<typeof syncSpaceSchema>;

/** Texts under their hashes. A pack is named by the hash of its own text and never changes. */
export const syncPackSchema = v.strictObject({
  schemaVersion: v.literal(1),
  files: syncMapSchema(syncHashSchema, v.string()),
});
export type SyncPack = RecordOf<typeof syncPackSchema>;

/** A device's pointer to its latest commit. */
export const syncHeadSchema = v.strictObject({
  schemaVersion: v.literal(1),
  hash: syncHashSchema,
  sequence: wholeNumberSchema(1),
});
