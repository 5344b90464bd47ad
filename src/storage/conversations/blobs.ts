import * as v from "valibot";
import { digestSchema } from "@/domain/core/field-schemas";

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
