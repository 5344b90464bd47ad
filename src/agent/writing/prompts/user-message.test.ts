import { describe, expect, test } from "vitest";
import type { WritingAgentTarget } from "@/domain/agent/targets";
import type { AgentResourceDescriptor } from "@/domain/catalog/resource-descriptors";
import {
  bookDirectory,
  directoryEntry,
  longDirectory,
  runtimeContext,
} from "../../../../tests/support/agent/runtime-contexts";
import { renderLongPlotNavigation } from "./long-directories";
import { renderMaterialContext, renderResources } from "./resources";
import { renderWritingAgentUserMessage } from "./user-message";

test("a book's message has its directory, undecided and decided proposals, and the request last", () => {
  const pending = {
    id: "proposal_1",
    revision: 2,
    targetLane: "script:plot_stage:stage_plot",
    summary: "改主线",
    factStatus: "pending-not-fact",
    createdAt: "2026-01-01T00:00:00.000Z",
  } as const;
  const context = runtimeContext("script", { pendingProposals: [pending] });
  const message = renderWritingAgentUserMessage(context, "继续", "【结果】");

  expect(message).toContain(
    [
      "当前阶段: draft",
      "剧情结构顺序: 剧情设计 (stage_plot) → 大纲 (stage_outline｜已关闭)",
      "人物结构: 文本样式（所有人物写在同一份总稿，kind=character_overview、id=character_design）",
      "正文目录剧集（由早到晚）: 雨夜 (section_1，字数要求：两千字)、天明 (section_2)",
      "当前用户正在操作的剧集: 雨夜（section_id=section_1）",
    ].join("\n"),
  );
  expect(message).toMatch(
    /- proposal_1@2｜script:plot_stage:stage_plot｜改主线\n\n【结果】\n\n## 用户本轮请求\n\n继续$/,
  );
  expect(renderWritingAgentUserMessage(runtimeContext("short"), "")).toMatch(
    /无。\n\n## 用户本轮请求\n\n$/,
  );
});

describe("a novel's message", () => {
  test("lists what is known, says where the rest is, and leaves no gap for an empty section", () => {
    const message = renderWritingAgentUserMessage(runtimeContext("long", { agentsMd: " " }), "写");
    expect(message).not.toMatch(/\n\n|AGENTS\.md|undefined|false/);
    expect(message).toContain(
      [
        "- 规则（category_id=world_rules；类型=文本）",
        "- 地点（category_id=world_places；类型=条目列表；共 3 项）",
        "  - 灯塔（item_id=worlditem_tower；顺序=1）",
        "  - 另有 2 项未进入固定上下文，需要时调用 list（stage=worldbuilding, scope_id=world_places）查询。",
      ].join("\n"),
    );
    expect(message).toContain(
      "1. 「第1章」(chapter_1)；分卷=第 1 卷「潮」(volume_1)；卷内顺序=1；主剧情点=「归来」(arc_1)；正文=已写\n",
    );
    expect(message).toMatch(
      /当前资源: 未提供\n可按需加载的技能: 无\n.*【用户消息与上传附件】\n写$/s,
    );
  });

  test("names a chapter's arc by its id when the volume has too many arcs to list it", () => {
    const listed = longDirectory();
    const volumes = listed.volumes.map((volume) => ({ ...volume, arcs: [], omittedCount: 1 }));
    const context = runtimeContext("long", { directory: { ...listed, volumes } });
    expect(renderWritingAgentUserMessage(context, "写")).toMatch(
      /第1章.*主剧情点=arc_1；.*\n.*第2章.*主剧情点=未关联；/,
    );
  });

  test.each([
    [longDirectory([4, 5, 6, 7, 8], 7), /第 4-8 张.*之前省略 3 张，之后省略 12 张/],
    [longDirectory([1, 2, 3, 19, 20]), /当前未选中章卡.*中间省略 15 张/],
    [{ ...longDirectory(), omittedChapterCount: 0 }, /正文=空白$/],
    [{ ...longDirectory(), committedChapterCount: 2 }, /2 章；尚未形成从第一章开始/],
  ])("tells how much of the chapters it shows (%#)", (directory, note) => {
    expect(renderLongPlotNavigation(directory)).toMatch(note);
  });

  test.each<[object, readonly string[]]>([
    [
      { kind: "chapter", id: "chapter_1", document: "card" },
      ["当前剧情工作区: 章卡「第1章」(chapter_1)，所属分卷「潮」(volume_1)", "第1章 (plot)"],
    ],
    [{ kind: "chapter", id: "chapter_1", document: "body" }, ["当前资源: 第1章 (draft)"]],
    [{ kind: "arc", id: "arc_1" }, ["剧情点「归来」(arc_1)，所属分卷「潮」(volume_1)"]],
    [
      { kind: "character", id: "character_lin", document: "relationships" },
      [
        "「林晚」 / 人物关系（id=character_lin；document=relationships；type_id=protagonist）",
        "需要时调用 read（id=character_lin, document=relationships）读取。",
      ],
    ],
    [
      { kind: "worldbuilding_item", id: "worlditem_tower" },
      ["列表型分类「地点」 / 条目「灯塔」（category_id=world_places；item_id=worlditem_tower）"],
    ],
    [
      { kind: "worldbuilding", id: "world_rules", document: "content" },
      ["文本型分类「规则」（category_id=world_rules）", "当前资源: 规则 (worldbuilding)"],
    ],
    [{ kind: "volume", id: "volume_unlisted" }, ["当前资源: 未提供"]],
    [{ kind: "event", id: "event_9" }, ["当前资源: event_9 (plot)"]],
  ])("says where the author is working: %j", (target, texts) => {
    const activeTarget = { workspaceType: "long", ...target } as WritingAgentTarget;
    const message = renderWritingAgentUserMessage(runtimeContext("long", { activeTarget }), "写");
    for (const text of texts) expect(message).toContain(text);
  });
});

