import { overwriteRefusal } from "@/agent/writing/prompts/tool-texts";
import { bookDocumentBody } from "@/domain/agent/reads/book";
import { validateScriptBodyContent } from "@/domain/agent/script-check";
import type { WritingAgentTarget } from "@/domain/agent/targets";
import { countWritingContentCharacters } from "@/domain/agent/tools/content-counts";
import type { AgentEditChange, AgentTextReplacement } from "@/domain/agent/tools/intents";
import type { AgentReadResult } from "@/domain/agent/workspace-port";
import { QuillmereError } from "@/domain/core/app-error";
import { textStart } from "@/domain/core/text/cut-text";
import type { ReadStatus } from "./work-view";

export interface TextEdit {
  readonly change: Exclude<AgentEditChange, { readonly mode: "metadata" }>;
  readonly allowOverwrite: boolean;
}

/** The new text, or what the model must do before it can have it. */
export type EditedText = { readonly content: string } | { readonly refusal: string };

const QUOTE_MAX_LENGTH = 80;

export function editText(
  { target, title, content }: AgentReadResult,
  readStatus: ReadStatus,
  { change, allowOverwrite }: TextEdit,
): EditedText {
  const body = bookDocumentBody(target, content);
  const hasText = /\S/.test(body);
  if (hasText && readStatus !== "read") {
    const reason = readStatus === "changed" ? TEXT_CHANGED : "";
    return { refusal: `未修改：请先用 read 完整读取「${title}」。${reason}` };
  }
  if (change.mode === "replace") return applyReplacements(body, change.replacements);
  if (hasText && !allowOverwrite) {
    const existing = countWritingContentCharacters(body);
    return { refusal: overwriteRefusal(existing, countWritingContentCharacters(change.content)) };
  }
  return { content: change.content };
}

const TEXT_CHANGED =
  "它的当前内容与你上次读到或提交的不同：之前的提案被拒绝或未能保存，或者内容另有改动。";

/** Each replacement works on the result of the ones before it, and must match exactly once. */
function applyReplacements(
  body: string,
  replacements: readonly AgentTextReplacement[],
): EditedText {
  let content = body;
  for (const { originalText, replacementText } of replacements) {
    const original = content.includes(originalText)
      ? originalText
      : withLineEndsOf(content, originalText);
    const start = content.indexOf(original);
    const end = start + original.length;
    const quote = textStart(originalText, QUOTE_MAX_LENGTH);
    if (start < 0) return { refusal: `未修改：没有找到原文片段：${quote}\n${COPY_EXACTLY}` };
    if (content.includes(original, end)) {
      return { refusal: `未修改：原文片段出现多次，请提供更长且唯一的上下文：${quote}` };
    }
    // Not `replace`, which would expand "$&" in the new text.
    const replacement = withLineEndsOf(content, replacementText);
    content = [content.slice(0, start), replacement, content.slice(end)].join("");
  }
  return { content };
}

const COPY_EXACTLY = "请照抄 read 返回的原文（标点、空格和空行都要一致），或改用更短的一段。";

/** A text from another program can have CR LF; models write LF. */
function withLineEndsOf(text: string, part: string): string {
  return text.includes("\r\n") ? part.replace(/\r?\n/g, "\r\n") : part;
}

export function isScriptBody(target: WritingAgentTarget): boolean {
  return (
    target.workspaceType === "script" &&
    target.kind === "draft_section" &&
    target.document === "body"
  );
}

/** Throws for what can't stand in a screenplay; the warnings go on the proposal's card. */
export function checkScreenplay(content: string): readonly string[] {
  const { valid, errors, warnings } = validateScriptBodyContent(content);
  if (!valid) throw new QuillmereError("configuration", errors.join(" "));
  return warnings;
}
