/*
 * Shows the marketplace list, either the public one or the author's own, with its filters, pager,
 * detail panel and delete confirmation. The items, the loading flags and the list error come from
 * the app store; which panel is open and the filter being edited are local. The handlers await a
 * store action and go on only if it gave a truthy result, so a failure leaves the screen as it
 * was. Installing and editing are handed to the parent through callbacks.
 */
import { useLayoutEffect, useRef, useState } from "react";
import { Text, View } from "react-native";
import {
  contentRef,
  type MarketplaceContentDetail,
  type MarketplaceContentRef,
  type MarketplaceContentSummary,
  type MarketplaceListFilter,
} from "@/domain/community/marketplace/content";
import type { MarketplaceInstallPreview } from "@/domain/community/marketplace/install";
import { currentState, useAppStore } from "@/ui/app-store";
import { ownerLabel } from "@/ui/community/labels";
import { DeletePanel } from "@/ui/community/list/delete-panel";
import { Pager } from "@/ui/community/list/pager";
import { EmptyView, type ListState, LoadingView, ResultList } from "@/ui/community/list/results";
import { INITIAL_FILTER } from "@/ui/community/list/search";
import { contentKey } from "@/ui/community/marketplace/content-key";
import { ScrollPage } from "@/ui/community/page";
import { PanelFrame } from "@/ui/community/panel";
import { useMarketplaceStyles } from "@/ui/community/styles";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { MarketplaceContentCard } from "./card";
import { MarketplaceDetail } from "./detail";
import { MarketplaceFilters } from "./filters";

interface MarketplaceBrowseProps {
  /** The author's own publications instead of the public list. */
  readonly mine: boolean;
  readonly onInstall: (preview: MarketplaceInstallPreview) => void;
  readonly onEdit: (detail: MarketplaceContentDetail) => void;
}

interface OpenDetail {
  readonly detail: MarketplaceContentDetail;
  /**
   * Empty for an item opened as a member of another one; the author line is then left out.
   */
  readonly author: string;
}

const STATUS_WORDS = { idle: "技能广场内容", loading: "正在加载内容…", unit: "项内容" };

export function MarketplaceBrowse({ mine, onInstall, onEdit }: MarketplaceBrowseProps) {
  const styles = useMarketplaceStyles();
  const { showSuccess } = useAppToast();
  const actions = useAppStore((app) => app.marketplaceActions);
  // Covers the actions on single items. The list has a loading flag of its own, so a reload does
  // not block the cards.
  const pending = useAppStore((app) => app.marketplacePending);
  const { state, filter, setFilter, search, reload } = useListing(mine);
  // Holds one detail, not a stack: opening a member replaces the detail on screen, and closing
  // leads back to the list.
  const [open, setOpen] = useState<OpenDetail | null>(null);
  const [deleting, setDeleting] = useState<MarketplaceContentSummary | null>(null);
  const { page, loading } = state;

  const openDetail = async (ref: MarketplaceContentRef, author: string) => {
    const detail = await actions.detail(ref, mine);
    if (detail) setOpen({ detail, author });
  };
  // Serves both the cards and the open detail. Without a preview the detail stays open; with one
  // it is closed before the parent takes over.
  const download = async (ref: MarketplaceContentRef) => {
    const preview = await actions.preview(ref);
    if (!preview) return;
    setOpen(null);
    onInstall(preview);
  };
  const edit = async (ref: MarketplaceContentRef) => {
    // Always asks for the author's own version, whereas `openDetail` passes `mine` on. The card
    // offers editing only in the author's own list.
    const detail = await actions.detail(ref, true);
    if (detail) onEdit(detail);
  };
  const switchDisplay = async (item: MarketplaceContentSummary) => {
    if (!(await actions.setEnabled({ ...contentRef(item), enabled: !item.enabled }))) return;
    // `item` still holds the state from before the switch: if it was enabled, the call sent
    // `enabled: false` and the message says that display was stopped.
    showSuccess(item.enabled ? "已停用广场展示。" : "已启用，审核通过后展示。");
    reload();
  };
  const confirmDelete = async (ref: MarketplaceContentRef) => {
    // A failed deletion keeps the confirmation open, to try again or cancel.
    if (!(await actions.delete(ref))) return;
    setDeleting(null);
    showSuccess("发布内容已删除。");
    // Goes to the first page, which is valid even if the deleted item was the only one on the last
    // page.
    reload(1);
  };

  return (
    <>
      <ResultList
        state={state}
        words={STATUS_WORDS}
        keyOf={contentKey}
        onRefresh={() => reload()}
        header={
          <MarketplaceFilters
            filter={filter}
            mine={mine}
            pending={loading}
            onChange={setFilter}
            onSearch={search}
          />
        }
        renderItem={(item) => (
          <MarketplaceContentCard
            item={item}
            mine={mine}
            pending={pending}
            onDetail={() => void openDetail(item, ownerLabel(item))}
            onDownload={() => void download(item)}
            onLike={() => void actions.like({ ...contentRef(item), liked: !item.likedByMe })}
            onEdit={() => void edit(item)}
            onEnable={() => void switchDisplay(item)}
            onDelete={() => setDeleting(item)}
          />
        )}
        empty={<NoContent state={state} onRetry={() => reload(1)} />}
        footer={
          page && (
            <Pager
              page={page}
              text={`第 ${page.page} / ${Math.max(1, page.totalPages)} 页，共 ${page.total} 项`}
              loading={loading}
              onPage={reload}
            />
          )
        }
      />
      {open && (
        <PanelFrame title="内容详情" busy={pending} onClose={() => setOpen(null)}>
          <ScrollPage key={contentKey(open.detail)}>
            {open.author !== "" && <Text style={styles.muted}>{`作者：${open.author}`}</Text>}
            <MarketplaceDetail
              detail={open.detail}
              pending={pending}
              onMember={(member) => void openDetail(member, "")}
            />
          </ScrollPage>
          {!mine && (
            <View style={styles.pinnedActions}>
              <AppButton
                label="下载到本地"
                loading={pending}
                onPress={() => void download(open.detail)}
              />
            </View>
          )}
        </PanelFrame>
      )}
      {deleting && (
        <DeletePanel
          title="删除发布内容？"
          confirmLabel="确认删除发布"
          pending={pending}
          onConfirm={() => void confirmDelete(deleting)}
          onClose={() => setDeleting(null)}
        >
          <Text style={styles.text}>
            {`“${deleting.title}”将从广场隐藏。服务端保留期限以删除后的状态为准，本地技能仍保留。`}
          </Text>
        </DeletePanel>
      )}
    </>
  );
}

