// A reply stores the result of a web tool as a short text; its tool row reads that text back.
import { httpUrl } from "./urls";

export interface WebSource {
  readonly title: string;
  readonly url: string;
}

export interface WebSearchSummary {
  readonly query: string;
  readonly resultCount: number;
  readonly results: readonly WebSource[];
}

const SOURCE_PREFIX = "来源：";

export function parseWebSearchSummary(text: string): WebSearchSummary | undefined {
  const [first, ...lines] = trimmedLines(text);
  const query = textAfter("联网搜索：", first);
  if (query === undefined) return undefined;
  const results = lines.flatMap((line, at) => {
    const title = /^\[\d+\] (.+)$/.exec(line)?.[1]?.trim();
    const next = lines[at + 1];
    const url = title && httpUrl(textAfter(SOURCE_PREFIX, next)?.split(" · ").at(-1) ?? next);
    return title && url ? [{ title, url }] : [];
  });
  return { query, resultCount: statedCount(lines[0]) ?? results.length, results };
}

export function parseWebFetchSummary(text: string): WebSource | undefined {
  const [first, second] = trimmedLines(text);
  const title = textAfter("网页正文：", first);
  const url = httpUrl(textAfter(SOURCE_PREFIX, second));
  return title !== undefined && url ? { title, url } : undefined;
}

function trimmedLines(text: string): string[] {
  return text.split("\n").map((line) => line.trim());
}

function textAfter(prefix: string, line = ""): string | undefined {
  return line.startsWith(prefix) ? line.slice(prefix.length).trim() : undefined;
}

function statedCount(line = ""): number | undefined {
  if (line.startsWith("没有找到相关结果")) return 0;
  const count = /^共 (\d+) 条结果/.exec(line)?.[1];
  return count === undefined ? undefined : Number(count);
}
