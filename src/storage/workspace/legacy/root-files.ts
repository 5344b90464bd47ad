/** What the first versions wrote: one document, one conversation, and an append to both under way. */
export const DOCUMENT_FILE_NAME = "document.md";
export const CONVERSATION_FILE_NAME = "conversation.json";
export const APPEND_INTENT_FILE_NAME = "append-intent.json";