/** The store's list, the filter being edited, and the filter that was last applied. */
function useListing(mine: boolean) {
  const { list, cancelReads } = useAppStore((app) => app.marketplaceActions);
  const page = useAppStore((app) => app.marketplacePage);
  const loading = useAppStore((app) => app.marketplaceListPending);
  const error = useAppStore((app) => app.marketplaceListError);
  // Edits change only this state. The list follows when `search` copies it into `applied`, so a
  // half-typed query does not leak into a reload.
  const [filter, setFilter] = useState<MarketplaceListFilter>(INITIAL_FILTER);
  const applied = useRef(filter); // an action may end after another search

  // Both tabs share the store's page: before the first paint, or other authors' publications would
  // flash up as one's own.
  useLayoutEffect(() => {
    // Each visit and each change of `mine` starts from the initial filter.
    void list(INITIAL_FILTER, mine);
    // As the effect's cleanup this runs on unmount, and on a change of `mine` before the next
    // `list` call, so it cannot cancel the read that the new tab starts.
    return cancelReads;
  }, [list, cancelReads, mine]);

  return {
    state: { page, loading, error },
    filter,
    setFilter,
    search: () => {
      applied.current = filter;
      // A new filter may have fewer pages than the old one, so the search starts at page 1,
      // whatever page was on screen. The spread comes first, so that a page in the filter cannot
      // win.
      void list({ ...filter, page: 1 }, mine, { refresh: true });
    },
    /** The page on screen, unless another is named. */
    reload: (number = currentState().marketplacePage?.page ?? 1) =>
      void list({ ...applied.current, page: number }, mine, { refresh: true }),
  };
}

interface NoContentProps {
  readonly state: ListState<unknown>;
  readonly onRetry: () => void;
}

/**
 * Fills the list's place when it has no items. Loading comes first, then an error with its
 * message, then the plain words.
 */
function NoContent({ state: { page, loading, error }, onRetry }: NoContentProps) {
  if (loading) return <LoadingView text="正在加载技能广场…" />;
  // A page without items means that the search matched nothing; no page means that nothing has
  // been loaded. Only the second case gets the reload button, since the first is helped by other
  // filters.
  const words = page
    ? { title: "没有找到内容", text: "试试其他关键词或筛选条件。" }
    : { title: "暂未加载内容", text: "点击重试加载技能广场。" };
  return (
    <EmptyView {...(error ? { title: "内容加载失败", text: error.message } : words)}>
      {page === null && <AppButton label="重新加载" tone="secondary" onPress={onRetry} />}
    </EmptyView>
  );
}
