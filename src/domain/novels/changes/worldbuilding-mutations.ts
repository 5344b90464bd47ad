import { inOrder, type MoveDirection } from "@/domain/core/lists/in-order";
import type { LongWorkspaceFileReference } from "@/domain/novels/files/long-files";
import {
  worldbuildingContent,
  worldbuildingFiles,
  worldbuildingOverview,
} from "@/domain/novels/files/worldbuilding-files";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type {
  LongWorldbuildingCategory,
  LongWorldbuildingFormat,
} from "@/domain/novels/worldbuilding";
import { numberEach } from "./kept-parts";
import {
  type LongStructureFiles,
  type LongStructurePlan,
  type NextLongId,
  planOf,
} from "./structure-plan";
import { checkedTitle, entryById, moveEntry, type TitledEntryRefusals } from "./titled-entries";

export type LongWorldbuildingMutation =
  | {
      readonly type: "create-worldbuilding";
      readonly title: string;
      readonly format: LongWorldbuildingFormat;
    }
  | {
      readonly type: "update-worldbuilding";
      readonly categoryId: string;
      readonly title: string;
      readonly format: LongWorldbuildingFormat;
    }
  | {
      readonly type: "move-worldbuilding";
      readonly categoryId: string;
      readonly direction: MoveDirection;
    }
  | { readonly type: "delete-worldbuilding"; readonly categoryId: string };

const REFUSALS: TitledEntryRefusals = {
  title: "世界观分类名称不能为空，且最多 256 字。",
  missing: "该世界观分类已删除或不存在。",
  boundary: "世界观分类已经位于列表边界。",
};

/** Edits the categories of an index that has its new revision already. */
export function mutateLongWorldbuilding(
  index: LongWorkspaceIndex,
  mutation: LongWorldbuildingMutation,
  nextId: NextLongId,
): LongStructurePlan {
  const categories = inOrder(index.worldbuilding);
  const { worldbuilding, ...files } =
    mutation.type === "create-worldbuilding"
      ? createCategory(categories, mutation, index.updatedAt, nextId)
      : changeCategory(categories, mutation, index.updatedAt);
  return planOf({ ...index, worldbuilding: numberEach(worldbuilding, "order") }, files);
}

interface Edit extends Partial<LongStructureFiles> {
  readonly worldbuilding: readonly LongWorldbuildingCategory[];
}

function createCategory(
  categories: readonly LongWorldbuildingCategory[],
  { title: wanted, format }: Extract<LongWorldbuildingMutation, { type: "create-worldbuilding" }>,
  time: string,
  nextId: NextLongId,
): Edit {
  const title = checkedTitle(wanted, categories, REFUSALS);
  const id = nextId("world");
  const file = format === "text" ? worldbuildingContent(id, time) : worldbuildingOverview(id, time);
  const category = categoryWithFile({ id, title, order: categories.length + 1 }, format, file);
  return {
    worldbuilding: [...categories, category],
    prewrites: [{ kind: "initial", reference: file, content: `# ${title}\n\n` }],
  };
}

function changeCategory(
  categories: readonly LongWorldbuildingCategory[],
  mutation: Exclude<LongWorldbuildingMutation, { type: "create-worldbuilding" }>,
  time: string,
): Edit {
  const category = entryById(categories, mutation.categoryId, REFUSALS);
  switch (mutation.type) {
    case "update-worldbuilding": {
      const others = categories.filter((other) => other !== category);
      const renamed = { ...category, title: checkedTitle(mutation.title, others, REFUSALS) };
      const { changed, ...files } =
        mutation.format === category.format ? { changed: renamed } : inOtherFormat(renamed, time);
      return { worldbuilding: categories.with(categories.indexOf(category), changed), ...files };
    }
    case "move-worldbuilding":
      return { worldbuilding: moveEntry(categories, category, mutation.direction, REFUSALS) };
    case "delete-worldbuilding":
      return {
        worldbuilding: categories.filter((other) => other !== category),
        deleteAfterCommit: worldbuildingFiles(category),
      };
  }
}

/** A text becomes the overview of a list; the texts of a list are joined into one. */
function inOtherFormat(
  category: LongWorldbuildingCategory,
  time: string,
): LongStructureFiles & { readonly changed: LongWorldbuildingCategory } {
  if (category.format === "text") {
    const overview = worldbuildingOverview(category.id, category.file.updatedAt);
    return {
      changed: categoryWithFile(category, "list", overview),
      prewrites: [{ kind: "copy-worldbuilding", reference: overview, source: category.file }],
      deleteAfterCommit: [category.file],
    };
  }
  const file = worldbuildingContent(category.id, time);
  const { title, overview } = category;
  const items = inOrder(category.items);
  return {
    changed: categoryWithFile(category, "text", file),
    prewrites: [{ kind: "merge-worldbuilding", reference: file, title, overview, items }],
    deleteAfterCommit: worldbuildingFiles(category).filter(({ path }) => path !== file.path),
  };
}

function categoryWithFile(
  { id, title, order }: Pick<LongWorldbuildingCategory, "id" | "title" | "order">,
  format: LongWorldbuildingFormat,
  file: LongWorkspaceFileReference,
): LongWorldbuildingCategory {
  return format === "text"
    ? { id, title, order, format, contentAuthority: "markdown", file }
    : { id, title, order, format, contentAuthority: "files", overview: file, items: [] };
}
