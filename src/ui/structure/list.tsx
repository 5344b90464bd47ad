import type { ReactElement } from "react";
import { FlatList, StyleSheet, Text, View } from "react-native";
import { InertView } from "@/ui/kit/modals/inert-view";
import { spacing } from "@/ui/theme/design-tokens";
import { useStructureStyles } from "./styles";
import { useKeptFocus } from "./use-kept-focus";

interface StructureListProps<Entry> {
  readonly entries: readonly Entry[];
  /** Renders one entry. */
  readonly renderEntry: (entry: Entry, index: number) => ReactElement;
  /** Scrolls with the entries, above them. */
  readonly head: ReactElement;
  /** The empty state; none is shown without a title. */
  readonly emptyTitle?: string;
  readonly emptyDescription?: string;
  readonly footnote: string;
  /** Covers the list while an entry is created or edited. */
  readonly form: ReactElement | null;
}

/**
 * A virtualized list, as there can be thousands of entries with several buttons each. It stays
 * mounted under an open form, which keeps its scroll position.
 */
export function StructureList<Entry extends { readonly id: string }>({
  entries,
  renderEntry,
  head,
  emptyTitle,
  emptyDescription,
  footnote,
  form,
}: StructureListProps<Entry>) {
  const styles = useStructureStyles();
  const isCovered = form !== null;
  const keepFocus = useKeptFocus(isCovered);
  return (
    <View style={layout.frame}>
      <InertView inert={isCovered} style={layout.frame}>
        <FlatList
          onFocus={keepFocus}
          data={entries}
          keyExtractor={({ id }) => id}
          renderItem={({ item, index }) => (
            <View style={layout.entry}>{renderEntry(item, index)}</View>
          )}
          ListHeaderComponent={head}
          ListHeaderComponentStyle={layout.head}
          ListEmptyComponent={
            emptyTitle === undefined ? null : (
              <View style={[styles.emptyState, layout.empty]}>
                <Text style={styles.emptyTitle}>{emptyTitle}</Text>
                <Text style={styles.emptyDescription}>{emptyDescription}</Text>
              </View>
            )
          }
          ListFooterComponent={<Text style={styles.footnote}>{footnote}</Text>}
          ListFooterComponentStyle={layout.foot}
          windowSize={5} // in screens; every change renders these rows twice, busy and done
          keyboardShouldPersistTaps="handled"
          style={styles.content}
          contentContainerStyle={layout.content}
        />
      </InertView>
      {form && <View style={styles.cover}>{form}</View>}
    </View>
  );
}

const layout = StyleSheet.create({
  frame: { flex: 1, minHeight: 0 },
  content: { padding: spacing.lg },
  head: { gap: spacing.lg, marginBottom: spacing.lg },
  entry: { paddingBottom: spacing.sm }, // padding, since the list doesn't measure gaps
  empty: { marginBottom: spacing.sm },
  foot: { marginTop: spacing.sm },
});
