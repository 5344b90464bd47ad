/*
 * Reads a stored append intent of version 1 to 4 and returns it in the current shape. One builder
 * makes the schema of each version, which differ in the version number and the conversation. The
 * older ones are piped through a transform that migrates the conversation.
 */
import * as v from "valibot";
import { nonEmptyTextSchema } from "@/domain/core/field-schemas";
import { parseStored, type RecordOf, type Schema } from "@/domain/core/schema";
import { conversationSchema } from "./conversation";
import {
  legacyConversationSchema,
  legacyConversationV2Schema,
  legacyConversationV3Schema,
  migrateStoredConversation,
} from "./migration";

/**
 * Raising this needs a schema kept for the old number and an entry for it in the migration's list,
 * or records with that number no longer parse.
 */
const APPEND_INTENT_SCHEMA_VERSION = 4;

function intentSchema<const Version extends number, S extends v.GenericSchema>(
  version: Version,
  conversation: S,
) {
  return v.strictObject({
    schemaVersion: v.literal(version),
    operationId: nonEmptyTextSchema,
    messageId: nonEmptyTextSchema,
    document: v.string(),
    conversation,
    createdAt: nonEmptyTextSchema,
  });
}

/**
 * The write-ahead record of appending a reply: the resulting document and conversation. Earlier
 * versions left it behind when they were killed between the two writes.
 */
const appendIntentSchema = intentSchema(APPEND_INTENT_SCHEMA_VERSION, conversationSchema);
export type AppendIntent = RecordOf<typeof appendIntentSchema>;

const legacyAppendIntentV3Schema = intentSchema(3, legacyConversationV3Schema);
const legacyAppendIntentV2Schema = intentSchema(2, legacyConversationV2Schema);
const legacyAppendIntentSchema = intentSchema(1, legacyConversationSchema);

/** Migrates an intent of any version to the current one. */
export function migrateStoredAppendIntent(stored: unknown): AppendIntent {
  // Each schema demands its own version number, so at most one accepts a record.
  return parseStored(
    [
      appendIntentSchema,
      withNewConversation(legacyAppendIntentV3Schema),
      withNewConversation(legacyAppendIntentV2Schema),
      withNewConversation(legacyAppendIntentSchema),
    ],
    stored,
  );
}

/**
 * The conversation is unknown here so that one function can take the schemas of all three older
 * versions.
 */
interface OlderAppendIntent extends Omit<AppendIntent, "schemaVersion" | "conversation"> {
  readonly conversation: unknown;
}

/**
 * The spread comes first, so the new version and conversation replace the old ones. The ids, the
 * document and the creation time pass through unchanged.
 */
function withNewConversation(schema: Schema<OlderAppendIntent>): Schema<AppendIntent> {
  return v.pipe(
    schema,
    v.transform(
      (intent): AppendIntent => ({
        ...intent,
        schemaVersion: APPEND_INTENT_SCHEMA_VERSION,
        conversation: migrateStoredConversation(intent.conversation),
      }),
    ),
  );
}
