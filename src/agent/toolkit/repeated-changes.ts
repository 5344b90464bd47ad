import { textStart } from "@/domain/core/text/cut-text";

// Weak models send a change again that has already been made. Only a run's own changes tell that
// from an author's wish to have a sentence twice.

const QUOTE_MAX_LENGTH = 80;

/** The refusal of such a change. `change` names it: the loop takes equal refusals for one. */
export function alreadyMade(change: string, advice = ""): string {
  const quote = textStart(change, QUOTE_MAX_LENGTH);
  return `无需修改：本轮已经做过这项修改，不要重复提交：${quote}\n没有其他修改时请直接结束。${advice}`;
}

/** The last texts that a run has found in one document and left there, oldest first. */
export type EarlierTexts = readonly string[];

/** Stands in no text. */
const TEXT_END = "\uFFFF";
const SENTENCE_END = new RegExp(`[\\n。！？…${TEXT_END}]`);

/** A model that repeats itself does so soon, and a long chapter takes much memory. */
const MOST_EARLIER_TEXTS = 40;

/**
 * Whether a replacement of the text between `start` and `end` only adds what the run has added there
 * before: it stands there, and in an earlier text the same place had one copy less.
 */
export function repeatsAddition(
  text: string,
  { start, end }: { readonly start: number; readonly end: number },
  replacement: string,
  earlier: EarlierTexts,
): boolean {
  const kept = text.slice(start, end);
  const at = replacement.indexOf(kept);
  if (at < 0 || replacement === kept) return false;
  const before = replacement.slice(0, at);
  const after = replacement.slice(at + kept.length);
  if (!text.includes(before) || !text.includes(after)) return false;
  // Up to the nearest copy of what is added.
  const between =
    before === "" ? text.slice(end).split(after)[0] : text.slice(0, start).split(before).at(-1);
  if (wasMadeTwice(replacement, between ?? "", earlier)) return true;
  let from = start;
  let to = end;
  while (before !== "" && text.endsWith(before, from)) from -= before.length;
  while (after !== "" && text.startsWith(after, to)) to += after.length;
  if ((before !== "" && from === start) || (after !== "" && to === end)) return false;
  const standing = text.slice(from, to);
  const oneCopyLess = text.slice(from + before.length, to - after.length);
  return earlier.some((one) => !one.includes(standing) && one.includes(oneCopyLess));
}

/**
 * Whether these words have come to stand there twice in the run, and nothing new parts them since. What a
 * model adds in turn at one place parts them again each time; a song has a new verse between.
 */
function wasMadeTwice(words: string, between: string, earlier: EarlierTexts): boolean {
  const stood = earlier.map((one) => one.includes(words));
  const made = [...earlier.keys()].filter((at) => stood[at] && stood[at - 1] === false);
  if (made.length < 2) return false;
  const known = new Set(earlier.slice(0, (made.at(-1) ?? 0) + 1).flatMap(sentencesIn));
  return sentencesIn(between).every((each) => known.has(each));
}

const sentencesIn = (text: string) => text.split(SENTENCE_END);

/** The same for a paragraph at the end. */
export function repeatsLastParagraph(
  text: string,
  paragraph: string,
  earlier: EarlierTexts,
): boolean {
  // With its ends marked, the text has something before and behind every paragraph.
  const marked = (one: string) => `\n\n${one.replaceAll("\r\n", "\n")}${TEXT_END}`;
  const start = marked(text).length - 1;
  const mark = { start, end: start + 1 };
  return repeatsAddition(marked(text), mark, marked(paragraph), earlier.map(marked));
}

/** Whether the run has already left this text twice: it changes something to and fro. */
export function goesToAndFro(text: string, earlier: EarlierTexts): boolean {
  return earlier.filter((one) => one === text).length > 1;
}

/** The earlier texts with those before and after one more change. */
export function withChange(earlier: EarlierTexts, before: string, after: string): EarlierTexts {
  const texts = [...earlier, before, after].slice(-MOST_EARLIER_TEXTS);
  return texts.filter((text, at) => text !== texts[at - 1]);
}
