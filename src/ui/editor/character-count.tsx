import { useEffect, useState } from "react";
import { type StyleProp, Text, type TextStyle } from "react-native";
import type { EditedText } from "./edited-text";

interface CharacterCountProps {
  readonly text: EditedText;
  readonly style: StyleProp<TextStyle>;
}

const COUNTED_EVERY_MS = 250;
const digits = new Intl.NumberFormat();

/** Counts now and then while the author types: a long chapter is too long to count for every letter. */
export function CharacterCount({ text, style }: CharacterCountProps) {
  const [content, setContent] = useState(text.content);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const countSoon = () => {
      timer ??= setTimeout(() => {
        timer = undefined;
        setContent(text.content());
      }, COUNTED_EVERY_MS);
    };
    const stopFollowing = text.subscribe(countSoon);
    return () => {
      stopFollowing();
      clearTimeout(timer);
    };
  }, [text]);

  const count = countCharacters(content);
  return (
    <Text numberOfLines={1} aria-label={`${count} 个字符`} style={style}>
      {digits.format(count)} 字
    </Text>
  );
}

/** Rare characters and emoji are two units each and count once. */
function countCharacters(text: string): number {
  return text.length - (text.match(/[\ud800-\udbff][\udc00-\udfff]/g)?.length ?? 0);
}
