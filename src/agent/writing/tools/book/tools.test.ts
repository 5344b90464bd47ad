/*
 * Drives the book tools by name, as a model would, and checks the answer text together with the
 * intents the helper recorded. The first tests cover refusals and how ids and edits are
 * understood; the later ones follow the directory through a run's proposals, its limits and the
 * wording under automatic approval. Every writingTools call sets up a separate set of tools, and
 * the directory is shared between two sets only where a test passes the same bookState to both.
 * Several expectations rest on the default book of the support helpers, which has two sections,
 * section_1 and section_2.
 */
import { expect, test } from "vitest";
import {
  AUTO_APPROVE_PROPOSAL_SUBMITTED,
  PROPOSAL_WAITS_FOR_AUTHOR,
} from "@/agent/writing/prompts/approval";
import type { BookDirectorySnapshot } from "@/domain/agent/directory-snapshot";
import {
  bookDirectory,
  directoryEntry,
  runtimeContext,
} from "../../../../../tests/support/agent/runtime-contexts";
import { plainResult, writingTools } from "../../../../../tests/support/agent/writing-tools";
import { sectionEditProposal } from "../../../../../tests/support/works/proposals";
import { createBookToolState } from "./state";

/**
 * The spaces are deliberate: readDirectory trims the id before comparing it.
 */
const WORKSPACE = { kind: "workspace", id: " workspace " };
const SECTION = { kind: "draft_section", id: "section_1" };
const OVERVIEW = { kind: "character_overview", id: "character_design" };
/**
 * One title is in Latin letters so that the duplicate check can be tried with different case.
 */
const characters = [directoryEntry("character_lin", "Lin"), directoryEntry("character_zhou", "周")];

function bookWith(changes: Partial<BookDirectorySnapshot>) {
  return { runtimeContext: runtimeContext("short", { directory: bookDirectory(changes) }) };
}
const LIST_STYLE = bookWith({ characterFormat: "list", characters });

/**
 * Finds the line with the new id whatever its key is, since the key differs by kind. The m flag
 * lets ^ and $ match at line ends, as the id stands below the summary.
 */
function createdId(text: string): string | undefined {
  return /^\w+_id=(.+)$/m.exec(text)?.[1];
}

test.each<[string, object, string]>([
  ["read", SECTION, "读取 draft_section 必须指定 document=body 或 character_state。"],
  ["read", { kind: "character", id: "林晚" }, "不存在人物条目 林晚。请用 read（kind=workspace"],
  ["read", { kind: "plot_stage", id: "stage_x" }, "不存在剧情结构 stage_x。"],
  ["read", { ...OVERVIEW, document: "body" }, "character_overview 目标不接受 document 参数。"],
  ["read", { ...OVERVIEW, id: "people" }, "人物概览的稳定 id 固定为 character_design。"],
  ["read", { kind: "draft", id: "all" }, "正文目录的稳定 id 固定为 draft。"],
  ["read", { ...WORKSPACE, document: "body" }, "作品对象目录不接受 document"],
  ["read", { ...SECTION, document: "body", include_all_sections: true }, "仅用于 kind=draft"],
  ["create", { kind: "character", meta: { title: "lin " } }, "已存在同名人物条目。"],
  [
    "create",
    { kind: "character", meta: { title: "新", after_id: "x", description: "y" } },
    "当前 kind 不接受 meta.description、meta.after_id。",
  ],
  ["create", { kind: "plot_stage", meta: { title: "新" } }, "必须提供 meta.description。"],
  ["create", { kind: "draft_section", meta: { title: " " } }, "meta.title 不能为空。"],
  ["create", { kind: "draft_section", meta: { title: "雨夜" } }, "正文目录已存在同名章节。"],
  [
    "create",
    { kind: "draft_section", meta: { title: "新", after_id: "x" } },
    "找不到插入位置章节 x。",
  ],
  ["edit", { ...SECTION, content: "文" }, "写入 draft_section 必须指定 document"],
  ["edit", { ...SECTION, content: "文", meta: { title: "名" } }, "必须且只能选择"],
  ["edit", { id: "section_1", meta: { move: "up" } }, "无法确定修改对象。"],
  ["edit", { id: "draft/1.md", document: "body", content: "" }, "不存在章节 draft/1.md。"],
  [
    "edit",
    {
      ...OVERVIEW,
      replacements: ["甲", "乙"].map((new_text) => ({ original_text: "他", new_text })),
    },
    "original_text 不能重复",
  ],
  ["delete", OVERVIEW, "当前人物为条目样式"],
])("%s %j is refused: %s", async (name, args, text) => {
  // The book is in list style, so a character id gets as far as the lookup instead of being
  // refused for the format, and deleting the overview is refused.
  const { call, intents } = writingTools("short", LIST_STYLE);
  expect(await call(name, args)).toMatch(/^failed: /);
  expect(await call(name, args)).toContain(text);
  // Stays empty after both calls: a refusal happens while the intent is being built, before
  // anything is handed to the executor.
  expect(intents).toEqual([]);
});

