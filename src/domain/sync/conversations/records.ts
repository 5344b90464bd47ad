// What conversation sync keeps in the sync folder. The desktop edition reads the same records.
import * as v from "valibot";
import {
  conversationSyncIdSchema,
  conversationSyncRemoteSchema,
  conversationSyncTimeSchema,
} from "@/domain/conversation/sync-remote";
import { digestSchema, textSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import { areDistinct } from "@/domain/core/lists/distinct";
import type { RecordOf } from "@/domain/core/schema";
import { byTag } from "@/domain/core/schema-fast-path";
import { syncIdSchema, syncMapSchema, syncTimeSchema } from "@/domain/sync/item";
import { syncFileRefSchema } from "@/domain/sync/remote-records";
import { conversationSyncBookKeySchema } from "@/domain/sync/requests";

/** The longest canonical text of one message record. */
export const CONVERSATION_SYNC_RECORD_MAX_CHARS = 8 * 1024 * 1024;
export const CONVERSATION_SYNC_SUMMARY_MAX_LENGTH = 4000;

const id = conversationSyncIdSchema;
const time = conversationSyncTimeSchema;
const count = wholeNumberSchema(0);
const optionalSummary = v.exactOptional(textSchema(0, CONVERSATION_SYNC_SUMMARY_MAX_LENGTH));

/** Conversations lie in the same packs as the files of works. */
export const conversationSyncRefSchema = syncFileRefSchema;
export type ConversationSyncRef = RecordOf<typeof conversationSyncRefSchema>;

export const conversationSyncStepSchema = byTag(
  v.variant("type", [
    v.strictObject({ id, type: v.literal("thinking"), content: v.string(), createdAt: time }),
    v.strictObject({ id, type: v.literal("response"), content: v.string(), createdAt: time }),
    v.strictObject({ id, type: v.literal("tool"), toolCallId: id, createdAt: time }),
    v.strictObject({ id, type: v.literal("compaction"), compactionId: id, createdAt: time }),
  ]),
);

export const conversationSyncToolSchema = v.strictObject({
  id,
  name: textSchema(1, 120),
  status: v.picklist(["completed", "error", "stopped"]),
  inputSummary: optionalSummary,
  resultSummary: optionalSummary,
});
export type ConversationSyncTool = RecordOf<typeof conversationSyncToolSchema>;

const conversationSyncUsageSchema = v.strictObject({
  inputTokens: count,
  outputTokens: count,
  cacheReadTokens: count,
  cacheWriteTokens: count,
  totalTokens: count,
});

const conversationSyncModelSchema = v.strictObject({
  configId: v.exactOptional(textSchema(1, 120)),
  provider: v.exactOptional(textSchema(1, 120)),
  model: v.exactOptional(textSchema(1, 240)),
});

const { proposals, subagents, compactions, attachments } = conversationSyncRemoteSchema.entries;

/** One finished chat message. */
export const conversationSyncMessageSchema = v.strictObject({
  schemaVersion: v.literal(1),
  kind: v.literal("quillmere.conversation-message"),
  id,
  role: v.picklist(["user", "assistant"]),
  content: v.string(),
  createdAt: time,
  status: v.picklist(["completed", "stopped", "error"]),
  runId: v.exactOptional(id),
  errorMessage: optionalSummary,
  model: v.exactOptional(conversationSyncModelSchema),
  thinking: v.exactOptional(v.string()),
  steps: v.exactOptional(v.pipe(v.array(conversationSyncStepSchema), v.maxLength(4096))),
  tools: v.exactOptional(v.pipe(v.array(conversationSyncToolSchema), v.maxLength(1024))),
  proposals,
  subagents,
  compactions,
  attachments,
  usage: v.exactOptional(conversationSyncUsageSchema),
  // The process details were left out to keep within the size limit.
  detailsOmitted: v.exactOptional(v.literal(true)),
});
export type ConversationSyncMessage = RecordOf<typeof conversationSyncMessageSchema>;
export type ConversationSyncSubagent = NonNullable<ConversationSyncMessage["subagents"]>[number];

const conversationSyncEntrySchema = v.strictObject({
  id,
  // The message that it follows.
  parent: v.nullable(id),
  createdAt: time,
  record: conversationSyncRefSchema,
  // The length of the record's text, in UTF-16 units despite the name.
  bytes: count,
  // When a device last wrote this entry.
  at: time,
});
export type ConversationSyncEntry = RecordOf<typeof conversationSyncEntrySchema>;

/** A removed message never comes back. */
const conversationSyncRemovalSchema = v.strictObject({ id, at: time });
export type ConversationSyncRemoval = RecordOf<typeof conversationSyncRemovalSchema>;

const conversationSyncStateSchema = v.strictObject({ deleted: v.boolean(), at: time });
export type ConversationSyncState = RecordOf<typeof conversationSyncStateSchema>;

/** A session's manifest: one device's view of it. */
export const conversationSyncSessionSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(1),
    kind: v.literal("quillmere.conversation-session"),
    id,
    createdAt: time,
    state: conversationSyncStateSchema,
    messages: v.array(conversationSyncEntrySchema),
    removed: v.array(conversationSyncRemovalSchema),
  }),
  v.check(
    ({ messages, removed }) => areDistinct([...messages, ...removed].map((entry) => entry.id)),
    "Conversation message identities must be unique.",
  ),
);
export type ConversationSyncSession = RecordOf<typeof conversationSyncSessionSchema>;

const conversationSyncSessionSummarySchema = v.strictObject({
  ref: conversationSyncRefSchema,
  messages: count,
  bytes: count,
  deleted: v.boolean(),
});
export type ConversationSyncSessionSummary = RecordOf<typeof conversationSyncSessionSummarySchema>;

/** A book index: the sessions of one work on one device. */
export const conversationSyncBookSchema = v.strictObject({
  schemaVersion: v.literal(1),
  kind: v.literal("quillmere.conversation-book"),
  key: conversationSyncBookKeySchema,
  sessions: syncMapSchema(id, conversationSyncSessionSummarySchema),
});

/** Counts only the sessions that are not deleted. */
const conversationSyncBookSummarySchema = v.strictObject({
  ref: conversationSyncRefSchema,
  sessions: count,
  bytes: count,
});
export type ConversationSyncBookSummary = RecordOf<typeof conversationSyncBookSummarySchema>;

export const conversationSyncCommitSchema = v.strictObject({
  schemaVersion: v.literal(1),
  kind: v.literal("quillmere.conversation-commit"),
  spaceId: syncIdSchema,
  deviceId: syncIdSchema,
  deviceName: textSchema(1, 80),
  sequence: wholeNumberSchema(1),
  createdAt: syncTimeSchema,
  books: syncMapSchema(conversationSyncBookKeySchema, conversationSyncBookSummarySchema),
  // By device: the hash of its `books` when this device last merged them completely.
  receipts: syncMapSchema(syncIdSchema, digestSchema),
});
export type ConversationSyncCommit = RecordOf<typeof conversationSyncCommitSchema>;
