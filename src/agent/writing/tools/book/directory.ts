import type { BookToolEntry, BookToolState } from "./state";

/** What the model reads of all objects of the work, those that its run proposed included. */
export function renderBookWorkspaceDirectory(state: BookToolState): string {
  return [
    "【当前作品对象目录】",
    "使用目录中的稳定 id 读取，不要把人名或标题当作 id。目录包含本轮新建对象，不代表提案已经落盘。" +
      "新建、改名或删除后，可用 read（kind=workspace，id=workspace）重新获取最新目录。",
    "人物概览：kind=character_overview，id=character_design",
    ...characterLines(state),
    "",
    "【当前剧情结构配置（顺序即执行顺序）】",
    "剧情结构使用 kind=plot_stage 与对应 id。",
    state.plotStages.map(plotStageLines).join("\n"),
    "",
    "正文目录：kind=draft，id=draft",
    "各小节使用 kind=draft_section 与对应 id；读取正文指定 document=body，读取人物状态指定 document=character_state。",
    state.draftSections.map(sectionLine).join("\n") || "无",
  ].join("\n");
}

function characterLines({ characterFormat, characters }: BookToolState): string[] {
  if (characterFormat === "text") {
    return [
      "人物为文本样式：全部人物写在人物总稿（kind=character_overview，id=character_design）。",
    ];
  }
  const index = characters.map(({ id, title }) => `${title} (${id})`).join("、");
  return [
    "独立人物卡使用 kind=character 与人物条目索引中的 id。",
    `人物条目索引：${index || "无"}`,
  ];
}

function plotStageLines({ id, title, description }: BookToolEntry, position: number): string {
  return `${position + 1}. ${title}（${id}）\n   阶段边界与交付标准：${description}`;
}

function sectionLine({ id, title, description }: BookToolEntry, position: number): string {
  return `${position + 1}. ${title} (${id})；字数要求：${description || "未设置"}`;
}
