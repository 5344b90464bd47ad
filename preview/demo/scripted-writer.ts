// The demo's "model". It understands nothing: it reads the open document and proposes one more
// paragraph, by the same tools as a real model.
import type { CompletionRequest, Reply } from "../official-service/completions";

const INTRODUCTION = "我是演示用的固定脚本，不是 AI，也读不懂你的要求。";
export const ADDED_PARAGRAPH = "雨停了，巷口的灯还亮着。（这一段由演示脚本添加。）";

export function scriptedWriter({ messages, tools }: CompletionRequest): Reply {
  const promptAt = messages.findLastIndex(({ role }) => role === "user");
  const prompt = messages[promptAt]?.content ?? "";
  const results = messages.slice(promptAt).filter(({ role }) => role === "tool");
  const [first, second] = results.map(({ content }) => content);
  const offers = (name: string) => tools.some((tool) => tool.function.name === name);

  const query = /(?:^|\n)搜索[ ：:]*(.+)$/.exec(prompt)?.[1];
  if (query && offers("web_search")) {
    if (first !== undefined) return { text: "搜索结束，结果在上面的记录里。" };
    return { text: INTRODUCTION, toolCall: { name: "web_search", arguments: { query } } };
  }

  const target = openBookDocument(prompt) ?? openNovelDocument(prompt);
  if (!target || !offers("edit")) {
    return { text: `${INTRODUCTION}打开作品里的一篇正文再发消息，我会提议在它末尾加一段。` };
  }
  if (first === undefined) {
    const text = `${INTRODUCTION}我先读一下当前文档。`;
    return { text, toolCall: { name: "read", arguments: target } };
  }
  if (second === undefined) {
    const edit = { ...target, ...appendedTo(first), summary: "演示：在末尾加一段" };
    return { text: "读完了，我提议在末尾加一段。", toolCall: { name: "edit", arguments: edit } };
  }
  return { text: "脚本到此结束。上面是这次提议的结果，正文在“写作”页。" };
}

function openBookDocument(prompt: string): object | undefined {
  const stage = /^当前阶段: (\S+)$/m.exec(prompt)?.[1];
  if (stage === undefined) return undefined;
  if (stage === "character_design") return { kind: "character_overview", id: stage };
  if (stage !== "draft") return { kind: "plot_stage", id: stage };
  const id = /^当前用户正在操作的.*section_id=([^）]+)）$/m.exec(prompt)?.[1];
  return id === undefined ? undefined : { kind: "draft_section", id, document: "body" };
}

function openNovelDocument(prompt: string): object | undefined {
  const hint = /^当前阶段简要信息: .*read（id=([^,）]+)(?:, document=(\w+))?）/m.exec(prompt);
  if (hint) return { id: hint[1], document: hint[2] };
  if (/^当前剧情工作区: 全书故事线$/m.test(prompt)) return { id: "book_line" };
  const id = /^当前章卡: (\S+)$/m.exec(prompt)?.[1];
  if (id === undefined) return undefined;
  return { id, document: /^当前剧情工作区: 章卡/m.test(prompt) ? "card" : "body" };
}

/** A read gives some lines about the document, an empty line, and then its text. */
function appendedTo(readResult: string): object {
  const [head = "", ...paragraphs] = readResult.split("\n\n");
  if (head.includes("当前字数：0 字")) return { content: ADDED_PARAGRAPH };
  const ending = uniqueEnding(paragraphs.join("\n\n").trim());
  return { replacements: [{ original_text: ending, new_text: `${ending}\n\n${ADDED_PARAGRAPH}` }] };
}

/** The last lines, as many as it takes to occur only once: a replacement must match one place. */
function uniqueEnding(text: string): string {
  let start = text.length;
  do start = text.lastIndexOf("\n", start - 2) + 1;
  while (start > 1 && text.indexOf(text.slice(start)) !== start);
  return text.slice(start);
}
