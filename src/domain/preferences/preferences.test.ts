/*
 * Pins the defaults of a new installation, the migration of stored preferences and the limits of
 * fonts. DARK is the smallest stored form and AS_BEFORE what it must become, and further cases
 * spread changed fields over these two.
 */
import { expect, test } from "vitest";
import { parse, safeParse } from "@/domain/core/schema";
import { clampAppearanceFontSize } from "@/domain/standalone/font-size";
import { createWorkspaceCreationDefaults } from "./creation-defaults";
import { listEditorFontFamilies, scaleLineHeight } from "./font-choices";
import {
  DEFAULT_USER_PREFERENCES,
  migrateStoredUserPreferences,
  userPreferencesSchema,
} from "./preferences";

const DARK = { schemaVersion: 1, appearance: "dark" };
/**
 * Differs from the defaults of a new installation in appearance and in permissionMode, since
 * stored preferences without a choice keep asking.
 */
const AS_BEFORE = {
  ...DARK,
  workspaceCreationDefaults: createWorkspaceCreationDefaults(),
  permissionMode: "request-approval",
  autoSave: true,
  expandSidebarDirectories: true,
  defaultTextViewMode: "edit",
  conversationFontFamily: "system",
  conversationFontSize: 14,
  editorFontFamily: "song",
  editorFontSize: 17,
  contextCompaction: { enabled: true, showManualButton: false, budgetTokens: 160_000 },
  showContextUsage: true,
};

test("a new installation follows the device and applies proposals without asking", () => {
  expect(DEFAULT_USER_PREFERENCES).toEqual({
    ...AS_BEFORE,
    appearance: "system",
    permissionMode: "auto",
  });
});

test("preferences of every edition open as those of today", () => {
  expect(migrateStoredUserPreferences(DARK)).toEqual(AS_BEFORE);
  // Lacks showManualButton, which the migration has to add as false. The
  // autoApproveCrossStageOperations flag passed below is accepted and must be gone from the
  // result.
  const contextCompaction = { enabled: false, budgetTokens: 32_000, summaryModelId: "m" };
  const later = { ...DARK, autoSave: false, editorFontSize: 20 };
  expect(
    migrateStoredUserPreferences({
      ...later,
      contextCompaction,
      autoApproveCrossStageOperations: true,
    }),
  ).toEqual({
    ...AS_BEFORE,
    ...later,
    contextCompaction: { ...contextCompaction, showManualButton: false },
  });
  // Current preferences come through unchanged, so migrating them again does no harm.
  expect(migrateStoredUserPreferences(DEFAULT_USER_PREFERENCES)).toEqual(DEFAULT_USER_PREFERENCES);
  expect(parse(userPreferencesSchema, migrateStoredUserPreferences(DARK))).toEqual(AS_BEFORE);
});

test.each([
  { appearance: undefined },
  { schemaVersion: undefined },
  { conversationFontFamily: "song" },
  { editorFontFamily: "system" },
  { editorFontSize: 25 },
  { editorFontSize: 10.5 },
  { theme: "dark" },
])("preferences that the app can't follow are refused: %j", (fields) => {
  // Each bad field must fail twice, in the smallest stored form here and in the complete current
  // form below. The undefined rows overwrite a required field through the spread.
  expect(() => migrateStoredUserPreferences({ ...DARK, ...fields })).toThrow();
  expect(safeParse(userPreferencesSchema, { ...AS_BEFORE, ...fields }).success).toBe(false);
});

test("fonts have sizes that can be read, and lines that fit them", () => {
  // Halves round up, so 10.5 becomes 11 and 23.5 becomes 24, and values beyond the limits land on
  // 10 or 24.
  expect([3, 30, 10.5, 23.5].map(clampAppearanceFontSize)).toEqual([10, 24, 11, 24]);
  expect(scaleLineHeight(14, 14, 25)).toBe(25);
  expect(scaleLineHeight(10, 14, 25)).toBe(18);
  expect(scaleLineHeight(24, 17, 31)).toBe(44);
  expect(listEditorFontFamilies()[0]).toEqual({ value: "song", label: "宋体" });
});
