import { describe, expect, test } from "vitest";
import type { LibraryAgentRunSpec } from "@/agent/library/run-spec";
import { contentText } from "@/agent/transport/messages/system-messages";
import {
  AUTO_APPROVE_PROPOSAL_SUBMITTED,
  PROPOSAL_WAITS_FOR_AUTHOR,
} from "@/agent/writing/prompts/approval";
import { createShortWorkspaceContentRevision as revisionOf } from "@/domain/catalog/content-revision";
import { libraryMutationSchema } from "@/domain/catalog/library/mutation";
import { safeParse } from "@/domain/core/schema";
import { callsReply } from "../../../../tests/support/agent/agent-loop";
import {
  libraryRunSpec,
  librarySnapshot,
  snapshotEntry,
} from "../../../../tests/support/agent/library-agent";
import { required } from "../../../../tests/support/required";
import { buildLibraryAgentTools } from "./tool-set";

const RAIN = "雨下了一夜。\n天亮时雨停了。";
const NEW_ENTRY = { stage_id: "intro", title: "开场", name: "开场", description: "用于开头" };
const GROUP = {
  groupId: "group",
  groupTitle: "都市",
  omittedEntryCount: 2,
  readableLibraries: [
    { libraryId: "lib", title: "桥段", kind: "plot" },
    { libraryId: "peer", title: "杂记", kind: "other" },
  ],
  entries: [
    snapshotEntry("rain", "雨夜", RAIN),
    snapshotEntry("cut", "长文", "开头", { truncated: true, originalLength: 120_000 }),
    snapshotEntry("peer/rain", "雨夜", "别处的雨", {
      stageId: "other",
      readOnly: true,
      sourceLibraryId: "peer",
      sourceLibraryTitle: "杂记",
    }),
  ],
};

function openTools(library: Record<string, unknown> = {}, more: Partial<LibraryAgentRunSpec> = {}) {
  const spec = libraryRunSpec({ workspace: librarySnapshot(library), ...more });
  const tools = buildLibraryAgentTools(spec);
  const tool = (start: string) => required(tools.find(({ name }) => name.startsWith(start)));
  /** The mutation is one that the event mapper would pass on. */
  async function call(start: string, args: object = {}, id = "call:1") {
    const { content = [], details } = await tool(start).execute(id, args);
    const parsed = safeParse(libraryMutationSchema, details);
    return { text: contentText(content), mutation: parsed.success ? parsed.output : undefined };
  }
  const text = async (start: string, args?: object) => (await call(start, args)).text;
  return { tools, tool, call, text };
}

describe("the tool set", () => {
  test("of a read-only library can't write", () => {
    expect(openTools({ readOnly: true }).tools.map(({ name }) => name)).toEqual([
      "list_material_entries",
      "read_material_entry",
      "search_material_entries",
      "load_skill",
    ]);
  });

  test("filters by every stage in use but creates only in allowed ones, and names peers", () => {
    const { tool } = openTools(GROUP);
    const allowed = ["pacing", "intro", "plot_refine"];
    expect(tool("create").parameters).toHaveProperty("properties.stage_id.enum", allowed);
    expect(tool("list").parameters).toMatchObject({
      properties: {
        stage_id: { enum: [...allowed, "other"] },
        library_id: { enum: ["lib", "peer"] },
      },
    });
    expect(tool("edit").parameters).not.toHaveProperty("properties.library_id");
    expect(openTools().tool("list").parameters).not.toHaveProperty("properties.library_id");
  });
});

