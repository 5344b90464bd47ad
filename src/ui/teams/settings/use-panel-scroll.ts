import { useRef } from "react";
import type { NativeScrollEvent, NativeSyntheticEvent, ScrollView } from "react-native";

/** One scroll view serves a list and the forms that replace it. The list keeps its place. */
export function usePanelScroll() {
  const ref = useRef<ScrollView>(null);
  const listOffset = useRef(0);
  const shown = useRef<"list" | "form" | "returning">("list");
  const scrollTo = (y: number) => ref.current?.scrollTo({ y, animated: false });
  return {
    onViewChange(view: "list" | "form"): void {
      shown.current = view === "list" ? "returning" : "form";
      if (view === "form") scrollTo(0);
    },
    scrollProps: {
      ref,
      scrollEventThrottle: 16,
      onScroll({ nativeEvent }: NativeSyntheticEvent<NativeScrollEvent>): void {
        if (shown.current === "list") listOffset.current = nativeEvent.contentOffset.y;
      },
      // Before the list is laid out again, its offset may lie beyond the end.
      onContentSizeChange(): void {
        if (shown.current !== "returning") return;
        shown.current = "list";
        scrollTo(listOffset.current);
      },
    },
  };
}
