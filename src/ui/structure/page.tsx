import type { ReactNode } from "react";
import { ScrollView, StyleSheet } from "react-native";
import { useStructureStyles } from "./styles";

/** Fills the dialog's remaining height, and scrolls when its content is taller. */
export function StructurePage({ children }: { readonly children: ReactNode }) {
  const styles = useStructureStyles();
  return (
    <ScrollView
      keyboardShouldPersistTaps="handled"
      contentContainerStyle={[styles.contentContainer, layout.column]}
    >
      {children}
    </ScrollView>
  );
}

const layout = StyleSheet.create({ column: { flexGrow: 1 } });
