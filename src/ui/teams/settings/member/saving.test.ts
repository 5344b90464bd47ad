/*
 * Tests how a member's draft is refused or brought into its stored form, when it counts as
 * changed, and what its card reads. The tables list just the fields that matter for a case, and
 * each test spreads them over MEMBER, so a row shows its deviation from one valid member. Model
 * choices are checked against the single model in MODELS.
 */
import { expect, test } from "vitest";
import { DEFAULT_SUBAGENT_DRAW_EVALUATOR_PROMPT } from "@/domain/teams/draw-settings";
import type { SubagentDefinition } from "@/domain/teams/members";
import { modelConfig } from "../../../../../tests/support/models/configs";
import { DEFAULT_DRAW } from "./draw-changes";
import { memberBadges, memberModelSummary } from "./labels";
import { memberDraftChanged, prepareMemberSave, withSavedDraw } from "./saving";

type Fields = Partial<SubagentDefinition>;

/**
 * Besides "off" this model knows just the level "high", and its temperatures leave out 0.5, so the
 * rows with "low" and 0.5 are refused.
 */
const MODELS = [
  modelConfig("m", {
    reasoning: true,
    thinkingLevelOptions: ["high"],
    temperatureOptions: [0.1, 0.7, 1],
  }),
];
/**
 * Valid as it stands, and without draw or webSearchMode, so these appear in an expected member
 * only where a row adds them.
 */
const MEMBER: SubagentDefinition = {
  id: "a",
  name: "审稿",
  description: "审稿时",
  systemPrompt: "你是编辑。",
  enabled: true,
  agentMode: "pure-read",
  modelMode: "inherit",
};
/**
 * Thinking is on here, so the temperature of 1 is kept but has no effect. The rows that change it
 * to 0.1 rely on this.
 */
const OWN = { modelMode: "custom", modelId: "m", thinkingLevel: "high", temperature: 1 } as const;
/**
 * What remains after the draw was switched on and off again without other edits.
 */
const OFF = { ...DEFAULT_DRAW, enabled: false };
const NO_MODEL = { modelMode: "custom", thinkingLevel: "off" } as const;

const prepared = (fields: Fields) => prepareMemberSave({ ...MEMBER, ...fields }, MODELS);

// The second row breaks two rules, an unknown model and an empty name, and expects the model's
// message because models are checked before the schema runs.
test.each<[string, Fields]>([
  ["请填写成员名称。", { name: " " }],
  ["请选择可用模型。", { ...OWN, modelId: "gone", name: "" }],
  ["请选择所选模型支持的思考等级。", { ...OWN, thinkingLevel: "low" }],
  ["请选择所选模型配置中的温度。", { ...OWN, thinkingLevel: "off", temperature: 0.5 }],
  [
    "评估助手：请选择可用模型。",
    { draw: { ...DEFAULT_DRAW, selection: "auto", evaluator: NO_MODEL } },
  ],
])("refuses: %s", (message, fields) => {
  expect(prepared(fields)).toEqual({ ok: false, message });
});

const withRules = (prompt: string) => ({
  draw: { ...OFF, evaluator: { modelMode: "inherit", prompt } as const },
});

// The second object holds what is stored on top of MEMBER, so an empty one means that the draft's
// extras vanish. A draw that is off disappears while it equals the defaults, but stays once its
// count is 5.
test.each<[string, Fields, Fields]>([
  ["untouched draw settings", { draw: OFF, webSearchMode: "inherit", name: " 审稿 " }, {}],
  ["empty rules", withRules(""), {}],
  ["the built-in rules", withRules(` ${DEFAULT_SUBAGENT_DRAW_EVALUATOR_PROMPT}\n`), {}],
  ["own rules", withRules(" 选短的 "), withRules("选短的")],
  ["a count for later", { draw: { ...OFF, count: 5 } }, { draw: { ...OFF, count: 5 } }],
  [
    "an evaluator without a model",
    { draw: { ...DEFAULT_DRAW, evaluator: NO_MODEL } },
    { draw: DEFAULT_DRAW },
  ],
  ["a model for later", { ...OWN, modelMode: "inherit" }, { ...OWN, modelMode: "inherit" }],
])("the stored form of %s", (_, draft, stored) => {
  // toEqual treats a key set to undefined like an absent one, so these rows don't tell the two
  // apart.
  expect(prepared(draft)).toEqual({ ok: true, member: { ...MEMBER, ...stored } });
});

// The temperature pair shows the rule: going from 1 to 0.1 is no change while thinking is "high",
// but is one when it is "off".
test.each<[boolean, Fields, Fields]>([
  [false, { draw: OFF, webSearchMode: "inherit" }, {}],
  [false, {}, { ...OWN, modelMode: "inherit" }],
  [false, OWN, { ...OWN, temperature: 0.1 }],
  [true, { ...OWN, thinkingLevel: "off" }, { ...OWN, thinkingLevel: "off", temperature: 0.1 }],
  [true, OWN, { ...OWN, modelMode: "inherit" }],
  [true, {}, { webSearchMode: "off" }],
  [true, { draw: DEFAULT_DRAW }, { draw: { ...DEFAULT_DRAW, countMode: "auto" } }],
  [true, withRules("甲"), withRules("乙")],
])("is a change: %s (%#)", (isChange, before, after) => {
  // The earlier member is cleaned first, as the comparison itself doesn't drop an untouched draw.
  const stored = withSavedDraw({ ...MEMBER, ...before });
  expect(memberDraftChanged(stored, { ...MEMBER, ...after })).toBe(isChange);
});

// Settings without effect in a mode get no badge: "standard" hides an enabled draw, and
// "pure-bare" hides web search even when it is "on".
test.each<[string, Fields]>([
  [
    "已停用 纯净·只读 抽卡×4 跟随主智能体模型",
    { enabled: false, draw: { ...DEFAULT_DRAW, count: 4 } },
  ],
  ["联网 跟随主智能体模型", { agentMode: "standard", draw: DEFAULT_DRAW, webSearchMode: "on" }],
  ["纯净·无工具 跟随主智能体模型", { agentMode: "pure-bare", webSearchMode: "on" }],
  ["纯净·只读 独立模型 · 联网：一直关闭", { ...OWN, webSearchMode: "off" }],
])("a card reads %s", (text, fields) => {
  const member = { ...MEMBER, ...fields };
  const badges = memberBadges(member).map(({ label }) => label);
  expect([...badges, memberModelSummary(member)].join(" ")).toBe(text);
});
