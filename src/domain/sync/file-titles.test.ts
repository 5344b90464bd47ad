/*
 * Checks the titles given to the files of a story, a novel and a library, and the fallback for an
 * unknown path.
 */
import { expect, test } from "vitest";
import { itemsOfAnotherDevice } from "../../../tests/support/sync/workspace";
import { syncFileTitle } from "./file-titles";
import { syncIssue } from "./metadata";

const { story, novel, library } = await itemsOfAnotherDevice();

test.each([
  [story, ["人物设计", "第一节 · 正文"]],
  [novel, ["正文 · 第一卷 · 第一章", "人物设计 · 主角 · 主角 · 核心档案"]],
  [library, ["守塔人"]],
])("the files of $kind have the titles that the drawer shows", (item, expected) => {
  const issue = syncIssue({ key: "", title: "", reason: "conflict", message: "", local: item });
  const titles = Object.keys(item.files).map((path) => syncFileTitle(issue, path));
  // Other titles may be present, in any order; the next check then rules out a title that is still
  // a nested path.
  expect(titles).toEqual(expect.arrayContaining(expected));
  expect(titles.filter((title) => title.includes("/"))).toEqual([]);
  expect(syncFileTitle(issue, "notes/new.md")).toBe("notes/new.md");
});
