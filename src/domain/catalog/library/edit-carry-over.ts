import { LIBRARY_AGENT_ENTRY_MAX_CHARACTERS } from "@/domain/catalog/agent/limits";
import { createShortWorkspaceContentRevision } from "@/domain/catalog/content-revision";
import type { MergedChange } from "@/domain/core/text/merge/change";
import { needsConfirmation } from "@/domain/core/text/merge/collision";
import { mergeInOrder, type TextChange } from "@/domain/core/text/merge/in-order";
import { emptiesLibraryText } from "./emptied-text";
import { type LibraryEditMutation, renamesEntry } from "./mutation";
import type { LibraryProposal } from "./proposal";

interface CarriedOverEdit extends Pick<LibraryProposal, "baseContent"> {
  readonly mutation: LibraryEditMutation;
  /** Why the author has to look at the edit before it is written. */
  readonly conflict?: string;
}

const COLLISION = "这里后来又改过。请查看与当前内容的差异，再重新确认。";
const TOO_LONG = `加上这项修改后，正文会超过 ${LIBRARY_AGENT_ENTRY_MAX_CHARACTERS} 字。请先缩短正文，再重新确认。`;

/**
 * An edit as it applies to the text and title of today, which may have changed since it was proposed.
 * What it adds comes behind what was added at the same place, but before what the `later` edits have.
 */
export function carryOverLibraryEdit(
  { baseContent, status }: Pick<LibraryProposal, "baseContent" | "status">,
  mutation: LibraryEditMutation,
  current: { readonly text: string; readonly title: string },
  later: readonly TextChange[],
): CarriedOverEdit {
  const merged = mergeEdit({ before: baseContent, after: mutation.text }, current.text, later);
  if (Math.max(merged.text.length, current.text.length) > LIBRARY_AGENT_ENTRY_MAX_CHARACTERS) {
    return { baseContent, mutation, conflict: TOO_LONG };
  }
  const renames = renamesEntry(mutation);
  const carriedOver = {
    baseContent: current.text,
    mutation: {
      ...mutation,
      text: merged.text,
      baseRevision: createShortWorkspaceContentRevision(current.text),
      ...(renames && { baseTitle: current.title }),
    },
  };
  const isConfirmed = status === "conflict";
  if (renames && !isConfirmed && wasRenamed(mutation, current.title)) {
    const conflict = `条目后来改名为“${current.title}”。重新确认后，标题会改为“${mutation.title}”。`;
    return { ...carriedOver, conflict };
  }
  return needsConfirmation(merged, isConfirmed)
    ? { ...carriedOver, conflict: COLLISION }
    : carriedOver;
}

function wasRenamed(mutation: LibraryEditMutation, title: string): boolean {
  const known = "baseTitle" in mutation ? mutation.baseTitle : undefined;
  return known !== undefined && ![known, mutation.title].includes(title);
}

function mergeEdit(edit: TextChange, current: string, later: readonly TextChange[]): MergedChange {
  const { before, after } = edit;
  const merged = mergeInOrder(edit, current, later);
  // A clear takes all that is there now, and nothing else may end as one.
  const clears = emptiesLibraryText(before, after) || emptiesLibraryText(current, merged.text);
  return clears && current !== before ? { text: after, collides: true, replaces: true } : merged;
}
