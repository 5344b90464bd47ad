import { describe, expect, it } from "vitest";
import { longAgentsMdCharacterCount } from "./agents-md";
import {
  confirmLongWritingContextUpgrade,
  DEFAULT_LONG_WRITING_CONTEXT_V1,
  LEGACY_MOBILE_LONG_WRITING_CONTEXT,
  legacyLongWritingContextTemplate,
  previewLongWritingContextUpgrade,
  resolveLongWritingContext,
} from "./long-writing-context";

describe("the writing context of a novel", () => {
  const template = legacyLongWritingContextTemplate("长夜");

  it("has its built-in length, counted as the author sees characters", () => {
    expect(longAgentsMdCharacterCount(DEFAULT_LONG_WRITING_CONTEXT_V1)).toBe(3275);
    expect(longAgentsMdCharacterCount("𠮷".repeat(3))).toBe(3);
    expect(new TextEncoder().encode(DEFAULT_LONG_WRITING_CONTEXT_V1)).toHaveLength(9291);
  });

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
