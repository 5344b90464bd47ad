import * as v from "valibot";
import { digestSchema, nonEmptyTextSchema, textSchema } from "@/domain/core/field-schemas";
import { type RecordOf, rules, safeParse } from "@/domain/core/schema";
import { jsonIn } from "@/storage/files/validated-json";

/** UTF-16 units of text in one leaf. */
export const CONVERSATION_BLOB_CHUNK_UNITS = 16_384;
export const CONVERSATION_BLOB_BRANCH_SIZE = 128;
/** Holds for a node's file in bytes and in UTF-16 units. */
export const CONVERSATION_BLOB_MAX_NODE_BYTES = 102_400;
/** The root is at depth 0. */
export const CONVERSATION_BLOB_MAX_DEPTH = 32;
/** The longest text that the phone's JavaScript engines can hold. */
export const CONVERSATION_BLOB_MAX_TEXT_UNITS = 536_870_888;

/** Names a node by the SHA-256 of its file. */
export const conversationBlobReferenceSchema = v.strictObject({
  hash: digestSchema,
});
export type ConversationBlobReference = Readonly<
  v.InferOutput<typeof conversationBlobReferenceSchema>
>;

/** A piece of a long text, or a list of pieces in their order. */
export const conversationBlobNodeSchema = v.variant("type", [
  v.strictObject({
    schemaVersion: v.literal(1),
    type: v.literal("text"),
    text: v.pipe(v.string(), v.maxLength(CONVERSATION_BLOB_CHUNK_UNITS)),
  }),
  v.strictObject({
    schemaVersion: v.literal(1),
    type: v.literal("branch"),
    children: v.pipe(
      v.array(conversationBlobReferenceSchema),
      v.minLength(1),
      v.maxLength(CONVERSATION_BLOB_BRANCH_SIZE),
      v.readonly(),
    ),
  }),
]);
export type ConversationBlobNode = Readonly<v.InferOutput<typeof conversationBlobNodeSchema>>;

/** All that a conversation file holds: everything else is reached from its index. */
export const conversationFileManifestSchema = v.strictObject({
  schemaVersion: v.literal(5),
  format: v.literal("quillmere.conversation"),
  index: conversationBlobReferenceSchema,
});
export type ConversationFileManifest = RecordOf<typeof conversationFileManifestSchema>;

export function manifestTextOf(index: ConversationBlobReference): string {
  const manifest = { schemaVersion: 5, format: "quillmere.conversation", index };
  return `${JSON.stringify(manifest)}\n`;
}

/** Undefined for the text of an older conversation file, and for a damaged one. */
export function manifestIn(text: string): ConversationFileManifest | undefined {
  const result = safeParse(conversationFileManifestSchema, jsonIn(text));
  return result.success ? result.output : undefined;
}

/** Whether an invalid text was meant to be a manifest; older conversations have lower versions. */
export function isDamagedManifest(text: string): boolean {
  const content = jsonIn(text);
  if (typeof content !== "object" || content === null) return false;
  return "schemaVersion" in content && Number(content.schemaVersion) >= 5;
}

const entriesSchema = v.array(
  v.strictObject({ id: nonEmptyTextSchema, reference: conversationBlobReferenceSchema }),
);

export const storedConversationIndexSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(1),
    activeSessionId: textSchema(1, 512),
    updatedAt: nonEmptyTextSchema,
    // The open session first.
    sessions: v.pipe(entriesSchema, v.minLength(1)),
  }),
  rules(({ activeSessionId, sessions }, report) => {
    const ids = new Set(sessions.map(({ id }) => id));
    if (ids.size !== sessions.length || !ids.has(activeSessionId)) {
      report([], "Invalid conversation session membership.");
    }
  }),
);
export type StoredConversationIndex = RecordOf<typeof storedConversationIndexSchema>;

export const storedConversationSessionSchema = v.strictObject({
  schemaVersion: v.literal(1),
  id: textSchema(1, 512),
  selectedModelId: v.string(),
  agentTeamMode: v.exactOptional(v.picklist(["normal", "team"])),
  webSearchEnabled: v.exactOptional(v.boolean()),
  createdAt: nonEmptyTextSchema,
  updatedAt: nonEmptyTextSchema,
  messages: entriesSchema,
});
export type StoredConversationSession = RecordOf<typeof storedConversationSessionSchema>;

/** A value of a message. Long texts are separate blobs, so that a repeated one is stored once. */
export type EncodedValue =
  | { readonly kind: "scalar"; readonly value: string | number | boolean | null }
  | { readonly kind: "text"; readonly reference: ConversationBlobReference }
  | { readonly kind: "array"; readonly items: readonly EncodedValue[] }
  | { readonly kind: "object"; readonly entries: readonly (readonly [string, EncodedValue])[] };

export const storedConversationMessageSchema = v.strictObject({
  schemaVersion: v.literal(1),
  value: v.custom<EncodedValue>(isEncodedValue, "Expected an encoded value."),
});
export type StoredConversationMessage = RecordOf<typeof storedConversationMessageSchema>;

/** Points to a copy of the conversation file as it was before it was split into blobs. */
export const conversationMigrationArchiveSchema = v.strictObject({
  schemaVersion: v.literal(1),
  source: conversationBlobReferenceSchema,
});
export type ConversationMigrationArchive = RecordOf<typeof conversationMigrationArchiveSchema>;

/** While this marker exists, the conversation may have unreferenced blobs. */
export const conversationMaintenanceSchema = v.strictObject({ schemaVersion: v.literal(1) });
export type ConversationMaintenanceMarker = RecordOf<typeof conversationMaintenanceSchema>;

/** A hand-written check, for speed: a message has thousands of values. */
function isEncodedValue(value: unknown): boolean {
  if (typeof value !== "object" || value === null || !("kind" in value)) return false;
  if (Object.keys(value).length !== 2) return false;
  if (value.kind === "scalar" && "value" in value) return isScalar(value.value);
  if (value.kind === "text" && "reference" in value) {
    return v.is(conversationBlobReferenceSchema, value.reference);
  }
  if (value.kind === "array" && "items" in value) {
    return Array.isArray(value.items) && value.items.every(isEncodedValue);
  }
  if (value.kind !== "object" || !("entries" in value) || !Array.isArray(value.entries)) {
    return false;
  }
  const names = new Set(value.entries.map((entry) => entry?.[0]));
  return names.size === value.entries.length && value.entries.every(isMember);
}

function isMember(entry: unknown): boolean {
  return (
    Array.isArray(entry) &&
    entry.length === 2 &&
    typeof entry[0] === "string" &&
    isEncodedValue(entry[1])
  );
}

function isScalar(value: unknown): boolean {
  return value === null || ["string", "number", "boolean"].includes(typeof value);
}
