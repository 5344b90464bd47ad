import {
  type KeyboardEvent,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";
import { mergeTyping } from "@/domain/core/text/merge/change";
import { selectionAfterChange } from "@/ui/editor/text-difference";
import type { TextRange } from "@/ui/editor/text-range";
import { bringLineIntoView } from "@/ui/editor/viewport/line-in-view";
import {
  offsetFromViewportProgress,
  textRangeFromViewportProgress,
  viewportProgress,
} from "@/ui/editor/viewport/progress";
import { useTheme } from "@/ui/theme/provider";
import { AfterPaintCallback } from "./after-paint-callback.web";
import { positionShown, rangeInText, withoutReturns, withShownChange } from "./carriage-returns";
import { useTypingEvents } from "./use-typing-events.web";
import type { WritingFieldProps } from "./writing-field-props";
import { WRITING_TEXT_STYLE, writingTextStyle } from "./writing-text-style";

/**
 * An uncontrolled textarea that reports only finished input: setting its value during a pinyin
 * composition breaks the composition, and undo would bring the pinyin back.
 */
export function WritingField(props: WritingFieldProps) {
  const { inputRef, text, editable, tapToType, position, skipRestore } = props;
  const { colors } = useTheme();
  const areaRef = useRef<HTMLTextAreaElement>(null);
  /** The text as last synchronized between the field and the store. */
  const synced = useRef("");
  const isComposing = useRef(false);
  /** A word whose composition ended because the field was locked, as when an agent replaces the text. */
  const interrupted = useRef<{ readonly before: string; readonly typed: string }>(null);
  // Set the placeholder only when empty: with one, every keystroke recalculates the style.
  const isEmpty = useSyncExternalStore(text.subscribe, () => text.content() === "");

  const show = (area: HTMLTextAreaElement, content: string) => {
    synced.current = content;
    area.value = withoutReturns(content);
  };

  const commit = (area: HTMLTextAreaElement) => {
    const typed = withShownChange(synced.current, area.value);
    // An agent may have changed the text while a word was being composed.
    const content = mergeTyping(synced.current, typed, text.content());
    if (content !== typed) showAroundCaret(area, typed, content);
    synced.current = content;
    if (!props.onChangeText(content, selectionIn(area, content))) show(area, text.content());
  };

  const showAroundCaret = (area: HTMLTextAreaElement, typed: string, content: string) => {
    const { end } = selectionAfterChange(selectionIn(area, typed), typed, content);
    show(area, content);
    const caret = positionShown(content, end);
    area.setSelectionRange(caret, caret);
  };

  const commitInterrupted = useEffectEvent(() => {
    const area = areaRef.current;
    if (!area || !interrupted.current) return;
    synced.current = interrupted.current.before;
    area.value = interrupted.current.typed;
    interrupted.current = null;
    commit(area);
  });
  useLayoutEffect(() => {
    if (editable) commitInterrupted();
  }, [editable]);

  // Paint the keystroke first, and update the store just after.
  const commitNow = useEffectEvent(() => {
    if (areaRef.current) commit(areaRef.current);
  });
  const [deferredCommit] = useState(() => new AfterPaintCallback(() => commitNow()));
  useLayoutEffect(() => deferredCommit.listen(), [deferredCommit]);

  /** Shows changes that came from the store, such as an undo. A word being composed is let finish. */
  const syncFromStore = useEffectEvent(() => {
    const area = areaRef.current;
    if (!area || isComposing.current || synced.current === text.content()) return;
    // A key that the store doesn't have yet is merged as soon as every listener knows the change.
    if (deferredCommit.isPending) queueMicrotask(deferredCommit.flush);
    else show(area, text.content());
  });
  useLayoutEffect(() => {
    syncFromStore();
    return text.subscribe(() => syncFromStore());
  }, [text]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the position is restored on mount only
  useLayoutEffect(() => {
    const area = areaRef.current;
    const progress = position.snapshotProgress();
    if (!area || skipRestore) return;
    const { start, end } = textRangeFromViewportProgress(progress, area.value);
    area.setSelectionRange(start, end);
    area.scrollTop = offsetFromViewportProgress(progress, area.scrollHeight, area.clientHeight);
  }, []);

  useImperativeHandle(inputRef, () => ({
    focus: () => areaRef.current?.focus({ preventScroll: true }),
    blur: () => areaRef.current?.blur(),
    isFocused: () => document.activeElement === areaRef.current,
    setSelection(start, end) {
      const area = areaRef.current;
      // A key that the store doesn't have yet has moved the caret since it was asked for.
      if (!area || deferredCommit.isPending) return;
      const place = (offset: number) => positionShown(synced.current, offset);
      area.setSelectionRange(place(start), place(end));
      // The field may hold a shorter text by now, in which it has set the caret at the end.
      bringLineIntoView(area, area.selectionEnd);
    },
  }));

  useTypingEvents(areaRef, (type) => {
    if (type === "keydown") tapToType.onKeyPress();
    const area = areaRef.current;
    if (!area || isComposing.current) return;
    if (type === "input") deferredCommit.schedule();
    // While an edit is pending, its selection is reported with it; earlier it would be off by one.
    if (type === "selectionchange" && !deferredCommit.isPending) {
      props.onChangeSelection(selectionIn(area, synced.current));
    }
  });

  const onKeyDown = (event: KeyboardEvent) => {
    const shortcut = isComposing.current ? null : historyShortcut(event);
    if (shortcut) {
      event.preventDefault(); // the native undo stack doesn't know the store's changes
      if (shortcut === "undo") props.onUndo();
      else props.onRedo();
    }
    tapToType.onKeyPress();
  };

  return (
    <>
      <style href="writing-text" precedence="default">
        {WRITING_TEXT_STYLE}
      </style>
      <textarea
        ref={areaRef}
        className="writing-text writing-field"
        aria-label={props.label}
        aria-description={props.hint}
        aria-disabled={!editable}
        readOnly={!editable}
        placeholder={isEmpty ? props.placeholder : undefined}
        autoCapitalize="sentences"
        inputMode={tapToType.showSoftInputOnFocus ? "text" : "none"}
        style={{
          ...writingTextStyle(props.reading, colors),
          caretColor: tapToType.caretHidden ? "transparent" : colors.primary,
        }}
        onCompositionStart={() => {
          isComposing.current = true;
        }}
        onCompositionEnd={({ currentTarget }) => {
          isComposing.current = false;
          if (editable) return commit(currentTarget);
          const before = synced.current;
          interrupted.current = { before, typed: currentTarget.value };
          show(currentTarget, text.content());
        }}
        onScroll={({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
          tapToType.onScroll();
          props.onScrollTo(scrollTop);
          position.noteProgress(viewportProgress(scrollTop, scrollHeight, clientHeight));
        }}
        onKeyDown={onKeyDown}
        onKeyUp={({ key }) => {
          if (key === "Tab") tapToType.onKeyPress(); // focus arrived by Tab
        }}
        onBlur={({ currentTarget }) => {
          // When the window loses focus the field stays the active element, so editing continues.
          if (document.activeElement !== currentTarget) tapToType.onBlur();
        }}
        onTouchStart={tapToType.onTouchStart}
        onTouchMove={tapToType.onTouchMove}
        onTouchEnd={tapToType.onTouchEnd}
        onTouchCancel={tapToType.onTouchCancel}
        onPointerDown={tapToType.onPointerDown}
        onPointerMove={tapToType.onPointerMove}
        onPointerUp={tapToType.onPointerUp}
        onPointerCancel={tapToType.onPointerCancel}
      />
    </>
  );
}

function selectionIn(area: HTMLTextAreaElement, content: string): TextRange {
  return rangeInText(content, { start: area.selectionStart, end: area.selectionEnd });
}

function historyShortcut({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent) {
  if (altKey || !(ctrlKey || metaKey)) return null;
  if (key.toLowerCase() === "z") return shiftKey ? "redo" : "undo";
  return key.toLowerCase() === "y" ? "redo" : null;
}
