import type { AgentTool } from "@/agent/loop/tool";
import { buildSubagentSystemPrompt } from "@/agent/team/prompts/system-prompt";
import { assertProviderToolSchemas } from "@/agent/transport/tools/schema-portability";
import { withoutWebTools, withWebSearchPrompt } from "@/agent/web-search/prompt";
import type { WebSearchSession } from "@/agent/web-search/session";
import { withWebSearchTool } from "@/agent/web-search/tools";
import type { AgentEquipment } from "@/agent/writing/session/equipment";
import type { LibraryAgentRunSpec } from "./run-spec";
import { buildLibraryAgentTools } from "./tools/tool-set";

export function equipLibraryAgent(
  spec: LibraryAgentRunSpec,
  webSearch: WebSearchSession | undefined,
): AgentEquipment {
  const { toolCallPrefix: prefix } = spec;
  const plain = withWebSearchTool(buildLibraryAgentTools(spec), webSearch);
  const tools = prefix ? plain.map((tool) => withCallPrefix(tool, prefix)) : plain;
  assertProviderToolSchemas(tools);
  return { tools, systemPrompt: withWebSearchPrompt(framedPrompt(spec, tools), tools) };
}

function withCallPrefix(tool: AgentTool, prefix: string): AgentTool {
  return { ...tool, execute: (id, ...rest) => tool.execute(`${prefix}:${id}`, ...rest) };
}

function framedPrompt(
  { delegatedMember, systemPrompt }: LibraryAgentRunSpec,
  tools: readonly AgentTool[],
): string {
  if (!delegatedMember) return systemPrompt;
  return buildSubagentSystemPrompt(
    { ...delegatedMember, systemPrompt, contextMode: "parent-snapshot" },
    withoutWebTools(tools),
  );
}
