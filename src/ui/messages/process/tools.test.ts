/*
 * Checks the text a tool call shows, from its name, status and summaries to the finished row. The
 * label and web helpers are called directly with strings, and the last test sends whole events
 * through processTools, where order and object identity count too.
 */
import { expect, test } from "vitest";
import { toolEnd, toolStart } from "../../../../tests/support/agent/process-events";
import { processToolLabel, toolActivityLabel } from "./tool-labels";
import { processTools } from "./tools";
import { webToolDetail, webToolSources } from "./web-tools";

/**
 * The header counts six results. The first two share the host a.cn, so the five web addresses have
 * four distinct hosts, and the sixth address is a script that the sources must leave out.
 */
const SEARCH = [
  "联网搜索：小说",
  "共 6 条结果。",
  ...["a", "a", "b", "c", "d"].flatMap((host, at) => [
    `[${at + 1}] 标题`,
    `https://${host}.cn/${at}`,
  ]),
  "[6] 脚本",
  "javascript:alert(1)",
].join("\n");

// 𠮷 takes two UTF-16 units, so the row with 41 of them shows that a query is cut by whole
// characters, to 40 and an ellipsis. In the fetch rows with broken JSON, a closed url string still
// gives its host and an unclosed one gives none. The name "constructor" must not pick up a
// property inherited from Object.prototype.
test.each([
  ["read", "running", "", "", "正在读取文件"],
  ["read", "failed", "", "", "执行 读取对象正文 时出错"],
  ["list", "cancelled", "", "", "列出范围细节已停止"],
  ["edit", "succeeded", " 未修改：内容相同", "", "未修改"],
  ["edit", "failed", "未修改：内容相同", "", "修改失败"],
  ["delete", "succeeded", "未修改的部分保留", "", "修改结果已生成"],
  ["create", "succeeded", "", "", "文件创建变更已生成"],
  ["load_skill", "succeeded", "", "", "已执行 加载技能"],
  ["constructor", "running", "", "", "正在执行 constructor"],
  [
    "web_search",
    "running",
    "",
    `{"query":"${"𠮷".repeat(41)}"}`,
    `正在联网搜索「${"𠮷".repeat(40)}…」`,
  ],
  ["web_search", "succeeded", SEARCH, "", "已联网搜索「小说」· 6 条结果"],
  ["web_search", "succeeded", "联网搜索：\r\n没有找到相关结果", "", "已联网搜索 · 0 条结果"],
  ["web_search", "succeeded", "别的", "{", "已联网搜索"],
  ["web_fetch", "running", "", '{"url" : "https:\\/\\/a.cn/x","rea', "正在读取网页 a.cn"],
  ["web_fetch", "running", "", '{"url":"https://a.c', "正在读取网页"],
  ["web_fetch", "succeeded", "网页正文：\n来源：https://a.cn/x", "", "已读取网页 · a.cn"],
] as const)("%s, %s: label %#", (name, status, result, input, label) => {
  expect(processToolLabel(name, status, result, input)).toBe(label);
});

test("the tools of a library are named by their prefix", () => {
  const names = ["read_skill_entry", "search_material_entries", "edit_skill_entry", "other"];
  expect(names.map(toolActivityLabel)).toEqual(["读取资料", "查询资料", "修改资料", "执行工具"]);
});

test("a web tool shows only web addresses, three hosts of them, or why it failed", () => {
  expect(webToolSources("web_search", "succeeded", SEARCH)).toHaveLength(5);
  // a.cn appears once though two results have it, and d.cn falls past the limit of three.
  expect(webToolDetail("web_search", "succeeded", SEARCH)).toBe("a.cn · b.cn · c.cn");
  expect(webToolDetail("web_search", "cancelled", SEARCH)).toBe("");
  expect(webToolDetail("web_fetch", "failed", " 连接\n超时 ")).toBe("连接 超时");
  const forModel = "联网搜索：雨\n提示\n[1] 雨\n来源：站点 · 2026 · https://a.cn";
  expect(webToolSources("web_search", "succeeded", forModel)).toEqual([
    { title: "雨", url: "https://a.cn/" },
  ]);
});

test("a call follows its events, and keeps its record while later ones arrive", () => {
  // 180 characters just fit on the detail line, while 181 become 177 and an ellipsis. The third
  // event ends a call that never started, which must still get a row.
  const events = [
    toolStart(1, "a", "read", "甲".repeat(180)),
    toolStart(2, "b", "read", "{\n  乙\n}"),
    toolEnd(3, "never-started"),
    toolEnd(4, "b", "read", "丙".repeat(181)),
  ];
  const tools = processTools(events);
  expect(tools).toMatchObject([
    { id: "a", status: "running", detail: "甲".repeat(180) },
    { id: "b", label: "已读取文件", inputSummary: "{\n  乙\n}", detail: `${"丙".repeat(177)}…` },
    { id: "never-started", status: "succeeded", inputSummary: "" },
  ]);
  // toBe compares identity: the longer list holds the same event objects, so the memoized steps
  // must return the very record made before.
  expect(processTools([...events, toolStart(5, "c")])[1]).toBe(tools[1]);
});
