import { expect, test } from "vitest";
import { type MarketplacePublishLibraryInput, rebasedDraft } from "./publish-draft";

const library = (...contents: readonly string[]): MarketplacePublishLibraryInput => ({
  contentType: "library",
  title: "节奏",
  overview: "",
  kind: "style",
  libraryType: "short",
  entries: contents.map((content) => ({ stageId: "draft", title: "同名", content })),
});

test("a library's newer texts reach its draft, under what was typed there", () => {
  const read = library("慢开场。\n\n错子。", "转折。", "收尾。");
  const now = { ...library("慢开场。\n\n错字。", "新转折。"), overview: "新简介" };
  expect(rebasedDraft(read, read, now)).toBe(now);

  const typed = { ...library("慢慢开场。\n\n错子。", "转折。", "收束。"), title: "我的节奏" };
  expect(rebasedDraft(typed, read, now)).toEqual({
    ...library("慢慢开场。\n\n错字。", "新转折。"),
    title: "我的节奏",
    overview: "新简介",
  });
});

test("a skill's draft keeps its own title and text, and a group's its newer members", () => {
  const { entries: _, ...fields } = library();
  const skill = { ...fields, contentType: "skill", stageId: "draft" } as const;
  const read = { ...skill, content: "少用副词。" };
  const typed = { ...read, title: "白描", content: "少用副词。多用动词。" };
  const now = { ...read, content: "开头。\n\n少用副词。" };
  expect(rebasedDraft(typed, read, now)).toEqual({
    ...now,
    title: "白描",
    content: "开头。\n\n少用副词。多用动词。",
  });

  const group = (...ids: readonly string[]) => ({
    contentType: "group" as const,
    title: "甲",
    overview: "",
    items: ids.map((id) => ({ contentType: "skill" as const, id })),
  });
  const described = { ...group("1"), overview: "说明" };
  expect(rebasedDraft(described, group("1"), group("1", "2"))).toEqual({
    ...group("1", "2"),
    overview: "说明",
  });
});
