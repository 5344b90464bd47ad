/*
 * Adapts the shared entry form to character items, which have only a title to edit. Without an
 * item the initial title is undefined, which makes the shared form show its creation heading and
 * an empty field.
 */
import type { BookCharacterItem } from "@/domain/books/manifest";
import { StructureEntryForm } from "@/ui/structure/entry-form";

interface WorkspaceCharacterItemFormProps {
  /** Undefined when creating an item. */
  readonly initialItem: BookCharacterItem | undefined;
  readonly pending: boolean;
  readonly onCancel: () => void;
  readonly onSubmit: (title: string) => void;
}

export function WorkspaceCharacterItemForm({
  initialItem,
  ...form
}: WorkspaceCharacterItemFormProps) {
  return (
    <StructureEntryForm
      kind="人物条目"
      description="每个人物条目对应一篇独立 Markdown 文档。"
      initialTitle={initialItem?.title}
      {...form}
    />
  );
}
