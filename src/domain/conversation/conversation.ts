import * as v from "valibot";
import { nonEmptyTextSchema, textSchema } from "@/domain/core/field-schemas";
import { type RecordOf, rules } from "@/domain/core/schema";
import { chatMessageSchema } from "./chat-message";

export const CONVERSATION_SCHEMA_VERSION = 4;

const sessionIdSchema = textSchema(1, 512);

const runSwitches = {
  // Absent means "normal".
  agentTeamMode: v.exactOptional(v.picklist(["normal", "team"])),
  webSearchEnabled: v.exactOptional(v.boolean()),
  // A model configuration; empty means none.
  selectedModelId: v.string(),
};

/** An earlier conversation about the same work. */
const conversationSessionSchema = v.strictObject({
  id: sessionIdSchema,
  ...runSwitches,
  messages: v.array(chatMessageSchema),
  createdAt: nonEmptyTextSchema,
  updatedAt: nonEmptyTextSchema,
});
export type ConversationSession = RecordOf<typeof conversationSessionSchema>;

/** The chat about one work or library: the open session and the earlier ones. */
export const conversationSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(CONVERSATION_SCHEMA_VERSION),
    activeSessionId: sessionIdSchema,
    activeSessionCreatedAt: nonEmptyTextSchema,
    ...runSwitches,
    // Oldest first.
    messages: v.array(chatMessageSchema),
    history: v.array(conversationSessionSchema),
    updatedAt: nonEmptyTextSchema,
  }),
  rules(({ activeSessionId, history }, report) => {
    const ids = new Set([activeSessionId, ...history.map(({ id }) => id)]);
    if (ids.size !== history.length + 1) {
      report(["history"], "Conversation session ids must be unique.");
    }
  }),
);
/** A conversation with all its messages, as an older file or an import has it. */
export type WholeConversation = RecordOf<typeof conversationSchema>;

/**
 * An earlier session that was not read from the disk: a work collects thousands of messages. Saving
 * the conversation leaves it as it is stored.
 */
export interface UnreadSession {
  readonly id: string;
  readonly isUnread: true;
}

export type EarlierSession = ConversationSession | UnreadSession;

export interface Conversation extends Omit<WholeConversation, "history"> {
  /** The newest first. */
  readonly history: readonly EarlierSession[];
}

export function isUnread(session: EarlierSession): session is UnreadSession {
  return "isUnread" in session;
}

export function isRead(session: EarlierSession): session is ConversationSession {
  return !isUnread(session);
}

export function createEmptyConversation(
  createdAt = new Date().toISOString(),
  selectedModelId = "",
  sessionId = sessionIdAt(createdAt),
): Conversation {
  return {
    schemaVersion: CONVERSATION_SCHEMA_VERSION,
    activeSessionId: sessionId,
    activeSessionCreatedAt: createdAt,
    selectedModelId,
    messages: [],
    history: [],
    updatedAt: createdAt,
  };
}

function sessionIdAt(time: string): string {
  return `session_${time.replace(/[^A-Za-z0-9]/g, "").slice(0, 32) || "initial"}`;
}
