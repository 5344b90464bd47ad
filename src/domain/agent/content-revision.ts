import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import { codePointCount } from "@/domain/core/text/code-points";
import type { ContentRevision } from "./revisions";

/** Hashes in script, which suits a document (9 ms a chapter on a phone) but not a novel's index. */
export function sha256ContentRevision(text: string): string {
  return `sha256:${sha256Hex(utf8Encode(text))}`;
}

export function revisionForContent(text: string): ContentRevision {
  return {
    kind: "content",
    value: sha256ContentRevision(text),
    characterCount: codePointCount(text),
  };
}
