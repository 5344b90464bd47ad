/*
 * Edits the name and description of a plot stage. The shared entry form owns the title, while this
 * component holds the description and joins the two on submit.
 */
import { useState } from "react";
import type { BookPlotStage } from "@/domain/books/manifest";
import { useUnsavedText } from "@/ui/kit/modals/unsaved-text";
import { StructureEntryForm } from "@/ui/structure/entry-form";
import { LongTextField } from "@/ui/structure/long-text-field";

interface WorkspacePlotStageFormProps {
  /** Undefined when creating a stage. */
  readonly initialStage: BookPlotStage | undefined;
  readonly pending: boolean;
  readonly onCancel: () => void;
  readonly onSubmit: (title: string, description: string) => void;
}

/**
 * This limits what can be saved, not what can be shown: a stored description of 2,500 characters
 * opens in full, but saving stays disabled until its trimmed length is 2,000 or less.
 */
const MAX_DESCRIPTION_LENGTH = 2000;

export function WorkspacePlotStageForm({
  initialStage,
  pending,
  onCancel,
  onSubmit,
}: WorkspacePlotStageFormProps) {
  const stored = initialStage?.description ?? "";
  const [text, setText] = useState(stored);
  // Compares the untrimmed text, so even an added space counts as unsaved.
  useUnsavedText(text !== stored);
  // Both the counter and the saved value use the trimmed text, so spaces around it don't use up
  // the limit.
  const description = text.trim();
  return (
    <StructureEntryForm
      kind="剧情结构"
      description="名称用于侧栏导航，说明帮助写作协作理解该阶段。"
      initialTitle={initialStage?.title}
      valid={description.length <= MAX_DESCRIPTION_LENGTH}
      pending={pending}
      onCancel={onCancel}
      onSubmit={(title) => onSubmit(title, description)}
    >
      <LongTextField
        label="说明"
        hint={`${description.length.toLocaleString()} / ${MAX_DESCRIPTION_LENGTH}`}
        aria-label="剧情结构说明"
        placeholder="例如：明确冲突升级、转折与信息揭示。"
        maxLength={Math.max(MAX_DESCRIPTION_LENGTH, stored.length)} // never truncate a longer stored text
        editable={!pending}
        value={text}
        onChangeText={setText}
      />
    </StructureEntryForm>
  );
}
