import { expect, it } from "vitest";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";
import { smallNovel } from "../../../../tests/support/works/small-novel";

it("a file that an edit names twice is found, though the rest of the novel had passed", () => {
  const novel = smallNovel();
  const path = "long/chapters/A.md";
  const [first, second, ...others] = novel.chapters;
  if (!first || !second) throw new Error("The novel has two chapters.");

  const bookLine = { ...novel.bookLine, path: second.body.path };
  const chapters = [
    { ...first, body: { ...first.body, path } },
    { ...second, body: { ...second.body, path: path.toLowerCase() } },
    ...others,
  ];

  expect(() => parseLongWorkspaceIndex({ ...novel, bookLine })).toThrow("chapters.1.body.path: ");
  for (const _ of ["at first", "and again"]) {
    expect(() => parseLongWorkspaceIndex({ ...novel, chapters })).toThrow(
      "chapters.1.body.path: Duplicate portable long-form file path: long/chapters/a.md",
    );
  }
});
