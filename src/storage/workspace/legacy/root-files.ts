/** The root files: one document, one conversation, and the intent of an interrupted append. */
export const DOCUMENT_FILE_NAME = "document.md";
export const CONVERSATION_FILE_NAME = "conversation.json";
export const APPEND_INTENT_FILE_NAME = "append-intent.json";

/** Holds the id of the work that the root files will be imported as, from the second import on. */
export const NEXT_IMPORT_FILE_NAME = "legacy-workspace-import-v1.next";

/** Holds the SHA-256 of the root text as the first import took it. */
export const FIRST_IMPORT_DIGEST_FILE_NAME = "legacy-workspace-import-v1.sha256";
