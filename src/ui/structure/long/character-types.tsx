/*
 * Lists a novel's character types and lets the author create, rename, move and delete them. Each
 * action becomes a mutation for `onMutation`, together with the text to show on success. The
 * component never edits the list itself: changed rows arrive through `types`. The `form` state
 * decides whether the form covers the list.
 */
import { type ReactNode, useState } from "react";
import type { LongStructureSnapshot } from "@/domain/novels/changes/structure-mutations";
import { useConfirm } from "@/ui/kit/modals/confirm-dialog";
import { quotedTitle } from "@/ui/kit/quoted-title";
import { StructureRow } from "@/ui/structure/row";
import { FoundationList } from "./foundation-list";
import type { OnMutation } from "./use-long-structure";
import { WorkspaceLongStructureForm } from "./workspace-long-structure-form";

type CharacterType = LongStructureSnapshot["characterTypes"][number];

interface CharacterTypesProps {
  readonly tabs: ReactNode;
  readonly types: readonly CharacterType[];
  readonly pending: boolean;
  readonly onMutation: OnMutation;
}

export function CharacterTypes({ tabs, types, pending, onMutation }: CharacterTypesProps) {
  const confirm = useConfirm();
  // Null closes the form, `{}` opens it for a new type, and `{ type }` opens it to edit that type.
  const [form, setForm] = useState<{ readonly type?: CharacterType } | null>(null);

  const submit = async (title: string) => {
    const saved = form?.type
      ? await onMutation(
          { type: "update-character-type", characterTypeId: form.type.id, title },
          "人物类型已更新。",
        )
      : await onMutation({ type: "create-character-type", title }, "人物类型已创建。");
    // A failed save leaves the form open, so that the author can try again.
    if (saved) setForm(null);
  };

  const remove = async ({ id, characterCount }: CharacterType) => {
    // The first other type in list order takes over the characters: with A, B and C, deleting A
    // moves them to B, while deleting B or C moves them to A. A sole type has no replacement, so
    // the method ends before it asks.
    const replacement = types.find((type) => type.id !== id);
    if (!replacement) return;
    const moved =
      characterCount > 0
        ? `其中 ${characterCount} 个人物会移动到${quotedTitle(replacement.title)}。`
        : "该类型下没有人物。";
    const confirmed = await confirm({
      title: "删除人物类型？",
      message: `${moved}人物 Markdown 内容不会被删除。`,
      confirmLabel: "删除",
      destructive: true,
    });
    if (!confirmed) return;
    // The replacement is named even when the type has no characters; only the wording of the
    // question depends on the count.
    await onMutation(
      { type: "delete-character-type", characterTypeId: id, replacementTypeId: replacement.id },
      "人物类型已删除。",
    );
  };

  return (
    <FoundationList
      name="人物类型"
      description="管理人物目录分类与顺序；删除有内容的分类时，人物会安全移动到另一类型。"
      tabs={tabs}
      entries={types}
      pending={pending}
      onCreate={() => setForm({})}
      renderEntry={(type, index) => (
        <StructureRow
          title={type.title}
          detail={`连续文本 · ${type.characterCount} 人`}
          position={{ first: index === 0, last: index === types.length - 1 }}
          pending={pending}
          deleteDisabled={types.length === 1}
          onMove={(direction) =>
            void onMutation(
              { type: "move-character-type", characterTypeId: type.id, direction },
              "人物类型顺序已更新。",
            )
          }
          onEdit={() => setForm({ type })}
          onDelete={() => void remove(type)}
        />
      )}
      form={
        form && (
          <WorkspaceLongStructureForm
            kind="character-type"
            initial={form.type}
            pending={pending}
            onCancel={() => setForm(null)}
            onSubmit={(title) => void submit(title)}
          />
        )
      }
    />
  );
}
