/*
 * Tracks the composer's text and selection together as one edit and looks for a reference at its
 * caret. Text changes, selection changes and focus go through record, which keeps the edit in a
 * ref and sets the match for the next render. Choosing an entry works from that same ref, hands
 * the new text to the host and leaves the caret to an effect. Closing remembers the edit it
 * happened at, so the same edit finds no match again until the text changes or the box gains
 * focus.
 */
import { useEffect, useRef, useState } from "react";
import type { TextInput } from "react-native";
import type { TextRange } from "@/ui/editor/text-range";
import { placeCaret } from "@/ui/kit/forms/place-caret";
import {
  DEFAULT_COMPOSER_REFERENCE_TRIGGERS,
  findComposerReferenceMatch,
  insertComposerReference,
  type ReferenceMatch,
  selectionAfterComposerEdit,
  TEAM_COMPOSER_REFERENCE_TRIGGERS,
} from "./rules";

interface ComposerReferencesOptions {
  readonly draft: string;
  readonly enabled: boolean;
  readonly teamMentions: boolean;
  readonly onChangeDraft: (text: string) => void;
  /** Called for an insertion that would make the draft too long. */
  readonly onLimit: () => void;
}

interface Edit extends TextRange {
  readonly text: string;
}

/**
 * Watches the text box for a reference that is being typed. It passes each text on unchanged and
 * moves the caret only after an insertion, so that it never disturbs a pinyin composition.
 */
export function useComposerReferences({
  draft,
  enabled,
  teamMentions,
  onChangeDraft,
  onLimit,
}: ComposerReferencesOptions) {
  const inputRef = useRef<TextInput>(null);
  // Refs, since the text and the selection of one edit arrive before the next render.
  const lastEdit = useRef(caretAt(draft, draft.length));
  const dismissedAt = useRef<Edit | null>(null);
  const [focused, setFocused] = useState(false);
  const [match, setMatch] = useState<ReferenceMatch | null>(null);
  const [inserted, setInserted] = useState<Edit | null>(null);
  const triggers = teamMentions
    ? TEAM_COMPOSER_REFERENCE_TRIGGERS
    : DEFAULT_COMPOSER_REFERENCE_TRIGGERS;

  // A draft equal to the last edit is this hook's own text coming back, and skipping it keeps the
  // caret where it is. Any other draft puts the caret at its end. While disabled, the match is
  // dropped in either case.
  useEffect(() => {
    if (enabled && draft === lastEdit.current.text) return;
    lastEdit.current = caretAt(draft, draft.length); // the host cleared or replaced the draft
    setMatch(null);
  }, [draft, enabled]);

  // Moves the caret only after the render that follows an insertion. Each insertion stores a new
  // object, so inserting the same label at the same place still runs this.
  useEffect(() => {
    if (!inserted || !inputRef.current) return;
    inputRef.current.focus();
    placeCaret(inputRef.current, inserted.start);
  }, [inserted]);

  const findMatch = (edit: Edit) =>
    enabled && !isSameEdit(edit, dismissedAt.current)
      ? findComposerReferenceMatch(edit.text, edit, triggers)
      : null;
  const record = (edit: Edit) => {
    lastEdit.current = edit;
    setMatch(findMatch(edit));
  };
  const close = () => {
    dismissedAt.current = lastEdit.current;
    setMatch(null);
  };

  return {
    inputRef,
    match: enabled && focused && match && triggers.includes(match.trigger) ? match : null,
    close,
    select: (label: string) => {
      const typed = findMatch(lastEdit.current);
      // The list on screen belongs to a render and can lag behind the ref. If the start or the
      // caret has moved since, the press is dropped, as it would replace a different range.
      if (!typed || typed.start !== match?.start || typed.caret !== match.caret) return;
      const insertion = insertComposerReference(lastEdit.current.text, typed, label);
      if (!insertion) return onLimit();
      // Stored before the host hears of the text, so that the draft effect recognises it when it
      // returns. Closing next marks this edit as dismissed, so the inserted text does not open the
      // list again.
      lastEdit.current = caretAt(insertion.value, insertion.caret);
      onChangeDraft(insertion.value);
      close();
      setInserted(lastEdit.current);
    },
    onFocus: () => {
      setFocused(true);
      dismissedAt.current = null;
      record(lastEdit.current);
    },
    onBlur: () => {
      setFocused(false);
      close();
    },
    onChangeText: (text: string) => {
      const previous = lastEdit.current;
      dismissedAt.current = null;
      onChangeDraft(text);
      // The text event brings no selection, so one is worked out from the previous edit. A later
      // selection event replaces it.
      record({ text, ...selectionAfterComposerEdit(previous.text, text, previous) });
    },
    onSelectionChange: ({ start, end }: TextRange) =>
      record({ text: lastEdit.current.text, start, end }),
  };
}

function caretAt(text: string, caret: number): Edit {
  return { text, start: caret, end: caret };
}

function isSameEdit(one: Edit, other: Edit | null): boolean {
  return one.text === other?.text && one.start === other.start && one.end === other.end;
}
