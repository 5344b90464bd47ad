import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongProjectManifest } from "@/domain/novels/long-manifest";

/** A novel's records. They are shared by all who load it and never changed in place. */
export interface LoadedLongProject {
  readonly manifest: LongProjectManifest;
  readonly index: LongWorkspaceIndex;
}

/** What the two files were when their records were read or written. */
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

/** The novels last used, by their folders, so that unchanged files are not read and parsed again. */
export class LongProjectParseCache {
  /** The one not used for longest comes first. */
  private readonly novels = new Map<string, KnownLongProject>();
  private capacity = USUAL_CAPACITY;

  has(root: string): boolean {
    return this.novels.has(root);
  }

  get(root: string): KnownLongProject | undefined {
    const known = this.novels.get(root);
    if (known) this.set(root, known);
    return known;
  }

  set(root: string, known: KnownLongProject): void {
    this.novels.delete(root);
    this.novels.set(root, known);
    for (const oldest of this.novels.keys()) {
      if (this.novels.size <= this.capacity) return;
      this.novels.delete(oldest);
    }
  }

  /** Makes room for this many novels, as far as a phone's memory allows. */
  reserve(count: number): void {
    this.capacity = Math.min(MAX_CAPACITY, Math.max(this.capacity, count));
  }
}
