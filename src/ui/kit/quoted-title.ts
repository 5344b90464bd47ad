import { cutText } from "@/domain/core/cut-text";

const MOST = 40;

/** A title inside a sentence. One of 256 characters would hide what the sentence says about it. */
export function quotedTitle(title: string): string {
  return `“${cutText(title, MOST)}”`;
}
