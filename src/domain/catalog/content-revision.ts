const FNV_OFFSET_BASIS = 2166136261;
const FNV_PRIME = 16777619;

/** The revision of a library text: its length and the 32-bit FNV-1a hash of its UTF-16 units. */
export function createShortWorkspaceContentRevision(text: string): string {
  let hash = FNV_OFFSET_BASIS;
  for (let at = 0; at < text.length; at += 1) {
    hash = Math.imul(hash ^ text.charCodeAt(at), FNV_PRIME);
  }
  return `v1:${text.length}:${(hash >>> 0).toString(16).padStart(8, "0")}`;
}
