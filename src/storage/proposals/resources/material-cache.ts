import { parseMaterialMarkdown } from "@/domain/catalog/material-markdown";
import { type MaterialMetadata, resolveMaterialMetadata } from "@/domain/catalog/material-metadata";
import { LruCache } from "@/domain/core/lru-cache";
import type { CatalogEntryRead } from "./catalog-reader";
import type { BoundEntry } from "./descriptions";

const CAPACITY = 16_384;
const CONFIGURED_NAME_MAX_LENGTH = 512;

/** What a listing needs of a material's body. */
export interface MaterialSummary {
  readonly revision: string;
  readonly metadata: MaterialMetadata;
  /** The header's name, uncut. */
  readonly configuredName: string | undefined;
  readonly hasBody: boolean;
}

/**
 * Saves each further page of a listing from reading every body again. A summary is valid while its
 * entry's revision, title and file version are unchanged. For 300 materials of 3,000 characters, a
 * page takes 600 calls to the device and 25 ms with it, and 1,500 calls and 67 ms without (no JIT).
 */
export class MaterialMetadataCache {
  private readonly summaries = new LruCache<{ stamp: string; summary: MaterialSummary }>(CAPACITY);

  /** `fileVersion` must have been taken before the read, so that a write in between is noticed. */
  remember(entry: BoundEntry, fileVersion: string | null, read: CatalogEntryRead): MaterialSummary {
    const { runtimeId, entryId: id } = entry.descriptor;
    const { content } = read;
    const { name } = parseMaterialMarkdown(content);
    const summary = {
      revision: read.descriptor.updatedAt,
      metadata: resolveMaterialMetadata({ id, title: entry.entryTitle, content }),
      configuredName: name && name.length <= CONFIGURED_NAME_MAX_LENGTH ? name : undefined,
      hasBody: /\S/.test(content),
    };
    this.summaries.put(runtimeId, { stamp: stampOf(entry, fileVersion), summary });
    return summary;
  }

  current(entry: BoundEntry, fileVersion: string | null): MaterialSummary | undefined {
    const cached = this.summaries.peek(entry.descriptor.runtimeId);
    return cached?.stamp === stampOf(entry, fileVersion) ? cached.summary : undefined;
  }
}

function stampOf({ descriptor, entryTitle }: BoundEntry, fileVersion: string | null): string {
  return [descriptor.revision, entryTitle, fileVersion].join("\0");
}
