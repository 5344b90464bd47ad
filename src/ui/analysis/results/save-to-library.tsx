/*
 * Offers to store an analysis result in a library, or says that this has been done. An unsaved
 * record gets a button that opens a choice of the libraries eligible for its output, and picking
 * one runs the store's `saveResult`. The busy flag comes from the store as well, so the button
 * shows a write even though the choice has already closed.
 */
import { useState } from "react";
import { Text } from "react-native";
import { isAnalysisSaving } from "@/application/busy-flags";
import { eligibleLibraries } from "@/domain/analysis/library-entry";
import type { AnalysisRecord } from "@/domain/analysis/records";
import { outputLabel } from "@/ui/analysis/selection";
import { useAnalysisStyles } from "@/ui/analysis/styles";
import { useAppStore } from "@/ui/app-store";
import { ComposerChoiceModal } from "@/ui/chat/sheets/choice-sheet";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { libraryWord } from "./labels";

interface SaveToLibraryProps {
  readonly record: AnalysisRecord;
  readonly disabled: boolean;
}

/** The footer of a result that is being read, with the choice of a library. */
export function SaveToLibrary({ record, disabled }: SaveToLibraryProps) {
  const styles = useAnalysisStyles();
  const { showSuccess } = useAppToast();
  const catalog = useAppStore((app) => app.catalogLibraries);
  const saveResult = useAppStore((app) => app.shortAnalysisActions.saveResult);
  const busy = useAppStore(isAnalysisSaving);
  const [choosing, setChoosing] = useState(false);
  const { output } = record.profile;
  const word = libraryWord(output);
  // The hooks stay above this return: `saved` can turn true between two renders, and React needs
  // the same hooks in the same order each time.
  if (record.saved) {
    return <Text style={styles.footerText}>{`已保存到${word}，可在工作区资料库中继续编辑。`}</Text>;
  }

  async function save(recordId: string, libraryId: string) {
    // Closing comes before the wait, so no second library can be picked while the first write is
    // under way.
    setChoosing(false);
    // The toast hangs on the returned value, so a save that does not report success shows none.
    if (await saveResult(recordId, libraryId)) showSuccess(`已保存到${word}`);
  }

  // An empty list disables the button and turns the text into a request to create a library first.
  const libraries = eligibleLibraries(catalog, output);
  return (
    <>
      <Text style={styles.footerText}>
        {libraries.length > 0
          ? `确认无误后保存到${word}`
          : `请先在工作区创建${outputLabel(output)}库，结果会保留`}
      </Text>
      <AppButton
        label={`保存到${word}`}
        icon="library"
        loading={busy}
        disabled={disabled || libraries.length === 0}
        onPress={() => setChoosing(true)}
      />
      {choosing && (
        <ComposerChoiceModal
          title={`保存到${word}`}
          subtitle={`选择一个${outputLabel(output)}库`}
          closeLabel="取消保存"
          value=""
          options={libraries.map(({ id, title, entries }) => ({
            value: id,
            label: title,
            description: `${entries.length} 条内容`,
            icon: "library",
          }))}
          onSelect={(libraryId) => void save(record.id, libraryId)}
          onClose={() => setChoosing(false)}
        />
      )}
    </>
  );
}
