import { type RefObject, useEffect, useEffectEvent, useRef } from "react";
import type { EditedText } from "@/ui/editor/edited-text";
import type { EditorInput } from "@/ui/editor/input";
import type { TextRange } from "@/ui/editor/text-range";
import { textRangeFromViewportProgress } from "./progress";
import type { ReadingPosition } from "./use-document-viewport-sync";

interface ViewportRestoreOptions {
  readonly inputRef: RefObject<EditorInput | null>;
  readonly position: ReadingPosition;
  readonly skipRestore: boolean;
  readonly text: EditedText;
  readonly onChangeSelection: (selection: TextRange) => void;
}

const SETTLED_AFTER_MS = 120;

/**
 * Restores the reading position of a newly mounted field.
 *
 * Android scrolls to the caret only once the text is laid out, and moves the caret itself until
 * then. So the selection is set several times, and the field's reports are ignored meanwhile.
 */
export function useEditorViewportRestore({
  inputRef,
  position,
  skipRestore,
  text,
  onChangeSelection,
}: ViewportRestoreOptions) {
  const target = useRef<TextRange | null>(null);

  const apply = () => {
    if (target.current) inputRef.current?.setSelection(target.current.start, target.current.end);
  };
  const end = () => {
    target.current = null;
  };
  const begin = useEffectEvent(() => {
    if (skipRestore) return;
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
    /** While true, scroll events come from the restore and not from the author. */
    isRestoring: () => target.current !== null,
    /** Ends the restore early, when the author starts typing. */
    end,
    /** Reverts a selection reported during the restore; returns whether it did. */
    revertSelection({ start, end: last }: TextRange): boolean {
      const restored = target.current;
      if (!restored || (restored.start === start && restored.end === last)) return false;
      apply();
      return true;
    },
  };
}
