/*
 * Gives a page its editing tools: one tools object is made on the first render, and its store is
 * narrowed to the values the page draws. After each render the page's current callbacks are handed
 * to the tools, while the subscription lasts as long as the page is mounted. The find panel exists
 * only in edit mode on the active page.
 */
import { useLayoutEffect, useState } from "react";
import { useStore } from "zustand";
import { useShallow } from "zustand/react/shallow";
import { type EditedText, workspaceText } from "@/ui/editor/edited-text";
import type { TextRange } from "@/ui/editor/text-range";
import type { TextViewMode } from "@/ui/editor/use-text-view-mode";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { createEditorTools, type EditorOperations, type FindPanel } from "./tools";

interface EditorToolsInput {
  /** The page is the one in view. */
  readonly active: boolean;
  /** The text is read-only for now. */
  readonly locked: boolean;
  readonly isTyping: () => boolean;
  readonly mode: TextViewMode;
  readonly selectMode: (mode: TextViewMode) => void;
  readonly target?: EditedText;
}

/** What a page, its tool bar, its find panel and its field share. */
export interface EditorTools extends EditorOperations {
  readonly panel: FindPanel | null;
  readonly query: string;
  readonly replacement: string;
  readonly matches: readonly TextRange[];
  readonly matchIndex: number;
  /** "2/5", as the find panel shows it. */
  readonly resultLabel: string;
  readonly selectionRequest: TextRange | null;
  readonly focusRevision: number;
  readonly canUndo: boolean;
  readonly canRedo: boolean;
}

/**
 * One shared list, because the shallow comparison goes by identity: a new empty array on each
 * selection would count as a change.
 */
const NO_MATCHES: readonly TextRange[] = [];

/** One instance per page. Plain typing changes none of its values, so it causes no re-render. */
export function useEditorTools(input: EditorToolsInput): EditorTools {
  const { active, locked, isTyping, mode, selectMode, target = workspaceText } = input;
  const { showInfo, showSuccess } = useAppToast();
  // The initializer runs once, so a different target in a later render is ignored.
  const [tools] = useState(() => createEditorTools(target));
  const canShowPanel = active && mode === "edit";

  // Has no dependency list, since callbacks may be new in each render. It stands before the
  // subscription, so the page is set first on mount.
  useLayoutEffect(() => tools.setPage({ active, isTyping, selectMode, showInfo, showSuccess }));
  useLayoutEffect(() => tools.subscribe(), [tools]);
  useLayoutEffect(() => {
    if (!canShowPanel) tools.operations.closePanel();
  }, [tools, canShowPanel]);

  const values = useStore(
    tools.store,
    useShallow(({ panel: opened, query, replacement, index, history, ...state }) => {
      // Hides the panel already in the render that leaves edit mode; the effect above closes it in
      // the store only afterwards.
      const panel = canShowPanel ? opened : null;
      const matches = panel ? tools.matches() : NO_MATCHES;
      return {
        panel,
        query,
        replacement,
        matches,
        matchIndex: index,
        resultLabel: resultLabel(query, matches.length, index),
        selectionRequest: state.selectionRequest,
        focusRevision: state.focusRevision,
        canUndo: active && !locked && history.undo.length > 0,
        canRedo: active && !locked && history.redo.length > 0,
      };
    }),
  );
  return { ...values, ...tools.operations };
}

function resultLabel(query: string, count: number, index: number): string {
  if (query === "") return "0/0";
  // The index counts from zero: index 1 of 5 matches gives "2/5".
  return count === 0 ? "无结果" : `${index + 1}/${count}`;
}
