export interface ScriptBodyCheckResult {
  readonly valid: boolean;
  readonly errors: readonly string[];
  readonly warnings: readonly string[];
}

// An indent never spans lines, or the patterns would be quadratic in a run of blank lines.
const TABLE_RULE = /^\s*(?:\|\s*)?:?-{3,}/;
const FORBIDDEN_HEADING = /^#{1,6}\s*(?:分析|创作思路|格式说明|工具记录)/m;
const SCENE_HEADING = /^[^\S\n\r\u2028\u2029]*\d+\.\s*(?:内景|外景)/m;
const ACTION_LINE = /^[^\S\n\r\u2028\u2029]*△/m;

/** Whether a text is the body of a screenplay and nothing else; warnings go back to the agent. */
export function validateScriptBodyContent(text: string): ScriptBodyCheckResult {
  const errors: string[] = [];
  const warnings: string[] = [];

  if (holdsTable(text)) errors.push("剧本正文不能包含 Markdown 表格。");
  if (FORBIDDEN_HEADING.test(text)) {
    errors.push("剧本正文不能包含分析、格式教程或工具记录标题。");
  }
  if (text.trim() !== "") {
    if (!SCENE_HEADING.test(text)) {
      warnings.push("未发现“序号. 内景/外景 地点 - 时间”格式的场景标题；若这是完整场景，请补齐。");
    }
    if (!ACTION_LINE.test(text)) {
      warnings.push("未发现以 △ 开头的动作或画面描述；若这是完整场景，请补齐。");
    }
  }
  return { valid: errors.length === 0, errors, warnings };
}

function holdsTable(text: string): boolean {
  const lines = text.split(/\r?\n/);
  return lines.some((line, place) => {
    const next = lines[place + 1];
    return line.includes("|") && next?.includes("|") === true && TABLE_RULE.test(next);
  });
}
