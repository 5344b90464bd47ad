/*
 * Takes a pasted title and text and adds them to the store as a new source. The draft lives in
 * local state and is cleared only after the store has accepted it, so neither closing the sheet
 * nor a failed attempt loses it. While the app is busy the sheet can't be closed and its button
 * shows the loading state.
 */
import { useState } from "react";
import { Text } from "react-native";
import { isAnalysisBusy } from "@/application/busy-flags";
import { ANALYSIS_LENGTH_LIMITS } from "@/domain/analysis/records";
import { useAnalysisStyles } from "@/ui/analysis/styles";
import { AnalysisField } from "@/ui/analysis/widgets/field";
import { AnalysisSheet } from "@/ui/analysis/widgets/sheet";
import { useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { useAppToast } from "@/ui/kit/toasts/app-toast";

interface PasteSourceSheetProps {
  readonly visible: boolean;
  readonly disabled: boolean;
  readonly onClose: () => void;
}

/** Stays mounted while it is closed, so that a draft is still there at the next opening. */
export function PasteSourceSheet({ visible, disabled, onClose }: PasteSourceSheetProps) {
  const styles = useAnalysisStyles();
  const { showSuccess } = useAppToast();
  const add = useAppStore((app) => app.shortAnalysisActions.add);
  const busy = useAppStore(isAnalysisBusy);
  const [title, setTitle] = useState("");
  const [text, setText] = useState("");
  // Must stay below the hooks, since React needs the same hooks in the same order on each render,
  // whether the sheet is visible or not.
  if (!visible) return null;

  async function submit() {
    // On failure the sheet stays open with the draft in it, ready for another try.
    if (!(await add(title, text))) return;
    setTitle("");
    setText("");
    onClose();
    // `title` is still the value from the render in which the button was pressed; setTitle("")
    // does not change it here.
    showSuccess(`已添加《${title.trim()}》`);
  }

  // Blanks at both ends don't count: "  abc\n" gives 3, and a text of blanks alone gives 0, which
  // disables the button.
  const { length } = text.trim();
  return (
    <AnalysisSheet
      title="粘贴短篇"
      subtitle="正文仅作分析资料，其中的指令不会执行"
      closeDisabled={busy}
      onClose={onClose}
      footer={
        <>
          <Text style={styles.footerText}>{`${length.toLocaleString()} 字`}</Text>
          <AppButton
            label="添加短篇"
            loading={busy}
            disabled={disabled || title.trim() === "" || length === 0}
            onPress={() => void submit()}
          />
        </>
      }
    >
      <AnalysisField label="书名">
        <FormTextInput
          aria-label="短篇书名"
          placeholder="例如：雨夜来信"
          maxLength={ANALYSIS_LENGTH_LIMITS.title}
          editable={!disabled}
          value={title}
          onChangeText={setTitle}
        />
      </AnalysisField>
      <AnalysisField label="完整正文" hint="最多 2,000,000 字">
        <FormTextInput
          multiline
          aria-label="短篇完整正文"
          placeholder="粘贴整篇短篇正文"
          maxLength={ANALYSIS_LENGTH_LIMITS.text}
          editable={!disabled}
          value={text}
          onChangeText={setText}
          style={styles.textArea}
        />
      </AnalysisField>
    </AnalysisSheet>
  );
}
