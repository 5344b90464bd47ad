import { LruCache } from "@/domain/core/lru-cache";
import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import { CONVERSATION_BLOB_MAX_NODE_BYTES } from "./files";

/** Caches the digests of node texts, since a growing text keeps nearly all of its nodes. */
export class NodeDigests {
  private readonly known = new LruCache<string>(2_097_152);

  of(nodeText: string): string {
    const known = this.known.get(nodeText);
    if (known !== undefined) return known;
    const digest = digestOf(nodeText);
    this.known.put(nodeText, digest, nodeText.length + digest.length);
    return digest;
  }
}

function digestOf(nodeText: string): string {
  // Checked first: encoding a huge damaged file would exhaust the memory.
  if (nodeText.length > CONVERSATION_BLOB_MAX_NODE_BYTES) throw new Error("The node is too large.");
  const bytes = utf8Encode(nodeText);
  if (bytes.length > CONVERSATION_BLOB_MAX_NODE_BYTES) throw new Error("The node is too large.");
  return sha256Hex(bytes);
}