// The last row is a bare title. It resolves to section_1 because exactly one section bears it;
// with two of that name listedId would refuse.
test.each(["雨夜 (section_1)", "section_id=section_1", "section_1／body", "雨夜"])(
  "an id copied as %j is understood",
  async (id) => {
    const { call, intents } = writingTools("short");
    await call("read", { kind: "draft_section", id, document: "body" });
    expect(intents).toMatchObject([{ target: { id: "section_1" } }]);
  },
);

// The default book is in text style. The read is refused while its target is resolved, the
// creation in characterFields.
test("in text style there are no character entries", async () => {
  const { call } = writingTools("short");
  const entry = { kind: "character", id: "character_lin" };
  expect(await call("read", entry)).toContain("请使用 kind=character_overview");
  expect(await call("create", { kind: "character", meta: { title: "林" } })).toContain(
    "同一份总稿",
  );
});

// The rows without a kind show both ways to infer a section: a document is named, or the id of a
// known section comes with a new title. The last row shows that an empty content beside meta
// doesn't count as a second choice.
test.each([
  [{ id: "section_1", document: "body", content: "" }, "清空《雨夜 · 正文》的内容", "rewrite"],
  [
    { ...OVERVIEW, replacements: [{ original_text: " 他", new_text: "" }], summary: " " },
    "局部修改《人物概览》的内容",
    "replace",
  ],
  [{ id: "section_2", meta: { title: "破晓" } }, "更新《天明》的属性", "metadata"],
  [{ id: "section_2", content: "", meta: { title: "破晓" } }, "更新《天明》的属性", "metadata"],
])("the edit %j is staged as %s", async (args, summary, mode) => {
  const { call, intents } = writingTools("short");
  expect((await call("edit", args)).split("\n")[0]).toBe(summary);
  expect(intents).toMatchObject([{ summary, change: { mode }, allowOverwrite: false }]);
});

test("the directory follows the run's proposals, for every agent that shares the state", async () => {
  // Handed to two sets of tools below, which stand for two agents of one run.
  const bookState = createBookToolState(LIST_STYLE);
  const { call } = writingTools("short", { bookState });
  const meta = { title: "午夜", after_id: "section_1", word_count_requirement: " 八百字 " };
  const added = createdId(await call("create", { kind: "draft_section", meta }));
  await call("edit", {
    kind: "character",
    id: "character_zhou",
    meta: { move: "up", title: "周舟" },
  });
  // The entry is already first after the previous move. Its new position would be -1, which
  // applyEditedState raises to 0; toSpliced would count a negative position from the end of the
  // list.
  await call("edit", { kind: "character", id: "character_zhou", meta: { move: "up" } });
  // For a section the directory's description field holds the word count requirement, so a
  // description in meta must not overwrite it. The line for 暴雨 below still shows 两千字.
  await call("edit", { ...SECTION, meta: { title: "暴雨", description: "不适用" } });
  await call("edit", { kind: "plot_stage", id: "stage_outline", meta: { description: "分节。" } });
  // Deleting a stage empties its text but keeps it in the list, so the directory below still shows
  // it, while section_2 disappears.
  await call("delete", { kind: "plot_stage", id: "stage_plot" });
  await call("delete", { ...SECTION, id: "section_2" });

  // Read through a second set of tools, so the changes can only have come through the shared
  // state.
  const directory = await writingTools("short", { bookState }).call("read", WORKSPACE);
  expect(directory).toContain("人物条目索引：周舟 (character_zhou)、Lin (character_lin)\n");
  expect(directory).toContain(
    "1. 剧情设计（stage_plot）\n   阶段边界与交付标准：定下主线。\n2. 大纲（stage_outline）\n   阶段边界与交付标准：分节。\n",
  );
  expect(directory.split("\n").slice(-2)).toEqual([
    "1. 暴雨 (section_1)；字数要求：两千字",
    `2. 午夜 (${added})；字数要求：八百字`,
  ]);
});

// Neither edit gives a kind. The first is understood from its document, the second because the new
// section's provisional id is already in the run's list.
test("what a run has created can be written and renamed by it", async () => {
  const { call } = writingTools("script");
  const id = createdId(await call("create", { kind: "draft_section", meta: { title: "第三集" } }));
  expect(await call("edit", { id, document: "body", content: "文" })).toMatch(
    /^更新《第三集 · 正文》/,
  );
  expect(await call("edit", { id, meta: { title: "尾声" } })).toMatch(/^更新《第三集》的属性/);
  expect(await call("read", WORKSPACE)).toContain(`尾声 (${id})`);
});

