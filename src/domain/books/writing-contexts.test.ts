import { describe, expect, it } from "vitest";
import { longAgentsMdCharacterCount } from "@/domain/novels/agents-md";
import {
  bookWritingContextCharacterCount,
  confirmLongWritingContextUpgrade,
  DEFAULT_LONG_WRITING_CONTEXT_V1,
  DEFAULT_SCRIPT_WRITING_CONTEXT,
  DEFAULT_SHORT_WRITING_CONTEXT,
  LEGACY_MOBILE_LONG_WRITING_CONTEXT,
  legacyLongWritingContextTemplate,
  previewLongWritingContextUpgrade,
  resolveLongWritingContext,
} from "./writing-contexts";

describe("the built-in writing contexts", () => {
  it.each([
    ["short", DEFAULT_SHORT_WRITING_CONTEXT, 824, [1, 3, 3, 5]],
    ["script", DEFAULT_SCRIPT_WRITING_CONTEXT, 806, [1, 3, 3, 5]],
  ])("the one of a %s work has its length and outline", (_, context, length, bulletsBySection) => {
    const [, ...sections] = context.split("\n## ");
    expect(bookWritingContextCharacterCount(context)).toBe(length);
    expect(context.match(/\n/g)).toHaveLength(27);
    expect(context.endsWith("\n")).toBe(true);
    expect(sections.map((section) => section.match(/^- /gm)?.length)).toEqual(bulletsBySection);
  });

  it("the one of a novel has its length", () => {
    expect(longAgentsMdCharacterCount(DEFAULT_LONG_WRITING_CONTEXT_V1)).toBe(3243);
    expect(new TextEncoder().encode(DEFAULT_LONG_WRITING_CONTEXT_V1)).toHaveLength(9195);
  });

  it("characters are counted as the author sees them", () => {
    expect(bookWritingContextCharacterCount("𠮷".repeat(3))).toBe(3);
    expect(longAgentsMdCharacterCount("𠮷".repeat(3))).toBe(3);
  });
});

describe("the writing context of a novel", () => {
  const template = legacyLongWritingContextTemplate("长夜");

  it("is the author's own wherever there is one", () => {
    for (const own of ["只写短句。", template]) {
      expect(resolveLongWritingContext(own)).toEqual({
        content: own,
        usedFallback: false,
        diagnostics: [],
      });
    }
  });

  it("is the built-in one for a run without any, which the author is told", () => {
    for (const stored of [undefined, "", " \n　", LEGACY_MOBILE_LONG_WRITING_CONTEXT]) {
      const { content, usedFallback, diagnostics } = resolveLongWritingContext(stored);
      expect(content).toBe(DEFAULT_LONG_WRITING_CONTEXT_V1);
      expect(usedFallback).toBe(true);
      expect(diagnostics).toHaveLength(1);
    }
  });

  it("is replaced only if the author confirms and never changed a character of it", () => {
    const afterYes = (current: string) =>
      confirmLongWritingContextUpgrade(previewLongWritingContextUpgrade(current, "长夜"), true);

    expect(afterYes(template)).toBe(DEFAULT_LONG_WRITING_CONTEXT_V1);
    expect(afterYes(LEGACY_MOBILE_LONG_WRITING_CONTEXT)).toBe(DEFAULT_LONG_WRITING_CONTEXT_V1);
    for (const kept of [template.trimEnd(), legacyLongWritingContextTemplate("白昼"), "我的写法"]) {
      expect(afterYes(kept)).toBe(kept);
    }
    const preview = previewLongWritingContextUpgrade(template, "长夜");
    expect(confirmLongWritingContextUpgrade(preview, false)).toBe(template);
  });
});
