import {
  type KeyboardEvent,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";
import { useTheme } from "@/ui/theme/provider";
import { AfterDrawing } from "./after-drawing.web";
import { positionShown, rangeInText, withoutReturns, withShownChange } from "./carriage-returns";
import type { TextRange } from "./text-range";
import { useTypingEvents } from "./use-typing-events.web";
import { bringLineIntoView } from "./viewport/line-in-view";
import {
  offsetFromViewportProgress,
  textRangeFromViewportProgress,
  viewportProgress,
} from "./viewport/progress";
import type { WritingFieldProps } from "./writing-field";
import { WRITING_TEXT_STYLE, writingTextStyle } from "./writing-text-style";

/**
 * The browser's field keeps its text itself and hands over what the author has finished: a text that
 * is set while pinyin is being composed breaks the composition, and undo would bring pinyin back.
 */
export function WritingField(props: WritingFieldProps) {
  const { inputRef, text, editable, tapToType, position, isPlaced } = props;
  const { colors } = useTheme();
  const areaRef = useRef<HTMLTextAreaElement>(null);
  /** The text that the field and the app last agreed on. */
  const agreed = useRef("");
  const isComposing = useRef(false);
  // Once a field has a placeholder, the browser works out its look anew with every letter.
  const isEmpty = useSyncExternalStore(text.subscribe, () => text.content() === "");

  const show = (area: HTMLTextAreaElement, content: string) => {
    agreed.current = content;
    area.value = withoutReturns(content);
  };

  const handOver = (area: HTMLTextAreaElement) => {
    const before = agreed.current;
    const content = withShownChange(before, area.value);
    agreed.current = content;
    if (!props.onChangeText(content, selectionIn(area, content))) show(area, before);
  };

  // A letter is on the screen first; that the app hears of it a moment later nobody can notice.
  const handOverNow = useEffectEvent(() => {
    if (areaRef.current) handOver(areaRef.current);
  });
  const [typed] = useState(() => new AfterDrawing(() => handOverNow()));
  useLayoutEffect(() => typed.watch(), [typed]);

  /** A text that changes elsewhere, by undo or a new document, comes from the app. */
  const follow = useEffectEvent(() => {
    const area = areaRef.current;
    if (area && agreed.current !== text.content()) show(area, text.content());
  });
  useLayoutEffect(() => {
    follow();
    return text.subscribe(() => follow());
  }, [text]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a field is placed once, when it comes
  useLayoutEffect(() => {
    const area = areaRef.current;
    const progress = position.snapshotProgress();
    if (!area || isPlaced) return;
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
      if (!area) return;
      const last = positionShown(agreed.current, end);
      area.setSelectionRange(positionShown(agreed.current, start), last);
      bringLineIntoView(area, last);
    },
  }));

  useTypingEvents(areaRef, (type) => {
    if (type === "keydown") tapToType.onKeyPress();
    const area = areaRef.current;
    if (!area || isComposing.current) return;
    if (type === "input") typed.due();
    // A caret that comes before its letter would be one place off; it comes along with the letter.
    if (type === "selectionchange" && !typed.isDue) {
      props.onChangeSelection(selectionIn(area, agreed.current));
    }
  });

  const onKeyDown = (event: KeyboardEvent) => {
    const shortcut = isComposing.current ? null : historyShortcut(event);
    if (shortcut) {
      event.preventDefault(); // the field's own history does not know what the app has changed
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
          handOver(currentTarget);
        }}
        onScroll={({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
          tapToType.onScroll();
          props.onScrollTo(scrollTop);
          position.noteProgress(viewportProgress(scrollTop, scrollHeight, clientHeight));
        }}
        onKeyDown={onKeyDown}
        onKeyUp={({ key }) => {
          if (key === "Tab") tapToType.onKeyPress(); // it came from the control before
        }}
        onBlur={({ currentTarget }) => {
          // Behind another window the field keeps the focus, and the author goes on when back.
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
