import * as v from "valibot";
import {
  digestSchema,
  nonEmptyTextSchema,
  textSchema,
  wholeNumberSchema,
} from "@/domain/core/field-schemas";
import type { RecordOf } from "@/domain/core/schema";

const CONVERSATION_SYNC_ID_MAX = 240;

export const conversationSyncIdSchema = textSchema(1, CONVERSATION_SYNC_ID_MAX);

export const conversationSyncTimeSchema = v.pipe(
  textSchema(1, 64),
  v.check((time) => Number.isFinite(Date.parse(time)), "Invalid conversation time."),
);

export const conversationSyncProposalSchema = v.strictObject({
  id: conversationSyncIdSchema,
  title: textSchema(0, 512),
  summary: textSchema(0, 4000),
  status: v.picklist(["pending", "accepted", "rejected", "conflict", "error", "discarded"]),
  additions: wholeNumberSchema(0),
  deletions: wholeNumberSchema(0),
});

export const conversationSyncSubagentSchema = v.strictObject({
  id: conversationSyncIdSchema,
  name: textSchema(1, 240),
  toolCallId: v.exactOptional(conversationSyncIdSchema),
  status: v.picklist(["completed", "error", "stopped", "skipped"]),
  task: v.exactOptional(textSchema(0, 4000)),
  summary: v.exactOptional(textSchema(0, 4000)),
  output: v.exactOptional(v.string()),
});

const conversationSyncCompactionSchema = v.strictObject({
  id: conversationSyncIdSchema,
  summary: nonEmptyTextSchema,
  createdAt: conversationSyncTimeSchema,
});

export const conversationSyncAttachmentSchema = v.strictObject({
  id: conversationSyncIdSchema,
  name: textSchema(1, 512),
  kind: v.picklist(["text", "image"]),
  mediaType: textSchema(1, 255),
  size: wholeNumberSchema(0),
});

/** What a message from another device had that this device can't hold in the message's own fields. */
export const conversationSyncRemoteSchema = v.strictObject({
  recordHash: digestSchema,
  device: textSchema(1, 80),
  proposals: v.exactOptional(v.pipe(v.array(conversationSyncProposalSchema), v.maxLength(1024))),
  subagents: v.exactOptional(v.pipe(v.array(conversationSyncSubagentSchema), v.maxLength(256))),
  compactions: v.exactOptional(v.pipe(v.array(conversationSyncCompactionSchema), v.maxLength(64))),
  attachments: v.exactOptional(v.pipe(v.array(conversationSyncAttachmentSchema), v.maxLength(32))),
});
export type ConversationSyncRemote = RecordOf<typeof conversationSyncRemoteSchema>;
