import { createStore, type StoreApi } from "zustand/vanilla";
import { mergeTyping } from "@/domain/core/text/merge/change";
import type { EditedText } from "@/ui/editor/edited-text";
import {
  findTextMatches,
  nextTextMatch,
  replaceTextMatches,
  type SearchDirection,
} from "@/ui/editor/find/text-matches";
import { caretBehindChange, nearestText, selectionAfterChange } from "@/ui/editor/text-difference";
import type { TextRange } from "@/ui/editor/text-range";
import {
  emptyTextHistory,
  recordTextEdit,
  restoreTextHistory,
  type TextHistory,
} from "./text-history";

export type FindPanel = "find" | "replace";

/** The history, selection and find state of the open document. */
export interface EditorToolsState {
  readonly documentKey: string;
  readonly content: string;
  /** What the field may show, newest first: what it last reported, and other writers' texts since. */
  readonly fieldTexts: readonly string[];
  readonly history: TextHistory;
  readonly selection: TextRange;
  /** A selection for the field to apply once; every request is a new object. */
  readonly selectionRequest: TextRange | null;
  readonly panel: FindPanel | null;
  readonly query: string;
  readonly replacement: string;
  /** The current match, or -1. */
  readonly index: number;
  /** Where a search begins while no match is current. */
  readonly anchor: number;
  /** Incremented by every undo and redo, to refocus the field. */
  readonly focusRevision: number;
}

/** The page's props and callbacks from its latest render. */
export interface EditorPage {
  readonly active: boolean;
  readonly isTyping: () => boolean;
  readonly selectMode: (mode: "edit") => void;
  readonly showInfo: (text: string) => void;
  readonly showSuccess: (text: string) => void;
}

export type EditorOperations = ReturnType<typeof createEditorTools>["operations"];

/**
 * Writes the author's edits to the store, and provides undo, redo, find and replace.
 *
 * It reads the latest text, not the last rendered one, as two keystrokes can arrive between
 * renders. A change from another writer resets the history, and leaves the caret in its place.
 */
