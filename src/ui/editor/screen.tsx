import { useEffect, useEffectEvent, useRef } from "react";
import { Keyboard, Text, View } from "react-native";
import { isBlocked } from "@/application/busy-flags";
import { workspaceDocumentIsReadOnly } from "@/domain/workspace/work-documents";
import { useAppStore } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { useDelayedFlag } from "@/ui/kit/use-delayed-flag";
import { useTheme } from "@/ui/theme/provider";
import { useReadingTypography } from "@/ui/theme/use-reading-typography";
import { EditorBreadcrumb } from "./breadcrumb/breadcrumb";
import { EditorChapterActions } from "./chapter/actions";
import { CharacterCount } from "./character-count";
import { DocumentPreview } from "./document-preview";
import { workspaceText, workspaceTextKey } from "./edited-text";
import { EditorFindPanel } from "./find/panel";
import type { EditorInput } from "./input";
import { EditorSaveStatus } from "./save-status";
import { createEditorScreenStyles } from "./screen-styles";
import { EditorTextInput } from "./text-input";
import { TextViewModeControl } from "./text-view-mode-control";
import { EditorTextTools } from "./tools/text-tools";
import { useEditorTools } from "./tools/use-editor-tools";
import { useEditorTapToFocus } from "./use-editor-tap-to-focus";
import { type TextViewMode, useTextViewMode } from "./use-text-view-mode";
import { useDocumentViewportSync } from "./viewport/use-document-viewport-sync";

interface EditorScreenProps {
  /** The writing page is the one in view. */
  readonly active: boolean;
  /** Incremented to make the page start editing. */
  readonly focusRequest?: number;
}

/**
 * The writing page.
 *
 * It does not subscribe to the text: a keystroke re-renders only the field, the count and the save
 * status.
 */
export function EditorScreen({ active, focusRequest = 0 }: EditorScreenProps) {
  const activeDocument = useAppStore((app) => app.activeDocument);
  const catalog = useAppStore((app) => app.workspaceCatalog);
  const trees = useAppStore((app) => app.workspaceTrees);
  const isSwitching = useAppStore((app) => isBlocked(app, "typing"));
  const defaultMode = useAppStore((app) => app.preferences.defaultTextViewMode);
  const { colors } = useTheme();
  const reading = useReadingTypography().editor;
  const styles = createEditorScreenStyles(colors, reading);

  const documentKey = workspaceTextKey(activeDocument);
  const documentTitle = activeDocument?.title ?? "当前文稿";
  const work = catalog?.projects.find(({ id }) => id === activeDocument?.projectId);
  const readOnly =
    activeDocument !== null &&
    workspaceDocumentIsReadOnly(trees, activeDocument.projectId, activeDocument.documentId);
  const locked = isSwitching || readOnly;
  const looksBusy = useDelayedFlag(isSwitching);
  const looksLocked = looksBusy || readOnly;

  const { mode, selectMode } = useTextViewMode(active, defaultMode, documentKey, focusRequest);
  const tools = useEditorTools({ active, locked: looksLocked, mode, selectMode });
  const position = useDocumentViewportSync(documentKey);
  const inputRef = useRef<EditorInput>(null);
  const canType = active && !locked && mode === "edit";
  const { beginEditing, inputProps } = useEditorTapToFocus(inputRef, canType, documentKey);
  useFocusRequests({ active, focusRequest, canType, beginEditing, revision: tools.focusRevision });
  useRecoveryWarnings(active);

  const changeMode = (chosen: TextViewMode) => {
    Keyboard.dismiss();
    selectMode(chosen);
  };

  return (
    <View style={styles.workspace}>
      <View style={styles.documentMeta}>
        <EditorBreadcrumb
          active={active}
          documentTitle={documentTitle}
          projectTitle={work?.title ?? "当前作品"}
          readOnly={readOnly}
        />
        {readOnly && (
          <View style={styles.localBadge}>
            <Text numberOfLines={1} style={styles.localBadgeText}>
              只读
            </Text>
          </View>
        )}
        {activeDocument?.workspaceType === "long" && !readOnly && (
          <EditorChapterActions
            key={`chapter-actions:${documentKey}`}
            active={active}
            selection={activeDocument}
          />
        )}
      </View>
      <View style={styles.toolbar}>
        <View style={styles.toolbarControls}>
          <TextViewModeControl
            compact
            accessibilityLabel="正文显示模式"
            disabled={looksBusy}
            value={mode}
            onChange={changeMode}
          />
          <EditorTextTools tools={tools} disabled={!active || looksBusy} />
        </View>
        <View style={styles.toolbarStatus}>
          <OpenDocumentSaveStatus />
          <CharacterCount key={documentKey} text={workspaceText} style={styles.countLabel} />
        </View>
      </View>
      {tools.panel && <EditorFindPanel tools={tools} locked={looksLocked} />}
      {mode === "preview" ? (
        <DocumentPreview
          key={documentKey}
          text={workspaceText}
          label={`${documentTitle} 正文预览`}
          position={position}
          styles={styles}
        />
      ) : (
        <EditorTextInput
          inputRef={inputRef}
          tools={tools}
          key={documentKey}
          text={workspaceText}
          editable={!locked}
          label={`${documentTitle} Markdown 文本`}
          hint={readOnly ? "连续性账本文档为只读" : "轻点正文开始输入，滑动浏览不会打开键盘"}
          placeholder="# 开始你的写作…"
          reading={reading}
          tapToType={inputProps}
          position={position}
          style={looksLocked && styles.editorLocked}
        />
      )}
    </View>
  );
}

function OpenDocumentSaveStatus() {
  return <EditorSaveStatus state={useAppStore((app) => app.saveState)} />;
}

interface FocusRequests {
  readonly active: boolean;
  readonly focusRequest: number;
  readonly canType: boolean;
  readonly beginEditing: () => void;
  /** Incremented by every undo and redo. */
  readonly revision: number;
}

/** Starts editing once per focus request, and once after each undo or redo. */
function useFocusRequests({
  active,
  focusRequest,
  canType,
  beginEditing,
  revision,
}: FocusRequests): void {
  const handledRequest = useRef(0);
  const handledRevision = useRef(0);
  const begin = useEffectEvent(beginEditing);

  useEffect(() => {
    if (!active || focusRequest <= handledRequest.current) return;
    handledRequest.current = focusRequest;
    begin();
  }, [active, focusRequest]);

  useEffect(() => {
    const isNew = revision !== handledRevision.current;
    if (revision !== 0 && !canType) return; // deferred until the page is editable
    handledRevision.current = revision;
    if (isNew && revision !== 0) begin();
  }, [revision, canType]);
}

/** What was mended when the workspace was opened; the routine part of it is nobody's concern. */
function useRecoveryWarnings(active: boolean): void {
  const { showWarning } = useAppToast();
  const recoveryWarnings = useAppStore((app) => app.recoveryWarnings);
  const warnings = recoveryWarnings
    .filter(({ kind }) => kind !== "registry-sync")
    .map(({ message }) => message)
    .join("\n");
  useEffect(() => {
    if (active && warnings !== "") showWarning(warnings);
  }, [active, warnings, showWarning]);
}
