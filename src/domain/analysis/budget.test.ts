/*
 * Checks which selections of stories are refused and with which message, then finds the exact
 * length at which a story stops fitting.
 */
import { expect, test } from "vitest";
import { required } from "../../../tests/support/required";
import { assertAnalysisBudget } from "./budget";
import { DEFAULT_ANALYSIS_PROFILES } from "./defaults";
import type { AnalysisSource } from "./records";

const single = { ...required(DEFAULT_ANALYSIS_PROFILES[0]), systemPrompt: "拆" }; // 2 tokens
const multiple = { ...single, selectionMode: "multiple" } as const;
const MODEL = { contextWindow: 128_000, maxTokens: 8192 }; // leaves 67,084 tokens

function story(id: string, text = "雨"): AnalysisSource {
  return { id, title: "t", text, kind: "paste", importedAt: "2026-03-05T09:07:00.000Z" };
}

// The repeated story meets a single preset, so two refusals could apply. The expected message pins
// that the count and the ids are checked first.
test.each([
  ["no story", [], multiple, "请选择 1–10 本不同的短篇。"],
  ["one story twice", [story("a"), story("a")], single, "请选择 1–10 本不同的短篇。"],
  ["eleven", [..."abcdefghijk"].map((id) => story(id)), multiple, "请选择 1–10 本不同的短篇。"],
  ["two for a single preset", [story("a"), story("b")], single, "当前预设仅支持选择一本短篇。"],
])("refuses %s", (_, sources, profile, message) => {
  expect(() => assertAnalysisBudget(sources, profile, MODEL)).toThrow(message);
});

test("a story fits up to the last token, counted as it is sent", () => {
  const head = "😀雨\n"; // 1.5 + 1.5 + 0.5
  // The tokens left for plain characters are 67,078.5. At a quarter token each that is 268,314
  // characters, of which the JSON around the text takes 89.
  const quarters = (67_084 - 2 - 3.5) * 4 - JSON.stringify([story("a", "")]).length;
  const check = (length: number) => () =>
    assertAnalysisBudget([story("a", head + "x".repeat(length))], single, MODEL);
  expect(check(quarters)).not.toThrow();
  // One more quarter token is already too much.
  expect(check(quarters + 1)).toThrow("所选全文超过当前模型上下文");
});
