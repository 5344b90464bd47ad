/** The files beside each conversation file. */
export const CONVERSATION_DATA_DIRECTORY = "conversation-data";
export const CONVERSATION_MIGRATION_FILE = "conversation-migration.json";
export const CONVERSATION_MAINTENANCE_FILE = "conversation-maintenance.json";
