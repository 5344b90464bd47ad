import { type ContentRevision, revisionForContent } from "@/domain/agent/revisions";
import { toHex, utf8Encode } from "@/domain/core/sha256";
import { codePointCount } from "@/domain/core/text/code-points";
import { LONG_WORKSPACE_INDEX_PATH } from "@/domain/novels/files/long-files";
import type { Digests } from "@/platform/platform";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { ParsedFileCache } from "@/storage/files/parsed-file-cache";
import { type Work, workFilePath } from "./work-files";

/** Above this many units, a text is hashed by the platform: our own code takes 3 ms for each 1,000. */
const LONG_TEXT = 2000;

/** The revisions by which a transaction tells that a file still holds the text it was built on. */
export class ContentRevisions {
  /**
   * The revisions of novels' indexes, valid while the file keeps its version. It saves reading and
   * hashing 15 million characters twice for each transaction. Documents are always read.
   */
  private readonly indexes: ParsedFileCache<ContentRevision>;

  constructor(
    private readonly backend: FileTreeBackend,
    private readonly digests: Digests,
  ) {
    this.indexes = new ParsedFileCache(backend, (path) => this.read(path));
  }

  async ofText(text: string): Promise<ContentRevision> {
    if (text.length <= LONG_TEXT) return revisionForContent(text);
    const value = `sha256:${toHex(await this.digests.sha256(utf8Encode(text)))}`;
    return { kind: "content", value, characterCount: codePointCount(text) };
  }

  /** Null when there is no file. */
  async ofFile(work: Work, file: string): Promise<ContentRevision | null> {
    const path = workFilePath(work, file);
    if (file === LONG_WORKSPACE_INDEX_PATH) return this.indexes.read(path);
    return (await this.backend.exists(path)) ? this.read(path) : null;
  }

  /** An expected revision of null asks that there be no file. */
  async fileMatches(work: Work, file: string, expected: ContentRevision | null): Promise<boolean> {
    const actual = await this.ofFile(work, file);
    return actual?.value === expected?.value && actual?.characterCount === expected?.characterCount;
  }

  /** For the transaction that has just written the index, and still holds the work's queue. */
  cacheIndexRevision(work: Work, revision: ContentRevision): Promise<void> {
    return this.indexes.store(workFilePath(work, LONG_WORKSPACE_INDEX_PATH), revision);
  }

  private async read(path: string): Promise<ContentRevision> {
    return this.ofText(await this.backend.read(path));
  }
}
