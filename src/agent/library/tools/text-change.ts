// The three ways in which a tool changes an entry's text or the overview.
import { type Static, type TObject, Type } from "typebox";
import { kilnStringEnum, textParameter } from "@/agent/toolkit/parameters";
import {
  alreadyMade,
  type EarlierTexts,
  goesToAndFro,
  repeatsLastParagraph,
} from "@/agent/toolkit/repeated-changes";
import { replaceOnce, withLineEndsOf } from "@/agent/toolkit/replace-once";
import { LIBRARY_AGENT_ENTRY_MAX_CHARACTERS } from "@/domain/catalog/agent/limits";
import { textStart } from "@/domain/core/text/cut-text";

const MAX_REPLACEMENTS = 20;
const MAX_ORIGINAL_FRAGMENT_CHARACTERS = 2400;
const MAX_NEW_FRAGMENT_CHARACTERS = 20_000;
const QUOTE_MAX_LENGTH = 80;

const replacementParameter = Type.Object({
  original_text: textParameter(1, MAX_ORIGINAL_FRAGMENT_CHARACTERS),
  new_text: textParameter(0, MAX_NEW_FRAGMENT_CHARACTERS),
});

export const TEXT_CHANGE_PARAMETERS = {
  mode: kilnStringEnum(["replace_fragments", "append", "replace"]),
  body: Type.Optional(textParameter(0, LIBRARY_AGENT_ENTRY_MAX_CHARACTERS)),
  allow_overwrite_existing: Type.Optional(Type.Boolean()),
  replacements: Type.Optional(
    Type.Array(replacementParameter, { minItems: 1, maxItems: MAX_REPLACEMENTS }),
  ),
};
export type TextChange = Static<TObject<typeof TEXT_CHANGE_PARAMETERS>>;

/** `change` names what was done, for the summary. */
export type ChangedText =
  { readonly text: string; readonly change: string } | { readonly refusal: string };

export function lacksBody({ mode, body }: TextChange): boolean {
  return mode !== "replace_fragments" && body === undefined;
}

/** `subject` is what a refusal calls the text; `earlier` are the texts that it has had in the run. */
export function changeText(
  text: string,
  change: TextChange,
  subject: string,
  earlier: EarlierTexts,
): ChangedText {
  const changed = applyChange(text, change, subject, earlier);
  const repeats = "text" in changed && changed.text !== text && goesToAndFro(changed.text, earlier);
  return repeats ? { refusal: alreadyMade(subject) } : changed;
}

const HOW_TO_REPEAT =
  "用户确实要同一段文字再出现一次时，用 replace_fragments，并把文中已有的那一段也写进 original_text。";

function applyChange(
  text: string,
  change: TextChange,
  subject: string,
  earlier: EarlierTexts,
): ChangedText {
  if (change.mode === "replace_fragments") {
    return replaceFragments(text, change.replacements ?? [], earlier);
  }
  if (change.body === undefined) return { text, change: "更新" };
  const body = change.body.trim();
  if (change.mode === "append") return append(text, body, earlier);
  if (/\S/.test(text) && change.allow_overwrite_existing !== true) {
    return {
      refusal: `未覆盖：${subject}已有正文。只有用户明确要求覆盖全文时，才可设置 allow_overwrite_existing=true；普通修改请使用 replace_fragments。`,
    };
  }
  return { text: body, change: "全文覆盖" };
}

/** All or nothing. Each replacement works on the result of the ones before it. */
function replaceFragments(
  original: string,
  replacements: readonly Static<typeof replacementParameter>[],
  earlier: EarlierTexts,
): ChangedText {
  if (replacements.length === 0) return { refusal: "未修改：replacements 不能为空。" };
  let text = original;
  for (const [at, { original_text: fragment, new_text: replacement }] of replacements.entries()) {
    const replaced = replaceOnce(text, fragment, replacement, earlier);
    const quote = textStart(fragment, QUOTE_MAX_LENGTH);
    if (replaced === "missing") {
      return { refusal: `未修改：没有找到第 ${at + 1} 个原文片段：${quote}` };
    }
    if (replaced === "ambiguous") {
      return {
        refusal: `未修改：第 ${at + 1} 个原文片段出现多次，请提供更长且唯一的上下文：${quote}`,
      };
    }
    if (replaced === "repeated") return { refusal: alreadyMade(quote, HOW_TO_REPEAT) };
    text = replaced.text;
  }
  return { text, change: `${replacements.length} 处局部替换` };
}

function append(text: string, body: string, earlier: EarlierTexts): ChangedText {
  if (body === "") return { refusal: "未修改：append 模式的 body 不能为空。" };
  if (repeatsLastParagraph(text, body, earlier)) {
    return { refusal: alreadyMade(body, HOW_TO_REPEAT) };
  }
  const separator = text.endsWith("\n") ? "\n" : "\n\n";
  const appended = text === "" ? body : text + withLineEndsOf(text, separator + body);
  return { text: appended, change: "正文追加" };
}
