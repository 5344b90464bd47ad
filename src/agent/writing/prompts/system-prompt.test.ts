/*
 * Pins the structure of the system prompts rather than their full wording: which layers appear and
 * in what order, which tools are promised, and what must not change between runs. Book prompts
 * come from directory fixtures turned into prompt snapshots. The novel tests also tie the
 * profile's prose to the vocabulary that the tools use.
 */
import { expect, test } from "vitest";
import type { BookDirectorySnapshot } from "@/domain/agent/directory-snapshot";
import { WRITING_AGENT_PROFILES_V1 } from "@/domain/agent/profiles";
import { LONG_CREATE_KINDS, LONG_TOOL_DOCUMENTS } from "@/domain/agent/tools/long-vocabulary";
import { LONG_FORESHADOWING_SECTIONS } from "@/domain/novels/index-records/foreshadowing-body";
import { bookDirectory, directoryEntry } from "../../../../tests/support/agent/runtime-contexts";
import {
  bookPromptSnapshotFromDirectory,
  renderBookRuntimeSystemRequirements,
} from "./book-snapshot";
import { LONG_NINE_TOOLS_SENTENCE, LONG_PROFILE_V1 } from "./long-profile";
import { buildRuntimeToolContract, renderWritingAgentSystemPrompt } from "./system-prompt";

/**
 * Layers are joined by a blank line, so the first line of each block is its heading. A blank line
 * inside a layer would show up as an extra entry.
 */
const headings = (prompt: string) => prompt.split("\n\n").map((layer) => layer.split("\n")[0]);

test("a script's prompt has its layers in order, the screenplay format last", () => {
  const prompt = renderWritingAgentSystemPrompt({
    agentId: "script",
    tools: WRITING_AGENT_PROFILES_V1.script.supportedTools,
    approvalMode: "auto",
    bookRuntime: bookPromptSnapshotFromDirectory(
      bookDirectory({ characterFormat: "list" }),
      null,
      "script",
    ),
    customSoftProfile: " 少用旁白 ",
  });
  expect(headings(prompt)).toEqual([
    "【平台安全边界 · v1】",
    "【Quillmere 创作协作规则 · v1】",
    "【剧本智能体 · v1】",
    "【可定制创作偏好 · 软约束】",
    "【当前剧情结构配置（顺序即执行顺序）】",
    "【当前阶段：正文】",
    "【本轮实际工具契约 · v1】",
    "【写入与审批契约 · v1】",
    "【剧本正文不可覆盖格式 · v1】",
  ]);
  // Without the s flag a dot stops at a line end, so the character format text must sit on the
  // create line itself and the screenplay rules must start on the next.
  expect(prompt).toMatch(/- create：.*当前人物为条目样式.*\n当 document=body 时/);
  expect(prompt).toContain("【写入审批方式：自动保存】");
});

test("a run without tools is told so, and no tool of another profile is promised", () => {
  const prompt = renderWritingAgentSystemPrompt({
    agentId: "short",
    tools: [],
    approvalMode: "request-approval",
  });
  // Eight layers less the three that are null here: preferences, workspace requirements and the
  // screenplay format.
  expect(headings(prompt)).toHaveLength(5);
  expect(prompt).toMatch(/本轮没有装配领域工具.*【写入审批方式：用户审批】/s);
  expect(() => buildRuntimeToolContract("short", ["list"])).toThrow("supported by the selected");
});

test("a novel's prompt promises nine tools only when the run has them", () => {
  const tools = WRITING_AGENT_PROFILES_V1.long.supportedTools;
  const input = { agentId: "long", tools, approvalMode: "auto" } as const;
  expect(renderWritingAgentSystemPrompt(input)).toContain(LONG_NINE_TOOLS_SENTENCE);
  // One tool fewer leaves eight, so the sentence is replaced. The word must not occur elsewhere in
  // the prompt either.
  expect(renderWritingAgentSystemPrompt({ ...input, tools: tools.slice(1) })).not.toContain("nine");
});

test("a novel's profile teaches every kind, document and heading that the tools know", () => {
  const threadHeadings = LONG_FORESHADOWING_SECTIONS.map(({ heading }) => `## ${heading}`);
  const words = [...LONG_CREATE_KINDS, ...LONG_TOOL_DOCUMENTS, ...threadHeadings];
  // Comparing the list of missing words with an empty one makes a failure name them.
  expect(words.filter((word) => !LONG_PROFILE_V1.includes(word))).toEqual([]);
});

test("opening, adding or renaming a section leaves the system prompt as it was", () => {
  const promptOf = (changes: Partial<BookDirectorySnapshot>) =>
    renderBookRuntimeSystemRequirements(
      bookPromptSnapshotFromDirectory(bookDirectory(changes), null, "short"),
    );
  const prompt = promptOf({});
  expect(promptOf({ activeDraftSectionId: "section_2" })).toBe(prompt);
  expect(promptOf({ draftSections: [directoryEntry("section_3", "尾声")] })).toBe(prompt);
  // The omitted count of 2 must add no text between the empty list and the next section.
  expect(promptOf({ plotStages: [], omittedPlotStageCount: 2 })).toContain(
    "）】\n无。\n\n【当前阶段：正文】",
  );
});
