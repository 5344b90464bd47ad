/*
 * Lists the imported sources as selectable rows and offers to add or remove them. The sources and
 * the actions on them come from the app store, while the selection belongs to the parent: a press
 * on a row goes out through onToggle, and a finished removal through onRemoved. Removal takes two
 * steps, since the trash button only notes an id and the dialog opened by it does the work. The
 * add buttons move from the empty card to the section header once there is a source.
 */
import { useState } from "react";
import { isAnalysisBusy } from "@/application/busy-flags";
import { type AnalysisSource, MAX_ANALYSIS_SOURCES } from "@/domain/analysis/records";
import { AnalysisDeleteDialog } from "@/ui/analysis/widgets/delete-dialog";
import { AnalysisEmpty, AnalysisSection } from "@/ui/analysis/widgets/section";
import { SelectRow } from "@/ui/analysis/widgets/select-row";
import { useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { IconButton } from "@/ui/kit/controls/icon-button";
import { PasteSourceSheet } from "./paste-sheet";

interface AnalysisSourcesProps {
  readonly selected: readonly string[];
  readonly limit: number;
  readonly disabled: boolean;
  readonly onToggle: (sourceId: string) => void;
  /**
   * Called after the store has removed the source, so that the owner can drop the id from its
   * selection.
   */
  readonly onRemoved: (sourceId: string) => void;
}

const FOOTNOTE = "支持 TXT、Markdown、DOCX、文本型 PDF，每份 ≤ 25 MB。完整正文分析，不拆分不截断。";

export function AnalysisSources({
  selected,
  limit,
  disabled,
  onToggle,
  onRemoved,
}: AnalysisSourcesProps) {
  const sources = useAppStore((app) => app.shortAnalysisData.sources);
  const { importFiles, removeSource } = useAppStore((app) => app.shortAnalysisActions);
  const busy = useAppStore(isAnalysisBusy);
  const [pasting, setPasting] = useState(false);
  const [pendingDeleteId, setPendingDeleteId] = useState<string | null>(null);
  // Looked up again on each render, so the dialog also disappears when its source leaves the store
  // by another way.
  const pendingDelete = sources.find(({ id }) => id === pendingDeleteId);
  const hasSources = sources.length > 0;
  // At a limit of 1 the other rows must stay pressable, because a press there moves the tick. At 3
  // of 3 the unticked rows are disabled, while the ticked ones can still be unticked.
  const atLimit = limit > 1 && selected.length >= limit;

  async function remove(sourceId: string) {
    // After a failed removal the dialog stays open and the selection is untouched.
    if (!(await removeSource(sourceId))) return;
    onRemoved(sourceId);
    setPendingDeleteId(null);
  }

  // The cap here counts the stored sources, not the ticked ones.
  const addButtons = (
    <AddButtons
      place={hasSources ? "header" : "empty"}
      disabled={disabled || sources.length >= MAX_ANALYSIS_SOURCES}
      onImport={() => void importFiles()}
      onPaste={() => setPasting(true)}
    />
  );
  return (
    <>
      <AnalysisSection
        title="短篇"
        meta={
          limit === 1 ? "当前预设为单本分析，选择 1 本" : `已选 ${selected.length} / ${limit} 本`
        }
        actions={hasSources && addButtons}
        footnote={hasSources ? FOOTNOTE : undefined}
      >
        {sources.map((source, index) => (
          <SelectRow
            key={source.id}
            first={index === 0}
            title={source.title}
            meta={sourceMeta(source)}
            mode={limit === 1 ? "radio" : "checkbox"}
            selected={selected.includes(source.id)}
            disabled={disabled || (atLimit && !selected.includes(source.id))}
            onPress={() => onToggle(source.id)}
            trailing={
              <IconButton
                icon="trash"
                accessibilityLabel={`移除《${source.title}》`}
                disabled={disabled}
                onPress={() => setPendingDeleteId(source.id)}
              />
            }
          />
        ))}
        {!hasSources && (
          <AnalysisEmpty text="还没有短篇。导入 TXT、Markdown、DOCX、文本型 PDF，或直接粘贴全文。">
            {addButtons}
          </AnalysisEmpty>
        )}
      </AnalysisSection>
      <PasteSourceSheet visible={pasting} disabled={disabled} onClose={() => setPasting(false)} />
      {pendingDelete && (
        <AnalysisDeleteDialog
          title={pendingDelete.title}
          description="移除后需重新导入，已有分析结果会保留。"
          pending={busy}
          onCancel={() => setPendingDeleteId(null)}
          onConfirm={() => void remove(pendingDelete.id)}
        />
      )}
    </>
  );
}

interface AddButtonsProps {
  readonly place: keyof typeof ADD_BUTTONS;
  readonly disabled: boolean;
  readonly onImport: () => void;
  readonly onPaste: () => void;
}

/**
 * The keys are the allowed values of `place`. Whatever an entry holds besides the two labels is
 * passed to both AppButtons as props.
 */
const ADD_BUTTONS = {
  header: { importLabel: "导入", pasteLabel: "粘贴", tone: "ghost", compact: true },
  empty: { importLabel: "导入文件", pasteLabel: "粘贴正文", tone: "secondary", compact: false },
} as const;

function AddButtons({ place, disabled, onImport, onPaste }: AddButtonsProps) {
  const { importLabel, pasteLabel, ...look } = ADD_BUTTONS[place];
  return (
    <>
      <AppButton {...look} label={importLabel} icon="file" disabled={disabled} onPress={onImport} />
      <AppButton {...look} label={pasteLabel} icon="edit" disabled={disabled} onPress={onPaste} />
    </>
  );
}

function sourceMeta({ text, kind }: AnalysisSource): string {
  // `length` counts UTF-16 units, so a character outside the basic plane, such as an emoji or a
  // rare Han character, counts as two.
  return `${text.length.toLocaleString()} 字 · ${kind === "file" ? "文件导入" : "粘贴"}`;
}
