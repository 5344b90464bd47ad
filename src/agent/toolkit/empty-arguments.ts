// Some providers and gateways deliver a tool call without its arguments.
import type { AgentTool } from "@/agent/loop/tool";
import { isRecord } from "@/domain/core/is-record";
import type { CustomModelConfig } from "@/domain/models/settings";

/** Makes each tool that needs arguments refuse a call without any, and say whose fault that is. */
export function guardEmptyToolArguments(
  tools: readonly AgentTool[],
  onEmpty: (toolName: string) => void,
): AgentTool[] {
  return tools.map((tool) => {
    if (!needsArguments(tool)) return tool;
    const prepareArguments = (raw: unknown) => {
      if (!isEmpty(raw)) return tool.prepareArguments ? tool.prepareArguments(raw) : raw;
      onEmpty(tool.name);
      throw new Error(emptyToolArgumentsMessage(tool.name));
    };
    return { ...tool, prepareArguments };
  });
}

function emptyToolArgumentsMessage(toolName: string): string {
  return (
    `未收到 ${toolName} 工具的调用参数（arguments 为空）。本次调用没有执行，也没有生成待审提案；` +
    "这是模型服务或网关没有传递参数，不是作品数据或连接问题。" +
    `请按工具说明重新发起一次参数完整的 ${toolName} 调用。`
  );
}

export function emptyToolArgumentsDiagnostic(
  { api, provider, modelId }: Pick<CustomModelConfig, "api" | "provider" | "modelId">,
  toolName: string,
): object {
  return { operation: "tool-call", outcome: "empty-arguments", toolName, api, provider, modelId };
}

function needsArguments({ parameters }: AgentTool): boolean {
  const required = isRecord(parameters) ? parameters.required : undefined;
  return Array.isArray(required) && required.length > 0;
}

function isEmpty(raw: unknown): boolean {
  return raw === undefined || raw === null || (isRecord(raw) && Object.keys(raw).length === 0);
}
