import { createContext, type ReactNode, useContext, useRef } from "react";
import { ScrollView } from "react-native";
import { useSyncStyles } from "./styles";

const ScrollToEndContext = createContext(() => {});

export function SyncScrollView({ children }: { readonly children: ReactNode }) {
  const styles = useSyncStyles();
  const ref = useRef<ScrollView>(null);
  return (
    <ScrollToEndContext value={() => ref.current?.scrollToEnd()}>
      <ScrollView
        ref={ref}
        keyboardShouldPersistTaps="handled"
        contentContainerStyle={styles.content}
      >
        {children}
      </ScrollView>
    </ScrollToEndContext>
  );
}

/** For what appears at the end of the page, where a small screen would hide it. */
export function useScrollToEnd(): () => void {
  return useContext(ScrollToEndContext);
}
