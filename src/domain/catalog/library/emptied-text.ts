import { parseMaterialMarkdown } from "@/domain/catalog/material-markdown";
import { leavesLittleToRead, leavesNothingToRead } from "@/domain/proposals/author-approval";

export function emptiesLibraryText(before: string, after: string): boolean {
  return leavesNothingToRead(bodyOf(before), bodyOf(after));
}

/** As in a work, such a change waits for the author under automatic approval too. */
export function removesMostOfLibraryText(before: string, after: string): boolean {
  return emptiesLibraryText(before, after) || leavesLittleToRead(bodyOf(before), bodyOf(after));
}

const bodyOf = (text: string) => parseMaterialMarkdown(text).body;
