import { isBlocked, isSyncPending } from "@/application/busy-flags";
import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import type { SyncWriteGate } from "@/application/sync/write-gate";
import {
  hasExpired,
  type MarketplaceBindEmailInput,
  type MarketplaceEmailCodeInput,
  type MarketplaceEmailCodeResult,
  type MarketplaceLoginInput,
  type MarketplaceRegisterInput,
  type MarketplaceSession,
} from "@/domain/community/account";
import {
  contentRef,
  type MarketplaceContentDetail,
  type MarketplaceContentRef,
  type MarketplaceLikeInput,
  type MarketplaceListFilter,
  type MarketplaceSetEnabledInput,
} from "@/domain/community/marketplace/content";
import type {
  MarketplaceInstallPreview,
  MarketplaceInstallRequest,
  MarketplaceInstallResult,
} from "@/domain/community/marketplace/install";
import type {
  MarketplacePublishInput,
  MarketplacePublishSource,
} from "@/domain/community/marketplace/publish-draft";
import { type AppError, QuillmereError, toAppError } from "@/domain/core/app-error";
import { createMarketplaceListing } from "./marketplace-listing";
import { SIGNED_OUT_STATE } from "./state";

/**
 * One action runs at a time, besides `list` and `logout`. Null and false mean that it was refused,
 * came too late for its account, or failed; only a failure is then in `marketplaceError`.
 */
export interface MarketplaceActions {
  /**
   * Asks who is signed in, unless that is known. `quiet` is for a screen that asks in passing: it
   * leaves `lastError` alone, so that no toast tells of a request that the author did not make.
   */
  restore(options?: { readonly quiet: boolean }): Promise<void>;
  login(input: MarketplaceLoginInput): Promise<boolean>;
  register(input: MarketplaceRegisterInput): Promise<boolean>;
  sendEmailCode(input: MarketplaceEmailCodeInput): Promise<MarketplaceEmailCodeResult | null>;
  bindEmail(input: MarketplaceBindEmailInput): Promise<boolean>;
  /** Signs out at once, and aborts the running action. */
  logout(): Promise<void>;
  /** Shows a page as `marketplacePage`. */
  list(
    filter: MarketplaceListFilter,
    mine?: boolean,
    options?: { readonly refresh?: boolean | undefined },
  ): Promise<void>;
  detail(ref: MarketplaceContentRef, mine?: boolean): Promise<MarketplaceContentDetail | null>;
  preview(ref: MarketplaceContentRef): Promise<MarketplaceInstallPreview | null>;
  install(request: MarketplaceInstallRequest): Promise<MarketplaceInstallResult | null>;
  /** Reads local skills into a draft. */
  source(selection: MarketplacePublishSource): Promise<MarketplacePublishInput | null>;
  /** With an id, as a new version of that publication. */
  publish(draft: MarketplacePublishInput, id?: string): Promise<boolean>;
  like(input: MarketplaceLikeInput): Promise<boolean>;
  setEnabled(input: MarketplaceSetEnabledInput): Promise<boolean>;
  delete(ref: MarketplaceContentRef): Promise<boolean>;
  cancelReads(): void;
}

interface MarketplaceOptions {
  readonly store: StoreAccess;
  readonly service: Pick<QuillmereService, "marketplace">;
  /** Not the one of sync, whose open batch an install must not join. */
  readonly writeGate: Pick<SyncWriteGate, "run">;
  /** Saves what was typed in a library, and reads the catalog again. */
  refreshLibraries(): Promise<void>;
  now(): string;
}

type Work<T> = (signal: AbortSignal) => Promise<T>;

