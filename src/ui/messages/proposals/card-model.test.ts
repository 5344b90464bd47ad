/*
 * Checks what a proposal's card tells the reader before and after a decision. Most tests stage an
 * edit, a creation or a deletion on a small novel and pass the proposal to modelOf, while the
 * status tests at the end use ready-made proposals. Where the work changes in the meantime, the
 * order is stage, change, failed approval, reload, because the reloaded proposal is the one whose
 * card is checked.
 */
import { expect, test } from "vitest";
import { agentTargetLane, writingAgentTargetSchema } from "@/domain/agent/targets";
import { parse } from "@/domain/core/schema";
import { type LongObjectKind, longObjects } from "@/domain/novels/index-records/objects";
import { characterTarget, objectTarget } from "@/domain/proposals/planning/long/targets";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { memoryPlatform } from "@/platform/memory/platform";
import { openedDocument } from "../../../../tests/support/storage/novels";
import {
  agentRunOn,
  deleting,
  longCreate,
  longMetaEdit,
  novelRun,
} from "../../../../tests/support/storage/staging";
import {
  putSmallWorks,
  startProposalStore,
} from "../../../../tests/support/storage/stored-proposals";
import { STAGED_AT, sectionEditProposal } from "../../../../tests/support/works/proposals";
import { smallBook } from "../../../../tests/support/works/small-book";
import { smallNovel } from "../../../../tests/support/works/small-novel";
import { createAgentProposalCardModel } from "./card-model";
import { cardFooterMessage, cardStatusLabel } from "./card-status";
import { workspaceFileChange } from "./file-change";
import { remoteProposalCardModel } from "./remote-model";

const modelOf = (proposal: AgentProposal, isRunning = false) =>
  createAgentProposalCardModel(proposal, { projectLabel: "雨夜", isRunning });

/**
 * The const assertion keeps the literal types that a target needs; tests spread this and replace
 * the document or the id.
 */
const CHAPTER = {
  workspaceType: "long",
  kind: "chapter",
  id: "chapter_5",
  document: "card",
} as const;

test("a book's edit shows its warnings first, and only texts that change", () => {
  const { documentWrites, impactPreview } = sectionEditProposal();
  const [write] = documentWrites;
  if (!write) throw new Error("The edit writes a text.");
  const target = { ...write.target, document: "character_state" } as typeof write.target;
  // This write goes from no text to an empty one, so there is nothing to compare and the card must
  // preview only the other write.
  const blank = { target, targetLane: agentTargetLane(target), title: "第 1 节 · 人物状态" };
  const proposal = sectionEditProposal({
    impactPreview: { ...impactPreview, warnings: ["后文会受影响。"] },
    documentWrites: [
      write,
      { ...blank, baseRevision: null, beforeContent: null, finalContent: "" },
    ],
  });
  const model = modelOf(proposal);
  expect(model).toMatchObject({
    objectLabel: "第 1 节",
    title: "第 1 节",
    impactLines: ["后文会受影响。", "更新 1 项", "更新：第 1 节"],
    documentPreviews: [{ documentLabel: "第 1 节", before: "雨🌧", after: "雨停了。" }],
  });
  // The file change leaves the blank write out as well: two writes, one file.
  expect(workspaceFileChange(proposal, model).fileIds).toHaveLength(1);
});

test("a new chapter lists its empty companions instead of their diffs", async () => {
  const run = await novelRun();
  const meta = { title: "归航", volume_id: "volume_2" };
  const model = modelOf(
    await run.stage(longCreate("chapter_card", "chapter_new", meta, "他回来了。")),
  );
  // Only the chapter card was given text. The four documents created empty beside it are listed by
  // name, since a diff of each would be blank.
  expect(model).toMatchObject({
    objectLabel: "新建章卡 · 归航",
    documentPreviews: [{ documentLabel: "归航 · 章卡", before: "" }],
    initializedDocumentLabels: ["正文", "人物状态", "章节交接", "伏笔变化"].map(
      (name) => `归航 · ${name}`,
    ),
  });
});

