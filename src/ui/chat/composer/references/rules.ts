import { caretBehindChange } from "@/ui/editor/text-difference";
import type { TextRange } from "@/ui/editor/text-range";

export const COMPOSER_MAX_LENGTH = 4000;

export type ReferenceTrigger = keyof typeof DOMAINS;
const DOMAINS = { "/": "skill", "@": "material", "#": "member" } as const;

export const DEFAULT_COMPOSER_REFERENCE_TRIGGERS: readonly ReferenceTrigger[] = ["/", "@"];
export const TEAM_COMPOSER_REFERENCE_TRIGGERS: readonly ReferenceTrigger[] = ["/", "@", "#"];

/** A skill, a material or a team member that a prompt can name. */
export interface ComposerReference {
  readonly id: string;
  readonly domain: (typeof DOMAINS)[ReferenceTrigger];
  /** The name that is inserted. */
  readonly label: string;
  readonly detail: string;
}

/** A reference that is being typed. */
export interface ReferenceMatch {
  readonly trigger: ReferenceTrigger;
  /** The index of the trigger. */
  readonly start: number;
  readonly caret: number;
  readonly query: string;
}

/** After one of these, a trigger belongs to a path, an address or a word. */
const CONTINUES_WORD = /[\w./:\\~-]/;
const NEEDS_NO_SPACE = /^[\s，。！？；：、）)】\]}]/;

export function composerReferenceDomain(trigger: ReferenceTrigger): ComposerReference["domain"] {
  return DOMAINS[trigger];
}

/** Only the last trigger before the caret counts. */
export function findComposerReferenceMatch(
  text: string,
  selection: TextRange,
  triggers = DEFAULT_COMPOSER_REFERENCE_TRIGGERS,
): ReferenceMatch | null {
  if (selection.start !== selection.end) return null;
  const head = text.slice(0, Math.max(0, selection.start));
  const start = Math.max(...triggers.map((one) => head.lastIndexOf(one)));
  const trigger = triggers.find((one) => one === head[start]);
  const query = head.slice(start + 1);
  if (!trigger || /\s/.test(query) || CONTINUES_WORD.test(head.charAt(start - 1))) return null;
  return { trigger, start, caret: head.length, query };
}

export function filterComposerReferences(
  options: readonly ComposerReference[],
  { trigger, query }: ReferenceMatch,
): readonly ComposerReference[] {
  const wanted = query.toLocaleLowerCase();
  return options.filter(
    ({ domain, label, detail }) =>
      domain === composerReferenceDomain(trigger) &&
      `${label} ${detail}`.toLocaleLowerCase().includes(wanted),
  );
}

/** Null when the draft would become too long. */
export function insertComposerReference(
  text: string,
  { trigger, start, caret }: ReferenceMatch,
  label: string,
): { readonly value: string; readonly caret: number } | null {
  const tail = text.slice(caret);
  const head = `${text.slice(0, start)}${trigger}${label}${NEEDS_NO_SPACE.test(tail) ? "" : " "}`;
  const value = head + tail;
  return value.length > COMPOSER_MAX_LENGTH ? null : { value, caret: head.length };
}

/** Where an edit left the caret, since the field may report that before or after the new text. */
export function selectionAfterComposerEdit(
  previous: string,
  next: string,
  selection: TextRange,
): TextRange {
  const head = previous.slice(0, selection.start);
  const tail = previous.slice(selection.end);
  const replacedSelection =
    next.length >= head.length + tail.length && next.startsWith(head) && next.endsWith(tail);
  if (!replacedSelection) return caretBehindChange(previous, next);
  const caret = next.length - tail.length;
  return { start: caret, end: caret };
}
