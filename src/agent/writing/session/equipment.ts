import type { AgentTool } from "@/agent/loop/tool";
import { assertProviderToolSchemas } from "@/agent/transport/tools/schema-portability";
import { withWebSearchPrompt } from "@/agent/web-search/prompt";
import { withWebSearchTool } from "@/agent/web-search/tools";
import { LONG_NINE_TOOLS_SENTENCE } from "@/agent/writing/prompts/long-profile";
import type { WritingAgentRunContext } from "@/agent/writing/run-context";
import { createBookToolState } from "@/agent/writing/tools/book/state";
import { createKilnQuestionTool } from "@/agent/writing/tools/question";
import { createKilnWritingAgentTools } from "@/agent/writing/tools/tool-set";
import { isWebToolName } from "@/domain/agent/tools/names";
import { QuillmereError } from "@/domain/core/app-error";
import type { ParentRun, RunReports, RunWebSearchHandle, SessionServices } from "./services";

/** The tools of a run's agent, and the system prompt that names them. */
export interface AgentEquipment {
  readonly tools: readonly AgentTool[];
  readonly systemPrompt: string;
}

interface EquippedRun extends RunReports, Pick<ParentRun, "getParentMessages"> {
  readonly webSearch: RunWebSearchHandle;
}

export function equipAgent(
  spec: WritingAgentRunContext,
  { webSearch, ...run }: EquippedRun,
  services: SessionServices,
): AgentEquipment {
  const { toolNames, toolExecutor: executor, libraryManagement } = spec;
  const { createSpawnSubagentTool, secrets, platform, usage } = services;
  if (toolNames.length > 0 && !executor) {
    throw new QuillmereError("configuration", "写作工具已声明但没有装配执行端口。");
  }
  const bookState = createBookToolState(spec);
  const host = { ...run, clock: platform.clock };
  const own = executor ? createKilnWritingAgentTools(spec, executor, host, bookState) : [];
  const subagentTool = createSpawnSubagentTool(spec, secrets, {
    ...run,
    bookState,
    platform,
    usage,
    webSearchSession: webSearch.session,
  });
  if (subagentTool) own.push(subagentTool);
  if (libraryManagement && executor && !own.some(({ name }) => name === "ask_user_question")) {
    own.push(createKilnQuestionTool(spec, host));
  }

  const tools = withWebSearchTool(own, webSearch.mainSession);
  assertProviderToolSchemas(tools);
  const prompt = subagentTool ? withToolList(spec.systemPrompt, tools) : spec.systemPrompt;
  return { tools, systemPrompt: withWebSearchPrompt(prompt, tools) };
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
