import { useEffect, useEffectEvent, useRef } from "react";
import type { TextRange } from "./text-history";
import { textRangeFromViewportProgress } from "./viewport-progress";
import type { WritingFieldProps } from "./writing-field";

const SETTLED_AFTER_MS = 120;

/**
 * Brings a field that was just shown to where its text was left.
 *
 * The phone scrolls to a caret only once the text is laid out, and moves the caret itself until then:
 * so the place is set several times, and what the field reports meanwhile is not the author's doing.
 */
export function useEditorViewportRestore({
  inputRef,
  position,
  isPlaced,
  text,
}: Pick<WritingFieldProps, "inputRef" | "position" | "isPlaced" | "text">) {
  const target = useRef<TextRange | null>(null);

  const apply = () => {
    if (target.current) inputRef.current?.setSelection(target.current.start, target.current.end);
  };
  const end = () => {
    target.current = null;
  };
  const begin = useEffectEvent(() => {
    if (!isPlaced)
      target.current = textRangeFromViewportProgress(position.snapshotProgress(), text.content());
    apply();
  });
  const applyAgain = useEffectEvent(apply);

  useEffect(() => {
    begin();
    let frame = requestAnimationFrame(() => {
      applyAgain();
      frame = requestAnimationFrame(() => applyAgain());
    });
    const settled = setTimeout(() => {
      applyAgain();
      target.current = null;
    }, SETTLED_AFTER_MS);
    return () => {
      cancelAnimationFrame(frame);
      clearTimeout(settled);
    };
  }, []);

  return {
    apply,
    /** What scrolls meanwhile is not the author. */
    isUnderWay: () => target.current !== null,
    /** Typing has begun, and its caret is the author's. */
    end,
    /** Puts the caret back while the place is being restored; false for the author's own selections. */
    keepsFrom({ start, end: last }: TextRange): boolean {
      const place = target.current;
      if (!place || (place.start === start && place.end === last)) return false;
      apply();
      return true;
    },
  };
}
