/*
 * Keeps undo and redo as immutable values. An edit holds only the span it replaced and the
 * selections on both sides, so it can be restored only in a text that still has that span.
 * Recording clears the redo stack, joins a quick keystroke to the newest entry where it can, and
 * trims old entries. Restoring moves an entry to the other stack, and the caller must keep the
 * returned history together with the returned content.
 */
import { type TextDifference, textDifference } from "@/ui/editor/text-difference";
import { isInsideCharacter, type TextRange } from "@/ui/editor/text-range";

export interface TextEdit extends TextDifference {
  readonly before: TextRange;
  readonly after: TextRange;
  /** Changes of the same kind that follow each other quickly are undone together. */
  readonly kind: "insert" | "backspace" | "delete" | null;
  /** The time of the last change merged into this edit. */
  readonly timestamp: number;
}

/** The undo and redo stacks, oldest first. */
export interface TextHistory {
  readonly undo: readonly TextEdit[];
  readonly redo: readonly TextEdit[];
}

export interface RestoredText {
  readonly content: string;
  readonly selection: TextRange;
  readonly history: TextHistory;
}

/**
 * Measured from the latest merged key, not the first, so a steady run can last much longer.
 */
export const TEXT_EDIT_MERGE_WINDOW_MS = 750;
export const TEXT_HISTORY_LIMIT = 120;
/**
 * Counts the removed and inserted text of the undo entries together, in UTF-16 code units.
 */
export const TEXT_HISTORY_CHARACTER_LIMIT = 4 * 1024 * 1024;

const EMPTY_HISTORY: TextHistory = { undo: [], redo: [] };

export function emptyTextHistory(): TextHistory {
  return EMPTY_HISTORY;
}

export function recordTextEdit(
  history: TextHistory,
  oldText: string,
  newText: string,
  before: TextRange,
  after: TextRange,
  isTyping = false,
  timestamp = Date.now(),
): TextHistory {
  if (oldText === newText) return history;
  const difference = textDifference(oldText, newText);
  const isAtCaret = isTyping && isCaret(before) && isCaret(after);
  const kind = isAtCaret ? typingKind(difference, before) : null;
  const edit = { ...difference, before, after, kind, timestamp };

  const last = history.undo.at(-1);
  // After an undo, the next key starts its own entry instead of growing one that was recorded
  // before the undone edit.
  const merged = last && history.redo.length === 0 ? mergedTyping(last, edit) : null;
  const undo = merged ? history.undo.with(-1, merged) : [...history.undo, edit];
  return { undo: newestWithinLimits(undo), redo: [] };
}

/** Undoes or redoes the newest edit; null when there is none or the text no longer matches it. */
export function restoreTextHistory(
  history: TextHistory,
  text: string,
  direction: "undo" | "redo",
): RestoredText | null {
  const edit = history[direction].at(-1);
  if (!edit) return null;
  const isUndo = direction === "undo";
  // `present` is what the text must hold at `edit.start`. Undoing 开 inserted at 2 in 他推开门 expects
  // 开 there and puts back nothing.
  const [present, restored] = isUndo
    ? [edit.inserted, edit.removed]
    : [edit.removed, edit.inserted];
  if (!text.startsWith(present, edit.start)) return null;
  return {
    content: text.slice(0, edit.start) + restored + text.slice(edit.start + present.length),
    selection: isUndo ? edit.before : edit.after,
    history: isUndo
      ? { undo: history.undo.slice(0, -1), redo: [...history.redo, edit] }
      : { undo: [...history.undo, edit], redo: history.redo.slice(0, -1) },
  };
}

function typingKind(
  { start, removed, inserted }: TextDifference,
  before: TextRange,
): TextEdit["kind"] {
  if (inserted !== "") {
    // A line break, a replaced selection or several characters at once each stay a separate undo
    // step.
    const isCharacter = removed === "" && inserted !== "\n" && isOneCharacter(inserted);
    return isCharacter ? "insert" : null;
  }
  if (!isOneCharacter(removed)) return null;
  // With the caret at 3 in 他推开门, backspace removes 开 at 2, below the caret, while delete removes 门
  // at 3.
  return start < before.start ? "backspace" : "delete";
}

/** Merges two edits that belong to one run of typing; otherwise null. */
function mergedTyping(last: TextEdit, edit: TextEdit): TextEdit | null {
  // Negative when the clock was set back, which ends the run. So does a caret that moved between
  // the two edits.
  const pause = edit.timestamp - last.timestamp;
  const continues =
    edit.kind === last.kind &&
    pause >= 0 &&
    pause <= TEXT_EDIT_MERGE_WINDOW_MS &&
    last.after.start === edit.before.start &&
    last.after.end === edit.before.end;
  if (!continues) return null;

  // Undo returns to the selection before the whole run; `after` and the timestamp come from the
  // newest key.
  const merged = { ...edit, before: last.before };
  switch (edit.kind) {
    case "insert":
      if (last.start + last.inserted.length !== edit.start) return null;
      return { ...merged, start: last.start, inserted: last.inserted + edit.inserted };
    case "backspace":
      // Backspaces grow to the left: 开 removed at 2, then 推 at 1, become 推开 at 1, the start that
      // `merged` already has.
      if (edit.start + edit.removed.length !== last.start) return null;
      return { ...merged, removed: edit.removed + last.removed };
    case "delete":
      // Forward deletes stay at one offset, as the following text moves up to it.
      if (edit.start !== last.start) return null;
      return { ...merged, removed: last.removed + edit.removed };
    case null:
      return null;
  }
}

/**
 * Walks back from the newest edit and stops at the first that breaks a limit, so the kept edits
 * have no gap between them.
 */
function newestWithinLimits(edits: readonly TextEdit[]): readonly TextEdit[] {
  let characters = 0;
  let first = edits.length;
  while (first > 0 && edits.length - first < TEXT_HISTORY_LIMIT) {
    const edit = edits[first - 1];
    characters += edit ? edit.removed.length + edit.inserted.length : 0;
    if (characters > TEXT_HISTORY_CHARACTER_LIMIT) break;
    first -= 1;
  }
  return first === 0 ? edits : edits.slice(first);
}

function isCaret({ start, end }: TextRange): boolean {
  return start === end;
}

function isOneCharacter(text: string): boolean {
  // One code point, which takes two units as a surrogate pair. An emoji joined from several code
  // points doesn't count.
  return text !== "" && text.length === (isInsideCharacter(text, 1) ? 2 : 1);
}
