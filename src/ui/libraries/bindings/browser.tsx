/*
 * Draws the two domain tabs, the category chips, the search field and the library rows for a
 * work's bindings. Tab, category per domain, search text and the ticked-only switch live in local
 * state, while the ticks belong to the parent and arrive as `selectedBindings`. Each render turns
 * that state into one filter, which `filterLibraries` applies to the groups for the rows and
 * again, without the search, for the chip counts. A press on a row goes up through `onToggle`, and
 * the changed bindings come back as props.
 */
import { type ReactNode, useState } from "react";
import { Pressable, ScrollView, StyleSheet, Text, View } from "react-native";
import { type CatalogDomain, MATERIAL_KINDS, SKILL_KINDS } from "@/domain/catalog/kinds";
import type { AgentResourceLibraryBinding } from "@/domain/catalog/resource-bindings";
import { AppButton } from "@/ui/kit/controls/app-button";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { useStructureStyles } from "@/ui/structure/styles";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { categoryLabel, filterLibraries, type LibraryCategory, noLibrariesText } from "./filter";
import { ResourceLibraryRow } from "./row";
import { type AgentResourceLibraryGroup, resourceLibraryKey } from "./rules";

interface AgentResourceLibraryBrowserProps {
  /**
   * Rows of both domains and all categories; the narrowing happens here on each render.
   */
  readonly groups: readonly AgentResourceLibraryGroup[];
  readonly selectedBindings: readonly AgentResourceLibraryBinding[];
  /**
   * Disables the rows alone: tabs, chips and search keep working during a save.
   */
  readonly locked: boolean;
  /**
   * Receives the binding of the pressed row, for ticking and unticking alike; the parent works out
   * which it is.
   */
  readonly onToggle: (binding: AgentResourceLibraryBinding) => void;
  /** Shown below the rows. */
  readonly children: ReactNode;
}

/**
 * `kinds` decides which chips a domain has, and in what order.
 */
const DOMAINS = {
  material: {
    title: "素材库",
    kinds: MATERIAL_KINDS,
    hint: "绑定后，各写作阶段均可读取库内全部素材，仅对本书生效。",
  },
  skill: {
    title: "技能库",
    kinds: SKILL_KINDS,
    hint: "按用途选择，每类可绑定多个库，仅对本书生效。",
  },
} as const;

/**
 * Seeds one remembered category per domain, so going to the skills and back finds the material
 * category as it was left.
 */
const FIRST_CATEGORIES: Readonly<Record<CatalogDomain, LibraryCategory>> = {
  material: "character",
  skill: "general",
};

