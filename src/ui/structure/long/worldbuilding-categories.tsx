/*
 * Lists a book's worldbuilding categories and turns each edit into a mutation for the parent,
 * which owns the data. Creating and editing share one form, opened through the `form` state, while
 * moving and deleting start from the rows. Deleting a category or changing its format first asks
 * for confirmation, because both affect the stored content. The list changes when the parent
 * passes new categories; nothing is updated locally.
 */
import { type ReactNode, useState } from "react";
import type { LongStructureSnapshot } from "@/domain/novels/changes/structure-mutations";
import type { LongWorldbuildingFormat } from "@/domain/novels/worldbuilding";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useConfirm } from "@/ui/kit/modals/confirm-dialog";
import { quotedTitle } from "@/ui/kit/quoted-title";
import { StructureRow } from "@/ui/structure/row";
import { FoundationList } from "./foundation-list";
import type { OnMutation } from "./use-long-structure";
import { WorkspaceLongStructureForm } from "./workspace-long-structure-form";

/**
 * Taken from the snapshot's array element, so it follows the domain type without a second
 * definition.
 */
type Category = LongStructureSnapshot["worldbuilding"][number];

interface WorldbuildingCategoriesProps {
  readonly tabs: ReactNode;
  readonly categories: readonly Category[];
  readonly pending: boolean;
  readonly onMutation: OnMutation;
  readonly onOpenSync: () => void;
}

export function WorldbuildingCategories({
  tabs,
  categories,
  pending,
  onMutation,
  onOpenSync,
}: WorldbuildingCategoriesProps) {
  const confirm = useConfirm();
  // Three states: null shows no form, an empty object opens it for a new category, and an object
  // with a category opens it for editing that one.
  const [form, setForm] = useState<{ readonly category?: Category } | null>(null);

  const submit = async (title: string, format: LongWorldbuildingFormat) => {
    const category = form?.category;
    // A new category has nothing to convert. For an existing one, going from "text" to "list" asks
    // first, while a mere rename keeps the format and is saved directly.
    const converts = category !== undefined && category.format !== format;
    // Declining returns before the mutation and leaves the form open.
    if (converts && !(await confirm(conversionTo(format)))) return;
    const saved = category
      ? await onMutation(
          { type: "update-worldbuilding", categoryId: category.id, title, format },
          "世界观分类已更新。",
        )
      : await onMutation({ type: "create-worldbuilding", title, format }, "世界观分类已创建。");
    // A change that was not saved keeps the form open, so the author can try again.
    if (saved) setForm(null);
  };

  // The mutation needs just the id; the title is there to name the category in the question.
  const remove = async ({ id, title }: Category) => {
    const confirmed = await confirm({
      title: "删除世界观分类？",
      message: `${quotedTitle(title)}及其全部 Markdown 内容会被永久删除。`,
      confirmLabel: "删除",
      destructive: true,
    });
    if (!confirmed) return;
    await onMutation({ type: "delete-worldbuilding", categoryId: id }, "世界观分类已删除。");
  };

  return (
    <FoundationList
      name="世界观分类"
      description="管理世界观分类、内容格式与展示顺序；具体内容在对应目录中编辑。"
      tabs={tabs}
      entries={categories}
      pending={pending}
      onCreate={() => setForm({})}
      actions={
        <AppButton
          compact
          icon="sync"
          label="加载其他书籍世界观"
          tone="secondary"
          disabled={pending}
          onPress={onOpenSync}
        />
      }
      renderEntry={(category, index) => (
        <StructureRow
          title={category.title}
          detail={detailOf(category)}
          position={{ first: index === 0, last: index === categories.length - 1 }}
          pending={pending}
          onMove={(direction) =>
            void onMutation(
              { type: "move-worldbuilding", categoryId: category.id, direction },
              "世界观分类顺序已更新。",
            )
          }
          onEdit={() => setForm({ category })}
          onDelete={() => void remove(category)}
        />
      )}
      form={
        form && (
          <WorkspaceLongStructureForm
            kind="worldbuilding"
            initial={form.category}
            pending={pending}
            onCancel={() => setForm(null)}
            onSubmit={(title, format) => void submit(title, format)}
          />
        )
      }
    />
  );
}

/**
 * A text category is one continuous piece, so its item count is left out. A list with 3 items
 * reads "条目列表 · 3 项".
 */
function detailOf({ format, itemCount }: Category): string {
  return format === "text" ? "连续文本" : `条目列表 · ${itemCount} 项`;
}

/**
 * `format` is the target, not the current one: "list" explains what becomes of the existing text,
 * and the other case explains how overview and items are merged.
 */
function conversionTo(format: LongWorldbuildingFormat) {
  return {
    title: "转换世界观内容格式？",
    message:
      format === "list"
        ? "当前连续文本会完整保留为该分类的概览。"
        : "概览与全部条目会按顺序合并为一篇 Markdown；原文件仅在新索引提交后清理。",
    confirmLabel: "确认转换",
  };
}
