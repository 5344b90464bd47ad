/*
 * Gives a list of foundation entries its common frame: tabs, introduction, count and create button
 * above the rows, with fixed texts for the empty state and the footnote. Rows, form and the
 * handling of a new entry come from the caller, and `StructureList` does the scrolling and
 * covering.
 */
import type { ReactElement, ReactNode } from "react";
import { Text, View } from "react-native";
import { AppButton } from "@/ui/kit/controls/app-button";
import { StructureIntro } from "@/ui/structure/intro";
import { StructureList } from "@/ui/structure/list";
import { useStructureStyles } from "@/ui/structure/styles";

interface FoundationListProps<Entry> {
  /** The display name of this kind of entry. */
  readonly name: string;
  readonly description: string;
  /**
   * First in the head, so they scroll away with the entries and are inert with them under an open
   * form.
   */
  readonly tabs: ReactNode;
  readonly entries: readonly Entry[];
  readonly renderEntry: (entry: Entry, index: number) => ReactElement;
  /**
   * Disables only the create button; the caller must pass it on to its rows, actions and form.
   */
  readonly pending: boolean;
  readonly onCreate: () => void;
  /** Beside the button for a new entry. */
  readonly actions?: ReactNode;
  /**
   * Nothing here closes the form, so the caller must set this back to null.
   */
  readonly form: ReactElement | null;
}

export function FoundationList<Entry extends { readonly id: string }>({
  name,
  description,
  tabs,
  entries,
  renderEntry,
  pending,
  onCreate,
  actions,
  form,
}: FoundationListProps<Entry>) {
  const styles = useStructureStyles();
  return (
    <StructureList
      entries={entries}
      renderEntry={renderEntry}
      head={
        <>
          {tabs}
          <StructureIntro title={name} description={description} />
          <View style={styles.toolbar}>
            <Text style={styles.count}>{entries.length} 项</Text>
            <View style={styles.toolbarActions}>
              {actions}
              <AppButton
                compact
                icon="plus"
                label={`新建${name}`}
                disabled={pending}
                onPress={onCreate}
              />
            </View>
          </View>
        </>
      }
      emptyTitle={`还没有${name}`}
      emptyDescription="使用上方按钮创建第一项。"
      footnote="排序只调整目录顺序，不会改写已有 Markdown 内容。"
      form={form}
    />
  );
}
