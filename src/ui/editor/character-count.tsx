import { useEffect, useState } from "react";
import { type StyleProp, Text, type TextStyle } from "react-native";
import type { EditedText } from "./edited-text";

interface CharacterCountProps {
  readonly text: EditedText;
  readonly style: StyleProp<TextStyle>;
}

const THROTTLE_MS = 250;
const digits = new Intl.NumberFormat();

/** Throttled: counting a long chapter on every keystroke is too slow. */
export function CharacterCount({ text, style }: CharacterCountProps) {
  const [content, setContent] = useState(text.content);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const scheduleCount = () => {
      timer ??= setTimeout(() => {
        timer = undefined;
        setContent(text.content());
      }, THROTTLE_MS);
    };
    const unsubscribe = text.subscribe(scheduleCount);
    return () => {
      unsubscribe();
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

/** Counts code points: a surrogate pair is one character. */
function countCharacters(text: string): number {
  return text.length - (text.match(/[\ud800-\udbff][\udc00-\udfff]/g)?.length ?? 0);
}
