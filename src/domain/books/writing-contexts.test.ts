/*
 * Pins the size and outline of both default contexts, so an accidental edit of the texts shows up
 * here.
 */
import { describe, expect, it } from "vitest";
import { DEFAULT_SCRIPT_WRITING_CONTEXT } from "./script-writing-context";
import { DEFAULT_SHORT_WRITING_CONTEXT } from "./short-writing-context";
import { bookWritingContextCharacterCount } from "./writing-contexts";

describe("the built-in writing contexts", () => {
  it.each([
    ["short", DEFAULT_SHORT_WRITING_CONTEXT, 824, [1, 3, 3, 5]],
    ["script", DEFAULT_SCRIPT_WRITING_CONTEXT, 806, [1, 3, 3, 5]],
  ])("the one of a %s work has its length and outline", (_, context, length, bulletsBySection) => {
    // The part before the first second-level heading is dropped, so the bullet counts cover the
    // four headed sections.
    const [, ...sections] = context.split("\n## ");
    expect(bookWritingContextCharacterCount(context)).toBe(length);
    expect(context.match(/\n/g)).toHaveLength(27);
    expect(context.endsWith("\n")).toBe(true);
    expect(sections.map((section) => section.match(/^- /gm)?.length)).toEqual(bulletsBySection);
  });

  it("characters are counted as the author sees them", () => {
    // This character takes two UTF-16 units, so `length` would give 6 here.
    expect(bookWritingContextCharacterCount("𠮷".repeat(3))).toBe(3);
  });
});
