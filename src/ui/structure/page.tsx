import type { ReactNode } from "react";
import { ScrollView, StyleSheet } from "react-native";
import { useStructureStyles } from "./styles";

/** A column as high as the dialog leaves it; it scrolls when its content needs more. */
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