/** The libraries to tick, by domain and category or by a search. */
export function AgentResourceLibraryBrowser({
  groups,
  selectedBindings,
  locked,
  onToggle,
  children,
}: AgentResourceLibraryBrowserProps) {
  const styles = useStyles();
  const shared = useStructureStyles();
  const [domain, setDomain] = useState<CatalogDomain>("material");
  const [categories, setCategories] = useState(FIRST_CATEGORIES);
  const [search, setSearch] = useState("");
  // Survives a change of tab or category, unlike the search text. While it is on, a row that gets
  // unticked leaves the list at once.
  const [onlyTicked, setOnlyTicked] = useState(false);

  const category = categories[domain];
  // `filterLibraries` expects this form, as it compares with lower-cased text: "  Rain " becomes
  // "rain". Blanks alone become "", which counts as no search.
  const query = search.trim().toLocaleLowerCase();
  const filter = { domain, category, query, onlyTicked };
  // Built with the same key function as the row lookups, so a material library stays ticked even
  // if its binding and its row name different kinds.
  const tickedKeys = new Set(selectedBindings.map(resourceLibraryKey));
  const visible = filterLibraries(groups, tickedKeys, filter);
  // Chip counts leave out the search and the ticked-only switch. With five libraries in a
  // category, two of them ticked, the chip reads 2/5 whatever the list below currently shows.
  const countOf = (kind: LibraryCategory, ticked: boolean) =>
    filterLibraries(groups, tickedKeys, { domain, category: kind, query: "", onlyTicked: ticked })
      .length;

  return (
    <>
      <View role="tablist" style={styles.tabs}>
        {(["material", "skill"] as const).map((tab) => (
          <Pressable
            key={tab}
            role="tab"
            aria-label={DOMAINS[tab].title}
            aria-selected={tab === domain}
            onPress={() => {
              // A search left over from the other tab would override the category there, so both
              // change together.
              setDomain(tab);
              setSearch("");
            }}
            style={[styles.tab, tab === domain && styles.chosen]}
          >
            <Text style={[styles.tabTitle, tab === domain && styles.chosenLabel]}>
              {DOMAINS[tab].title}
            </Text>
            <Text style={styles.tabCount}>
              {`已选 ${selectedBindings.filter((binding) => binding.domain === tab).length}`}
            </Text>
          </Pressable>
        ))}
      </View>
      <ScrollView keyboardShouldPersistTaps="handled" contentContainerStyle={styles.content}>
        <Text style={shared.introDescription}>{DOMAINS[domain].hint}</Text>
        <View role="tablist" style={styles.chips}>
          {DOMAINS[domain].kinds.map((kind) => (
            <CategoryChip
              key={kind}
              label={categoryLabel(domain, kind)}
              ticked={countOf(kind, true)}
              total={countOf(kind, false)}
              selected={query === "" && kind === category}
              onPress={() => {
                // The spread keeps the other domain's choice.
                setCategories({ ...categories, [domain]: kind });
                // A query makes the filter ignore the category, so without this the press would
                // leave the search results standing.
                setSearch("");
              }}
            />
          ))}
        </View>
        <FormTextInput
          aria-label={`搜索${DOMAINS[domain].title}`}
          placeholder="搜索此类全部库的名称或简介"
          autoCapitalize="none"
          autoCorrect={false}
          returnKeyType="search"
          value={search}
          onChangeText={setSearch}
        />
        <View style={shared.toolbar}>
          <Text aria-live="polite" style={shared.introDescription}>
            {`${query === "" ? categoryLabel(domain, category) : "搜索结果"} · ${visible.length} 个库`}
          </Text>
          <AppButton
            compact
            tone="secondary"
            label={onlyTicked ? "显示全部" : "只看已选"}
            onPress={() => setOnlyTicked(!onlyTicked)}
          />
        </View>
        {visible.length === 0 && (
          <View style={shared.emptyState}>
            <Text style={shared.introDescription}>{noLibrariesText(filter)}</Text>
          </View>
        )}
        {visible.map((group) => (
          <ResourceLibraryRow
            key={resourceLibraryKey(group.binding)}
            group={group}
            checked={tickedKeys.has(resourceLibraryKey(group.binding))}
            locked={locked}
            onToggle={onToggle}
          />
        ))}
        {children}
      </ScrollView>
    </>
  );
}

/**
 * The counts are worked out by the browser; the chip just displays them.
 */
interface CategoryChipProps {
  readonly label: string;
  readonly ticked: number;
  readonly total: number;
  /**
   * False for every chip during a search, since the results then span the domain's categories.
   */
  readonly selected: boolean;
  readonly onPress: () => void;
}

/**
 * Puts both counts into the label, such as "2/5" after the category name, and spells them out for
 * screen readers. `hitSlop` widens the touch area by 5 above and below without changing the
 * layout.
 */
function CategoryChip({ label, ticked, total, selected, onPress }: CategoryChipProps) {
  const styles = useStyles();
  return (
    <Pressable
      role="tab"
      aria-label={`${label}，已选 ${ticked}，共 ${total} 个库`}
      aria-selected={selected}
      hitSlop={{ top: 5, bottom: 5 }}
      onPress={onPress}
      style={[styles.chip, selected && styles.chosen]}
    >
      <Text style={[styles.chipLabel, selected && styles.chosenLabel]}>
        {`${label} ${ticked}/${total}`}
      </Text>
    </Pressable>
  );
}

/**
 * `chosen` and `chosenLabel` serve tabs and chips alike. They set nothing but colours and come
 * last in the style arrays, so they override the muted look and leave each shape alone.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    tabs: {
      flexDirection: "row",
      gap: spacing.xxs,
      paddingHorizontal: spacing.lg,
      paddingTop: spacing.sm,
    },
    tab: {
      flex: 1,
      minHeight: control.inputHeight,
      alignItems: "center",
      justifyContent: "center",
      borderRadius: radii.sm,
    },
    tabTitle: { ...typography.treePrimary, color: colors.muted },
    tabCount: { ...typography.micro, fontWeight: "400", color: colors.muted },
    content: { gap: spacing.md, padding: spacing.lg, paddingTop: spacing.md },
    chips: { flexDirection: "row", flexWrap: "wrap", gap: spacing.sm },
    chip: {
      minHeight: control.compactHeight,
      justifyContent: "center",
      paddingHorizontal: spacing.md,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radii.round,
    },
    chipLabel: { ...typography.caption, color: colors.muted },
    chosen: { backgroundColor: colors.surfaceSelected },
    chosenLabel: { color: colors.ink },
  }),
);
