/*
 * Lists feedback entries one page at a time. The first page is read on mount, and the refresh
 * button and the pager go through the same `read`. A page is replaced only by a successful answer,
 * so the old one stays visible while the next is loading and after a failure.
 */
import { useEffect, useEffectEvent, useState } from "react";
import { Text, View } from "react-native";
import type { FeedbackPage } from "@/domain/community/feedback";
import { useAppStore } from "@/ui/app-store";
import { Pager } from "@/ui/community/list/pager";
import { AppButton } from "@/ui/kit/controls/app-button";
import { FeedbackHistoryItem } from "./history-item";
import { useFeedbackStyles } from "./styles";
import { useFeedbackCall } from "./use-call";

export function FeedbackHistory({ onPageTurned }: { readonly onPageTurned: () => void }) {
  const styles = useFeedbackStyles();
  const list = useAppStore((app) => app.feedbackActions.list);
  const { busy, call } = useFeedbackCall();
  const [page, setPage] = useState<FeedbackPage | null>(null);

  const read = async (number: number) => {
    const next = await call((signal) => list(number, signal));
    if (!next) return;
    setPage(next);
    // `page` is the one from the render that started the read. Refreshing page 2 gives page 2
    // again and leaves the scroll position alone; going from 2 to 3 reports a turn, and so does
    // the very first page.
    if (next.page !== page?.page) onPageTurned();
  };
  // `read` is a new function in each render; as an effect event it can be called from an effect
  // that runs only on mount.
  const readFirstPage = useEffectEvent(() => void read(1));
  useEffect(() => readFirstPage(), []);

  return (
    <View style={styles.column}>
      <AppButton
        label="刷新反馈"
        tone="secondary"
        loading={busy}
        onPress={() => void read(page?.page ?? 1)}
      />
      {page === null && <Text style={styles.muted}>读取反馈后在此显示。</Text>}
      {page?.items.length === 0 && <Text style={styles.muted}>还没有提交过反馈。</Text>}
      {page?.items.map((item) => (
        <FeedbackHistoryItem key={item.id} item={item} />
      ))}
      {page && page.totalPages > 1 && (
        <Pager
          page={page}
          text={`${page.page} / ${page.totalPages}`}
          loading={busy}
          onPage={(number) => void read(number)}
        />
      )}
    </View>
  );
}
