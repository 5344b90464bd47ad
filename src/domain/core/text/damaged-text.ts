export const DAMAGED_TEXT =
  "这份文稿的文件已损坏，原有文字丢失或不完整。若用过“双端同步”，请先同步并选择“采用远端”取回，或从“历史与恢复”中恢复；也可以在现有内容上继续写。";

/**
 * Whether a text holds what a power cut or failing storage leaves and nobody types: zero bytes, or
 * half a character at its end.
 */
export function hasDamagedBytes(text: string): boolean {
  return text.includes("\0") || text.endsWith("\ufffd");
}

/** How a text ends, which tells later whether it was what another begins with. */
export interface TextEnd {
  readonly length: number;
  readonly end: string;
}

const END_LENGTH = 32;

export function endOfText(text: string): TextEnd {
  return { length: text.length, end: hasDamagedBytes(text) ? "\0" : text.slice(-END_LENGTH) };
}

/** Whether a text ends where an earlier one went on, or has nothing at all. */
export function isCutOff(text: string, before: string): boolean {
  if (before.startsWith(text)) return text.length < before.length;
  // It was edited further up. A paragraph that was moved to the end leaves the earlier end in the text.
  const { end } = endOfText(text);
  const isWithin = end.length === END_LENGTH && before.includes(end);
  return isWithin && !text.includes(endOfText(before).end);
}

/** Whether a text that ended so was damaged, when `before` is what it should have been. */
export function endsDamaged({ length, end }: TextEnd, before: string): boolean {
  if (hasDamagedBytes(end)) return true;
  return length < before.length && before.endsWith(end, length);
}
