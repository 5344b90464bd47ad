/*
 * Checks the form's state changes as plain functions: a case builds a draft, applies a change and
 * compares what comes back. The thinking-level cases mostly print a draft as one string such as
 * "low [medium]", so a single comparison covers the levels, their order and the default. All
 * drafts are spread from one shared base, which no case alters.
 */
import { describe, expect, test } from "vitest";
import { modelConfig } from "../../../../tests/support/models/configs";
import {
  chooseApi,
  chooseProvider,
  createModelDraft,
  type ModelDraft,
  offeredLevels,
  setMode,
  toggleThinkingLevel,
  typeCustomThinkingLevel,
} from "./draft";

/**
 * Shared by all cases, so derive from it by spreading instead of assigning to it.
 */
const DRAFT = createModelDraft(modelConfig("a"));

const withLevels = (
  thinkingLevelOptions: ModelDraft["thinkingLevelOptions"],
  customThinkingLevel: string,
  defaultThinkingLevel: string,
): ModelDraft => ({ ...DRAFT, thinkingLevelOptions, customThinkingLevel, defaultThinkingLevel });

/** The offered levels, with the default in brackets. */
const levels = (draft: ModelDraft | null) =>
  draft &&
  offeredLevels(draft)
    .map((level) => (level === draft.defaultThinkingLevel ? `[${level}]` : level))
    .join(" ");

test("a built-in provider or another API empties the model id; a custom provider is only a name", () => {
  // Starts from another API than the preset's, so the switch to "openai-completions" is visible in
  // the result.
  const draft = { ...DRAFT, api: "anthropic-messages" } as const;
  expect(chooseProvider(draft, "custom")).toEqual({
    ...draft,
    provider: "custom",
    api: "openai-completions",
    baseUrl: "",
    modelId: "",
  });
  expect(chooseProvider(draft, "硅基流动")).toEqual({ ...draft, provider: "硅基流动" });
  expect(chooseApi(draft, "openai-responses")).toMatchObject({ modelId: "" });
});

describe("thinking levels", () => {
  // A null result passes through `levels` unchanged, so null in the last column means the press
  // was refused. Unticking "low" from max, low, high keeps the remaining order and gives "[max]
  // high".
  test.each([
    ["the last one stays", withLevels(["medium"], "", "medium"), "medium", null],
    ["an unusable custom one doesn't count", withLevels(["low"], "a b", "low"), "low", null],
    ["a custom one takes over", withLevels(["medium"], " ultra ", "medium"), "medium", "[ultra]"],
    ["the default moves", withLevels(["max", "low", "high"], "", "low"), "low", "[max] high"],
    ["ticking sorts", withLevels(["max", "medium"], "", "max"), "low", "low medium [max]"],
  ] as const)("pressing a chip: %s", (_, draft, level, expected) => {
    expect(levels(toggleThinkingLevel(draft, level))).toBe(expected);
  });

  test.each([
    [withLevels([], "", "off"), "[medium]"],
    [withLevels([], "ultra", "off"), "[ultra]"],
    [withLevels(["low", "medium"], "", "low"), "low [medium]"],
    [withLevels(["high", "max"], "", "off"), "[high] max"],
  ])("choosing thinking mode picks a default (%#)", (draft, expected) => {
    expect(levels(setMode(draft, "reasoning"))).toBe(expected);
  });

  test("temperature mode keeps the levels for a way back", () => {
    const draft = withLevels(["low"], "ultra", "ultra");
    const expected = { ...draft, reasoning: false, defaultThinkingLevel: "off" };
    expect(setMode(draft, "temperature")).toEqual(expected);
  });

  test("the default follows the custom level until its text is unusable", () => {
    // The draft is carried from one text to the next, so the order counts: the empty text moves
    // the default to "low", and "turbo" then no longer takes it back.
    let draft = withLevels(["low", "high"], "ultra", "ultra");
    const seen = ["ultra2 ", "", "turbo"].map((text) => {
      draft = typeCustomThinkingLevel(draft, text);
      return levels(draft);
    });
    expect(seen).toEqual(["low high [ultra2]", "[low] high", "[low] high turbo"]);
  });
});
