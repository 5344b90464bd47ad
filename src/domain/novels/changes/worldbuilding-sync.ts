import { QuillmereError } from "@/domain/core/app-error";
import { inOrder } from "@/domain/core/lists/in-order";
import type { LongWorkspaceFileReference } from "@/domain/novels/files/long-files";
import {
  worldbuildingContent,
  worldbuildingFiles,
  worldbuildingItem,
  worldbuildingOverview,
} from "@/domain/novels/files/worldbuilding-files";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";
import type { LongWorldbuildingCategory } from "@/domain/novels/worldbuilding";
import { assertLedgerSubjectsKept } from "./ledger-subjects";
import {
  assertLongRevision,
  type LongStructurePlan,
  type LongStructurePrewrite,
  type NextLongId,
  nextLongRevision,
} from "./structure-plan";

export interface LongWorldbuildingSyncResult {
  readonly plan: LongStructurePlan;
  readonly createdCategoryCount: number;
  readonly deletedCategoryCount: number;
  readonly writtenFileCount: number;
}

/** Replaces the worldbuilding of a novel by a copy of another one's, with ids and files of its own. */
export function buildLongWorldbuildingSyncPlan(
  current: unknown,
  expectedRevision: string,
  source: unknown,
  { now, nextId }: { readonly now: string; readonly nextId: NextLongId },
): LongWorldbuildingSyncResult {
  const index = parseLongWorkspaceIndex(current);
  const other = parseLongWorkspaceIndex(source);
  if (index.bookId === other.bookId) {
    throw new QuillmereError("configuration", "不能从当前长篇加载世界观。");
  }
  assertLongRevision(index, expectedRevision);
  if (other.worldbuilding.length === 0) {
    throw new QuillmereError("configuration", "所选长篇没有可加载的世界观分类。");
  }

  const updatedAt = nextLongRevision(index.updatedAt, now);
  const prewrites: LongStructurePrewrite[] = [];
  const copyOf = (file: LongWorkspaceFileReference, reference: LongWorkspaceFileReference) => {
    prewrites.push({ kind: "copy-worldbuilding", reference, source: file });
    return reference;
  };
  const copyCategory = (
    category: LongWorldbuildingCategory,
    position: number,
  ): LongWorldbuildingCategory => {
    const id = nextId("world");
    const copy = { ...category, id, order: position + 1 };
    if (copy.format === "text") {
      return { ...copy, file: copyOf(copy.file, worldbuildingContent(id, updatedAt)) };
    }
    return {
      ...copy,
      ...(copy.overview && {
        overview: copyOf(copy.overview, worldbuildingOverview(id, updatedAt)),
      }),
      items: inOrder(copy.items).map((item, place) => {
        const itemId = nextId("worlditem");
        const file = copyOf(item.file, worldbuildingItem(id, itemId, updatedAt));
        return { ...item, id: itemId, order: place + 1, file };
      }),
    };
  };

  const worldbuilding = inOrder(other.worldbuilding).map(copyCategory);
  const changed = { ...index, updatedAt, worldbuilding };
  assertLedgerSubjectsKept(index, changed);
  return {
    plan: {
      index: parseLongWorkspaceIndex(changed),
      prewrites,
      deleteAfterCommit: index.worldbuilding.flatMap(worldbuildingFiles),
    },
    createdCategoryCount: worldbuilding.length,
    deletedCategoryCount: index.worldbuilding.length,
    writtenFileCount: prewrites.length,
  };
}
