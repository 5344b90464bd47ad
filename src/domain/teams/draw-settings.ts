import * as v from "valibot";
import { subagentDrawCountSchema } from "@/domain/conversation/replies/subagent-events";
import { trimmedTextSchema } from "@/domain/core/field-schemas";
import { type RecordOf, rules } from "@/domain/core/schema";
import { modelChoiceFields, validateSubagentCustomModel } from "./model-choice";

export const SUBAGENT_DRAW_DEFAULT_COUNT = 3;
export const SUBAGENT_DRAW_EVALUATOR_PROMPT_MAX_LENGTH = 20_000;

export const DEFAULT_SUBAGENT_DRAW_EVALUATOR_PROMPT = [
  "你是抽卡评估助手。同一个子任务被独立执行了多次，你要从这些候选结果里选出最适合交给主智能体的一份。",
  "",
  "评估步骤：",
  "1. 先读懂任务：明确硬性要求（字数、格式、视角、必须包含或不得出现的内容）和任务想达到的效果。",
  "2. 排除不合格的候选：偏离任务、遗漏硬性要求、设定或事实前后矛盾、明显没写完的，优先排除。",
  "3. 在剩余候选中比较：任务完成度、内容质量（准确、具体、有新意）、文字表达（通顺、有节奏、风格符合任务要求）。",
  "4. 几份都不理想时，选问题最少、最容易修改的一份，并在理由里写明它的主要缺点。",
  "",
  "理由要具体，指出选中的候选胜在哪里，不要泛泛而谈。",
].join("\n");

/** Who picks the result: the author, or the evaluator. */
const SubagentDrawSelectionSchema = v.picklist(["manual", "auto"]);

/** A set number of results for every task, or as many as the parent agent asks for. */
const SubagentDrawCountModeSchema = v.picklist(["fixed", "auto"]);

/** The model that picks a result, and how it is told to. */
const SubagentDrawEvaluatorSchema = v.pipe(
  v.strictObject({
    prompt: v.exactOptional(trimmedTextSchema(1, SUBAGENT_DRAW_EVALUATOR_PROMPT_MAX_LENGTH)),
    ...modelChoiceFields,
  }),
  rules((evaluator, report) => validateSubagentCustomModel(evaluator, report)),
);
export type SubagentDrawEvaluator = RecordOf<typeof SubagentDrawEvaluatorSchema>;

/** How a member does one task several times over, so that the best result can be taken. */
export const SubagentDrawSettingsSchema = v.strictObject({
  enabled: v.boolean(),
  countMode: v.exactOptional(SubagentDrawCountModeSchema),
  count: v.exactOptional(subagentDrawCountSchema, SUBAGENT_DRAW_DEFAULT_COUNT),
  selection: v.exactOptional(SubagentDrawSelectionSchema, "manual"),
  evaluator: v.exactOptional(SubagentDrawEvaluatorSchema, {}),
});
export type SubagentDrawSettings = RecordOf<typeof SubagentDrawSettingsSchema>;