export function createMarketplaceActions(options: MarketplaceOptions): MarketplaceActions {
  const { store, writeGate } = options;
  const { marketplace } = options.service;
  const { remote } = marketplace;
  const now = () => Date.parse(options.now());
  const listing = createMarketplaceListing({ store, remote, report, now });
  /** Rises with every change of account. What began under an older one is dropped. */
  let epoch = 0;
  /** Whoever set `marketplacePending`, and alone may clear it. */
  let running: AbortController | null = null;

  async function run<T>(work: Work<T>, { quiet } = { quiet: false }): Promise<T | null> {
    if (store.get().marketplacePending) return null;
    const startEpoch = epoch;
    const controller = new AbortController();
    running = controller;
    store.set({ marketplacePending: true, marketplaceError: null });
    if (!quiet) store.set({ lastError: null });
    try {
      const result = await work(controller.signal);
      return startEpoch === epoch ? result : null;
    } catch (failure) {
      if (startEpoch === epoch) (quiet ? record : report)(failure);
      return null;
    } finally {
      release(controller);
    }
  }

  function release(controller: AbortController): void {
    if (running !== controller) return;
    running = null;
    store.set({ marketplacePending: false });
  }

  function report(failure: unknown): void {
    store.set({ lastError: record(failure) });
  }

  function record(failure: unknown): AppError {
    const error = toAppError(failure);
    if (error.status === 401) {
      changeAccount();
      store.set(SIGNED_OUT_STATE);
    }
    store.set({ marketplaceError: error });
    return error;
  }

  function changeAccount(): void {
    epoch += 1;
    listing.reset();
  }

  async function authenticate(signIn: Work<MarketplaceSession>): Promise<boolean> {
    const session = await run(signIn);
    if (!session) return false;
    changeAccount();
    store.set({ marketplaceSession: session, marketplaceSignOutFailed: false });
    return session.authenticated;
  }

  async function logout(): Promise<void> {
    changeAccount();
    running?.abort();
    const controller = new AbortController();
    running = controller;
    store.set({ ...SIGNED_OUT_STATE, marketplacePending: true });
    try {
      await remote.logout();
      if (running === controller) store.set({ marketplaceSignOutFailed: false });
    } catch (failure) {
      if (running !== controller) return;
      store.set({ marketplaceSignOutFailed: true });
      report(failure);
    } finally {
      release(controller);
    }
  }

  /** Runs work on the local libraries: after all typing is saved, and before a reload. */
  function runLocally<T>(work: Work<T>): Promise<T | null> {
    return run(async (signal) => {
      if (isBlocked(store.get(), "read") || isSyncPending(store.get())) {
        throw new QuillmereError("storage", "请等待工作区保存或同步完成后再操作。");
      }
      let value: T | undefined;
      await writeGate.run(async () => {
        value = await work(signal);
      });
      if (value === undefined) throw new QuillmereError("storage", "技能操作未完成，请重试。");
      return value;
    });
  }

  /** Runs a write, after which no cached page is true any more: one without an answer may have arrived. */
  async function change(write: Work<unknown>): Promise<boolean> {
    const isDone = await run((signal) => write(signal).then(() => true));
    if (isDone) listing.invalidate();
    else listing.expire();
    return isDone === true;
  }

  return {
    async restore(options) {
      const known = store.get().marketplaceSession;
      if (known && !(known.authenticated && hasExpired(known.expiresAt, now()))) return;
      const session = await run((signal) => remote.session(signal), options);
      if (!session) return;
      if (!session.authenticated) listing.reset();
      store.set({ marketplaceSession: session });
    },
    login: (input) => authenticate((signal) => remote.login(input, signal)),
    register: (input) => authenticate((signal) => remote.register(input, signal)),
    sendEmailCode: (input) => run((signal) => remote.sendEmailCode(input, signal)),
    async bindEmail(input) {
      const session = await run((signal) => remote.bindEmail(input, signal));
      if (session) store.set({ marketplaceSession: session });
      return session !== null;
    },
    logout,
    list: listing.list,
    detail: (ref, mine) => run((signal) => remote.detail(contentRef(ref), mine, signal)),
    preview: (ref) =>
      run(async (signal) => {
        // A skill's install names its target's revision, which typing raises behind the catalog.
        if (ref.contentType === "skill") await options.refreshLibraries();
        return marketplace.preview(contentRef(ref), signal);
      }),
    install: (request) => runLocally((signal) => marketplace.install(request, signal)),
    source: (selection) => runLocally(() => marketplace.source(selection)),
    publish: (content, id) =>
      change((signal) =>
        id === undefined ? remote.publish(content, signal) : remote.update({ id, content }, signal),
      ),
    async like(input) {
      const result = await run((signal) => remote.like(input, signal));
      if (!result) return false;
      listing.invalidate();
      const page = store.get().marketplacePage;
      const items = page?.items.map((item) =>
        item.contentType === input.contentType && item.id === input.id
          ? { ...item, likedByMe: result.liked, likeCount: result.likeCount }
          : item,
      );
      if (page && items) store.set({ marketplacePage: { ...page, items } });
      return true;
    },
    setEnabled: (input) => change((signal) => remote.setEnabled(input, signal)),
    delete: (ref) => change((signal) => remote.delete(contentRef(ref), signal)),
    cancelReads: listing.cancel,
  };
}
