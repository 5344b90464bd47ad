import { type RefObject, useEffect, useEffectEvent } from "react";

export type TypingEvent = "keydown" | "input" | "selectionchange" | "keyup";

const TYPING_EVENTS: readonly TypingEvent[] = ["keydown", "input", "selectionchange", "keyup"];
const EDITING_KEYS = new Set(["Enter", "Backspace", "Delete"]);

/**
 * Intercepts a field's typing events before React sees them.
 *
 * React dispatches each event through the whole component tree, and a keystroke fires four.
 * Shortcuts and navigation keys are not intercepted.
 */
export function useTypingEvents(
  fieldRef: RefObject<HTMLElement | null>,
  onTyping: (type: TypingEvent) => void,
): void {
  const notify = useEffectEvent(onTyping);
  useEffect(() => {
    const listeners = TYPING_EVENTS.map((type) => {
      const listener = (event: Event) => {
        if (event.target !== fieldRef.current || !isTyping(event)) return;
        event.stopPropagation();
        notify(type);
      };
      return [type, listener] as const;
    });
    for (const [type, listener] of listeners) window.addEventListener(type, listener, true);
    return () => {
      for (const [type, listener] of listeners) window.removeEventListener(type, listener, true);
    };
  }, [fieldRef]);
}

function isTyping(event: Event): boolean {
  if (!(event instanceof KeyboardEvent)) return true;
  const { key, ctrlKey, metaKey, altKey } = event;
  return !(ctrlKey || metaKey || altKey) && (key.length === 1 || EDITING_KEYS.has(key));
}
