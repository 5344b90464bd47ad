import type { WorkspaceFileReference } from "@/domain/core/workspace-records";
import type { LongWorkspaceFileReference } from "@/domain/novels/files/long-files";

/** Moves the texts of an old novel to their current paths, and records where each has gone. */
export class MovedFiles {
  /** The moved texts by their new paths. */
  readonly texts = new Map<string, string>();
  /** The new references by the old ids. */
  readonly references = new Map<string, LongWorkspaceFileReference>();
  private readonly oldTexts: ReadonlyMap<string, string>;

  constructor(oldTexts: ReadonlyMap<string, string>) {
    this.oldTexts = oldTexts;
  }

  /** The new place gives the id and path; the file keeps its modification time. */
  move(
    old: WorkspaceFileReference,
    { id, path }: Pick<LongWorkspaceFileReference, "id" | "path">,
  ): LongWorkspaceFileReference {
    const reference = { id, path, updatedAt: old.updatedAt };
    this.texts.set(path, this.textOf(old));
    this.references.set(old.id, reference);
    return reference;
  }

  textOf({ path }: Pick<WorkspaceFileReference, "path">): string {
    const text = this.oldTexts.get(path);
    if (text === undefined) throw new Error("旧版长篇缺少引用文件，已停止迁移。");
    return text;
  }
}
