/*
 * Checks how new entries get their number and when an edited template counts as unchanged.
 */
import { expect, test } from "vitest";
import { createBookCreationDefaults } from "@/domain/preferences/creation-defaults";
import { isSameTemplate, type TemplateEntry, withNewEntry, withSwapped } from "./template-entries";

const entry = (key: string, title: string): TemplateEntry => ({ key, title });

// In the last row two entries exist, so counting starts at 3. The key custom_3 is taken, then the
// title with 4 is taken, and 5 is the first number free in both.
test.each<[entries: readonly TemplateEntry[], added: TemplateEntry]>([
  [[], entry("custom_1", "人物条目1")],
  [[entry("a", "主角")], entry("custom_2", "人物条目2")],
  [[entry("a", "主角"), entry("custom_3", "配角")], entry("custom_4", "人物条目4")],
  [[entry("a", "人物条目4"), entry("custom_3", "人物条目3")], entry("custom_5", "人物条目5")],
])("a new entry takes a name and a key that no other has (%#)", (entries, added) => {
  expect(withNewEntry(entries, "人物条目", (fresh) => fresh)).toEqual([...entries, added]);
});

test("a template counts as unchanged again once an edit is reverted", () => {
  const saved = createBookCreationDefaults();
  // Needs at least two stages in the built-in template, as a swap without a next entry returns the
  // list unchanged.
  const moved = { ...saved, plotStages: withSwapped(saved.plotStages, 0) };
  expect(isSameTemplate(saved, moved)).toBe(false);
  expect(isSameTemplate(saved, { ...moved, plotStages: withSwapped(moved.plotStages, 0) })).toBe(
    true,
  );
  // Two separately built templates share no objects, so this passes by content and not by
  // identity.
  expect(isSameTemplate(saved, createBookCreationDefaults())).toBe(true);
  expect(isSameTemplate(saved, { ...saved, plotStages: saved.plotStages.slice(1) })).toBe(false);
});
