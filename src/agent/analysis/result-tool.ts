import { type Static, Type } from "typebox";
import type { AgentTool } from "@/agent/loop/tool";
import { kilnStrictToolSampling } from "@/agent/toolkit/parameters";
import { type AnalysisResult, analysisResultSchema } from "@/domain/analysis/records";
import { parse } from "@/domain/core/schema";

const parameters = Type.Object({
  name: Type.String(),
  description: Type.String(),
  content: Type.String(),
});

/** The only tool of one analysis. It keeps the first valid result; after an invalid one the model may try again. */
export function createResultTool(assertNotStopped: () => void) {
  let accepted: AnalysisResult | undefined;

  function submit(args: unknown): string {
    assertNotStopped();
    if (accepted) return "结果已经提交，本次任务只允许提交一次。";
    accepted = parse(analysisResultSchema, args);
    return "结果已提交预览，待用户确认保存。";
  }

  const tool: AgentTool<Static<typeof parameters>> = {
    name: "write_analysis_result",
    label: "生成短篇拆书结果",
    description: "提交 name、description、content 完整 Markdown 正文到预览区。不会保存到资料库。",
    parameters,
    ...kilnStrictToolSampling(parameters),
    execute: async (_toolCallId, args) => ({
      content: [{ type: "text", text: submit(args) }],
      details: {},
      terminate: true, // the model has nothing to add, and would be sent the whole story again
    }),
  };
  return { tool, acceptedResult: () => accepted };
}
