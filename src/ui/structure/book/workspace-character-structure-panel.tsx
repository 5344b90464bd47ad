/*
 * Shows and changes how the characters of one short work are stored. The stored structure is read
 * through a shared hook, and changes go back as mutation objects through one helper, which pairs
 * them with a revision and a success message. Conversions and deletions ask for confirmation
 * first, while creating, renaming and moving run directly. The entry form is opened and closed by
 * local state, separate from the stored data.
 */
import { useState } from "react";
import { Text, View } from "react-native";
import type { BookCharacterStructureMutation } from "@/domain/books/character-mutations";
import type { BookCharacterItem, BookCharacterStructure } from "@/domain/books/manifest";
import { currentState } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useConfirm } from "@/ui/kit/modals/confirm-dialog";
import { quotedTitle } from "@/ui/kit/quoted-title";
import { FormatOptions } from "@/ui/structure/format-options";
import { StructureIntro } from "@/ui/structure/intro";
import { StructureList } from "@/ui/structure/list";
import { StructureLoading } from "@/ui/structure/loading";
import { StructureRow } from "@/ui/structure/row";
import { useStructureStyles } from "@/ui/structure/styles";
import { useStoredStructure } from "@/ui/structure/use-stored-structure";
import type { BookTarget } from "./target";
import { WorkspaceCharacterItemForm } from "./workspace-character-item-form";

type Format = BookCharacterStructure["format"];

/**
 * The literal types kept by "as const" let the chosen value reach the conversion as a Format
 * instead of a plain string.
 */
const FORMATS = [
  {
    value: "text",
    label: "文本样式",
    description: "人物是一个可直接编辑的 Markdown 文档，不显示下拉层级。",
  },
  {
    value: "list",
    label: "条目样式",
    description: "人物在目录中展开为概览和独立条目，可分别编辑。",
  },
] as const;

/** The confirmation message for converting to each format. */
const CONVERSIONS: Readonly<Record<Format, string>> = {
  text: "概览与全部人物条目会按当前顺序合并为一个 Markdown 文本，条目文件将在合并成功后移除。",
  list: "当前人物文本会完整迁移到一个“人物设定”条目，概览初始化为空。",
};

interface WorkspaceCharacterStructurePanelProps {
  readonly target: BookTarget;
}

/** The characters of a short work: one text, or an overview with a text for each of them. */
export function WorkspaceCharacterStructurePanel({
  target: { projectId, workspaceType },
}: WorkspaceCharacterStructurePanelProps) {
  const styles = useStructureStyles();
  const confirm = useConfirm();
  // Null means that no form is open, an empty object opens it for a new item, and an object with
  // an item opens it for editing that one.
  const [form, setForm] = useState<{ readonly item?: BookCharacterItem } | null>(null);
  const { snapshot, pending, change } = useStoredStructure({
    read: () => currentState().loadWorkspaceCharacterStructure(projectId, workspaceType),
    unreadable: "无法读取人物结构。",
    refused: "人物结构修改失败。",
  });
  // The hooks must all stay above this return, since React needs the same hooks in the same order
  // on each render. Below it the snapshot is known to be non-null, which the handlers rely on.
  if (snapshot === null) return <StructureLoading text="正在读取人物结构…" />;

  // The revision is taken from the argument that the hook hands to the callback, not from the
  // snapshot captured by this render. Handlers therefore supply just the mutation and the message
  // to show.
  const apply = (mutation: BookCharacterStructureMutation, success: string) =>
    change(
      ({ revision }) =>
        currentState().mutateWorkspaceCharacterStructure(
          projectId,
          workspaceType,
          revision,
          mutation,
        ),
      success,
    );

  // The form's content decides between the two mutations: with an item its id is sent along with
  // the new title, without one only the title is.
  const submit = async (title: string) => {
    const saved = form?.item
      ? await apply({ type: "update-item", itemId: form.item.id, title }, "人物条目已更新。")
      : await apply({ type: "create-item", title }, "人物条目已创建。");
    // After a failed change the form stays open, so the user can try again or cancel.
    if (saved) setForm(null);
  };

  const convert = async (format: Format) => {
    // Choosing the current format ends here, before any question is asked: picking "list" while
    // the structure is a list neither prompts nor writes.
    if (format === snapshot.structure.format) return;
    const confirmed = await confirm({
      title: "转换人物结构样式？",
      message: CONVERSIONS[format],
      confirmLabel: "确认转换",
    });
    // The options show the stored format rather than the pressed one, so declining leaves the old
    // selection in place with nothing to undo.
    if (confirmed) await apply({ type: "set-format", format }, "人物结构样式已转换。");
  };

  const remove = async ({ id, title }: BookCharacterItem) => {
    const confirmed = await confirm({
      title: "删除人物条目？",
      message: `${quotedTitle(title)}及对应 Markdown 内容会被永久删除，此操作无法撤销。`,
      confirmLabel: "删除",
      destructive: true,
    });
    if (confirmed) await apply({ type: "delete-item", itemId: id }, "人物条目已删除。");
  };

  const { structure } = snapshot;
  const isList = structure.format === "list";
  // Only the list format has items; for a text the empty array leaves the list without rows. The
  // array also gives the ends for moving: with three items, index 0 is first and index 2 is last,
  // while a single item is both.
  const items = isList ? structure.items : [];
  return (
    <StructureList
      entries={items}
      head={
        <>
          <StructureIntro
            title="人物结构管理"
            description="选择人物使用单篇连续文本，或使用概览与独立人物条目。"
          />
          <FormatOptions
            label="人物结构样式"
            options={FORMATS}
            value={structure.format}
            disabled={pending}
            onChange={(format) => void convert(format)}
          />
          {isList && (
            <View style={styles.toolbar}>
              <Text style={styles.count}>{items.length} 个人物条目</Text>
              <AppButton
                compact
                icon="plus"
                label="新建人物"
                disabled={pending}
                onPress={() => setForm({})}
              />
            </View>
          )}
        </>
      }
      renderEntry={(item, index) => (
        <StructureRow
          title={item.title}
          position={{ first: index === 0, last: index === items.length - 1 }}
          pending={pending}
          onMove={(direction) =>
            void apply({ type: "move-item", itemId: item.id, direction }, "人物条目顺序已更新。")
          }
          onEdit={() => setForm({ item })}
          onDelete={() => void remove(item)}
        />
      )}
      {...(isList && {
        emptyTitle: "还没有人物条目",
        emptyDescription: "目录中仍会保留“概览”，可以随时新增独立人物。",
      })}
      footnote="切换样式会迁移现有内容；确认成功前不会删除原人物文本或条目内容。"
      form={
        form && (
          <WorkspaceCharacterItemForm
            initialItem={form.item}
            pending={pending}
            onCancel={() => setForm(null)}
            onSubmit={(title) => void submit(title)}
          />
        )
      }
    />
  );
}