describe("reading", () => {
  test("lists a group's entries with their sources", async () => {
    expect(await openTools(GROUP).text("list")).toBe(
      `素材库：《桥段》｜当前快照 3 条｜分组：《都市》｜可读 2 个成员库｜另有 2 条因容量限制未载入

1. 雨夜｜栏目：剧情设计（pacing）｜来源库：桥段（lib）｜当前库｜entry_id=rain｜字数=13
2. 长文｜栏目：剧情设计（pacing）｜来源库：桥段（lib）｜当前库｜entry_id=cut｜字数=2｜正文已截断
3. 雨夜｜栏目：其他素材（other）｜来源库：杂记（peer）｜只读｜entry_id=peer/rain｜字数=4`,
    );
    expect(await openTools().text("list", { stage_id: "intro" })).toMatch(
      /0 条\n\n暂无素材条目。$/,
    );
  });

  test.each([
    [{ entry_id: "lib/rain" }, RAIN],
    [{ entry_id: "rain", library_id: "peer" }, "来源：同分组成员库《杂记》（只读）\n\n别处的雨"],
    [{ name: " 雨夜 ", stage_id: "pacing" }, RAIN],
    [{ entry_id: "cut" }, "开头\n\n注意：本轮只提供前 2 个字符，原文共 120,000 个字符"],
    [{ entry_id: "rain" }, "匹配到多个条目，请补充 library_id 或 stage_id：\n- 雨夜｜剧情设计"],
    [{ name: "雨夜" }, "找到 2 个同名条目「雨夜」"],
    [
      { name: "长" },
      "相近条目：\n- 长文｜剧情设计（pacing）｜entry_id=cut\n注意：当前快照另有 2 条",
    ],
    [{ name: "雪" }, "未找到名为「雪」的条目"],
    [{ entry_id: "gone", name: "长文" }, "未找到 entry_id=gone 的素材条目。"],
    [{}, "请提供 entry_id 或 name。"],
  ])("reads %j", async (address, expected) => {
    expect(await openTools(GROUP).text("read", address)).toContain(expected);
  });

  test("searches without case, stops at its budget, and never splits a character", async () => {
    const entries = [
      snapshotEntry("t", "AA 制", "无"),
      snapshotEntry("a", "甲", `首行\n${"😀".repeat(8)}AaaA${"😀".repeat(8)}aa`),
      snapshotEntry("b", "乙", "aa"),
    ];
    const args = { query: "aa", max_matches: 2, context_chars: 11 };
    expect(await openTools({ entries }).text("search", args)).toBe(`素材库：《桥段》
搜索：aa

【剧情设计】AA 制（entry_id=t）｜标题命中

【剧情设计】甲（entry_id=a）
1. L2:C17 chars 19-21
…😀😀😀😀😀😀AaaA😀😀😀😀…
2. L2:C19 chars 21-23
…😀😀😀😀😀AaaA😀😀😀😀😀…

已返回 2 处正文匹配。`);
  });

  test("says what a fruitless search could not see", async () => {
    expect(await openTools(GROUP).text("search", { query: "雪" })).toBe(
      "未在当前素材库及同分组成员库可见快照中找到「雪」。存在截断条目，不能据此判断完整原文没有匹配。另有 2 条因容量限制未载入。",
    );
  });

  test.each([
    ["创建一个素材 [general]", "【技能：创建一个素材】\n\n先查重"],
    ["创建", "【技能：创建一个素材】"],
    ["一个素材", "匹配到多个可读取技能"],
    ["私藏", "找到同名已附加技能「别库 · 私藏」，但不在当前智能体读取范围内。\n当前可读取"],
    ["[x]", "（查询：[x]）"],
  ])("loads the skill %s", async (name, expected) => {
    const attachedSkills = [
      { id: "1", title: "创建一个素材", content: "先查重" },
      { id: "2", title: "整理一个素材", content: "先读取" },
      { id: "3", title: "别库 · 私藏", content: "不可读" },
    ];
    expect(await openTools({}, { attachedSkills }).text("load", { name })).toContain(expected);
  });
});

describe("creating", () => {
  test("writes the header, and lets later calls see the entry", async () => {
    const { call, text } = openTools();
    expect((await call("create", { ...NEW_ENTRY, body: "正文" })).mutation).toEqual({
      kind: "library-entry-mutation",
      operation: "create",
      creationId: "pending:material:call-1",
      domain: "material",
      libraryId: "lib",
      stageId: "intro",
      title: "开场",
      baseTitle: "开场",
      text: '---\nname: "开场"\ndescription: "用于开头"\n---\n\n正文',
      baseRevision: revisionOf(""),
      baseProjectRevision: 3,
      summary: "已生成创建素材条目「开场」的变更，等待用户审阅。",
    });
    expect(await text("list")).toContain("entry_id=pending:call-1");
    expect(await text("create", NEW_ENTRY)).toContain("栏目「导语设计」中已存在同名条目「开场」");
  });

  test("an edit of a new entry repeats its own creation and no other", async () => {
    const { call } = openTools();
    const created = required((await call("create", NEW_ENTRY, "调用甲")).mutation);
    const other = await call("create", { ...NEW_ENTRY, stage_id: "pacing" }, "调用乙");
    const edit = { name: "开场", stage_id: "intro", mode: "append", body: "续" };
    const creationId = "pending:material:---";
    expect(created).toMatchObject({ creationId });
    expect(other.mutation).toMatchObject({ creationId: `${creationId}-2` });
    expect((await call("edit", edit)).mutation).toMatchObject({
      operation: "create",
      creationId,
      baseRevision: revisionOf(created.text),
    });
  });

  test.each([
    [{}, "技能格式错误 · 技能正文不能为空"],
    [{ title: " " }, "title 不能为空。"],
    [{ title: "😀".repeat(129) }, "最多 256 个字符"],
    [{ body: "字".repeat(99_999) }, "正文超过 100,000 个字符"],
  ])("refuses a skill (%#)", async (changes, reason) => {
    const { call } = openTools({ domain: "skill", kind: "style", entries: [] });
    expect(await call("create", { ...NEW_ENTRY, stage_id: "draft", ...changes })).toEqual({
      text: expect.stringContaining(reason),
    });
  });
});

