/**
 * Unicode's Equivalent_Unified_Ideograph of the supplementary radicals, which NFKC leaves alone.
 * A radical that has none stands for itself.
 */
const SUPPLEMENT = [
  "⺀厂乛乚乙亻冂𠘨刀刂卜㔾小小兀尣", // U+2E80
  "尢𡯂巳幺彑彐忄心扌攵⺚旡日月歺母", // U+2E90
  "民氵氺灬爫爫丬牛犭王𤴔目示礻𥫗糹", // U+2EA0
  "纟罓罒㓁冗𦉫羊𦍌𦍋耂肀聿肉𦥑艹艹", // U+2EB0
  "艹虎衤覀西见角𧢲讠贝𧾷车辶辶辶邑", // U+2EC0
  "钅長镸长门𨸏阝雨青韦页风飞食𩙿飠", // U+2ED0
  "饣𩠐马骨鬼鱼鸟卤麦黄黾斉齐歯齿竜", // U+2EE0
  "龙龜亀龟", // U+2EF0
].flatMap((row) => [...row]);

/**
 * Fonts use one glyph for a character and the radical that looks like it, and a PDF printed by a
 * browser then names the radical: U+2F08 for 人, U+2ED3 for 长. Only radicals are normalised, since
 * NFKC would also turn Chinese punctuation into ASCII, and its 戶 for U+2F3E is the traditional one.
 */
export function replaceRadicals(text: string): string {
  return text
    .replaceAll("\u2F3E", "户")
    .replace(
      /[\u2E80-\u2FDF]/g,
      (radical) => SUPPLEMENT[radical.charCodeAt(0) - 0x2e80] ?? radical.normalize("NFKC"),
    );
}
