/*
 * Provides the search field with its collapsible filter panel, and the select used for one filter.
 * The query and the filters belong to the caller: edits go out through callbacks and come back as
 * props, and only whether the panel is expanded is kept here. The field's submit key, the search
 * button and the apply button all end in the same `search`.
 */
import { type ReactNode, useState } from "react";
import { Text, useWindowDimensions, View } from "react-native";
import { dotted, isLabelKey, type Labels, labelOptions } from "@/ui/community/labels";
import { useMarketplaceStyles } from "@/ui/community/styles";
import { AppButton } from "@/ui/kit/controls/app-button";
import { FormSelect } from "@/ui/kit/forms/select";
import { FormTextInput } from "@/ui/kit/forms/text-input";

/** What a list shows before anything is chosen. */
export const INITIAL_FILTER = { sort: "latest" } as const;

interface SearchPanelProps {
  readonly fieldLabel: string;
  readonly buttonLabel: string;
  readonly placeholder: string;
  readonly caption: string;
  /**
   * Undefined is shown as an empty field, which keeps the input controlled.
   */
  readonly query: string | undefined;
  /** How many of the selects are set. */
  readonly conditionCount: number;
  /** The list is loading. */
  readonly pending: boolean;
  readonly onQuery: (query: string) => void;
  /**
   * Only reports the press: the panel stays expanded and no search is started from here.
   */
  readonly onReset: () => void;
  readonly onSearch: () => void;
  /** The `FilterSelect`s. */
  readonly children: ReactNode;
}

/** A search field over a collapsible panel of filters. Nothing is loaded before `onSearch`. */
export function SearchPanel(props: SearchPanelProps) {
  const { pending, conditionCount } = props;
  const styles = useMarketplaceStyles();
  const [expanded, setExpanded] = useState(false);
  const search = () => {
    // The buttons are blocked while loading, but the keyboard's submit key still fires and must be
    // stopped here.
    if (pending) return;
    props.onSearch();
    // Folds the filters away so that the results get the room. The count on the filter button
    // still tells that some are set.
    setExpanded(false);
  };
  return (
    <View style={styles.field}>
      <View style={styles.searchRow}>
        <FormTextInput
          aria-label={props.fieldLabel}
          placeholder={props.placeholder}
          maxLength={256}
          returnKeyType="search"
          frameStyle={styles.flex}
          value={props.query ?? ""}
          onChangeText={props.onQuery}
          onSubmitEditing={search}
        />
        <AppButton
          label="搜索"
          accessibilityLabel={props.buttonLabel}
          loading={pending}
          loadingPlacement="leading"
          style={styles.searchButton}
          onPress={search}
        />
      </View>
      <View style={styles.line}>
        <Text style={[styles.muted, styles.flex]}>{props.caption}</Text>
        <AppButton
          label={dotted("筛选", conditionCount > 0 && String(conditionCount))}
          tone="ghost"
          icon={expanded ? "chevron-up" : "chevron-down"}
          expanded={expanded}
          style={styles.filterButton}
          onPress={() => setExpanded(!expanded)}
        />
      </View>
      {expanded && (
        <View style={styles.filterPanel}>
          <View style={styles.filterGrid}>{props.children}</View>
          <View style={styles.row}>
            <AppButton
              label="重置条件"
              tone="ghost"
              disabled={pending}
              style={styles.fill}
              onPress={props.onReset}
            />
            <AppButton
              label="应用筛选"
              tone="secondary"
              disabled={pending}
              style={styles.fill}
              onPress={search}
            />
          </View>
        </View>
      )}
    </View>
  );
}

interface FilterSelectProps<Key extends string> {
  readonly title: string;
  /** The first option, which removes the condition. */
  readonly anyLabel?: string;
  /**
   * The keys become the options, in their order, and decide the type of `value` and `onChange`.
   */
  readonly labels: Labels<Key>;
  /**
   * `NoInfer` keeps this prop from widening `Key`: a value that is not in `labels` is a type error
   * instead of a new member of the union.
   */
  readonly value: NoInfer<Key> | undefined;
  /**
   * Gets undefined when the chosen option is not a key of `labels`, which is the case for the
   * `anyLabel` option.
   */
  readonly onChange: (value: Key | undefined) => void;
}

export function FilterSelect<Key extends string>({
  title,
  anyLabel,
  labels,
  value,
  onChange,
}: FilterSelectProps<Key>) {
  const styles = useMarketplaceStyles();
  const { width, fontScale } = useWindowDimensions();
  // Narrow screens and large text both give the select the full-width style. A width of 360 with a
  // font scale of 1 keeps the normal one; a width of 340, or a scale of 1.5 at 360, switches.
  const isNarrow = width < 350 || fontScale > 1.3;
  // The empty value stands for “no condition”. It matches the `value ?? ""` below, so an unset
  // filter shows this option as chosen. Without `anyLabel` there is no such option, and the user
  // cannot clear the filter here.
  const first = anyLabel === undefined ? [] : [{ value: "", label: anyLabel }];
  return (
    <View style={[styles.filter, isNarrow && styles.filterFull]}>
      <Text style={styles.small}>{title}</Text>
      <FormSelect
        title={title}
        accessibilityLabel={title}
        options={[...first, ...labelOptions(labels)]}
        value={value ?? ""}
        onChange={(chosen) => onChange(isLabelKey(labels, chosen) ? chosen : undefined)}
      />
    </View>
  );
}
