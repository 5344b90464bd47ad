/*
 * Creates or edits a worldbuilding category or a character type with one form.
 * `StructureEntryForm` supplies the title on submit, and the format kept here is added to it
 * before both go to the caller.
 */
import { useState } from "react";
import type { LongWorldbuildingFormat } from "@/domain/novels/worldbuilding";
import { StructureEntryForm } from "@/ui/structure/entry-form";
import { FormatOptions } from "@/ui/structure/format-options";

interface WorkspaceLongStructureFormProps {
  readonly kind: keyof typeof KINDS;
  /** The edited entry; undefined when creating one. */
  readonly initial:
    | { readonly title: string; readonly format?: LongWorldbuildingFormat }
    | undefined;
  readonly pending: boolean;
  readonly onCancel: () => void;
  /** Receives the trimmed title. Only worldbuilding uses the format. */
  readonly onSubmit: (title: string, format: LongWorldbuildingFormat) => void;
}

/**
 * The keys are also the allowed values of the `kind` prop, so a new kind starts with its texts
 * here.
 */
const KINDS = {
  worldbuilding: {
    name: "世界观分类",
    description: "分类可使用一篇连续文本，或拆成概览与独立条目。",
  },
  "character-type": {
    name: "人物类型",
    description: "人物类型只管理目录分类，人物内容仍保存在独立 Markdown 文档中。",
  },
} as const;

const FORMATS = [
  {
    value: "text",
    label: "连续文本",
    description: "分类本身是一篇可直接编辑的 Markdown 文档。",
  },
  {
    value: "list",
    label: "条目列表",
    description: "分类展开为概览与多个独立世界观条目。",
  },
] as const;

export function WorkspaceLongStructureForm({
  kind,
  initial,
  pending,
  onCancel,
  onSubmit,
}: WorkspaceLongStructureFormProps) {
  // Read on mount only: a category stored as "list" opens with "list", a new one with "text". For
  // a character type the choice is hidden, so "text" is passed along and `CharacterTypes` ignores
  // it.
  const [format, setFormat] = useState(initial?.format ?? "text");
  const { name, description } = KINDS[kind];
  return (
    <StructureEntryForm
      kind={name}
      description={description}
      initialTitle={initial?.title}
      pending={pending}
      onCancel={onCancel}
      onSubmit={(title) => onSubmit(title, format)}
    >
      {kind === "worldbuilding" && (
        <FormatOptions
          label="内容格式"
          options={FORMATS}
          value={format}
          disabled={pending}
          onChange={setFormat}
        />
      )}
    </StructureEntryForm>
  );
}
