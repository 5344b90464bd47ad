import { QuillmereError } from "@/domain/core/app-error";
import type { LongWorkspaceFileReference } from "@/domain/novels/files/long-files";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";

/** What a change of a novel's structure means for its files. The storage commits it as a whole. */
export interface LongStructurePlan extends LongStructureFiles {
  readonly index: LongWorkspaceIndex;
}

export interface LongStructureFiles {
  /** Written together with the index. */
  readonly prewrites: readonly LongStructurePrewrite[];
  /** Deleted after the commit, except for paths that it wrote. */
  readonly deleteAfterCommit: readonly LongWorkspaceFileReference[];
}

export type LongStructurePrewrite =
  | {
      readonly kind: "initial";
      readonly reference: LongWorkspaceFileReference;
      readonly content: string;
    }
  | {
      readonly kind: "copy-worldbuilding";
      readonly reference: LongWorkspaceFileReference;
      readonly source: LongWorkspaceFileReference;
    }
  | {
      readonly kind: "merge-worldbuilding";
      readonly reference: LongWorkspaceFileReference;
      readonly title: string;
      readonly overview?: LongWorkspaceFileReference | undefined;
      readonly items: readonly {
        readonly title: string;
        readonly file: LongWorkspaceFileReference;
      }[];
    };

/** Gives an id that begins with the prefix and an underscore and is new in the novel. */
export type NextLongId = (prefix: "world" | "worlditem" | "chartype") => string;

export function planOf(
  index: LongWorkspaceIndex,
  files: Partial<LongStructureFiles> = {},
): LongStructurePlan {
  return { index, prewrites: [], deleteAfterCommit: [], ...files };
}

/** The index's time is its revision: it moves forward even when the clock does not. */
export function nextLongRevision(revision: string, now: string): string {
  const last = Date.parse(revision);
  return Date.parse(now) > last ? now : new Date(last + 1).toISOString();
}

/** Refuses a change that was made on an older state of the novel than the one that is stored. */
export function assertLongRevision({ updatedAt }: LongWorkspaceIndex, expected: string): void {
  if (updatedAt !== expected) {
    throw new QuillmereError("busy", "长篇结构已在其他操作中更新，请刷新后重试。");
  }
}
