import { cutText } from "@/domain/core/text/cut-text";

const TITLE_MAX_LENGTH = 256;

/** Names one document of an object. The object's own title may already fill the whole limit. */
export function documentTitle(objectTitle: string, document: string): string {
  return cutText(`${objectTitle} · ${document}`, TITLE_MAX_LENGTH);
}