test("a delete names first the written texts that go with it, and none that stays", async () => {
  const novel = smallNovel();
  // Every chapter but the second is marked as written, so a warning that counted chapters instead
  // of written texts would name chapter 2 too.
  const chapters = novel.chapters.map((chapter) =>
    chapter.chapterCardId === "chapter_2"
      ? chapter
      : { ...chapter, bodyStatus: "written" as const },
  );
  // Each call opens a new run, so one deletion cannot affect the next. The plot's text is saved
  // before staging because the preview is made from what is stored then.
  const linesOf = async (target: Parameters<typeof deleting>[0], storyPlot = "旧事") => {
    const run = await novelRun({ ...novel, chapters });
    const plot = openedDocument(await run.index(), "file_storyplot_1:body");
    await run.storage.documents.save(plot, storyPlot);
    return modelOf(await run.stage(deleting(target))).impactLines;
  };
  const arc = await linesOf(objectTarget("arc", "arc_1"));
  expect(arc.slice(0, 2)).toEqual([
    "其中 2 章的正文会一并删除：第1章、第3章。",
    "其中 1 篇剧情正文会一并删除：城门。",
  ]);
  // Chapter 4 is also marked as written but is not among the deleted ones; it only loses its
  // continuity record, which comes last, after the lost texts.
  expect(arc.at(-1)).toBe("连续性记录失效：第4章");
  // A text that holds nothing but its heading counts as unwritten and gets no warning.
  const blankPlot = await linesOf(objectTarget("arc", "arc_1"), "# 城门\n\n");
  expect(blankPlot.join()).not.toContain("剧情正文");
  const volume = await linesOf(objectTarget("volume", "volume_2"));
  expect(volume[0]).toBe("其中 2 章的正文会一并删除：第6章、第7章。");
  // Here the body itself is what the deletion asks for, so it is not announced as something that
  // goes along with it.
  expect((await linesOf({ ...CHAPTER, document: "body" })).join()).not.toContain("一并删除");
});

test("what the author writes meanwhile is named before it is deleted", async () => {
  const run = await novelRun(smallNovel([]));
  const deletion = await run.stage(deleting(objectTarget("arc", "arc_2")));
  // Nothing is written in the arc's chapter yet, so the staged deletion loses no text.
  expect(modelOf(deletion).losesTexts).toBe(false);
  const body = openedDocument(await run.index(), "file_chapter_4:body");
  await run.storage.documents.save(body, "刚写下的一页。");
  // The text saved after staging makes the approval fail. The proposal is then loaded again,
  // because the object in hand still has the preview from before.
  await expect(run.approve(deletion)).rejects.toThrow();
  const stored = await run.storage.agent.proposals.load("long", run.projectId, deletion.id);
  expect(modelOf(stored).impactLines[0]).toBe("其中 1 章的正文会一并删除：第4章。");
});

// The rows mark the limits. Of 1000 letters a third is 333.3, so 333 left must wait and 334 need
// not. A body of 999 may shrink to a single letter, but emptying a body waits at any length, even
// from one letter. A card never waits for this.
test.each([
  ["body", 1000, 333, true],
  ["body", 1000, 334, false],
  ["body", 999, 1, false],
  ["body", 1, 0, true],
  ["card", 1000, 1, false],
] as const)(
  "of a chapter's %s, a cut from %i to %i letters waits: %s",
  async (document, before, after, waits) => {
    const run = await novelRun();
    const target = { ...CHAPTER, id: "chapter_6", document };
    // The first rewrite is approved so that its text is the stored one, against which the second
    // is measured.
    await run.approve(await run.rewrite(target, "雨".repeat(before)));
    // The new letter shares nothing with the old text, so the row with 334 shows that the length
    // left over decides, not how much of the wording survives.
    const proposal = await run.rewrite(target, "雪".repeat(after));
    expect(proposal.impactPreview.requiresManualApproval).toBe(waits);
    const { impactLines, losesTexts } = modelOf(proposal);
    // The warning line and losesTexts must agree with the flag that holds back automatic approval.
    expect([impactLines[0]?.includes("大部分会被删去"), losesTexts]).toEqual([waits, waits]);
  },
);

test("binding a chapter to a plot point is one sentence, and a rename is not", async () => {
  const staged = async (meta: Parameters<typeof longMetaEdit>[1]) =>
    modelOf(await (await novelRun(smallNovel([]))).stage(longMetaEdit(CHAPTER, meta)));
  const bound = await staged({ primary_arc_id: "arc_1" });
  expect(bound.summary).toMatch(/^将章卡「.+」从「夜宴」改绑到「入京」/);
  // The sentence replaces the usual lines about updated items instead of standing beside them.
  expect(bound.impactLines).toEqual([bound.summary]);
  const renamed = await staged({ title: "归航" });
  expect(renamed.impactLines).toContain("更新：归航 · 章卡");
  expect(renamed.title).toBe("改名：归航");
});

