/*
 * Shows template entries as cards and turns every action on them into a new array for `onChange`.
 * It works for any entry with a key and a title: the caller supplies the remaining fields through
 * `create` and draws them through `renderFields`. The array passed in is never changed, and the
 * new one has to come back as `items` before the list shows it.
 */
import type { ReactNode } from "react";
import { FlatList, Text, View } from "react-native";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useCreationDefaultsStyles } from "./styles";
import { TemplateCard } from "./template-card";
import { type TemplateEntry, withNewEntry, withSwapped } from "./template-entries";

interface TemplateListProps<Entry extends TemplateEntry> {
  readonly label: string;
  readonly items: readonly Entry[];
  readonly onChange: (items: readonly Entry[]) => void;
  /**
   * Receives a key and a title that are still free and adds whatever else the entry type needs.
   */
  readonly create: (entry: TemplateEntry) => Entry;
  readonly disabled: boolean;
  readonly maxItems: number;
  /**
   * Without it the minimum is 0 and the list can be emptied.
   */
  readonly minItems?: number;
  /** Renders an entry's fields other than its title. */
  readonly renderFields?: (item: Entry, update: (item: Entry) => void) => ReactNode;
}

/** An editable list: rename, reorder, add and remove entries. */
export function TemplateList<Entry extends TemplateEntry>({
  label,
  items,
  onChange,
  create,
  disabled,
  maxItems,
  minItems = 0,
  renderFields,
}: TemplateListProps<Entry>) {
  const styles = useCreationDefaultsStyles();
  // Moving up is a swap seen from the entry before: at index 2 it swaps 1 and 2, just as moving
  // entry 1 down would. Removal filters by key, so keys must be unique or several entries would go
  // at once.
  return (
    <View>
      <Text role="heading" aria-level={2} style={styles.listTitle}>
        {`${label} · ${items.length} 项`}
      </Text>
      <FlatList
        data={items}
        keyExtractor={({ key }) => key}
        windowSize={5}
        renderItem={({ item, index }) => {
          // Copies the array and replaces this one entry. The others keep their identity, which
          // lets `isSameTemplate` skip them when it looks for unsaved changes.
          const update = (next: Entry) => onChange(items.with(index, next));
          return (
            <TemplateCard
              title={item.title}
              titleLabel={`${label}${index + 1}名称`}
              disabled={disabled}
              isFirst={index === 0}
              isLast={index === items.length - 1}
              canRemove={items.length > minItems}
              onRename={(title) => update({ ...item, title })}
              onMoveUp={() => onChange(withSwapped(items, index - 1))}
              onMoveDown={() => onChange(withSwapped(items, index))}
              onRemove={() => onChange(items.filter(({ key }) => key !== item.key))}
            >
              {renderFields?.(item, update)}
            </TemplateCard>
          );
        }}
      />
      <AppButton
        icon="plus"
        tone="secondary"
        label={`新增${label}`}
        disabled={items.length >= maxItems}
        busy={disabled}
        onPress={() => onChange(withNewEntry(items, label, create))}
      />
    </View>
  );
}
