import { useDeferredValue, useEffect, useLayoutEffect, useRef } from "react";
import { Platform, type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";
import { WritingField } from "./field/writing-field";
import type { WritingFieldProps } from "./field/writing-field-props";
import { MatchLayer, type MatchLayerHandle } from "./find/match-layer";
import type { EditorTools } from "./tools/use-editor-tools";

type EditorTextInputProps = Omit<
  WritingFieldProps,
  "onChangeText" | "onChangeSelection" | "onUndo" | "onRedo" | "onScrollTo" | "skipRestore"
> & {
  readonly tools: EditorTools;
  readonly style?: StyleProp<ViewStyle>;
};

/** The editor's text field, with the find matches highlighted behind it. */
export function EditorTextInput({ tools, style, ...field }: EditorTextInputProps) {
  const { inputRef, text, reading } = field;
  const { matchIndex, selectionRequest } = tools;
  // Deferred so as not to delay typing: the layer lays out the whole text a second time.
  const matches = useDeferredValue(tools.matches);
  const activeIndex = useDeferredValue(matchIndex);
  const layerRef = useRef<MatchLayerHandle>(null);
  const offset = useRef(0);
  const hasMatches = matches.length > 0;

  useLayoutEffect(() => {
    if (hasMatches) layerRef.current?.scrollTo(offset.current);
  }, [hasMatches]);

  // The selection is applied once, since a controlled selection jumps during fast typing. It is
  // also recorded here, as Android reports no selection change for an unfocused field.
  const { changeSelection } = tools;
  useEffect(() => {
    if (!selectionRequest) return;
    inputRef.current?.setSelection(selectionRequest.start, selectionRequest.end);
    changeSelection(selectionRequest);
  }, [inputRef, selectionRequest, changeSelection]);

  // Android scrolls the caret's line down to the field's edge and has no scroll padding, so the
  // field ends one line above the keyboard while the author types.
  const needsGap = Platform.OS === "android" && field.tapToType.showSoftInputOnFocus;

  return (
    <View style={[styles.surface, needsGap && { marginBottom: reading.lineHeight }, style]}>
      {hasMatches && (
        <MatchLayer
          ref={layerRef}
          text={text}
          matches={matches}
          activeIndex={activeIndex}
          reading={reading}
        />
      )}
      <WritingField
        {...field}
        skipRestore={selectionRequest !== null || matchIndex >= 0}
        onChangeText={tools.changeText}
        onChangeSelection={tools.changeSelection}
        onUndo={tools.undo}
        onRedo={tools.redo}
        onScrollTo={(position) => {
          offset.current = position;
          layerRef.current?.scrollTo(position);
        }}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  surface: { flex: 1, minHeight: 0, overflow: "hidden" },
});
