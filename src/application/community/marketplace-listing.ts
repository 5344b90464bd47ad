/*
 * Fetches one page of marketplace content for a filter and shows it in the store, or answers from
 * a small cache while an entry is young enough. `list` first drops the request for any other key,
 * then either shows the cached entry or starts a request whose outcome `settle` writes to both
 * cache and store. The returned functions share `cache`, `current` and `lastKey`. The abort signal
 * of a request decides whether its outcome may still touch any of them.
 */
import type { StoreAccess } from "@/application/state";
import { DEFAULT_PAGE_SIZE } from "@/domain/community/fields";
import {
  type MarketplaceContentPage,
  type MarketplaceListFilter,
  MarketplaceListFilterSchema,
} from "@/domain/community/marketplace/content";
import { type AppError, QuillmereError, toAppError } from "@/domain/core/app-error";
import { LruCache } from "@/domain/core/lru-cache";
import { safeParse } from "@/domain/core/schema";
import type { HttpMarketplaceGateway } from "@/services/community/marketplace/gateway";

const CACHED_PAGES = 6;
const PAGE_FRESH_MS = 60_000;
/**
 * Failures are cached too, for a shorter time: asking again within 15 seconds shows the same error
 * without another request.
 */
const FAILURE_FRESH_MS = 15_000;

interface ListingOptions {
  readonly store: StoreAccess;
  readonly remote: Pick<HttpMarketplaceGateway, "list">;
  report(failure: unknown): void;
  now(): number;
}

interface CachedPage {
  readonly page: MarketplaceContentPage | null;
  readonly error: AppError | null;
  readonly updatedAt: number;
}

/**
 * The page on screen, and a cache of the last few. Every change of account calls `reset`, which
 * aborts the request: so a request counts exactly while it is not aborted.
 */
export function createMarketplaceListing({ store, remote, report, now }: ListingOptions) {
  let cache = new LruCache<CachedPage>(CACHED_PAGES);
  let current: { key: string; controller: AbortController; done: Promise<void> } | null = null;
  let lastKey: string | null = null;

  async function list(
    input: MarketplaceListFilter,
    mine = false,
    options?: { readonly refresh?: boolean | undefined },
  ): Promise<void> {
    const filter = safeParse(MarketplaceListFilterSchema, input);
    if (!filter.success) {
      return report(new QuillmereError("configuration", "技能广场筛选条件无效，请重置后重试。"));
    }
    const key = listKey(filter.output, mine);
    // The same key is already being fetched, so the caller waits for that request, even when it
    // asked for a refresh.
    if (current?.key === key) return current.done;
    cancel();
    const cached = cache.peek(key);
    // A stale entry still supplies the page to show while the request runs. Without one, the page
    // in the store is kept only if it belongs to this key, as after `expire`.
    const shown = cached?.page ?? (lastKey === key ? store.get().marketplacePage : null);
    lastKey = key;
    if (cached && !options?.refresh && isFresh(cached, now())) {
      return store.set({ marketplacePage: cached.page, marketplaceListError: cached.error });
    }
    const controller = new AbortController();
    const { signal } = controller;
    const settle = (page: MarketplaceContentPage | null, error: AppError | null) => {
      // By now `current` may be a newer request, which an aborted one must not clear.
      if (signal.aborted) return;
      current = null;
      cache.put(key, { page, error, updatedAt: now() });
      store.set({
        marketplacePage: page,
        marketplaceListError: error,
        marketplaceListPending: false,
      });
    };
    const done = remote.list(filter.output, mine, signal).then(
      (page) => settle(page, null),
      (failure) => {
        if (!signal.aborted) report(failure);
        // The page that was showing stays beside the error, so a failed refresh does not empty the
        // screen.
        settle(shown, toAppError(failure));
      },
    );
    // Promise handlers run only after this synchronous code, so `settle` can't clear `current`
    // before it is set here.
    current = { key, controller, done };
    store.set({
      marketplacePage: shown,
      marketplaceListError: null,
      marketplaceListPending: true,
      marketplaceError: null,
      lastError: null,
    });
    return done;
  }

  function cancel(): void {
    current?.controller.abort();
    current = null;
    store.set({ marketplaceListPending: false });
  }

  /** The next `list` asks the service. Keeps the page on screen, and a request that is under way. */
  function expire(): void {
    cache = new LruCache(CACHED_PAGES);
  }

  function invalidate(): void {
    expire();
    cancel();
  }

  function reset(): void {
    lastKey = null;
    invalidate();
    store.set({ marketplacePage: null, marketplaceListError: null });
  }

  return { list, cancel, expire, invalidate, reset };
}

/**
 * Fills in defaults, so a filter without `page` and one with page 1 share a key. Undefined entries
 * become null in the JSON array, which keeps every position fixed.
 */
function listKey(filter: MarketplaceListFilter, mine: boolean): string {
  const { query = "", contentType, kind, libraryType, status, sort = "latest" } = filter;
  const { page = 1, pageSize = DEFAULT_PAGE_SIZE } = filter;
  return JSON.stringify([
    mine,
    query,
    contentType,
    kind,
    libraryType,
    status,
    sort,
    page,
    pageSize,
  ]);
}

function isFresh({ error, updatedAt }: CachedPage, now: number): boolean {
  // The limit itself is stale: a page stored at 0 is fresh at 59,999 but not at 60,000.
  return now - updatedAt < (error ? FAILURE_FRESH_MS : PAGE_FRESH_MS);
}
