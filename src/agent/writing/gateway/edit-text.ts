import { alreadyMade, type EarlierTexts, goesToAndFro } from "@/agent/toolkit/repeated-changes";
import { replaceOnce } from "@/agent/toolkit/replace-once";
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
  /** Those of the target. */
  readonly earlierTexts: EarlierTexts;
}

/** The new text, or what the model must do before it can have it. */
export type EditedText = { readonly content: string } | { readonly refusal: string };

const QUOTE_MAX_LENGTH = 80;

export function editText(
  current: AgentReadResult,
  readStatus: ReadStatus,
  { change, allowOverwrite, earlierTexts }: TextEdit,
): EditedText {
  const body = bookDocumentBody(current.target, current.content);
  const hasText = /\S/.test(body);
  const replaces = change.mode === "replace";
  const isKnown = readStatus === "read" || (replaces && QUOTABLE.has(readStatus));
  if (hasText && !isKnown) return { refusal: readFirst(current, readStatus) };
  if (!replaces && hasText && !allowOverwrite && change.content !== body) {
    const existing = countWritingContentCharacters(body);
    return { refusal: overwriteRefusal(existing, countWritingContentCharacters(change.content)) };
  }
  const edited = replaces
    ? applyReplacements(body, change.replacements, earlierTexts)
    : { content: change.content };
  const repeats = "content" in edited && goesToAndFro(edited.content, earlierTexts);
  return repeats ? { refusal: alreadyMade(current.title) } : edited;
}

/** A quotation must stand exactly once in today's text, whatever else has changed there. */
const QUOTABLE: ReadonlySet<ReadStatus> = new Set(["arriving", "changed"]);

function readFirst({ target, title }: AgentReadResult, readStatus: ReadStatus): string {
  // Without it, `read` answers with the text of the latest commit.
  const address = "chapterId" in target && target.chapterId ? "（带上同一个 chapter_id）" : "";
  return `未修改：请先用 read 完整读取「${title}」${address}。${REASONS[readStatus] ?? ""}`;
}

const TEXT_CHANGED =
  "它的当前内容与你上次读到或提交的不同：之前的提案被拒绝或未能保存，或者内容另有改动。";

const REASONS: Partial<Record<ReadStatus, string>> = {
  arriving: "同一条回复里的 read 结果你还没有看到，看到之后再提交全文。",
  changed: TEXT_CHANGED,
  withdrawn: TEXT_CHANGED,
};

const HOW_TO_REPEAT = "用户确实要同一段文字再出现一次时，把文中已有的那一段也写进 original_text。";

/** Each replacement works on the result of the ones before it, and must match exactly once. */
function applyReplacements(
  body: string,
  replacements: readonly AgentTextReplacement[],
  earlierTexts: EarlierTexts,
): EditedText {
  let content = body;
  for (const { originalText, replacementText } of replacements) {
    const replaced = replaceOnce(content, originalText, replacementText, earlierTexts);
    const quote = textStart(originalText, QUOTE_MAX_LENGTH);
    if (replaced === "missing") {
      return { refusal: `未修改：没有找到原文片段：${quote}\n${COPY_EXACTLY}` };
    }
    if (replaced === "ambiguous") {
      return { refusal: `未修改：原文片段出现多次，请提供更长且唯一的上下文：${quote}` };
    }
    if (replaced === "repeated") return { refusal: alreadyMade(quote, HOW_TO_REPEAT) };
    content = replaced.text;
  }
  return { content };
}

const COPY_EXACTLY = "请照抄 read 返回的原文（标点、空格和空行都要一致），或改用更短的一段。";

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
