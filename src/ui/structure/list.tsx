import type { ReactElement } from "react";
import { FlatList, StyleSheet, Text, View } from "react-native";
import { InertView } from "@/ui/kit/modals/inert-view";
import { spacing } from "@/ui/theme/design-tokens";
import { useStructureStyles } from "./styles";
import { useKeptFocus } from "./use-kept-focus";

interface StructureListProps<Entry> {
  readonly entries: readonly Entry[];
  /** Draws an entry; its place tells whether it is the first or the last. */
  readonly renderEntry: (entry: Entry, place: number) => ReactElement;
  /** Scrolls with the entries, above them. */
  readonly head: ReactElement;
  /** Shown when there is no entry; without a title the head says enough. */
  readonly emptyTitle?: string;
  readonly emptyDescription?: string;
  readonly footnote: string;
  /** Lies over everything while an entry is made or edited. */
  readonly form: ReactElement | null;
}

/**
 * Draws only the entries near the view: there can be thousands, each with buttons of its own. Below
 * an open form the list stays where the author left it.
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
          windowSize={5} // in screens; each change draws all these rows twice, as busy and as done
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
  entry: { paddingBottom: spacing.sm }, // the list measures it with its entry, unlike a gap
  empty: { marginBottom: spacing.sm },
  foot: { marginTop: spacing.sm },
});
