// What some servers refuse or misread, whatever the dialect of their models.
import { list, record, str } from "@/agent/transport/http/json-values";
import type { Payload } from "@/agent/transport/stream/model-api";
import type { ModelCapabilities } from "@/domain/models/capabilities";
import { geminiOpenAIModelId } from "@/domain/models/gemini-ids";
import type { CustomModelConfig } from "@/domain/models/settings";
import { mapEntries, moveTokenLimit, renameRole } from "./body-edits";

/**
 * This text is also the marker that withRules searches for, so an instruction that already holds
 * exactly this string is not given it twice.
 */
export const PORTABLE_TOOL_CALL_RULES = [
  "【工具调用兼容规则】",
  "每次助手回复最多调用一个工具。需要读取多项资料或执行多个步骤时，先发出一个工具调用并等待工具结果，再发出下一个，直到完成任务。",
  "一次调用的 arguments 必须是单个 JSON 对象，不得拼接多个对象。",
].join("\n");

/** Some servers run the arguments of parallel calls together: ask for one call a reply. */
export function applyPortableToolCallPolicy(
  body: Payload,
  { toolSchemaProfile, api }: Pick<CustomModelConfig, "toolSchemaProfile" | "api">,
): void {
  // Without tools the body is left alone, which is also how an empty body passes through.
  if (toolSchemaProfile !== "portable" || list(body.tools).length === 0) return;
  if (api !== "openai-responses" && api !== "openai-completions") return;
  body.parallel_tool_calls = false;
  if (api === "openai-responses") body.instructions = withRules(str(body.instructions));
  else if (Array.isArray(body.messages))
    body.messages = messagesWithRules(body.messages.map(record));
}

/**
 * Adds the rules to the first system or developer message whose content is a string. One with
 * content in parts is passed over, and if none qualifies, a new system message goes in front.
 */
function messagesWithRules(messages: readonly Payload[]): Payload[] {
  const instruction = messages.find(
    ({ role, content }) =>
      (role === "system" || role === "developer") && typeof content === "string",
  );
  if (!instruction) return [{ role: "system", content: PORTABLE_TOOL_CALL_RULES }, ...messages];
  const content = withRules(str(instruction.content));
  // The match is by object identity, so just the message found above is replaced by a copy, even
  // if another has the same text.
  return messages.map((message) => (message === instruction ? { ...message, content } : message));
}

function withRules(instructions: string): string {
  if (instructions.includes(PORTABLE_TOOL_CALL_RULES)) return instructions;
  // An empty instruction is filtered out, so the rules then stand alone with no blank lines before
  // them.
  return [instructions, PORTABLE_TOOL_CALL_RULES].filter(Boolean).join("\n\n");
}

/** Takes out the fields that the catalog says this model's server refuses. */
export function applyCatalogTransportOptions(
  body: Payload,
  { compat }: Pick<ModelCapabilities, "compat">,
): void {
  // Each flag must be exactly false to remove a field; an unset flag leaves the body as it is.
  if (compat.supportsTemperature === false) {
    delete body.temperature;
    // The nested object is replaced, not edited, because inDialect copies the body's top level
    // alone and a delete here would reach the caller's own object.
    if (body.generationConfig) body.generationConfig = omit(body.generationConfig, "temperature");
  }
  if (compat.supportsUsageInStreaming === false) delete body.stream_options;
  if (compat.supportsStore === false) delete body.store;
  if (compat.supportsStrictMode === false) {
    // The strict mark can sit on the tool itself or inside its function, so both are cleared. The
    // function key is written back just where there was one, so a flat tool doesn't gain it.
    mapEntries(body, "tools", (tool) => ({
      ...omit(tool, "strict"),
      ...(tool.function !== undefined && { function: omit(tool.function, "strict") }),
    }));
  }
}

function omit(value: unknown, field: string): Payload {
  const { [field]: _omitted, ...rest } = record(value);
  return rest;
}

/** Gateways that put Gemini behind Chat Completions know only the API's older fields. */
export function applyGeminiOpenAIParameters(body: Payload, model: CustomModelConfig): void {
  if (!geminiOpenAIModelId(model)) return;
  moveTokenLimit(body, "max_completion_tokens", "max_tokens");
  delete body.store;
  // Stricter than the check in inDialect: here an unset flag also renames the role, and just an
  // explicit true keeps "developer".
  if (model.supportsDeveloperRole !== true) renameRole(body, "developer", "system");
  nameToolResults(body);
}

/** Gemini matches a result to its call by the tool's name. */
function nameToolResults(body: Payload): void {
  // Filled while the messages are walked, so a call has to come before its result. A result whose
  // call was not seen stays unnamed, and a repeated id takes the latest name.
  const nameById = new Map<unknown, string>();
  mapEntries(body, "messages", (message) => {
    const calls = message.role === "assistant" ? list(message.tool_calls).map(record) : [];
    for (const call of calls) {
      const { name } = record(call.function);
      if (typeof call.id === "string" && typeof name === "string") nameById.set(call.id, name);
    }
    const name = message.role === "tool" ? nameById.get(message.tool_call_id) : undefined;
    return name === undefined ? message : { ...message, name };
  });
}