export function createEditorTools(text: EditedText) {
  const store: StoreApi<EditorToolsState> = createStore(() => newState(text));
  const { getState: state, setState: change } = store;
  let page: EditorPage | null = null;
  let matchCache = { content: "", query: "", matches: findTextMatches("", "") };

  function subscribe(): () => void {
    const resetIfChanged = () => {
      if (isInSync()) return;
      const { documentKey, content, selection } = state();
      const fresh = newState(text);
      if (fresh.documentKey !== documentKey || !page?.isTyping()) return change(fresh);
      const moved = selectionAfterChange(selection, content, fresh.content);
      const fieldTexts = [fresh.content, ...state().fieldTexts];
      change({ ...fresh, fieldTexts, selection: moved, selectionRequest: moved });
    };
    resetIfChanged();
    return text.subscribe(resetIfChanged);
  }

  function isInSync(): boolean {
    const { documentKey, content } = state();
    return content === text.content() && documentKey === text.documentKey();
  }

  function isCurrent(): boolean {
    return page?.active === true && !text.isBusy() && isInSync();
  }

  const isWritable = () => isCurrent() && !text.isReadOnly();

  /** Every change of the text goes through here. */
  function commit(changes: Partial<EditorToolsState> & { readonly content: string }): boolean {
    if (!isWritable()) return false;
    const before = state();
    // First, or the write would look like an external change.
    change({ fieldTexts: [changes.content], ...changes });
    text.write(changes.content);
    const isAccepted = isInSync();
    if (!isAccepted) change(before);
    return isAccepted;
  }

  function matches(): readonly TextRange[] {
    const { content, query } = state();
    if (matchCache.content !== content || matchCache.query !== query) {
      matchCache = { content, query, matches: findTextMatches(content, query) };
    }
    return matchCache.matches;
  }

  function restore(direction: "undo" | "redo"): void {
    const { history, content, focusRevision } = state();
    const restored = restoreTextHistory(history, content, direction);
    if (!restored) return;
    const isAccepted = commit({
      ...restored,
      selectionRequest: { ...restored.selection },
      index: -1,
      focusRevision: focusRevision + 1,
    });
    if (isAccepted) page?.selectMode("edit");
  }

  function find(direction: SearchDirection): void {
    if (!isCurrent()) return;
    const { query, index, anchor } = state();
    if (matches().length === 0) {
      page?.showInfo(query === "" ? "请输入要查找的文字" : "未找到匹配文字");
      return;
    }
    makeCurrent(nextTextMatch(matches(), index, anchor, direction));
  }

  function makeCurrent(index: number): void {
    const match = matches()[index];
    change({ index, selectionRequest: match ? { ...match } : null });
  }

  function replaceCurrent(): void {
    if (!isWritable()) return;
    const { content, replacement, index, anchor } = state();
    const target = matches()[index >= 0 ? index : nextTextMatch(matches(), -1, anchor, 1)];
    const replaced = target ? replaceTextMatches(content, [target], replacement) : content;
    if (!target) {
      showNothingToReplace();
    } else if (replaced === content) {
      find(1);
    } else if (replaceWith(replaced, target.start + replacement.length)) {
      const next = nextTextMatch(matches(), -1, state().anchor, 1);
      if (next !== -1) makeCurrent(next);
    }
  }

  function replaceAll(): void {
    if (!isWritable()) return;
    const { content, replacement } = state();
    const count = matches().length;
    const replaced = replaceTextMatches(content, matches(), replacement);
    if (count === 0) showNothingToReplace();
    else if (replaced === content) page?.showInfo("查找文字与替换文字相同");
    else if (replaceWith(replaced, 0)) page?.showSuccess(`已替换 ${count} 处文字`);
  }

  function replaceWith(content: string, position: number): boolean {
    const { history, content: before, selection } = state();
    const caret = { start: position, end: position };
    return commit({
      content,
      history: recordTextEdit(history, before, content, selection, caret),
      selection: caret,
      selectionRequest: caret,
      anchor: position,
      index: -1,
    });
  }

  function showNothingToReplace(): void {
    page?.showInfo(state().query === "" ? "请输入要替换的文字" : "未找到可替换的文字");
  }

  /**
   * Android's field reports its whole text. A key that was typed before the field got another writer's
   * change comes without that change, and would undo it.
   */
  function withOthersChanges(typed: string): string {
    const { fieldTexts, content } = state();
    const before = fieldTexts.length > 1 ? nearestText(fieldTexts, typed) : undefined;
    return before === undefined ? typed : mergeTyping(before, typed, content);
  }

  const operations = {
    /** Returns whether the text was accepted; if not, the field restores the old text. */
    changeText(typed: string, selection?: TextRange): boolean {
      const { content: before, history, selection: selected } = state();
      // The browser's field passes its selection, and has merged the text by itself.
      const content = selection ? typed : withOthersChanges(typed);
      if (content === before) return true;
      const isLate = content !== typed;
      const after = selection ?? caretBehindChange(before, content);
      return commit({
        content,
        fieldTexts: isLate ? [content, typed] : [typed],
        history: recordTextEdit(history, before, content, selected, after, true),
        selection: after,
        selectionRequest: isLate ? after : null,
        index: -1,
      });
    },
    changeSelection(selection: TextRange): void {
      const { selection: known, selectionRequest } = state();
      const isKnown = known.start === selection.start && known.end === selection.end;
      if (isKnown && selectionRequest === null) return;
      if (!isCurrent()) return;
      // Whoever selects something sees the newest text.
      const isRange = selection.start < selection.end;
      const fieldTexts = isRange ? [state().content] : state().fieldTexts;
      change({ selection, selectionRequest: null, fieldTexts });
    },
    undo: () => restore("undo"),
    redo: () => restore("redo"),
    togglePanel(panel: FindPanel): void {
      if (!isCurrent()) return;
      const { panel: opened, selection } = state();
      if (opened === panel) {
        operations.closePanel();
      } else {
        page?.selectMode("edit");
        change({ panel, index: -1, anchor: selection.start });
      }
    },
    closePanel: () => change({ panel: null, index: -1 }),
    changeQuery(query: string): void {
      if (!isCurrent()) return;
      change({ query });
      makeCurrent(nextTextMatch(matches(), -1, state().anchor, 1));
    },
    changeReplacement: (replacement: string) => change({ replacement }),
    find,
    replaceCurrent,
    replaceAll,
  };

  return {
    store,
    subscribe,
    matches,
    operations,
    setPage: (rendered: EditorPage) => {
      page = rendered;
    },
  };
}

function newState(text: EditedText): EditorToolsState {
  return {
    documentKey: text.documentKey(),
    content: text.content(),
    fieldTexts: [text.content()],
    history: emptyTextHistory(),
    selection: { start: 0, end: 0 },
    selectionRequest: null,
    panel: null,
    query: "",
    replacement: "",
    index: -1,
    anchor: 0,
    focusRevision: 0,
  };
}
