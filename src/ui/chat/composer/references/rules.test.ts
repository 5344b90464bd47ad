/*
 * Checks the rules for finding, filtering and inserting references and for following the caret.
 * Drafts are written with the caret marked in the text, and read splits them into the plain text
 * and a selection.
 */
import { expect, test } from "vitest";
import {
  COMPOSER_MAX_LENGTH,
  type ComposerReference,
  filterComposerReferences,
  findComposerReferenceMatch,
  insertComposerReference,
  selectionAfterComposerEdit,
  TEAM_COMPOSER_REFERENCE_TRIGGERS,
} from "./rules";

/** "|" marks the caret, or two of them a range. */
function read(marked: string) {
  const start = marked.indexOf("|");
  // The first marker shifts the second by one, hence the minus one: "hello |world|" has markers at
  // 6 and 12 and gives 6 to 11. With a single marker, as in "ab|", that would give 1, so max
  // restores 2.
  const end = Math.max(start, marked.lastIndexOf("|") - 1);
  return [marked.replaceAll("|", ""), { start, end }] as const;
}

function matchIn(marked: string) {
  const match = findComposerReferenceMatch(...read(marked));
  if (!match) throw new Error(`No reference in ${marked}`);
  return match;
}

// In "/a@b|" the last trigger is the @, which follows a letter, and the search doesn't fall back
// to the slash. In "/a#b|" the # isn't among the default triggers, so it is part of the query.
test.each([
  ["/|", "/"],
  ["今天/|后天", "/"],
  ["你好 @张|三", "@张"],
  ["@@|", "@"],
  ["/a#b|", "/a#b"],
  ["没有|", null],
  ["abc/|", null],
  ["C:/|", null],
  ["/a@b|", null],
  ["@张\u3000三|", null],
  ["@|张|", null],
  ["#成员|", null],
])("the reference being typed in %s is %s", (marked, typed) => {
  const match = findComposerReferenceMatch(...read(marked));
  // Without a match the expression is null itself, as the table expects.
  expect(match && match.trigger + match.query).toBe(typed);
});

test("# is a trigger for a team", () => {
  const match = findComposerReferenceMatch(...read("请#成|"), TEAM_COMPOSER_REFERENCE_TRIGGERS);
  expect(match).toEqual({ trigger: "#", start: 1, caret: 3, query: "成" });
});

test("candidates are those of the trigger's domain, by label or detail, in any case", () => {
  // The last option shows that label and detail are joined by a space: "a b" doesn't contain "ab".
  const options: ComposerReference[] = [
    { id: "label", domain: "material", label: "AB手册", detail: "" },
    { id: "skill", domain: "skill", label: "ab", detail: "" },
    { id: "detail", domain: "material", label: "角色卡", detail: "cab" },
    { id: "neither", domain: "material", label: "a", detail: "b" },
  ];
  const found = filterComposerReferences(options, matchIn("@aB|"));
  expect(found.map(({ id }) => id)).toEqual(["label", "detail"]);
});

test.each([
  ["参考@角|", "参考@角色卡 |"],
  ["参考@角|继续", "参考@角色卡 |继续"],
  ["参考@角|，继续", "参考@角色卡|，继续"],
])("an insertion makes %s into %s", (before, after) => {
  const [value, { start: caret }] = read(after);
  const inserted = insertComposerReference(read(before)[0], matchIn(before), "角色卡");
  expect(inserted).toEqual({ value, caret });
});

test("an insertion may fill the draft, but not pass its limit", () => {
  // The draft has 3,996 characters and the trigger. Two more and the added space make exactly
  // 4,000; three make 4,001 and are refused.
  const marked = `${"雨".repeat(COMPOSER_MAX_LENGTH - 4)}@|`;
  const insert = (label: string) =>
    insertComposerReference(read(marked)[0], matchIn(marked), label);
  expect(insert("角色")?.value).toHaveLength(COMPOSER_MAX_LENGTH);
  expect(insert("角色卡")).toBeNull();
});

// In the second case the text alone can't show which "a" is new; the old selection puts the caret
// at 4 - 2 = 2. The first and last cases don't fit a replaced selection and are settled by
// comparing the texts.
test.each([
  ["abc|", "ab|"],
  ["a|aa", "aa|aa"],
  ["hello |world|", "hello there|"],
  ["参考@jiao|，好", "参考@角|，好"],
])("editing %s leaves the caret at %s", (before, after) => {
  const [previous, selection] = read(before);
  const [next, caret] = read(after);
  expect(selectionAfterComposerEdit(previous, next, selection)).toEqual(caret);
});
