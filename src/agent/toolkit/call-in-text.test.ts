import { expect, test } from "vitest";
import { holdsToolCall } from "./call-in-text";

const TOOLS = ["read", "edit", "create_skill_entry"];
const ARGUMENTS = '{"kind": "draft", "id": "draft"}';

test.each([
  `<tool_call>\n{"name": "read", "arguments": ${ARGUMENTS}}\n</tool_call>`,
  "<tool_call>\n<function=read>\n<parameter=id>\ndraft\n</parameter>\n</function>\n</tool_call>",
  "<tool_call>read\n<arg_key>id</arg_key>\n<arg_value>draft</arg_value>\n</tool_call>",
  '<function_calls>\n<invoke name="read">\n<parameter name="id">draft</parameter>',
  '<minimax:tool_call>\n<invoke name="read">',
  `<｜tool▁calls▁begin｜><｜tool▁call▁begin｜>function<｜tool▁sep｜>read\n\`\`\`json\n${ARGUMENTS}\n\`\`\``,
  `好的。<｜tool▁calls▁begin｜><｜tool▁call▁begin｜>read<｜tool▁sep｜>${ARGUMENTS}<｜tool▁call▁end｜>`,
  '<｜DSML｜function_calls>\n<｜DSML｜invoke name="edit">\n<｜DSML｜parameter name="id" string="true">',
  `<|tool_calls_section_begin|><|tool_call_begin|>functions.read:0<|tool_call_argument_begin|>${ARGUMENTS}`,
  `[TOOL_CALLS][{"name": "read", "arguments": ${ARGUMENTS}}]`,
  `[TOOL_CALLS]create_skill_entry[ARGS]${ARGUMENTS}`,
  `<|python_tag|>{"type": "function", "name": "read", "parameters": ${ARGUMENTS}}`,
  '<|python_tag|>read.call(id="draft")',
  '[read(kind="draft", id="draft"), read(kind="draft", id="other")]',
  `<tool_call>\n{"arguments": ${ARGUMENTS}, "name": "read"}\n</tool_call>`,
  `<|channel|>commentary to=functions.read <|constrain|>json<|message|>${ARGUMENTS}`,
  `<function=read>${ARGUMENTS}</function>`,
  `{"name": "read", "parameters": ${ARGUMENTS}}`,
  `我来读。\n\`\`\`json\n{"name": "read", "arguments": ${ARGUMENTS}}\n\`\`\`\n读完了。`,
  '```tool_code\nprint(default_api.read(id="draft"))\n```',
])("a call in %s", (text) => {
  expect(holdsToolCall(text, TOOLS)).toBe(true);
});

test.each([
  '屏幕上闪过一行 <tool_call>{"name": "open_door", "arguments": {"id": 7}}</tool_call>，门开了。',
  "她念出最后的口令：<｜tool▁calls▁begin｜>。没有人回答。",
  'Qwen 把调用写成 `<tool_call>{"name": "read", "arguments": {}}</tool_call>`，Kimi 则用 `<|tool_call_begin|>`。',
  "[read(1)]",
  "终端里只剩一句“[TOOL_CALLS]read[ARGS]{}”，像一句遗言。",
  '```json\n{"name": "林晚", "arguments": "没有"}\n```',
  ...["<tool_call>", "<tool_call>{", "“", "```json\n{"].map((repeated) => repeated.repeat(10_000)),
])("no call in %#", (text) => {
  expect(holdsToolCall(text, TOOLS)).toBe(false);
});
