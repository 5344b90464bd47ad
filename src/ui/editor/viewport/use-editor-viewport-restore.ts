import { useEffect, useEffectEvent, useRef } from "react";
import type { TextRange } from "@/ui/editor/text-range";
import type { WritingFieldProps } from "@/ui/editor/writing-field";
import { textRangeFromViewportProgress } from "./progress";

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
  onChangeSelection,
}: Pick<WritingFieldProps, "inputRef" | "position" | "isPlaced" | "text" | "onChangeSelection">) {
  const target = useRef<TextRange | null>(null);

  const apply = () => {
    if (target.current) inputRef.current?.setSelection(target.current.start, target.current.end);
  };
  const end = () => {
    target.current = null;
  };
  const begin = useEffectEvent(() => {
    if (isPlaced) return;
    target.current = textRangeFromViewportProgress(position.snapshotProgress(), text.content());
    apply();
  });
  const settle = useEffectEvent(() => {
    apply();
    // A field without the focus reports no caret, and a search would begin at the top.
    if (target.current) onChangeSelection(target.current);
    end();
  });
  const applyAgain = useEffectEvent(apply);

  useEffect(() => {
    begin();
    let frame = requestAnimationFrame(() => {
      applyAgain();
      frame = requestAnimationFrame(() => applyAgain());
    });
    const settled = setTimeout(() => settle(), SETTLED_AFTER_MS);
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
