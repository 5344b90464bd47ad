/*
 * Pins down how a member of a team is parsed and what the helpers derive from parsed members. Most
 * cases spread a few fields over one valid stored member, so that a failure comes from those
 * fields alone. The first tests cover defaults, refusals and limits; the later ones cover draws,
 * the models a team needs and web search.
 */
import { expect, test } from "vitest";
import { parse, safeParse } from "@/domain/core/schema";
import {
  activeSubagentDraw,
  LongAgentSubagentDefinitionsSchema,
  ShortAgentSubagentDefinitionSchema,
  subagentCustomModelIds,
  subagentsNeedWebSearch,
  withSubagentWebSearchMode,
} from "./members";

/**
 * Holds only the required fields; the optional ones are left to the schema's defaults.
 */
const stored = {
  id: "editor",
  name: "润色",
  description: "润色正文",
  systemPrompt: "你是编辑。",
  enabled: true,
};
const member = (fields: object = {}) =>
  parse(ShortAgentSubagentDefinitionSchema, { ...stored, ...fields });
/**
 * "medium" keeps the choice valid without a temperature, which is required only when the thinking
 * level is "off".
 */
const custom = (modelId: string) => ({ modelMode: "custom", modelId, thinkingLevel: "medium" });

test("a member works like its parent agent unless told otherwise", () => {
  // The id is trimmed before its pattern is checked, so the spaces do no harm. The nested
  // evaluator gets its own default for the model mode.
  expect(member({ id: " editor ", draw: { enabled: true } })).toEqual({
    ...stored,
    agentMode: "standard",
    modelMode: "inherit",
    draw: { enabled: true, count: 3, selection: "manual", evaluator: { modelMode: "inherit" } },
  });
});

/**
 * Issues read as "path: message". For the evaluator the same message carries the longer path
 * "draw.evaluator.modelId".
 */
const ID = "id: Subagent id may contain only letters, numbers, underscores, and hyphens.";
const MODEL = "modelId: 单独配置模型时必须选择模型。";
const LEVEL = "thinkingLevel: 单独配置模型时必须选择思考等级。";
const TEMPERATURE = "temperature: 思考等级关闭时必须选择温度。";
test.each<[readonly string[], object]>([
  [[ID], { id: "_editor" }],
  [[ID], { id: "my.editor" }],
  [[MODEL, LEVEL], { modelMode: "custom" }],
  [[TEMPERATURE], { modelMode: "custom", modelId: "m", thinkingLevel: "off" }],
  [
    [`draw.evaluator.${MODEL}`],
    {
      draw: { enabled: true, evaluator: { modelMode: "custom", thinkingLevel: "high" } },
    },
  ],
])("refuses: %s", (issues, fields) => {
  // The whole message is compared, one issue to a line, so an extra, missing or reordered issue
  // fails the case.
  expect(() => member(fields)).toThrow(expect.objectContaining({ message: issues.join("\n") }));
});

// 2 is the highest temperature taken here, and a draw count must be whole and below 11. A model id
// may stay while the mode is "inherit", as the custom model rule returns early then.
test.each([
  [{ temperature: 2 }, true],
  [{ temperature: 2.01 }, false],
  [{ temperature: Number.POSITIVE_INFINITY }, false],
  [{ draw: { enabled: true, count: 11 } }, false],
  [{ draw: { enabled: true, count: 2.5 } }, false],
  [{ modelId: "kept-for-later" }, true],
])("%j is taken: %s", (fields, taken) => {
  const result = safeParse(ShortAgentSubagentDefinitionSchema, { ...stored, ...fields });
  expect(result.success).toBe(taken);
});

test("a team has up to sixty members, told apart whatever their letter case", () => {
  const team = (size: number) =>
    Array.from({ length: size }, (_, i) => ({ ...stored, id: `m${i}`, name: `成员${i}` }));
  expect(safeParse(LongAgentSubagentDefinitionsSchema, team(60)).success).toBe(true);
  expect(safeParse(LongAgentSubagentDefinitionsSchema, team(61)).success).toBe(false);

  // The second member repeats the first one's id in capitals under another name; the third has a
  // new id but the first one's name. That gives one issue at place 1 and one at place 2.
  const twins = [stored, { ...stored, id: "EDITOR", name: "校对" }, { ...stored, id: "b" }];
  expect(() => parse(LongAgentSubagentDefinitionsSchema, twins)).toThrow(
    expect.objectContaining({
      message: "1.id: Duplicate subagent id: EDITOR\n2.name: Duplicate subagent name: 润色",
    }),
  );
});

test("only members that don't change the work draw, and only their evaluators need a model", () => {
  const draw = { enabled: true, selection: "auto", evaluator: custom("judge") };
  const reader = member({ agentMode: "pure-read", draw, ...custom("writer") });
  const writer = member({ draw, ...custom("writer") });
  // Expects the very same draw object back, not a copy.
  expect(activeSubagentDraw(reader)).toBe(reader.draw);
  expect(activeSubagentDraw(writer)).toBeUndefined();
  // The writer is in standard mode, so its draw doesn't count and "judge" is left out; listing it
  // twice still gives its model once.
  expect(subagentCustomModelIds([writer, writer])).toEqual(["writer"]);
  expect(subagentCustomModelIds([writer, reader])).toEqual(["writer", "judge"]);
});

test("a member that searches the web on its own opens the web for the run", () => {
  const on = member({ webSearchMode: "on" });
  expect(subagentsNeedWebSearch([on])).toBe(true);
  expect(subagentsNeedWebSearch([{ ...on, enabled: false }])).toBe(false);
  expect(subagentsNeedWebSearch([{ ...on, agentMode: "pure-bare" }])).toBe(false);
  expect(subagentsNeedWebSearch()).toBe(false);
  // Going back to "inherit" drops the stored field, which leaves a member equal to one that never
  // had it.
  expect(withSubagentWebSearchMode(on, "inherit")).toEqual(member());
  expect(withSubagentWebSearchMode(on, "off").webSearchMode).toBe("off");
});
