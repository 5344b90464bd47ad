import { LruCache } from "@/domain/core/lru-cache";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongProjectManifest } from "@/domain/novels/long-manifest";

/** A novel's records. They are shared by all who load it and never changed in place. */
export interface LoadedLongProject {
  readonly manifest: LongProjectManifest;
  readonly index: LongWorkspaceIndex;
}

/** The file versions of the manifest and the index when they were last read or written. */
export interface LongProjectVersions {
  readonly manifest: string;
  readonly index: string;
}

export interface KnownLongProject {
  readonly novel: LoadedLongProject;
  readonly versions: LongProjectVersions;
}

const USUAL_CAPACITY = 4;
const MAX_CAPACITY = 32;

/**
 * Parsed novels by folder, so that unchanged files are not read and parsed again. An entry is valid
 * while the versions of its manifest and index match the files'.
 */
export class LongProjectParseCache extends LruCache<KnownLongProject> {
  constructor() {
    super(USUAL_CAPACITY);
  }

  /** Raises the capacity to this many novels, up to what a phone's memory allows. */
  reserve(count: number): void {
    this.growTo(Math.min(MAX_CAPACITY, count));
  }
}
