/*
 * Defines what can be asked of sync and what it answers. A request is told apart by `operation`
 * and an answer by `kind`, and each variant is a strict object, so a member it doesn't know is
 * refused. The types are derived from the schemas, so a change to a schema changes its type too.
 */
import * as v from "valibot";
import { nonEmptyTextSchema, textSchema } from "@/domain/core/field-schemas";
import type { RecordOf } from "@/domain/core/schema";
import { syncConfigSchema } from "./config";
import { syncIdSchema, syncItemSchema } from "./item";
import { syncSpaceSchema } from "./remote-records";
import { syncInitializationPreviewSchema, syncStatusSchema } from "./status";

/** The author's answer to the issue with this token. */
const syncResolutionSchema = v.strictObject({
  token: nonEmptyTextSchema,
  item: v.nullable(syncItemSchema),
});
/**
 * `item` may be null but not absent: a resolution that leaves it out is refused.
 */
export type SyncResolution = RecordOf<typeof syncResolutionSchema>;

/** Takes one side's content for these keys. */
const syncAdoptionSchema = v.strictObject({
  side: v.picklist(["local", "remote"]),
  keys: v.pipe(v.array(textSchema(1, 1024)), v.minLength(1)),
});
/**
 * An empty list of keys is refused, so a sync that adopts nothing leaves `adoption` out.
 */
export type SyncAdoption = RecordOf<typeof syncAdoptionSchema>;

const syncDirectionSchema = v.picklist(["both", "upload", "download"]);
export type SyncDirection = RecordOf<typeof syncDirectionSchema>;

/**
 * The prefix needs at least one more character, and that one can't be a colon: "book:a" passes,
 * "book:" and "book::a" don't. The pattern isn't anchored at its end, so the rest of the key is
 * free up to the length limit. An empty key passes the length check and fails here.
 */
export const conversationSyncBookKeySchema = v.pipe(
  textSchema(0, 1024),
  v.regex(/^(book|long-book):[^:]/, "Conversations sync only for short, script and long works."),
);

/**
 * Members marked `exactOptional` may be absent, but a present one can't be undefined, so a caller
 * has to leave out what it doesn't set.
 */
export const syncRequestSchema = v.variant("operation", [
  v.strictObject({ operation: v.literal("status") }),
  v.strictObject({ operation: v.literal("check") }),
  v.strictObject({
    operation: v.literal("connect"),
    config: syncConfigSchema,
    /** Empty to go on with the saved one. */
    password: textSchema(0, 4096),
  }),
  v.strictObject({
    operation: v.literal("join"),
    /** Null or empty to create a space. */
    spaceId: v.nullable(v.string()),
    name: v.exactOptional(v.string()),
  }),
  v.strictObject({ operation: v.literal("configure"), config: syncConfigSchema }),
  v.strictObject({ operation: v.literal("code") }),
  v.strictObject({
    operation: v.literal("sync"),
    resolutions: v.exactOptional(v.array(syncResolutionSchema)),
    confirmFirst: v.exactOptional(v.boolean()),
    direction: v.exactOptional(syncDirectionSchema),
    adoption: v.exactOptional(syncAdoptionSchema),
  }),
  v.strictObject({ operation: v.literal("cancel") }),
  v.strictObject({ operation: v.literal("restore"), historyId: v.string() }),
  v.strictObject({ operation: v.literal("preview-initialization"), deviceId: syncIdSchema }),
  v.strictObject({ operation: v.literal("initialize"), token: syncIdSchema }),
  v.strictObject({
    operation: v.literal("configure-conversations"),
    keys: v.pipe(v.array(conversationSyncBookKeySchema), v.maxLength(4096)),
  }),
]);
export type SyncRequest = RecordOf<typeof syncRequestSchema>;

/**
 * A space without `itemCount` or `lastUpdatedAt` is accepted, and parsing fills in 0 and null.
 */
const syncResponseSchema = v.variant("kind", [
  v.strictObject({ kind: v.literal("status"), status: syncStatusSchema }),
  v.strictObject({ kind: v.literal("spaces"), spaces: v.array(syncSpaceSchema) }),
  v.strictObject({ kind: v.literal("code"), code: v.string() }),
  v.strictObject({
    kind: v.literal("initialization-preview"),
    preview: syncInitializationPreviewSchema,
  }),
  v.strictObject({ kind: v.literal("cancelled") }),
]);
export type SyncResponse = RecordOf<typeof syncResponseSchema>;
