/*
 * Checks the requirement texts for a script reader and for both kinds of member on a novel. Each
 * test builds a spec from the shared fixtures, renders the text and matches pieces that span
 * section borders, so the order of the sections is tested along with their content.
 */
import { expect, test } from "vitest";
import { createBookToolState } from "@/agent/writing/tools/book/state";
import { runtimeContext } from "../../../../tests/support/agent/runtime-contexts";
import { runContext } from "../../../../tests/support/agent/writing-session";
import { writingSubagentRequirements } from "./requirements";

test("a reader of a script gets the directory as the run has changed it, and the format rules", () => {
  const context = runtimeContext("script");
  const spec = runContext("", { workspaceType: "script", runtimeContext: context });
  const live = createBookToolState(spec);
  // Replaces the sections in the live state, leaving the snapshot in the context as it was. Only a
  // merge of the two can produce the new titles.
  live.draftSections = [
    { id: "section_3", title: "新集", description: "" },
    { id: "section_2", title: "改名", description: "" },
  ];
  const text = writingSubagentRequirements({ spec, mode: "pure-read", live });
  expect(text).toContain("2. 大纲（stage_outline｜已关闭）\n   阶段边界与交付标准：未提供\n\n");
  // Numbers come from the position in the live list, not from the ids: section_3 stands first.
  expect(text).toContain("\n1. 新集 (section_3)；字数要求：未设置\n2. 改名 (section_2)；");
  expect(text).toContain("当前阶段：draft (draft)\n当前剧集：未选择\n\n【Quillmere 当前工具边界");
  expect(text).toContain("\n\n【剧本正文格式硬约束");
  // No webToolNames were passed, so the web clause must be absent.
  expect(text).not.toContain("web_search");
});

test("a member of a novel's team is told where the chapters are", () => {
  const context = runtimeContext("long");
  const spec = runContext("", {
    projectId: "long_a",
    workspaceType: "long",
    runtimeContext: context,
  });
  const writer = writingSubagentRequirements({ spec, mode: "standard" });
  // The anchor shows that nothing precedes the approval contract, and the s flag lets `.*` cross
  // lines up to the project id.
  expect(writer).toMatch(
    /^【写入与审批契约.*\n这是长篇主智能体委派的单层子任务。.*\n当前作品：long_a；/s,
  );
  const reader = writingSubagentRequirements({
    spec,
    mode: "pure-read",
    webToolNames: "web_search",
  });
  // A reader's text opens with the read-only sentence, so it has no approval contract.
  expect(reader).toMatch(/^这是长篇.*只读子任务.*也可用 web_search 查证公开资料；没有任何写入工具/);
  // The novel directory is appended in both modes, so the same ids must appear in each.
  for (const text of [writer, reader]) {
    for (const id of ["world_places", "volume_1", "arc_1", "chapter_1"]) expect(text).toContain(id);
    expect(text).toContain("目录窗口：");
  }
});
