import { parseMaterialMarkdown } from "@/domain/catalog/material-markdown";
import { leavesNothingToRead } from "@/domain/proposals/author-approval";

/** As in a work, such a change waits for the author under automatic approval too. */
export function emptiesLibraryText(before: string, after: string): boolean {
  const body = (text: string) => parseMaterialMarkdown(text).body;
  return leavesNothingToRead(body(before), body(after));
}
