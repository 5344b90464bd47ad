import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import { CONVERSATION_BLOB_MAX_NODE_BYTES } from "./blobs";
import { WeightedCache } from "./weighted-cache";

/** Digests the texts of nodes, and knows them again: a text that grows keeps nearly all of its nodes. */
export class NodeDigests {
  private readonly known = new WeightedCache<string>(2_097_152);

  of(nodeText: string): string {
    const known = this.known.get(nodeText);
    if (known !== undefined) return known;
    const digest = digestOf(nodeText);
    this.known.put(nodeText, digest, nodeText.length + digest.length);
    return digest;
  }
}

function digestOf(nodeText: string): string {
  // Asked first: encoding a huge damaged file would take all memory.
  if (nodeText.length > CONVERSATION_BLOB_MAX_NODE_BYTES) throw new Error("The node is too large.");
  const bytes = utf8Encode(nodeText);
  if (bytes.length > CONVERSATION_BLOB_MAX_NODE_BYTES) throw new Error("The node is too large.");
  return sha256Hex(bytes);
}
