import { useRef } from "react";
import { AccessibilityInfo, StyleSheet, TextInput } from "react-native";
import { GestureDetector } from "react-native-gesture-handler";
import { useContent } from "@/ui/editor/edited-text";
import { WRITING_PADDING } from "@/ui/editor/screen-styles";
import { viewportProgress } from "@/ui/editor/viewport/progress";
import { useEditorViewportRestore } from "@/ui/editor/viewport/use-editor-viewport-restore";
import { useTheme } from "@/ui/theme/provider";
import { fieldTouchGesture } from "./touch-gesture";
import type { WritingFieldProps } from "./writing-field-props";

/**
 * Android's multi-line field, with one plain style and no spans, which would slow long texts down.
 *
 * It is never disabled, since Android doesn't scroll a disabled field. For a read-only text it
 * opens no keyboard, and a paste is reverted.
 */
export function WritingField(props: WritingFieldProps) {
  const { inputRef, text, tapToType, position } = props;
  const { colors } = useTheme();
  const restore = useEditorViewportRestore(props);
  const heights = useRef({ content: 0, viewport: 0 });
  const { onTouchStart, onTouchMove, onTouchEnd, onTouchCancel, ...fieldProps } = tapToType;
  const touches = fieldTouchGesture({ onTouchStart, onTouchMove, onTouchEnd, onTouchCancel });
  return (
    <GestureDetector gesture={touches}>
      <TextInput
        {...fieldProps}
        ref={(input) => {
          inputRef.current = input;
        }}
        multiline
        scrollEnabled
        disableFullscreenUI // or a keyboard may cover a sideways phone with a field of its own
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
          if (!restore.revertSelection(selection)) props.onChangeSelection(selection);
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
          if (content > 0 && !restore.isRestoring()) {
            position.noteProgress(viewportProgress(y, content, viewport));
          }
        }}
        style={[styles.field, props.reading, { color: colors.ink }]}
      />
    </GestureDetector>
  );
}

const styles = StyleSheet.create({
  // Android shows no text in the padding while it scrolls.
  field: { flex: 1, ...WRITING_PADDING, paddingBottom: WRITING_PADDING.paddingTop },
});
