import { useDeferredValue, useEffect, useLayoutEffect, useRef } from "react";
import { type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";
import { MatchLayer, type MatchLayerHandle } from "./find/match-layer";
import type { EditorTools } from "./tools/use-editor-tools";
import { WritingField, type WritingFieldProps } from "./writing-field";

type EditorTextInputProps = Omit<
  WritingFieldProps,
  "onChangeText" | "onChangeSelection" | "onUndo" | "onRedo" | "onScrollTo" | "isPlaced"
> & {
  readonly tools: EditorTools;
  readonly style?: StyleProp<ViewStyle>;
};

/** The text under the author's hands, with the matches of a search painted behind it. */
export function EditorTextInput({ tools, style, ...field }: EditorTextInputProps) {
  const { inputRef, text, reading } = field;
  const { matchIndex, selectionRequest } = tools;
  // Painted a moment after the letter: the layer lays out the whole text once more.
  const matches = useDeferredValue(tools.matches);
  const activeIndex = useDeferredValue(matchIndex);
  const layerRef = useRef<MatchLayerHandle>(null);
  const offset = useRef(0);
  const hasMatches = matches.length > 0;

  useLayoutEffect(() => {
    if (hasMatches) layerRef.current?.scrollTo(offset.current);
  }, [hasMatches]);

  // Followed once and then let go: a selection that is kept on a field jumps under fast typing. The
  // phone's field does not report one that it was given while the author searches elsewhere.
  const { changeSelection } = tools;
  useEffect(() => {
    if (!selectionRequest) return;
    inputRef.current?.setSelection(selectionRequest.start, selectionRequest.end);
    changeSelection(selectionRequest);
  }, [inputRef, selectionRequest, changeSelection]);

  return (
    <View style={[styles.surface, style]}>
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
        isPlaced={selectionRequest !== null || matchIndex >= 0}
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
