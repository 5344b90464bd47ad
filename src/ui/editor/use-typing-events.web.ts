import { type RefObject, useEffect, useEffectEvent } from "react";

export type TypingEvent = "keydown" | "input" | "selectionchange" | "keyup";

const HEARD: readonly TypingEvent[] = ["keydown", "input", "selectionchange", "keyup"];
const EDITING_KEYS = new Set(["Enter", "Backspace", "Delete"]);

/**
 * Hears what typing in a field brings, before React does, which then never sees it.
 *
 * React leads every event down through the whole page and up again, and each letter brings four of
 * them. Shortcuts and keys that move something go their usual way.
 */
export function useTypingEvents(
  fieldRef: RefObject<HTMLElement | null>,
  onTyping: (type: TypingEvent) => void,
): void {
  const hear = useEffectEvent(onTyping);
  useEffect(() => {
    const listeners = HEARD.map((type) => {
      const listener = (event: Event) => {
        if (event.target !== fieldRef.current || !isTyping(event)) return;
        event.stopPropagation();
        hear(type);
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
