import type { Dice } from "./dice";

const PHRASES = (
  "夜里的风把门吹开 林晚数着台阶 船已经离开码头 老人折好信纸 灯还亮着 谁也没有回头 钟敲了三下 " +
  "孩子们跑过石桥 母亲收起棉被 茶凉透了 一只白鸟飞走 路边长满青苔 他把钥匙埋进土里 远山落了雪"
).split(" ");
/** Lines that a story has more than once. */
const REPEATED = ["雨还在下。", "“嗯。”", "他没有说话。"];

/** No two are alike, as in a real text. */
export function sentenceAround(dice: Dice, word: string): string {
  return `${dice.pick(PHRASES)}${word}${dice.pick(PHRASES)}。`;
}

export function sentencesIn(text: string): readonly string[] {
  return text.match(/[^\n。]*。”?|[^\n。]+/g) ?? [];
}

/**
 * A text as its author goes on with it, anywhere and in several places at once. No word goes, and the
 * agent's sentences stay as they are: nobody else could take them back.
 */
export function continued(dice: Dice, text: string, newWord: () => string): string {
  const paragraphs = text.split("\n\n").map((paragraph) => [...sentencesIn(paragraph)]);
  const newSentence = () => sentenceAround(dice, newWord());
  paragraphs.splice(dice.below(paragraphs.length + 1), 0, [newSentence()]);
  while (dice.chance(60)) {
    const at = dice.below(paragraphs.length);
    const paragraph = paragraphs[at] ?? [];
    const place = dice.below(paragraph.length + 1);
    const sentence = dice.chance(20) ? (dice.pick(REPEATED) ?? "") : newSentence();
    const change = dice.pick([
      () => paragraph.splice(place, 0, sentence),
      () => paragraphs.splice(at, 0, [sentence]),
      () => paragraph.splice(0, 1, corrected(paragraph[0] ?? sentence)),
      () => paragraphs.splice(at, 1, paragraph.slice(0, place), paragraph.slice(place)),
      () => paragraphs.splice(at, 2, [...paragraph, ...(paragraphs[at + 1] ?? [])]),
    ]);
    change?.();
  }
  return paragraphs.map((paragraph) => paragraph.join("")).join("\n\n");
}

function corrected(sentence: string): string {
  return sentence.includes("改题") ? sentence : `又${sentence}`;
}
