import {
  type ReactNode,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";
import { Keyboard, Text, View } from "react-native";
import { isRunActive } from "@/application/busy-flags";
import { useAppStore } from "@/ui/app-store";
import { InertView } from "@/ui/kit/modals/inert-view";
import { useDelayedFlag } from "@/ui/kit/use-delayed-flag";
import { useTheme } from "@/ui/theme/provider";
import { useReadingTypography } from "@/ui/theme/use-reading-typography";
import { CharacterCount } from "./character-count";
import { DocumentPreview } from "./document-preview";
import type { EditedText } from "./edited-text";
import { useEditorTapToFocus } from "./field/use-editor-tap-to-focus";
import { EditorFindPanel } from "./find/panel";
import type { EditorInput } from "./input";
import { EditorSaveStatus } from "./save-status";
import { createEditorScreenStyles } from "./screen-styles";
import { EditorTextInput } from "./text-input";
import { TextViewModeControl } from "./text-view-mode-control";
import { EditorTextTools } from "./tools/text-tools";
import { useEditorTools } from "./tools/use-editor-tools";
import { type TextViewMode, useTextViewMode } from "./use-text-view-mode";
import { useDocumentViewportSync } from "./viewport/use-document-viewport-sync";

interface EditorPageProps {
  /** The writing page is the one in view. */
  readonly active: boolean;
  /** Incremented to make the page start editing. */
  readonly focusRequest?: number;
  readonly text: EditedText;
  readonly documentKey: string;
  /** The store takes no text for now. */
  readonly busy: boolean;
  readonly readOnly: boolean;
  /** The accessibility labels and hints, and what an empty text shows. */
  readonly words: Readonly<
    Record<"viewMode" | "preview" | "emptyPreview" | "field" | "hint" | "placeholder", string>
  >;
  readonly breadcrumb: ReactNode;
  /** At the end of the breadcrumb's row. */
  readonly actions: ReactNode;
  /** Between the tool bar and the text. */
  readonly notices?: ReactNode;
}

/** A lower page, as a keyboard leaves it, folds its bars away so that the text keeps most of the room. */
const MINIMUM_HEIGHT = { withBreadcrumb: 240, withSearchAndBreadcrumb: 480 };

/**
 * The editor of a work's document or a library's.
 *
 * It does not subscribe to the text: a keystroke re-renders only the field, the count and the save
 * status.
 */
export function EditorPage({
  active,
  focusRequest = 0,
  text,
  documentKey,
  busy,
  readOnly,
  words,
  breadcrumb,
  actions,
  notices,
}: EditorPageProps) {
  const defaultMode = useAppStore((app) => app.preferences.defaultTextViewMode);
  const isRunning = useAppStore(isRunActive);
  const { colors } = useTheme();
  const reading = useReadingTypography().editor;
  const styles = createEditorScreenStyles(colors, reading);
  const locked = busy || readOnly;
  const looksBusy = useDelayedFlag(busy);
  const looksLocked = looksBusy || readOnly;

  const { mode, selectMode } = useTextViewMode(active, defaultMode, documentKey, focusRequest);
  const inputRef = useRef<EditorInput>(null);
  const tools = useEditorTools({
    active,
    locked: looksLocked,
    isTyping: () => inputRef.current?.isFocused() === true,
    mode,
    selectMode,
    target: text,
  });
  const position = useDocumentViewportSync(documentKey);
  const canType = active && !locked && mode === "edit";
  // A text that takes none for longer than a moment takes away the keyboard too, or the author would
  // type into nothing.
  const canEdit = active && !looksLocked && mode === "edit";
  const { beginEditing, inputProps } = useEditorTapToFocus(inputRef, canEdit, documentKey);
  useFocusRequests({ active, focusRequest, canType, beginEditing, revision: tools.focusRevision });

  const [height, setHeight] = useState(Number.POSITIVE_INFINITY);
  const isSearching = tools.panel !== null;
  const isLow = height < MINIMUM_HEIGHT.withBreadcrumb;
  const foldsBreadcrumb = isLow || (isSearching && height < MINIMUM_HEIGHT.withSearchAndBreadcrumb);
  const foldsToolbar = isLow && isSearching;

  const changeMode = (chosen: TextViewMode) => {
    Keyboard.dismiss();
    selectMode(chosen);
  };

  return (
    <View
      style={styles.workspace}
      onLayout={({ nativeEvent }) => setHeight(nativeEvent.layout.height)}
    >
      {/* Folded rather than removed: the keyboard may belong to a dialog that was opened here. */}
      <InertView
        inert={foldsBreadcrumb}
        style={[styles.documentMeta, foldsBreadcrumb && styles.folded]}
      >
        {breadcrumb}
        {isRunning && <Badge label="智能体运行中" styles={styles} />}
        {readOnly && <Badge label="只读" styles={styles} />}
        {looksBusy && <Badge label="更新中，请稍候" styles={styles} />}
        {actions}
      </InertView>
      <InertView inert={foldsToolbar} style={[styles.toolbar, foldsToolbar && styles.folded]}>
        <View style={styles.toolbarControls}>
          <TextViewModeControl
            compact
            accessibilityLabel={words.viewMode}
            disabled={looksBusy}
            value={mode}
            onChange={changeMode}
          />
          <EditorTextTools tools={tools} disabled={!active || looksBusy} />
        </View>
        <View style={styles.toolbarStatus}>
          <TextSaveStatus text={text} />
          <CharacterCount key={documentKey} text={text} style={styles.countLabel} />
        </View>
      </InertView>
      {tools.panel && <EditorFindPanel tools={tools} locked={looksLocked} />}
      {notices}
      {mode === "preview" ? (
        <DocumentPreview
          key={documentKey}
          text={text}
          label={words.preview}
          emptyText={words.emptyPreview}
          position={position}
          styles={styles}
        />
      ) : (
        <EditorTextInput
          inputRef={inputRef}
          tools={tools}
          key={documentKey}
          text={text}
          editable={!locked}
          label={words.field}
          hint={words.hint}
          placeholder={words.placeholder}
          reading={reading}
          tapToType={inputProps}
          position={position}
          style={looksLocked && styles.editorLocked}
        />
      )}
    </View>
  );
}

interface BadgeProps {
  readonly label: string;
  readonly styles: ReturnType<typeof createEditorScreenStyles>;
}

function Badge({ label, styles }: BadgeProps) {
  return (
    <View style={styles.localBadge}>
      <Text numberOfLines={1} style={styles.localBadgeText}>
        {label}
      </Text>
    </View>
  );
}

function TextSaveStatus({ text }: { readonly text: EditedText }) {
  return <EditorSaveStatus state={useSyncExternalStore(text.subscribe, text.saveState)} />;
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
