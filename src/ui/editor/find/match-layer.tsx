import { type Ref, useDeferredValue, useImperativeHandle, useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import { type EditedText, useContent } from "@/ui/editor/edited-text";
import { WRITING_PADDING } from "@/ui/editor/screen-styles";
import type { TextRange } from "@/ui/editor/text-range";
import { useTheme } from "@/ui/theme/provider";
import type { ReadingTextStyle } from "@/ui/theme/reading-typography";
import { matchSegments } from "./match-segments";

export interface MatchLayerHandle {
  /** Keeps the layer's scroll offset equal to that of the field above it. */
  scrollTo(offset: number): void;
}

export interface MatchLayerProps {
  readonly ref: Ref<MatchLayerHandle>;
  readonly text: EditedText;
  readonly matches: readonly TextRange[];
  readonly activeIndex: number;
  readonly reading: ReadingTextStyle;
}

const PAINTED_AROUND = 3000;

/** Highlights the matches behind the field, on an invisible copy of the text in the same style. */
export function MatchLayer({ ref, text, matches, activeIndex, reading }: MatchLayerProps) {
  const { colors } = useTheme();
  const content = useDeferredValue(useContent(text));
  const [offset, setOffset] = useState(0);
  const [height, setHeight] = useState(0);
  useImperativeHandle(ref, () => ({ scrollTo: setOffset }));

  // Quantized, so that the segments are not recomputed on every scroll event.
  const step = height > 0 ? Math.round((offset / height) * (content.length / PAINTED_AROUND)) : 0;
  const around = step * PAINTED_AROUND;
  const segments = matchSegments(content, matches, {
    start: around - PAINTED_AROUND,
    end: around + 2 * PAINTED_AROUND,
  });
  return (
    <View
      aria-hidden
      importantForAccessibility="no-hide-descendants"
      style={[StyleSheet.absoluteFill, styles.window]}
    >
      <Text
        textBreakStrategy="simple" // as the field breaks it
        onLayout={({ nativeEvent }) => setHeight(nativeEvent.layout.height)}
        style={[styles.text, reading, { transform: [{ translateY: -offset }] }]}
      >
        {segments.map((segment, at) => {
          const isActive = segment.index === activeIndex;
          const backgroundColor = isActive ? colors.searchMatchActive : colors.searchMatch;
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: segments have no stable id
            <Text key={at} style={segment.index >= 0 && { backgroundColor }}>
              {segment.text}
            </Text>
          );
        })}
      </Text>
    </View>
  );
}

const styles = StyleSheet.create({
  window: {
    top: WRITING_PADDING.paddingTop, // the field shows no text above and below
    bottom: WRITING_PADDING.paddingTop,
    overflow: "hidden",
    pointerEvents: "none",
  },
  text: {
    position: "absolute", // in the flow it would be cut to the height of one screen
    top: 0,
    left: 0,
    right: 0,
    paddingHorizontal: WRITING_PADDING.paddingHorizontal,
    color: "rgba(255,255,255,0)", // Android draws "transparent" text black
  },
});
