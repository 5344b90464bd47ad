/*
 * Checks the text a model gets when it reads or lists parts of a small novel. The reading tests
 * cover metadata and the layout of a response; the listing tests cover item counts, excerpts and
 * refusals. They share one index, built once for the whole run.
 */
import { describe, expect, test } from "vitest";
import { type WritingAgentTarget, writingAgentTargetSchema } from "@/domain/agent/targets";
import type { ToolIntentOf } from "@/domain/agent/workspace-port";
import { parse } from "@/domain/core/schema";
import { smallNovel } from "../../../../tests/support/works/small-novel";
import { longRecordMetadata, renderLongReadResponse } from "./long";
import { renderLongList } from "./long-list";

const novel = smallNovel();
const connection = {
  id: "connection_1",
  sourceEventId: "event_1",
  targetEventId: "event_5",
  type: "causes",
  note: "",
} as const;
/**
 * The spread copies leave the fixture object unchanged while its connections are replaced by one
 * known edge from event_1 to event_5.
 */
const index = { ...novel, plot: { ...novel.plot, eventConnections: [connection] } };
const workspaceType = "long";

describe("reading", () => {
  // The expected lines are joined with a bar, and an unset field must be missing altogether:
  // event_1 shows no time_label or location, and beat_3 no chapter_card_id or planned_scope.
  test.each([
    ["volume", "volume_1", "title: 卷一"],
    ["arc", "arc_3", "title: 远行|volume_id: volume_2"],
    ["event", "event_1", "title: 事件1|arc_ids: arc_1|character_ids: character_1"],
    [
      "connection",
      "connection_1",
      "source_event_id: event_1|target_event_id: event_5|type: causes",
    ],
    [
      "placement",
      "placement_2",
      "event_id: event_2|chapter_card_id: chapter_2|mode: scene|disclosure: full",
    ],
    ["foreshadow", "foreshadow_1", "title: 玉佩"],
    [
      "beat",
      "beat_3",
      "foreshadowing_id: foreshadow_1|type: payoff|arc_id: arc_3|volume_id: volume_2",
    ],
  ] as const)("a %s shows the fields that are set", (kind, id, lines) => {
    const target = parse(writingAgentTargetSchema, { workspaceType, kind, id });
    expect(longRecordMetadata(index, target).join("|")).toBe(lines);
  });

  test("the response names the document, and tells an empty text from a blank one", () => {
    const id = "chapter_1";
    const body: WritingAgentTarget = { workspaceType, kind: "chapter", id, document: "body" };
    // A body of blank characters counts as 0 but is still text, so it is printed as it stands:
    // after the note come an empty line, then the space and its line break.
    expect(renderLongReadResponse(body, "第1章", " \n", ["a: b"], "（注）")).toBe(
      "第1章（chapter_1／body）\na: b\n当前字数：0 字\n（注）\n\n \n",
    );
    const world = { workspaceType, kind: "worldbuilding", id: "world_1" } as const;
    // The content is just a heading that repeats the title. Without it nothing is left, so the
    // placeholder for an empty body appears. The missing metadata and note leave no gap.
    expect(renderLongReadResponse({ ...world, document: "content" }, "势力", "# 势力\n\n")).toBe(
      "势力（world_1）\n当前字数：0 字\n\n（正文为空）",
    );
  });
});

