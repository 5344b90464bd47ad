import type { DocumentSnapshot, WritingAgentRunRequest } from "@/domain/agent/run-request";
import {
  type WritingAgentRuntimeContext,
  writingAgentRuntimeContextSchema,
} from "@/domain/agent/runtime-context";
import { parse } from "@/domain/core/schema";
import { renderBookContextDirectory } from "./book-snapshot";
import { joinPresent } from "./lines";
import { renderLongRuntimeUserMessage } from "./long-user-message";
import { renderPendingProposals } from "./pending-proposals";
import { renderMaterialContext, renderResources } from "./resources";

/** The work's snapshot, the outcome of earlier proposals, and last the author's request. */
export function renderWritingAgentUserMessage(
  runtimeContext: WritingAgentRuntimeContext,
  prompt: string,
  settlements = "",
): string {
  const context = parse(writingAgentRuntimeContextSchema, runtimeContext);
  const { workspaceType, directory } = context;
  if (workspaceType === "long") return renderLongRuntimeUserMessage(context, prompt, settlements);
  if (directory.kind !== "book") {
    throw new Error("Book directory renderer received a long-form snapshot.");
  }
  return [
    "## 本轮作品上下文",
    `作品：${context.title}｜类型：${workspaceType}｜题材：${context.genre}`,
    `结构 revision：${context.structureRevision.value}`,
    `资源绑定 revision：${context.resourceBindingsRevision.value}`,
    "### 本作品 AGENTS.md",
    context.agentsMd,
    "### 轻量目录与当前焦点",
    renderBookContextDirectory(directory, context.activeTarget, workspaceType),
    renderMaterialContext(context.materialResources, workspaceType),
    renderResources("当前可读技能 descriptor", context.skillResources),
    "### 未决提案（未写入事实）",
    renderPendingProposals(context.pendingProposals) || "无。",
    ...(settlements ? [settlements] : []),
    "## 用户本轮请求",
    prompt,
  ].join("\n\n");
}

/** For a run that has no snapshot of a work. */
export function renderFallbackUserMessage(
  { workspace, prompt }: Pick<WritingAgentRunRequest, "workspace" | "prompt">,
  agentsMd: string,
  diagnostics: readonly string[],
  settlements: string,
): string {
  return joinPresent(
    [
      "## 本轮作品上下文",
      workspace ? `类型：${workspace.workspaceType}` : "未绑定作品工作区：本轮没有项目领域工具。",
      "### 本作品 AGENTS.md",
      agentsMd,
      diagnostics.length > 0 && ["### 诊断", ...diagnostics.map((text) => `- ${text}`)].join("\n"),
      settlements,
      "## 用户本轮请求",
      prompt,
    ],
    "\n\n",
  );
}

/** For a run without tools, which could not read the open document by itself. */
export function appendActiveDocument(message: string, document: DocumentSnapshot): string {
  const note = document.truncated
    ? `正文原长 ${document.originalLength} 字，以下内容已截断，只能作为背景参考，不能作为覆盖证据。`
    : "以下是本轮固定的活动文档快照。";
  return [message, "## 活动文档快照", note, document.content].join("\n\n");
}
