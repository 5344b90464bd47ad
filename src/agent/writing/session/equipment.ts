import type { AgentTool } from "@/agent/loop/tool";
import { assertProviderToolSchemas } from "@/agent/transport/tools/schema-portability";
import { LONG_NINE_TOOLS_SENTENCE } from "@/agent/writing/prompts/long-profile";
import type { WritingAgentRunContext } from "@/agent/writing/run-context";
import { createBookToolState } from "@/agent/writing/tools/book/state";
import { createKilnQuestionTool } from "@/agent/writing/tools/question";
import { createKilnWritingAgentTools } from "@/agent/writing/tools/tool-set";
import { isWebToolName } from "@/domain/agent/tool-names";
import { QuillmereError } from "@/domain/core/app-error";
import type { ParentRun, SessionOptions } from "./services";

/** The tools of a run's agent, and the system prompt that names them. */
export interface AgentEquipment {
  readonly tools: readonly AgentTool[];
  readonly systemPrompt: string;
}

export function equipAgent(
  spec: WritingAgentRunContext,
  run: Omit<ParentRun, "bookState">,
  { createSpawnSubagentTool, platform }: SessionOptions,
): AgentEquipment {
  const { toolNames, toolExecutor: executor, libraryManagement } = spec;
  const { webSearch } = run;
  if (toolNames.length > 0 && !executor) {
    throw new QuillmereError("configuration", "写作工具已声明但没有装配执行端口。");
  }
  const bookState = createBookToolState(spec);
  const host = { ...run, clock: platform.clock };
  const own = executor ? createKilnWritingAgentTools(spec, executor, host, bookState) : [];
  const subagentTool = createSpawnSubagentTool?.(spec, { ...run, bookState });
  if (subagentTool) own.push(subagentTool);
  if (libraryManagement && executor && !own.some(({ name }) => name === "ask_user_question")) {
    own.push(createKilnQuestionTool(spec, executor, host));
  }

  const tools = webSearch?.withWebSearchTool(own) ?? own;
  assertProviderToolSchemas(tools);
  const prompt = subagentTool ? withToolList(spec.systemPrompt, tools) : spec.systemPrompt;
  return { tools, systemPrompt: webSearch?.withWebSearchPrompt(prompt, tools) ?? prompt };
}

/** The profiles name a fixed set of tools, which delegation makes untrue. */
function withToolList(systemPrompt: string, tools: readonly AgentTool[]): string {
  return [
    systemPrompt.replace(
      LONG_NINE_TOOLS_SENTENCE,
      "Use only the tools that are actually available in this round.",
    ),
    "",
    "【本轮实际可用工具（含委派）】",
    ...tools
      .filter(({ name }) => !isWebToolName(name))
      .map(({ name, label }) => `- ${name}（${label}）`),
  ].join("\n");
}
