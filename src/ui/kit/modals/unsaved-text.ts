import { createContext, useContext, useEffect, useState } from "react";
import { useAppToast } from "@/ui/kit/toasts/app-toast";

/** One mark for each form in a layer whose text isn't stored yet. */
export const UnsavedTextContext = createContext<Set<symbol> | null>(null);

/**
 * While `unsaved`, neither a tap beside the dialog around this form nor the way back closes it.
 * `useAskToLeave` is for the buttons that would take the form away.
 */
export function useUnsavedText(unsaved: boolean): void {
  const marks = useContext(UnsavedTextContext);
  useEffect(() => {
    if (!unsaved || marks === null) return;
    const mark = Symbol();
    marks.add(mark);
    return () => void marks.delete(mark);
  }, [unsaved, marks]);
}

/** For the layer: the marks, and what a tap beside its content and the way back do. */
export function useLeavingLayer(onClose: () => void) {
  const { showInfo } = useAppToast();
  const [marks] = useState(() => new Set<symbol>());
  const onLeave = () => {
    if (marks.size === 0) onClose();
    else showInfo("内容尚未保存，窗口保持打开。");
  };
  return { marks, onLeave };
}
