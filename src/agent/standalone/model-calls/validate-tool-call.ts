import {
  type Call,
  type Tool,
  validateToolArguments,
} from "@/agent/transport/tools/argument-validation";

export function validateToolCall(tools: readonly Tool[], call: Call): unknown {
  const tool = tools.find(({ name }) => name === call.name);
  if (!tool) throw new Error(`Tool "${call.name}" not found`);
  return validateToolArguments(tool, call);
}
