import { type JsonRecord, parsedJson, record } from "@/agent/transport/http/json-values";
import { isRecord } from "@/domain/core/is-record";

/** How the templates of Qwen, DeepSeek, Kimi, Mistral, Llama and others open a call. */
const OPENING =
  "<[|｜]?(?:tool|function|invoke|DSML|minimax:|python_(?:tag|start))|to=functions|\\[TOOL_CALLS\\]|```tool_code";
/** What stands between that and the tool's name. It is bounded, as some models repeat it for ever. */
const MARKUP =
  "(?:[\\s<>|｜_▁:=\"'{}[\\](),.]|tool|calls?|functions?|section|begin|sep|invoke|name|type|DSML|print|default_api){0,80}";
/** A text that speaks of calls, such as a story, quotes them. */
const QUOTATION = /`[^`\n]+`|“[^“”\n]*”|「[^「」\n]*」/g;
/** In a tag, the arguments can stand before the name. */
const JSON_OPENING = /(?:```(?:json|tool_code)?\s*\n|<tool_call>\s*)(?=\{)/g;
const JSON_END = /\}\s*(?:```|<\/tool_call>)/g;

/**
 * Whether a reply calls one of these tools in its text, as weak models do: in the tags of their own
 * template, or as a block of JSON. Calls of other tools belong to what the text tells.
 */
export function holdsToolCall(text: string, toolNames: readonly string[]): boolean {
  const names = `(?:${toolNames.join("|")})`;
  const call = new RegExp(`(?:${OPENING})${MARKUP}${names}(?!\\w)`, "i");
  // Llama writes calls as Python does, without any tag.
  const list = new RegExp(`^\\[${names}\\(\\w+=`);
  const told = text.replace(QUOTATION, "");
  if (call.test(told) || list.test(told)) return true;
  const blocks = [told, ...jsonBlocks(told)];
  return blocks.some((block) => isCall(record(parsedJson(block)), toolNames));
}

/** Looks at each part of the text once: an endless reply may open a block ten thousand times. */
function jsonBlocks(text: string): string[] {
  const blocks: string[] = [];
  let end = 0;
  for (const { index, 0: opening } of text.matchAll(JSON_OPENING)) {
    if (index < end) continue;
    const start = index + opening.length;
    JSON_END.lastIndex = start;
    const closing = JSON_END.exec(text);
    if (!closing) break;
    blocks.push(text.slice(start, closing.index + 1));
    end = JSON_END.lastIndex;
  }
  return blocks;
}

function isCall(value: JsonRecord, toolNames: readonly string[]): boolean {
  const { name, arguments: given = value.parameters } = record(value.function ?? value);
  return (
    toolNames.some((known) => known === name) && (typeof given === "string" || isRecord(given))
  );
}