describe("editing", () => {
  const fragments = (...pairs: [string, string][]) => ({
    mode: "replace_fragments",
    replacements: pairs.map(([original_text, new_text]) => ({ original_text, new_text })),
  });

  test("needs a read or a search first, and builds each change on the one before", async () => {
    const { call, text } = openTools({}, { writeApprovalMode: "auto-approve" });
    const append = { entry_id: "rain", mode: "append", body: " 晴。 " };
    await text("list");
    expect(await text("edit", append)).toContain("请先调用 read_material_entry");
    await text("search", { query: "天亮" });
    const first = await call("edit", append);
    expect(first.text).toMatch(/正文追加变更，已提交自动保存/);
    expect(first.mutation).toMatchObject({
      text: `${RAIN}\n\n晴。`,
      baseRevision: revisionOf(RAIN),
      summary: "已生成素材条目「雨夜」的正文追加变更。",
    });
    const second = await call("edit", { name: "雨夜", ...fragments(["晴", "$&阴"], ["阴", "雪"]) });
    expect(second.mutation).toMatchObject({
      text: `${RAIN}\n\n$&雪。`,
      baseRevision: revisionOf(`${RAIN}\n\n晴。`),
    });
    const renamed = await call("edit", { name: "雨夜", mode: "append", title: "雪夜" });
    expect(renamed.mutation).toMatchObject({
      title: "雪夜",
      baseTitle: "雨夜",
      text: second.mutation?.text,
    });
  });

  test.each([
    ["lib/rain", fragments(["一夜", "两夜"], ["雪", "霜"]), "没有找到第 2 个原文片段：雪"],
    ["lib/rain", fragments(["雨", "雪"]), "第 1 个原文片段出现多次"],
    ["lib/rain", fragments(["一夜", "一夜"]), "没有实际变化"],
    ["lib/rain", { mode: "replace", body: "新" }, "未覆盖：该条目已有正文"],
    ["lib/rain", { mode: "replace" }, "replace 模式需要提供 body"],
    ["lib/rain", { mode: "append", body: " " }, "body 不能为空"],
    ["lib/rain", { mode: "append", body: "字".repeat(100_000) }, "共 100,016 个字符"],
    ["lib/rain", { mode: "append", body: "续", title: "长文" }, "已存在同名条目「长文」"],
    ["lib/rain", { mode: "append", title: "😀".repeat(129) }, "最多 256 个字符"],
    ["cut", { mode: "append", body: "续" }, "超过本轮安全快照上限"],
    ["peer/rain", { mode: "append", body: "续" }, "来自同分组其它库《杂记》"],
  ])("a refused edit changes nothing (%#)", async (entry_id, change, reason) => {
    const { call, text } = openTools(GROUP);
    const before = await text("read", { entry_id });
    expect(await call("edit", { entry_id, ...change })).toEqual({
      text: expect.stringContaining(reason),
    });
    expect(await text("read", { entry_id })).toBe(before);
  });

  test("a change is made once, and the same words again only where they are quoted", async () => {
    const { call, text } = openTools({ overview: "" });
    await text("read", { name: "雨夜" });
    const refrain = { mode: "append", body: "啦啦啦。" };
    const line = fragments(["雨下", "风起了。雨下"]);
    for (const [tool, change] of [
      ["edit_material_entry", { name: "雨夜", ...refrain }],
      ["edit_material_entry", { name: "雨夜", ...line }],
      ["edit_material_library", refrain],
    ] as const) {
      expect((await call(tool, change)).mutation).toBeDefined();
      expect(await call(tool, change)).toEqual({
        text: expect.stringMatching(/^无需修改：本轮已经做过这项修改/),
      });
    }
    const again = fragments(["啦啦啦。", "啦啦啦。\n\n啦啦啦。"]);
    expect((await call("edit", { name: "雨夜", ...again })).mutation).toMatchObject({
      text: `风起了。${RAIN}\n\n啦啦啦。\n\n啦啦啦。`,
    });
  });

  test("a paragraph that stood there before the run can be appended once more", async () => {
    const { call, text } = openTools({ entries: [snapshotEntry("rain", "雨夜", "甲\n\n乙")] });
    await text("read", { name: "雨夜" });
    const append = { name: "雨夜", mode: "append", body: "乙" };
    expect((await call("edit", append)).mutation).toMatchObject({ text: "甲\n\n乙\n\n乙" });
    expect((await call("edit", append)).mutation).toBeUndefined();
  });

  test("a song gets its refrain behind each verse, and a model that only repeats itself ends", async () => {
    const { call, text } = openTools({ entries: [snapshotEntry("song", "歌", "歌词")] });
    await text("read", { name: "歌" });
    const append = async (body: string) =>
      (await call("edit", { name: "歌", mode: "append", body })).mutation !== undefined;
    const song = ["一", "二", "三", "四"].flatMap((verse) => [`第${verse}段`, "啦啦", "雨停了。"]);
    for (const paragraph of song) expect(await append(paragraph), paragraph).toBe(true);
    expect(await append("雨停了。")).toBe(false);
    const rounds = [];
    for (let at = 0; at < 6; at += 1) rounds.push(await append(at % 2 === 0 ? "啦啦" : "雨停了。"));
    expect(rounds.slice(2)).not.toContain(true);
    expect(await text("read", { name: "歌" })).toMatch(/第四段\n\n啦啦\n\n雨停了。/);
  });

  test("in a text with CR LF, several lines are found, and all line ends stay alike", async () => {
    const { call, text } = openTools({
      entries: [snapshotEntry("r", "雨", "雨。\r\n风。\r\n雪。")],
    });
    await text("read", { name: "雨" });
    await call("edit", { name: "雨", mode: "append", body: "一\n二" });
    const edit = fragments(["雪。\n\n一\n二", "霜。\n露。"]);
    expect((await call("edit", { name: "雨", ...edit })).mutation).toMatchObject({
      text: "雨。\r\n风。\r\n霜。\r\n露。",
    });
  });

  test("who reads and replaces a text in one reply has not seen it", async () => {
    const { tool } = openTools();
    const reply = callsReply([]);
    const inReply = (start: string, args: object) =>
      tool(start).execute("call", { name: "雨夜", ...args }, undefined, undefined, reply);
    await inReply("read", {});
    const replace = { mode: "replace", body: "新文", allow_overwrite_existing: true };
    expect(await inReply("edit", replace)).toMatchObject({
      content: [{ text: expect.stringMatching(/^未修改：请先调用 read_material_entry/) }],
    });
    expect(await inReply("edit", { mode: "append", body: "晴。" })).toMatchObject({
      details: { text: `${RAIN}\n\n晴。` },
    });
  });

  test("under automatic approval, the model is told that a text waits of which little is left", async () => {
    const entries = [snapshotEntry("rain", "雨夜", "雨".repeat(1000))];
    const { text } = openTools({ entries }, { writeApprovalMode: "auto-approve" });
    const edit = (change: object) => text("edit_material_entry", { name: "雨夜", ...change });
    const replace = { mode: "replace", allow_overwrite_existing: true };
    await text("read", { name: "雨夜" });
    // No step removes most of the text before it.
    for (const length of [500, 300, 3000]) {
      const answer = await edit({ ...replace, body: "晴".repeat(length) });
      expect(answer).toContain(AUTO_APPROVE_PROPOSAL_SUBMITTED);
    }
    for (const answer of [
      await edit({ ...replace, body: "雪".repeat(500) }),
      await edit({ mode: "append", body: "晴。" }),
      await text("edit_material_library", { ...replace, body: "" }),
    ]) {
      expect(answer).toContain(PROPOSAL_WAITS_FOR_AUTHOR);
    }
  });

  test("the overview of a library with the longest title still gives a mutation", async () => {
    const { call } = openTools({ title: "长".repeat(256) });
    const change = { mode: "replace", body: "新介绍", allow_overwrite_existing: true };
    expect((await call("edit_material_library", change)).mutation).toMatchObject({
      operation: "edit-overview",
      title: `${"长".repeat(250)} · 库介绍`,
      text: "新介绍",
      baseRevision: revisionOf("收录桥段。"),
    });
  });

  test("an overview that was cut can't be edited", async () => {
    const { call } = openTools({ overviewTruncated: true, overviewOriginalLength: 200_000 });
    expect(await call("edit_material_library", { mode: "append", body: "续" })).toEqual({
      text: "未修改：当前素材库介绍超过本轮安全快照上限（原文 200,000 字），无法在看不到完整原文时写入。",
    });
  });
});