describe("listing", () => {
  const list = (stage: ToolIntentOf<"list">["stage"], scopeId: string) =>
    renderLongList(index, { stage, scopeId });

  // The number counts the item lines of the whole result, not of one group: volume_1 in the plot
  // stage gives 7, its 5 chapter cards plus 2 arcs. An excerpt that spans lines also fixes the
  // order of neighbouring items or groups.
  test.each([
    ["worldbuilding", "world_1", 0, "共 0 项：该分类是整篇文本，没有结构化子条目。"],
    [
      "worldbuilding",
      "world_2",
      2,
      "范围：世界观 / 地理（world_2）\n共 2 项：\n- worlditem_1 北境",
    ],
    ["character_design", "passerby", 2, "共 2 人：\n- character_2 陆远\n- character_3 阿九\n"],
    ["plot_design", "book_line", 9, "- foreshadow_1 玉佩（已埋设；触点：3）\n关系摘要：事件连接 1"],
    ["plot_design", "volume_1", 7, "- arc_1 入京（故事情节：1；主线章卡：3）"],
    ["plot_design", "volume_2", 3, "关系摘要：相关故事事件 2 个，相关伏笔线 1 条。"],
    [
      "plot_design",
      "arc_1",
      7,
      "- chapter_3 第3章\n共 3 个故事事件：\n- event_1 事件1（剧情点：arc_1；人物：character_1）",
    ],
    [
      "plot_design",
      "chapter_5",
      2,
      "- placement_5 事件5（顺序：1；场景；完整披露；计划中）\n共 1 个伏笔触点：\n- beat_2 玉佩（伏笔线：foreshadow_1；强化；计划中）",
    ],
    ["plot_design", "event_5", 3, "- connection_1 入边：事件1 → 事件5（导致）"],
    [
      "plot_design",
      "foreshadow_1",
      3,
      "- beat_2 强化（计划中；落点：placement_5；章卡：chapter_5）",
    ],
    ["draft", "arc_3", 2, "共 2 张主线章卡：\n- chapter_6 第6章（主剧情点：arc_3；正文：空白）"],
    ["draft", "volume_1", 5, "共 5 张章卡："],
    [
      "continuity_ledger",
      "volume_1",
      5,
      "连续记录：已提交）\n- chapter_5 第5章（正文：空白；连续记录：未提交）",
    ],
    ["continuity_ledger", "chapter_1", 4, "共 1 个可核验伏笔触点：\n- beat_1 玉佩"],
    ["continuity_ledger", "character_1", 0, "范围：连续性 / 沈青（character_1）"],
  ] as const)("%s %s", (stage, scopeId, itemCount, excerpt) => {
    // The match is partial: complete and diagnostics are not compared.
    expect(list(stage, scopeId)).toMatchObject({
      itemCount,
      content: expect.stringContaining(excerpt),
    });
  });

  // The rows cover leaves, missing ids and ids of another stage. constructor_1 begins with a name
  // that plain JavaScript objects inherit, so it checks that such a prefix is not taken for a
  // known kind.
  test.each([
    ["worldbuilding", "worlditem_1", "请使用 read(id=worlditem_1)，不要再调用 list。"],
    ["worldbuilding", "worlditem_9", "未找到范围 worlditem_9"],
    ["worldbuilding", "book_line", "请改用 stage=plot。"],
    ["character_design", "character_overview", "请使用 read(id=character_overview)，"],
    ["character_design", "character_1", "read(id=character_1, document=<人物文档>)"],
    ["character_design", "world_1", "请改用 stage=worldbuilding。"],
    ["plot_design", "storyplot_9", "请使用 read(id=storyplot_9)，"],
    ["plot_design", "arc_9", "未找到范围"],
    ["plot_design", "constructor_1", "未找到范围"],
    ["draft", "chapter_1", "read(id=chapter_1, document=body)"],
    ["draft", "storyplot_1", "请改用 stage=plot。"],
    ["continuity_ledger", "arc_1", "stage=plot。连续性只接受 volume_*、chapter_* 或 character_*。"],
    ["continuity_ledger", "character_overview", /stage=character。$/],
    ["continuity_ledger", "character_9", "未找到范围"],
  ] as const)("%s %s is refused with advice", (stage, scopeId, advice) => {
    // A string may match anywhere in the message. The regular expression ends in a dollar sign to
    // show that no plot hint follows when the home stage is character.
    expect(() => list(stage, scopeId)).toThrow(advice);
  });
});
