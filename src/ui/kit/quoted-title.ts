import { cutText } from "@/domain/core/text/cut-text";

const MAX_LENGTH = 40;

/** Quotes a title for use in a sentence, truncated so that the sentence stays readable. */
export function quotedTitle(title: string): string {
  return `“${cutText(title, MAX_LENGTH)}”`;
}
