import { QuillmereError } from "@/domain/core/app-error";
import { SchemaValidationError } from "@/domain/core/schema";

const GENERAL_HINT = "工具执行失败；请根据工具说明检查目标 kind、id 和 document 后重试。";

const MAX_LENGTH = 800;
const WEB_ADDRESS = /https?:\/\//i;
const CREDENTIAL_WORD = /\b(?:api[_-]?key|authorization|bearer|securestore)\b/i;
const PATH_SEPARATOR = /[/\\]/;
const WORKSPACE_FILE = /\.(?:md|json|tmp)\b/i;

/** What a model may be told of a tool's failure: nothing that could hold a key, address or path. */
export function safeWritingAgentToolError(failure: unknown): string {
  if (failure instanceof QuillmereError) return failure.detail.message;
  if (failure instanceof SchemaValidationError) {
    const [issue] = failure.issues;
    const message = issue?.message ?? "不符合约定";
    if (isSafe(message)) return `工具参数无效：${issue?.path.join(".") || "参数"} ${message}`;
  }
  return failure instanceof Error && isSafe(failure.message) ? failure.message : GENERAL_HINT;
}

function isSafe(message: string): boolean {
  const text = message.trim();
  if (text === "" || text.length > MAX_LENGTH) return false;
  if (WEB_ADDRESS.test(text) || CREDENTIAL_WORD.test(text)) return false;
  return !(PATH_SEPARATOR.test(text) && WORKSPACE_FILE.test(text));
}