test("a change that the executor refuses leaves the directory as it was", async () => {
  // A result without a proposal is how the executor turns a change down, and the tools then leave
  // the state alone.
  const execute = async () => plainResult("未修改：不行。");
  const { call } = writingTools("short", { executor: { execute } });
  const before = await call("read", WORKSPACE);
  expect(await call("create", { kind: "draft_section", meta: { title: "新" } })).toBe(
    "未修改：不行。",
  );
  expect(await call("delete", SECTION)).toBe("未修改：不行。");
  expect(await call("read", WORKSPACE)).toBe(before);
});

test("the limits on stages and sections count this run's proposals", async () => {
  const entries = (prefix: string, length: number) =>
    Array.from({ length }, (_, at) => directoryEntry(`${prefix}_${at}`, `第${at}`));
  // One below each limit, 32 stages and 100 sections, so the first creation fits and the second is
  // refused only if the first was counted.
  const nearlyFull = { plotStages: entries("stage", 31), draftSections: entries("section", 99) };
  const { call } = writingTools("short", bookWith(nearlyFull));
  for (const [kind, meta, text] of [
    ["plot_stage", { description: "说明" }, "剧情结构最多支持 32 项。"],
    ["draft_section", {}, "正文最多支持 100 个章节。"],
  ] as const) {
    expect(await call("create", { kind, meta: { ...meta, title: "甲" } })).toMatch(/^新建/);
    expect(await call("create", { kind, meta: { ...meta, title: "乙" } })).toBe(`failed: ${text}`);
  }

  // Starts from two sections. The first deletion leaves one, so the second is answered without
  // reaching the executor and just one intent is recorded.
  const two = writingTools("short");
  await two.call("delete", SECTION);
  expect(await two.call("delete", { ...SECTION, id: "section_2" })).toBe(
    "未删除：正文至少需要保留一个章节。",
  );
  expect(two.intents).toHaveLength(1);
});

// The rows are a default summary, one whose closing 。 becomes ；, and one whose request to wait for
// the user is replaced by the outcome.
test.each([
  [undefined, "新建剧集《第一集》；"],
  ["开篇。", "开篇；"],
  ["已新建，等待用户审阅。", "已新建，"],
])(
  "under automatic approval the summary %s does not tell the model to wait",
  async (summary, start) => {
    const runSettings = { approvalMode: "auto", thinkingLevel: "off", temperature: 1 } as const;
    const { call, intents } = writingTools("script", { runSettings });
    const args = { kind: "draft_section", meta: { title: "第一集" }, ...(summary && { summary }) };
    expect((await call("create", args)).split("\n")).toEqual([
      `${start}${AUTO_APPROVE_PROPOSAL_SUBMITTED}`,
      expect.stringMatching(/^section_id=section_rt_[0-9a-f]+$/),
      expect.stringContaining("目标内容字数（本次提案）"),
    ]);
    // Only the answer to the model is reworded; the intent keeps the summary as it was given.
    expect(intents).toMatchObject([{ summary: summary ?? "新建剧集《第一集》" }]);
  },
);

test("the model is told what the card warns of", async () => {
  const proposal = sectionEditProposal();
  const impactPreview = { ...proposal.impactPreview, warnings: ["未发现场景标题。"] };
  const executor = { consumeProposal: () => ({ ...proposal, impactPreview }) };
  const edit = { ...SECTION, document: "body", content: "雨夜。" };
  // An edit has no id line, so the warning comes directly below the summary.
  expect(await writingTools("script", { executor }).call("edit", edit)).toMatch(
    /^更新.*\n注意：未发现场景标题。\n/,
  );
});

test("under automatic approval, the model is told which change waits for the author", async () => {
  const runSettings = { approvalMode: "auto", thinkingLevel: "off", temperature: 1 } as const;
  const proposal = sectionEditProposal();
  // The flag on the proposal outweighs the run's automatic approval when the outcome is worded.
  const impactPreview = { ...proposal.impactPreview, requiresManualApproval: true };
  const executor = { consumeProposal: () => ({ ...proposal, impactPreview }) };
  const { call } = writingTools("short", { runSettings, executor });
  const [outcome] = (await call("delete", SECTION)).split("\n");
  expect(outcome).toMatch(new RegExp(`^删除章节《雨夜》.*；${PROPOSAL_WAITS_FOR_AUTHOR}$`));
});
