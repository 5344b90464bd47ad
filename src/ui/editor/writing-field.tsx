import { type RefObject, useRef } from "react";
import { AccessibilityInfo, StyleSheet, TextInput } from "react-native";
import { useTheme } from "@/ui/theme/provider";
import type { ReadingTextStyle } from "@/ui/theme/reading-typography";
import { type EditedText, useContent } from "./edited-text";
import type { EditorInput } from "./input";
import { WRITING_PADDING } from "./screen-styles";
import type { TextRange } from "./text-range";
import type { TapToTypeProps } from "./use-editor-tap-to-focus";
import { viewportProgress } from "./viewport/progress";
import type { ReadingPosition } from "./viewport/use-document-viewport-sync";
import { useEditorViewportRestore } from "./viewport/use-editor-viewport-restore";

export interface WritingFieldProps {
  readonly inputRef: RefObject<EditorInput | null>;
  readonly text: EditedText;
  readonly editable: boolean;
  readonly label: string;
  readonly hint: string;
  readonly placeholder: string;
  readonly reading: ReadingTextStyle;
  readonly tapToType: TapToTypeProps;
  /** Tells whether the text was taken. A field that knows its caret tells it along. */
  readonly onChangeText: (text: string, selection?: TextRange) => boolean;
  readonly onChangeSelection: (selection: TextRange) => void;
  readonly onScrollTo: (offset: number) => void;
  readonly position: ReadingPosition;
  /** A field that something else places, such as a match, is not scrolled to where it was left. */
  readonly isPlaced: boolean;
  readonly onUndo: () => void;
  readonly onRedo: () => void;
}

/**
 * The phone's own multi-line field. One plain style and no spans, or long texts slow it down.
 *
 * It is never disabled, since Android scrolls no disabled field: a text that takes no changes opens
 * no keyboard, and gets back what it was when something is pasted into it.
 */
export function WritingField(props: WritingFieldProps) {
  const { inputRef, text, tapToType, position } = props;
  const { colors } = useTheme();
  const restore = useEditorViewportRestore(props);
  const heights = useRef({ content: 0, viewport: 0 });
  return (
    <TextInput
      {...tapToType}
      ref={(input) => {
        inputRef.current = input;
      }}
      multiline
      scrollEnabled
      autoCorrect
      autoCapitalize="sentences"
      textAlignVertical="top"
      textBreakStrategy="simple" // or typing moves the words in the lines above
      underlineColorAndroid="transparent"
      aria-label={props.label}
      accessibilityHint={props.hint}
      accessibilityActions={[{ name: "activate", label: "开始编辑正文" }]}
      onAccessibilityAction={({ nativeEvent }) => {
        if (nativeEvent.actionName === "activate") tapToType.onAccessibilityTap();
      }}
      onFocus={async () => {
        // Android's field answers a screen reader's double tap by itself, and only takes the focus.
        if (await AccessibilityInfo.isScreenReaderEnabled()) tapToType.onAccessibilityTap();
      }}
      placeholder={props.placeholder}
      placeholderTextColor={colors.faint}
      selectionColor={colors.primary}
      value={useContent(text)}
      onChangeText={(typed) => {
        restore.end();
        props.onChangeText(typed);
      }}
      onSelectionChange={({ nativeEvent: { selection } }) => {
        if (!restore.keepsFrom(selection)) props.onChangeSelection(selection);
      }}
      onContentSizeChange={({ nativeEvent }) => {
        heights.current.content = nativeEvent.contentSize.height;
        restore.apply();
      }}
      onLayout={({ nativeEvent }) => {
        heights.current.viewport = nativeEvent.layout.height;
      }}
      onScroll={({ nativeEvent }) => {
        const { y } = nativeEvent.contentOffset;
        const { content, viewport } = heights.current;
        tapToType.onScroll();
        props.onScrollTo(y);
        if (content > 0 && !restore.isUnderWay()) {
          position.noteProgress(viewportProgress(y, content, viewport));
        }
      }}
      style={[styles.field, props.reading, { color: colors.ink }]}
    />
  );
}

const styles = StyleSheet.create({
  // Android shows no text in the padding while it scrolls.
  field: { flex: 1, ...WRITING_PADDING, paddingBottom: WRITING_PADDING.paddingTop },
});
