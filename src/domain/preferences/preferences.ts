import * as v from "valibot";
import {
  contextCompactionSettingsSchema,
  DEFAULT_CONTEXT_COMPACTION_SETTINGS,
  legacyContextCompactionSettingsSchema,
  migrateContextCompactionSettings,
} from "@/domain/conversation/context-compaction";
import { parse, type RecordOf } from "@/domain/core/schema";
import { wholeNumberSchema } from "@/domain/core/workspace-records";
import {
  createWorkspaceCreationDefaults,
  workspaceCreationDefaultsSchema,
} from "./creation-defaults";

export const USER_PREFERENCES_SCHEMA_VERSION = 1;

export const APPEARANCE_FONT_FAMILY_LABELS = {
  system: "系统默认",
  sans: "黑体",
  yuan: "圆体",
  song: "宋体",
  kai: "楷体",
  fangsong: "仿宋",
} as const;
export type AppearanceFontFamily = keyof typeof APPEARANCE_FONT_FAMILY_LABELS;

export const CONVERSATION_FONT_FAMILIES = ["system", "sans", "yuan"] as const;
export const EDITOR_FONT_FAMILIES = ["song", "kai", "fangsong", "sans", "yuan"] as const;
export type ConversationFontFamily = (typeof CONVERSATION_FONT_FAMILIES)[number];
export type EditorFontFamily = (typeof EDITOR_FONT_FAMILIES)[number];

export const APPEARANCE_FONT_SIZE_LIMITS = { min: 10, max: 24 } as const;

export const DEFAULT_CONVERSATION_FONT_FAMILY = "system";
export const DEFAULT_CONVERSATION_FONT_SIZE = 14;
export const DEFAULT_EDITOR_FONT_FAMILY = "song";
export const DEFAULT_EDITOR_FONT_SIZE = 17;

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

const { schemaVersion, appearance, ...laterFields } = userPreferencesSchema.entries;

/** The form of every edition so far: all but the first two fields came one by one. */
export const legacyUserPreferencesSchema = v.strictObject({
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

/** Reads stored preferences of any edition as those of today. */
export function migrateStoredUserPreferences(stored: unknown): UserPreferences {
  const { autoApproveCrossStageOperations, contextCompaction, ...preferences } = parse(
    legacyUserPreferencesSchema,
    stored,
  );
  return {
    ...DEFAULT_USER_PREFERENCES,
    // Who never chose was asked before each change so far, and still is.
    permissionMode: "request-approval",
    ...preferences,
    contextCompaction: migrateContextCompactionSettings(contextCompaction),
  };
}

export interface FontFamilyChoice<Family extends AppearanceFontFamily> {
  readonly value: Family;
  readonly label: string;
}

export function listConversationFontFamilies(): readonly FontFamilyChoice<ConversationFontFamily>[] {
  return CONVERSATION_FONT_FAMILIES.map(fontFamilyChoice);
}

export function listEditorFontFamilies(): readonly FontFamilyChoice<EditorFontFamily>[] {
  return EDITOR_FONT_FAMILIES.map(fontFamilyChoice);
}

function fontFamilyChoice<Family extends AppearanceFontFamily>(
  value: Family,
): FontFamilyChoice<Family> {
  return { value, label: APPEARANCE_FONT_FAMILY_LABELS[value] };
}

export function clampAppearanceFontSize(size: number): number {
  const { min, max } = APPEARANCE_FONT_SIZE_LIMITS;
  return Math.min(max, Math.max(min, Math.round(size)));
}

/** Keeps the proportion that a line height has to its font size. */
export function scaleLineHeight(
  fontSize: number,
  baseFontSize: number,
  baseLineHeight: number,
): number {
  return Math.round((baseLineHeight / baseFontSize) * fontSize);
}