test("a card shows what changes besides texts, against the work as it is now", async () => {
  const run = await novelRun(smallNovel([]));
  const character = characterTarget("character_1", "core_profile");
  const edit = longMetaEdit(character, { name: "林晚", aliases: ["阿灯"], type_id: "passerby" });
  const proposal = await run.stage(edit);
  // A second run renames the same character while the first proposal is pending, which makes
  // approving the first one fail.
  const newer = await agentRunOn(run.storage, "long", run.projectId, "run_2");
  await newer.approve(await newer.stage(longMetaEdit(character, { name: "沈晚" })));
  await expect(run.approve(proposal)).rejects.toThrow();
  const stored = await run.storage.agent.proposals.load("long", run.projectId, proposal.id);
  // The left side shows 沈晚, the name the other run saved, not the one present at staging. The type
  // appears by its name instead of passerby, and the aliases only on the right, as there were none
  // before.
  expect(modelOf(stored)).toMatchObject({
    title: "林晚 · 属性",
    documentPreviews: [
      { before: "姓名：沈晚\n类型：主角", after: "姓名：林晚\n类型：路人\n别名：阿灯" },
    ],
  });

  // A short work takes the same path in a store of its own. The new description is shown with its
  // field name, like the attributes above.
  const device = memoryPlatform();
  await putSmallWorks(device);
  const story = await agentRunOn(await startProposalStore(device), "short", "book_small", "run_2");
  const [{ id = "" } = {}] = smallBook().plotStages;
  const described = await story.stage({
    tool: "edit",
    target: { workspaceType: "short", kind: "plot_stage", id },
    summary: "改说明",
    change: { mode: "metadata", description: "先写结局。" },
  });
  expect(modelOf(described).documentPreviews).toMatchObject([{ after: "说明：先写结局。" }]);
});

test("an index record is previewed as text, unless the stored proposal has lost it", async () => {
  const run = await novelRun(smallNovel([]));
  const removal = await run.stage(
    deleting({ workspaceType: "long", kind: "event", id: "event_1" }),
  );
  // The blank line parts the record's fields from its text; a deletion leaves the right side
  // empty.
  expect(modelOf(removal).documentPreviews).toMatchObject([
    { before: expect.stringContaining("\n\n"), after: "" },
  ]);

  const proposal = await run.stage(longCreate("volume", "volume_new", { title: "卷三" }, "北上"));
  expect(modelOf(proposal).documentPreviews).toMatchObject([
    { documentLabel: "卷三", before: "", after: expect.stringMatching(/\n\n北上$/) },
  ]);
  const batch = proposal.longOperationBatch;
  if (!batch) throw new Error("A novel's proposal has a batch.");
  // Putting the base fragment in place of the result takes the new volume out of the proposal.
  // With no record to show, the card must come up without a preview instead of throwing.
  const longOperationBatch = { ...batch, resultIndexFragment: batch.baseIndexFragment };
  expect(modelOf({ ...proposal, longOperationBatch })).toMatchObject({ documentPreviews: [] });
});

test("a new volume is named by its title, and a connection, which has none, by its event", async () => {
  const run = await novelRun();
  const model = modelOf(await run.stage(longCreate("volume", "volume_new", { title: "北境" })));
  expect(model).toMatchObject({ objectLabel: "北境", targetLabel: "北境" });
  expect(model.impactLines).toContain("新建：北境");

  // A connection has no title of its own, so its label is made from its source event and the name
  // of its kind.
  const meta = { source_event_id: "event_1", target_event_id: "event_2", type: "causes" } as const;
  const connection = longCreate("event_connection", "connection_new", meta);
  // The given summary contains the raw kind name, and the card must replace it with the readable
  // label. The text after the blank line is empty, as the creation brought none.
  expect(
    modelOf(await run.stage({ ...connection, summary: "新建event_connection" })),
  ).toMatchObject({
    summary: "新建事件1 · 事件连接",
    documentPreviews: [
      {
        documentLabel: "事件1 · 事件连接",
        after: "起点：故事事件 事件1\n终点：故事事件 事件2\n类型：导致\n\n",
      },
    ],
  });
});

