/*
 * Fits the open library document into the shared editor page. The text itself travels through
 * libraryText, while this screen reads the store for what surrounds it: the busy flag, the failed
 * save and the reason for read-only. From these and the document it picks the wording, the action
 * buttons and the notices. A failed save adds a retry button, which flushes the library again and
 * reports a refusal as a toast.
 */
import { isBlocked } from "@/application/busy-flags";
import { failureMessage } from "@/application/outcome";
import type { LibraryDocument } from "@/domain/catalog/library/management";
import { libraryDocumentId } from "@/domain/catalog/library/selection";
import { currentState, useAppStore } from "@/ui/app-store";
import { EditorPage } from "@/ui/editor/page";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { LibraryBreadcrumb } from "./breadcrumb";
import { LibraryMetadataAction } from "./metadata-action";
import { DamagedTextNotice, SkillFormatNotice } from "./notices";
import { libraryText } from "./text";

interface LibraryEditorScreenProps {
  /** The writing page is the one in view. */
  readonly active: boolean;
  readonly document: LibraryDocument;
}

/** The writing page of the open library, mounted anew for each document. */
export function LibraryEditorScreen({ active, document }: LibraryEditorScreenProps) {
  const { selection, title, readOnly, isDamaged } = document;
  // The same flag that libraryText.isBusy reads, so the buttons here and the text agree on when
  // typing is blocked.
  const busy = useAppStore((app) => isBlocked(app, "library-typing"));
  const hasSaveFailed = useAppStore((app) => app.librarySaveState === "error");
  const isBuiltin = useAppStore((app) => app.libraryWorkspace?.context.readOnly);
  // Shown just when the document is read-only. A read-only workspace explains that by itself;
  // otherwise the document alone is locked, and the hint gives the unfinished sync as the reason.
  const readOnlyHint = isBuiltin ? "内置技能库只读" : "该作品上次同步写入未完成，已暂停编辑。";
  // A null entryId stands for the library's own overview, which gets neither the metadata action
  // nor the skill format check.
  const isEntry = selection.entryId !== null;
  return (
    <EditorPage
      active={active}
      text={libraryText}
      documentKey={libraryDocumentId(selection)}
      busy={busy}
      readOnly={readOnly}
      words={{
        viewMode: "库文本显示模式",
        preview: `${title} 预览`,
        emptyPreview: readOnly ? "暂无内容。" : "暂无内容，切换到「编辑」开始填写。",
        field: `${title} Markdown 文本`,
        hint: readOnly ? readOnlyHint : "轻点文本开始编辑，修改会自动保存",
        placeholder: "在这里编辑库说明或条目内容…",
      }}
      breadcrumb={<LibraryBreadcrumb active={active} document={document} />}
      actions={
        <>
          {hasSaveFailed && !readOnly && <SaveRetry disabled={busy} />}
          {isEntry && (
            <LibraryMetadataAction
              key={String(active)} // its dialog closes when the page leaves the view
              document={document}
              disabled={!active || busy}
            />
          )}
        </>
      }
      notices={
        <>
          {isDamaged && <DamagedTextNotice />}
          {isEntry && selection.domain === "skill" && !isDamaged && <SkillFormatNotice />}
        </>
      }
    />
  );
}

function SaveRetry({ disabled }: { readonly disabled: boolean }) {
  const { showError } = useAppToast();
  const retry = async () => {
    // Read from the store at the press, so the button needs no subscription to the action.
    const outcome = await currentState().flushLibrary();
    if (outcome.status !== "done") showError(failureMessage(outcome, "文本未能保存，请重试。"));
  };
  return (
    <AppButton
      inline
      tone="ghost"
      label="重试保存"
      disabled={disabled}
      onPress={() => void retry()}
    />
  );
}
