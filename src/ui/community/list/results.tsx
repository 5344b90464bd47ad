/*
 * Draws one page of any kind of item under a header and a status line, and supplies the loading
 * and empty views for callers to put in it. It owns no data: the caller passes a `ListState`, and
 * `onRefresh` asks the caller for a new one. A page can stand next to a running load or an error,
 * and the status line tells which of these holds.
 */
import { type ReactElement, type ReactNode, useEffect, useRef } from "react";
import { ActivityIndicator, type FlatList, Text, View } from "react-native";
import type { AppError } from "@/domain/core/app-error";
import { dotted } from "@/ui/community/labels";
import { ListPage } from "@/ui/community/page";
import { useMarketplaceStyles } from "@/ui/community/styles";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useTheme } from "@/ui/theme/provider";

export interface ListState<Item> {
  /** Stays while the next one loads, and when that fails. */
  readonly page: {
    readonly items: readonly Item[];
    readonly page: number;
    readonly total: number;
  } | null;
  /**
   * With a page on screen this also drives the pull-to-refresh spinner. During a first load that
   * spinner stays off, and the `empty` element has to show the progress.
   */
  readonly loading: boolean;
  /**
   * The status line only hints at an error, and only beside a page. Its message has to come from
   * the `empty` element.
   */
  readonly error: AppError | null;
}

interface StatusWords {
  /** Without a page, and none on its way. */
  readonly idle: string;
  readonly loading: string;
  /** Follows the total. */
  readonly unit: string;
}

interface ResultListProps<Item> {
  readonly state: ListState<Item>;
  readonly words: StatusWords;
  readonly header: ReactNode;
  /**
   * Takes the place of the items both when there is no page yet and when a page has none, so the
   * caller must tell the two apart.
   */
  readonly empty: ReactElement;
  readonly footer: ReactElement | null;
  readonly keyOf: (item: Item) => string;
  readonly renderItem: (item: Item) => ReactElement;
  readonly onRefresh: () => void;
}

/** One page of publications, under a status line. */
export function ResultList<Item>(props: ResultListProps<Item>) {
  const { state, words, renderItem, onRefresh } = props;
  const styles = useMarketplaceStyles();
  const list = useRef<FlatList<Item>>(null);
  // The effect depends on the number, not on the page object: a refresh of the same page keeps the
  // scroll position.
  const pageNumber = state.page?.page;
  // The buttons that turn the page are at its end.
  useEffect(() => {
    if (pageNumber !== undefined) list.current?.scrollToOffset({ offset: 0, animated: false });
  }, [pageNumber]);
  return (
    <ListPage
      ref={list}
      data={state.page?.items}
      keyExtractor={props.keyOf}
      renderItem={({ item }) => renderItem(item)}
      initialNumToRender={6}
      maxToRenderPerBatch={6}
      refreshing={state.loading && state.page !== null}
      onRefresh={onRefresh}
      ListEmptyComponent={props.empty}
      ListFooterComponent={props.footer}
      ListHeaderComponent={
        <View>
          {props.header}
          <View style={styles.resultsHeader}>
            <Text aria-live="polite" style={[styles.muted, styles.flex]}>
              {statusText(state, words)}
            </Text>
            <AppButton
              label="刷新"
              tone="ghost"
              icon="sync"
              disabled={state.loading}
              onPress={onRefresh}
            />
          </View>
        </View>
      }
    />
  );
}

/**
 * A total of 12 with the unit “项内容” gives “共 12 项内容”; if the last load failed, “ · 显示上次加载结果”
 * follows.
 */
function statusText({ page, loading, error }: ListState<unknown>, words: StatusWords): string {
  // An error without a page shows the idle words here.
  if (page === null) return loading ? words.loading : words.idle;
  if (loading) return "正在更新列表…";
  return dotted(`共 ${page.total} ${words.unit}`, error !== null && "显示上次加载结果");
}

/**
 * The text is announced as a live region, so the spinner beside it is hidden from screen readers.
 */
export function LoadingView({ text }: { readonly text: string }) {
  const styles = useMarketplaceStyles();
  const { colors } = useTheme();
  return (
    <View aria-live="polite" style={styles.empty}>
      <ActivityIndicator aria-hidden color={colors.muted} />
      <Text style={styles.emptyText}>{text}</Text>
    </View>
  );
}

interface EmptyViewProps {
  readonly title: string;
  readonly text: string;
  readonly children?: ReactNode;
}

export function EmptyView({ title, text, children }: EmptyViewProps) {
  const styles = useMarketplaceStyles();
  return (
    <View aria-live="polite" style={styles.empty}>
      <Text style={styles.title}>{title}</Text>
      <Text style={styles.emptyText}>{text}</Text>
      {children}
    </View>
  );
}