test("no object of a novel is named by its id, nor is anything that is deleted with it", async () => {
  const { plot, ...others } = smallNovel();
  // A new novel's first plot point and the plot in it share a name.
  const storyPlots = plot.storyPlots.map((one) => ({ ...one, title: "入京" }));
  // With two objects called 入京, a deletion that takes both could print the same line twice, which
  // the check for duplicates below would catch.
  const novel = { ...others, plot: { ...plot, storyPlots } };
  const first = (kind: LongObjectKind) => longObjects(novel, kind)[0]?.id;
  const kinds = [
    "volume",
    "arc",
    "event",
    "placement",
    "foreshadow",
    "beat",
    "story_plot",
    "worldbuilding_item",
  ] as const;
  const targets = [
    ...kinds.map((kind) => ({ kind, id: first(kind) })),
    { kind: "character", id: first("character"), document: "core_profile" },
    { kind: "chapter", id: first("chapter"), document: "body" },
  ].map((target) => parse(writingAgentTargetSchema, { workspaceType: "long", ...target }));
  const labels = [];
  // Each target gets a fresh run, so every deletion meets the complete novel.
  for (const target of targets) {
    const run = await novelRun(novel);
    // The id is put into the summary on purpose: the card has to swap it for a name to pass the
    // check below.
    const model = modelOf(await run.stage({ ...deleting(target), summary: `删除 ${target.id}` }));
    const { title, objectLabel, targetLabel, summary, impactLines, documentPreviews } = model;
    const previews = documentPreviews.map(({ documentLabel }) => documentLabel);
    const records = documentPreviews.map(({ before }) => before);
    const texts = [title, objectLabel, targetLabel, summary, impactLines, previews, records];
    // The ids are in Latin letters and the names in Chinese, so a single lower-case letter in the
    // card's texts means that an id or a raw kind name got through.
    expect(texts.join()).not.toMatch(/[a-z]/);
    expect(new Set(impactLines).size).toBe(impactLines.length);
    labels.push(`${objectLabel}｜${title}`);
  }
  // The label names the document as well, while the title of a deletion names only the object: 沈青
  // · 核心档案 becomes 删除：沈青.
  expect(labels).toMatchInlineSnapshot(`
    [
      "卷一｜删除：卷一",
      "入京｜删除：入京",
      "事件1｜删除：事件1",
      "事件1 · 叙事落点｜删除：事件1 · 叙事落点",
      "玉佩｜删除：玉佩",
      "玉佩 · 埋设触点｜删除：玉佩 · 埋设触点",
      "入京｜删除：入京",
      "北境｜删除：北境",
      "沈青 · 核心档案｜删除：沈青",
      "第1章 · 正文｜删除：第1章",
    ]
  `);
});

const DESTRUCTIVE = { ...sectionEditProposal().impactPreview, destructive: true };
const ACCEPT = "接受后将应用到目标内容并自动保存到本机。";

// Automatic approval reads as waiting to be saved only while the run goes on, and a destructive
// change stays up for review even then. A discarded proposal keeps its label though a decision is
// in progress. The stored message is shown for an error, left out once applied, and replaced by a
// fixed sentence when a later proposal took over.
test.each<[string, string | undefined, Partial<AgentProposal>, ("busy" | "running")?]>([
  ["正在保存", ACCEPT, {}, "busy"],
  ["等待自动保存", ACCEPT, { approvalMode: "auto" }, "running"],
  ["待审阅", ACCEPT, { approvalMode: "auto" }],
  ["待审阅", ACCEPT, { approvalMode: "auto", impactPreview: DESTRUCTIVE }, "running"],
  ["已自动保存", undefined, { approvalMode: "auto", status: "applied", statusMessage: "好了" }],
  ["已撤销", undefined, { status: "applied", discardedAt: STAGED_AT }, "busy"],
  ["已拒绝", undefined, { status: "rejected" }],
  [
    "已替换",
    "此历史提案已被后续版本替换。",
    { status: "rejected", statusMessage: "已由同轮后续 generation proposal_2 替换。" },
  ],
  ["应用失败", "磁盘已满", { status: "error", statusMessage: "磁盘已满" }],
])("a card reads %s (%#)", (label, footer, changes, now) => {
  // The two states enter at different places: running shapes the model, while busy is passed to
  // the label alone.
  const model = modelOf(sectionEditProposal(changes), now === "running");
  const texts = [cardStatusLabel(model, now === "busy"), cardFooterMessage(model)];
  expect(texts).toEqual([label, footer]);
});

// A pending proposal can be decided only on the device that made it, so its footer names that
// device. A conflict says that it can only be viewed here, and the two settled states need no
// footer.
test.each([
  ["pending", "在书房上待审核", "这个提案只能在书房上审核。"],
  ["conflict", "内容已变化", "这是书房上的处理结果，这里只能查看。"],
  ["accepted", "已接受", undefined],
  ["discarded", "已撤销", undefined],
] as const)("a proposal that is %s on another device", (status, label, footer) => {
  const proposal = { id: "p", title: "", summary: "", status, additions: 3, deletions: 0 };
  const model = remoteProposalCardModel(proposal, "书房");
  expect([cardStatusLabel(model, false), cardFooterMessage(model)]).toEqual([label, footer]);
  // The title is empty, so the object gets a general label, and the counts of lines stand in for
  // the impact. The minus sign expected here is U+2212, not a hyphen.
  expect(model).toMatchObject({ objectLabel: "作品修改", impactLines: ["变更 +3 −0"] });
});
