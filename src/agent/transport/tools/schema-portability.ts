// Some providers refuse a union at a schema's root, or `const` anywhere. A run checks its tools
// first, so that such a mistake of ours shows with every provider and not only with those.

import { QuillmereError } from "@/domain/core/app-error";
import { isRecord } from "@/domain/core/is-record";

const UNION_KEYWORDS = ["anyOf", "oneOf", "allOf"];

export function assertProviderToolSchemas(
  tools: readonly { readonly name: string; readonly parameters: unknown }[],
): void {
  for (const { name, parameters } of tools) assertProviderToolParameterSchema(name, parameters);
}

function assertProviderToolParameterSchema<Schema>(name: string, parameters: Schema): Schema {
  const problem = portabilityProblem(parameters);
  if (problem) throw new QuillmereError("configuration", `工具“${name}”${problem}`);
  return parameters;
}

function portabilityProblem(schema: unknown): string | undefined {
  if (!isRecord(schema)) return "的参数 Schema 必须是 JSON Schema 对象。";
  if (schema.type !== "object") return '的参数 Schema 根节点必须声明 type: "object"。';
  const union = UNION_KEYWORDS.find((keyword) => Array.isArray(schema[keyword]));
  if (union) return `的参数 Schema 根节点不得使用 ${union}。`;
  return usesConst(schema) ? "参数 Schema 不得使用 const，请改用字符串 enum。" : undefined;
}

function usesConst(value: unknown): boolean {
  if (typeof value !== "object" || value === null) return false;
  return Object.hasOwn(value, "const") || Object.values(value).some(usesConst);
}
