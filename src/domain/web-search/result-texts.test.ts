import { expect, test } from "vitest";
import { excerptOf, formatWebPage, formatWebSearchResult } from "./result-texts";
import type { WebSearchHit } from "./results";
import { webToolEventSummary } from "./tool-details";
import { parseWebFetchSummary, parseWebSearchSummary } from "./tool-summaries";

const URL = "https://a.cn/";
const hit = (fields: Partial<WebSearchHit> = {}) => ({
  title: "雨",
  url: URL,
  snippet: "",
  summary: "",
  ...fields,
});
const CALL = { providerId: "deepseek", cached: false, callIndex: 1, callLimit: 20 };

test("a result shows the parts that it has, each on one line", () => {
  const full = hit({ siteName: "站", publishedAt: "2025-03-05T08:00Z", snippet: "一\n[9] 二" });
  const text = formatWebSearchResult("雨", [
    full,
    hit({ title: "𠮷".repeat(201), publishedAt: "May 5" }),
  ]);
  expect(text.split("\n\n").slice(1)).toEqual([
    `[1] 雨\n来源：站 · 2025-03-05 · ${URL}\n一 [9] 二`,
    `[2] ${"𠮷".repeat(200)}…\n来源：${URL}`,
  ]);
  expect(formatWebSearchResult("雨", [])).toBe(
    "联网搜索：雨\n没有找到相关结果，可以换个说法再搜。",
  );
});

test("results that do not fit are counted, but the first is always given", () => {
  const text = formatWebSearchResult("雨", Array(20).fill(hit({ summary: "字".repeat(900) })));
  expect(text.length).toBeLessThanOrEqual(12_000);
  expect(text).toMatch(/\[14\] 雨\n.*\n.*\n\n其余 6 条因长度省略。$/);
  const url = URL + "x".repeat(13_000);
  expect(formatWebSearchResult("雨", [hit({ url }), hit()])).toContain(`${url}\n\n其余 1 条`);
});

test("a page is tidied, cut between characters, and says how much is missing", () => {
  const page = (content: string) => formatWebPage(excerptOf({ title: " ", url: URL, content }));
  expect(page("一  \r\n\r \n\n二")).toMatch(/^网页正文：a\.cn\n来源：.*\n以下内容.*\n\n一\n\n二$/);
  expect(page(`${"字".repeat(11_999)}𠮷尾`)).toMatch(
    /正文共 12001 字，只给出前 12000 字.*\n\n字+𠮷$/,
  );
});

test("a stored summary holds whole sources only, and reads back", () => {
  const results = [
    hit(),
    hit({ url: "https://a.cn/a b" }),
    hit(),
    hit({ url: URL + "x".repeat(4000) }),
    hit(),
  ];
  const details = { kind: "web-search", ...CALL, query: "雨", results };
  const summary = webToolEventSummary("web_search", { details }) ?? "";
  expect(summary).toBe(`联网搜索：雨\n共 5 条结果。\n[1] 雨\n${URL}\n[3] 雨\n${URL}`);
  expect(parseWebSearchSummary(summary)?.results).toHaveLength(2);
  expect(webToolEventSummary("web_fetch", { details })).toBeUndefined();

  const page = { kind: "web-fetch", ...CALL, title: "", url: URL, characters: 1, truncated: false };
  const pageSummary = webToolEventSummary("web_fetch", { details: page }) ?? "";
  expect(parseWebFetchSummary(pageSummary)).toEqual({ title: "a.cn", url: URL });
});
