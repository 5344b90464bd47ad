/*
 * Connects the general editor page to the document open in the workspace. It reads the document,
 * catalog and trees from the app store, derives the key, titles and read-only flag, and hands them
 * to the page with the breadcrumb and chapter actions. The text itself goes down as an
 * `EditedText` object rather than a string, so this component does not render for its changes.
 * Recovery warnings are shown from here too, as toasts.
 */
import { useEffect } from "react";
import { isBlocked } from "@/application/busy-flags";
import { workspaceDocumentIsReadOnly } from "@/domain/workspace/work-documents";
import { useAppStore } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { EditorBreadcrumb } from "./breadcrumb/breadcrumb";
import { EditorChapterActions } from "./chapter/actions";
import { workspaceText, workspaceTextKey } from "./edited-text";
import { EditorPage } from "./page";

interface EditorScreenProps {
  /** The writing page is the one in view. */
  readonly active: boolean;
  /** Incremented to make the page start editing. */
  readonly focusRequest?: number;
}

/** The writing page of the open work. */
export function EditorScreen({ active, focusRequest = 0 }: EditorScreenProps) {
  const activeDocument = useAppStore((app) => app.activeDocument);
  const catalog = useAppStore((app) => app.workspaceCatalog);
  const trees = useAppStore((app) => app.workspaceTrees);
  const isSwitching = useAppStore((app) => isBlocked(app, "typing"));
  useRecoveryWarnings(active);

  const documentKey = workspaceTextKey(activeDocument);
  const documentTitle = activeDocument?.title ?? "当前文稿";
  // Undefined while there is no catalog, no open document or no matching project; the breadcrumb
  // then shows a general title.
  const work = catalog?.projects.find(({ id }) => id === activeDocument?.projectId);
  // With no document open this is false, so the page is not marked as read-only.
  const readOnly =
    activeDocument !== null &&
    workspaceDocumentIsReadOnly(trees, activeDocument.projectId, activeDocument.documentId);
  // Chapter actions appear only for a "long" work that can be edited. Their key contains the
  // document's, so switching documents mounts them afresh and carries no state over.
  return (
    <EditorPage
      active={active}
      focusRequest={focusRequest}
      text={workspaceText}
      documentKey={documentKey}
      busy={isSwitching}
      readOnly={readOnly}
      words={{
        viewMode: "正文显示模式",
        preview: `${documentTitle} 正文预览`,
        emptyPreview: "暂无正文，切换到「编辑」开始写作。",
        field: `${documentTitle} Markdown 文本`,
        hint: readOnly ? "连续性账本文档为只读" : "轻点正文开始输入，滑动浏览不会打开键盘",
        placeholder: "# 开始你的写作…",
      }}
      breadcrumb={
        <EditorBreadcrumb
          active={active}
          documentTitle={documentTitle}
          projectTitle={work?.title ?? "当前作品"}
          readOnly={readOnly}
        />
      }
      actions={
        activeDocument?.workspaceType === "long" &&
        !readOnly && (
          <EditorChapterActions
            key={`chapter-actions:${documentKey}`}
            active={active}
            selection={activeDocument}
          />
        )
      }
    />
  );
}

/** What was mended when the workspace was opened; the routine part of it is nobody's concern. */
function useRecoveryWarnings(active: boolean): void {
  const { showWarning } = useAppToast();
  const recoveryWarnings = useAppStore((app) => app.recoveryWarnings);
  // Joined into one string so that the effect compares by value: a new array with the same
  // messages does not raise the toast again.
  const warnings = recoveryWarnings
    .filter(({ kind }) => kind !== "registry-sync")
    .map(({ message }) => message)
    .join("\n");
  // Waits until the page is in view, so warnings that arrive earlier are held back and not lost.
  useEffect(() => {
    if (active && warnings !== "") showWarning(warnings);
  }, [active, warnings, showWarning]);
}
