/*
 * Reads a stored conversation by trying the schema of each version, from the current one back to
 * the first. The three older schemas are wrapped so that a match is rebuilt as a conversation with
 * one open session and no history, and then checked against the current schema. An old file thus
 * goes to the current form in one step, not through the versions between.
 */
import * as v from "valibot";
import { nonEmptyTextSchema } from "@/domain/core/field-schemas";
import { parse, parseStored, type Schema } from "@/domain/core/schema";
import { chatMessageSchema, legacyChatMessageSchema } from "./chat-message";
import {
  CONVERSATION_SCHEMA_VERSION,
  conversationSchema,
  type WholeConversation,
} from "./conversation";

/**
 * Differs from version 2 only in its messages, which already have the current form.
 */
export const legacyConversationV3Schema = v.strictObject({
  schemaVersion: v.literal(3),
  selectedModelId: v.string(),
  messages: v.array(chatMessageSchema),
  updatedAt: nonEmptyTextSchema,
});

export const legacyConversationV2Schema = v.strictObject({
  schemaVersion: v.literal(2),
  selectedModelId: v.string(),
  messages: v.array(legacyChatMessageSchema),
  updatedAt: nonEmptyTextSchema,
});

export const legacyConversationSchema = v.strictObject({
  schemaVersion: v.literal(1),
  messages: v.array(legacyChatMessageSchema),
  updatedAt: nonEmptyTextSchema,
});

/** Migrates a stored conversation of any version to the current one. */
export function migrateStoredConversation(stored: unknown): WholeConversation {
  // The order decides the error: when nothing fits, the caller sees what the last schema, version
  // 1, found wrong.
  return parseStored(
    [
      conversationSchema,
      withSession(legacyConversationV3Schema),
      withSession(legacyConversationV2Schema),
      withSession(legacyConversationSchema),
    ],
    stored,
  );
}

/**
 * What the three older versions have in common. Only version 1 has no selectedModelId, and it then
 * becomes the empty id.
 */
interface SessionlessConversation {
  readonly selectedModelId?: string;
  readonly messages: readonly { readonly id: string; readonly createdAt: string }[];
  readonly updatedAt: string;
}

/** Before sessions, a work had a single conversation: it becomes the open session. */
function withSession(schema: Schema<SessionlessConversation>): Schema<WholeConversation> {
  // The inner parse also brings old messages to the current form, for instance with an empty
  // proposalIds, and applies the limits of the current schema.
  return v.pipe(
    schema,
    v.transform(({ selectedModelId = "", messages, updatedAt }) =>
      parse(conversationSchema, {
        schemaVersion: CONVERSATION_SCHEMA_VERSION,
        activeSessionId: legacySessionId(messages[0]?.id ?? updatedAt),
        activeSessionCreatedAt: messages[0]?.createdAt ?? updatedAt,
        selectedModelId,
        messages,
        history: [],
        updatedAt,
      }),
    ),
  );
}

/** Derived from the content, so that the id is stable until the file is rewritten. */
function legacySessionId(source: string): string {
  // The prefix has 15 characters, so the id has at most 495 and stays within the 512 that a
  // session id may have. A longer message id would otherwise make the whole chat fail its check.
  return `session_legacy_${source.replace(/[^A-Za-z0-9_-]/g, "_").slice(0, 480)}`;
}