test("a novel's agent is told what still waits for the author, and a character is named", () => {
  const pending = Array.from({ length: 41 }, (_, at) => ({
    id: `proposal_${at}`,
    revision: 1,
    targetLane: "long:chapter:chapter_2:body",
    summary: `写第 ${at} 稿`,
    factStatus: "pending-not-fact" as const,
    createdAt: new Date(at).toISOString(),
  }));
  const novel = runtimeContext("long", { pendingProposals: pending.toReversed() });
  const message = renderWritingAgentUserMessage(novel, "写", "【结果】");
  expect(message).toMatch(
    /【未决提案（未写入事实）】\n.*请用户先接受。\n- 另有 1 项.*\n- proposal_1@.*写第 40 稿\n【结果】/s,
  );

  const directory = bookDirectory({
    stage: "character",
    characterFormat: "list",
    characters: [directoryEntry("character_a", "林晚")],
  });
  const activeTarget = { workspaceType: "short", kind: "character", id: "character_a" } as const;
  expect(
    renderWritingAgentUserMessage(runtimeContext("short", { directory, activeTarget }), "写"),
  ).toContain("当前用户正在操作的人物: 林晚（id=character_a）");
});

test("unreadable materials are hidden, unreadable skills named, and a partial list says so", () => {
  const material = (entryId: string, reason: string | null): AgentResourceDescriptor => ({
    domain: "material",
    runtimeId: `material:lib:${entryId}`,
    libraryId: "lib",
    entryId,
    libraryTitle: "库",
    title: `库 · ${entryId}`,
    kind: "plot",
    description: "# 海难\n\n共三处。",
    available: reason === null,
    unavailableReason: reason,
  });
  const items = [material("open", null), material("closed", "无权读取"), material("second", null)];
  const list = { items, complete: false, omittedCount: 6, diagnostics: [] };

  expect(renderResources("技能", list)).toContain("closed｜plot｜不可用：无权读取");
  expect(renderResources("技能", list)).not.toContain("海难");
  for (const mode of ["short", "long"] as const) {
    const text = renderMaterialContext(list, mode);
    expect(text).toMatch(/material:lib:open.*\n {2}《库》库介绍：# 海难 共三处。\n- .*second/);
    expect(text.match(/海难/g)).toHaveLength(1);
    expect(text).toMatch(/省略 6 项.*list 或 search/s);
    expect(text).not.toContain("closed");
  }
});
