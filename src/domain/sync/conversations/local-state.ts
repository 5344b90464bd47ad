import * as v from "valibot";
import { conversationSyncIdSchema } from "@/domain/conversation/sync-remote";
import { digestSchema, textSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import type { RecordOf } from "@/domain/core/schema";
import { syncIdSchema, syncMapSchema, syncTimeSchema } from "@/domain/sync/item";
import { conversationSyncBookKeySchema } from "@/domain/sync/requests";
import { conversationSyncIssueSchema } from "@/domain/sync/status";
import { conversationSyncCommitSchema, conversationSyncRefSchema } from "./records";

const count = wholeNumberSchema(0);

/** What the local conversation held of a session. Only what it held can count as deleted here. */
const conversationSyncConfirmedSchema = v.strictObject({
  native: v.picklist(["live", "archived", "absent"]),
  ids: v.array(conversationSyncIdSchema),
});
export type ConversationSyncConfirmed = RecordOf<typeof conversationSyncConfirmedSchema>;

const conversationSyncLocalSessionSchema = v.strictObject({
  // The manifest that this device last published.
  ref: v.nullable(conversationSyncRefSchema),
  marker: textSchema(0, 512),
  confirmed: conversationSyncConfirmedSchema,
});
export type ConversationSyncLocalSession = RecordOf<typeof conversationSyncLocalSessionSchema>;

/** What this device has exchanged of its conversations in one space. */
export const conversationSyncLocalStateSchema = v.strictObject({
  schemaVersion: v.literal(1),
  spaceId: v.nullable(syncIdSchema),
  enabledKeys: v.pipe(v.array(conversationSyncBookKeySchema), v.maxLength(4096)),
  published: v.nullable(
    v.strictObject({ hash: digestSchema, commit: conversationSyncCommitSchema }),
  ),
  books: syncMapSchema(
    conversationSyncBookKeySchema,
    v.strictObject({
      sessions: syncMapSchema(conversationSyncIdSchema, conversationSyncLocalSessionSchema),
    }),
  ),
  // By device: the hash of its commit that was last merged completely.
  merged: syncMapSchema(syncIdSchema, digestSchema),
  // By work: the largest copy on another device.
  remoteBooks: syncMapSchema(
    conversationSyncBookKeySchema,
    v.strictObject({ sessions: count, bytes: count }),
  ),
  remoteDevices: count,
  lastRun: v.nullable(v.strictObject({ at: syncTimeSchema, uploaded: count, downloaded: count })),
  issues: v.pipe(v.array(conversationSyncIssueSchema), v.maxLength(4096)),
});
export type ConversationSyncLocalState = RecordOf<typeof conversationSyncLocalStateSchema>;

export function emptyConversationSyncState(
  spaceId: string | null,
  enabledKeys: readonly string[] = [],
): ConversationSyncLocalState {
  return {
    schemaVersion: 1,
    spaceId,
    enabledKeys,
    published: null,
    books: {},
    merged: {},
    remoteBooks: {},
    remoteDevices: 0,
    lastRun: null,
    issues: [],
  };
}
