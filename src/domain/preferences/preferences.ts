/*
 * Defines the app-wide preferences, their defaults, and the way from a stored form to the current
 * one. migrateStoredUserPreferences parses with a legacy schema in which later fields may be
 * missing, lays the stored values over the defaults and converts the compaction settings. Apart
 * from those settings and one retired flag, the legacy schema borrows its field rules from the
 * current one, so a stored value is held to the same limits.
 */
import * as v from "valibot";
import {
  contextCompactionSettingsSchema,
  DEFAULT_CONTEXT_COMPACTION_SETTINGS,
  legacyContextCompactionSettingsSchema,
  migrateContextCompactionSettings,
} from "@/domain/conversation/compaction/context-compaction";
import { wholeNumberSchema } from "@/domain/core/field-schemas";
import { parse, type RecordOf } from "@/domain/core/schema";
import {
  createWorkspaceCreationDefaults,
  workspaceCreationDefaultsSchema,
} from "./creation-defaults";
import {
  APPEARANCE_FONT_SIZE_LIMITS,
  CONVERSATION_FONT_FAMILIES,
  DEFAULT_CONVERSATION_FONT_FAMILY,
  DEFAULT_CONVERSATION_FONT_SIZE,
  DEFAULT_EDITOR_FONT_FAMILY,
  DEFAULT_EDITOR_FONT_SIZE,
  EDITOR_FONT_FAMILIES,
} from "./font-choices";

/**
 * The legacy schema checks this same literal, so raising the number would make it refuse the
 * preferences stored so far.
 */
const USER_PREFERENCES_SCHEMA_VERSION = 1;

const fontSizeSchema = wholeNumberSchema(
  APPEARANCE_FONT_SIZE_LIMITS.min,
  APPEARANCE_FONT_SIZE_LIMITS.max,
);

/** What the author has set for the whole app. */
export const userPreferencesSchema = v.strictObject({
  workspaceCreationDefaults: workspaceCreationDefaultsSchema,
  schemaVersion: v.literal(USER_PREFERENCES_SCHEMA_VERSION),
  appearance: v.picklist(["system", "light", "dark"]),
  // Whether the author reviews each proposal of an agent, or it is applied at once.
  permissionMode: v.picklist(["request-approval", "auto"]),
  autoSave: v.boolean(),
  expandSidebarDirectories: v.boolean(),
  defaultTextViewMode: v.picklist(["preview", "edit"]),
  conversationFontFamily: v.picklist(CONVERSATION_FONT_FAMILIES),
  conversationFontSize: fontSizeSchema,
  editorFontFamily: v.picklist(EDITOR_FONT_FAMILIES),
  editorFontSize: fontSizeSchema,
  contextCompaction: contextCompactionSettingsSchema,
  showContextUsage: v.boolean(),
});
export type UserPreferences = RecordOf<typeof userPreferencesSchema>;

/**
 * Built once when the module loads. A migrated result whose stored form had no
 * workspaceCreationDefaults holds the object made here, not a copy, so it must not be changed in
 * place.
 */
export const DEFAULT_USER_PREFERENCES: UserPreferences = {
  workspaceCreationDefaults: createWorkspaceCreationDefaults(),
  schemaVersion: USER_PREFERENCES_SCHEMA_VERSION,
  appearance: "system",
  permissionMode: "auto",
  autoSave: true,
  expandSidebarDirectories: true,
  defaultTextViewMode: "edit",
  conversationFontFamily: DEFAULT_CONVERSATION_FONT_FAMILY,
  conversationFontSize: DEFAULT_CONVERSATION_FONT_SIZE,
  editorFontFamily: DEFAULT_EDITOR_FONT_FAMILY,
  editorFontSize: DEFAULT_EDITOR_FONT_SIZE,
  contextCompaction: DEFAULT_CONTEXT_COMPACTION_SETTINGS,
  showContextUsage: true,
};

/**
 * A field added to the current schema needs an optional line in the legacy one as well: that
 * schema is strict, so it would refuse preferences saved with the new field.
 */
const { schemaVersion, appearance, ...laterFields } = userPreferencesSchema.entries;

/** Fits every earlier version: all but the first two fields were added later. */
const legacyUserPreferencesSchema = v.strictObject({
  schemaVersion,
  appearance,
  workspaceCreationDefaults: v.exactOptional(laterFields.workspaceCreationDefaults),
  permissionMode: v.exactOptional(laterFields.permissionMode),
  autoSave: v.exactOptional(laterFields.autoSave),
  expandSidebarDirectories: v.exactOptional(laterFields.expandSidebarDirectories),
  defaultTextViewMode: v.exactOptional(laterFields.defaultTextViewMode),
  conversationFontFamily: v.exactOptional(laterFields.conversationFontFamily),
  conversationFontSize: v.exactOptional(laterFields.conversationFontSize),
  editorFontFamily: v.exactOptional(laterFields.editorFontFamily),
  editorFontSize: v.exactOptional(laterFields.editorFontSize),
  contextCompaction: v.exactOptional(legacyContextCompactionSettingsSchema),
  showContextUsage: v.exactOptional(laterFields.showContextUsage),
  autoApproveCrossStageOperations: v.exactOptional(v.boolean()),
});

/** Migrates stored preferences of any version to the current one. */
export function migrateStoredUserPreferences(stored: unknown): UserPreferences {
  // Both are taken out of the rest: the flag has no place in the current schema, which refuses
  // unknown keys, and the compaction settings may still be in an older form.
  const { autoApproveCrossStageOperations, contextCompaction, ...preferences } = parse(
    legacyUserPreferencesSchema,
    stored,
  );
  // Later spreads win, so the order matters: the defaults, then the permission mode, then what was
  // stored. A stored form with just a version and an appearance ends with request-approval, but a
  // stored auto survives. exactOptional refuses keys set to undefined, so such a key can't wipe
  // out a default.
  return {
    ...DEFAULT_USER_PREFERENCES,
    // Earlier versions always asked for approval, so a missing choice keeps that.
    permissionMode: "request-approval",
    ...preferences,
    contextCompaction: migrateContextCompactionSettings(contextCompaction),
  };
}
