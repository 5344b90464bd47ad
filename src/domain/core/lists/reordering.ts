import { QuillmereError } from "@/domain/core/app-error";

/** A drag in a list of documents: the order that the author saw, and the one they want. */
export interface ReorderRequest {
  readonly expectedDocumentIds: readonly string[];
  readonly documentIds: readonly string[];
}

/** The list may have changed since the drag began. */
export function assertReorders(current: readonly string[], request: ReorderRequest): void {
  if (!sameEntries(current, request.expectedDocumentIds)) {
    throw new QuillmereError("busy", "目录顺序已更新，请重新拖动。");
  }
  if (!isReorderingOf(current, request.documentIds)) {
    throw new QuillmereError("configuration", "只能在同一目录内调整正文或章卡的顺序。");
  }
}

/** Whether both lists have the same entries in the same order. */
export function sameEntries<T>(a: readonly T[], b: readonly T[]): boolean {
  return a.length === b.length && a.every((entry, position) => entry === b[position]);
}

export function isReorderingOf(current: readonly string[], proposed: readonly string[]): boolean {
  const ids = new Set(proposed);
  return (
    ids.size === proposed.length &&
    ids.size === current.length &&
    current.every((id) => ids.has(id))
  );
}
