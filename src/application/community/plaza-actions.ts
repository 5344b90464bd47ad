/*
 * Runs the actions of the agent team plaza for the signed-in account and turns their outcomes into
 * store state and plain results. Every action but `list` passes through `run`, which admits one at
 * a time. Both `run` and `list` rely on `asAccount`, which drops an outcome once the account has
 * changed and sends other failures to `report`. Installing also goes through the workspace gate,
 * since it changes the local team catalog.
 */
import type { WorkspaceGate } from "@/application/gate";
import type { QuillmereService } from "@/application/service";
import type { ObservableStore } from "@/application/state";
import { signedInUserId } from "@/domain/community/account";
import type { MarketplaceLikeResult } from "@/domain/community/fields";
import type {
  AgentTeamMarketplaceDetail,
  AgentTeamMarketplaceInstallResult,
  AgentTeamMarketplaceLikeInput,
  AgentTeamMarketplaceListFilter,
  AgentTeamMarketplacePage,
  AgentTeamMarketplacePublishInput,
  AgentTeamMarketplaceSetEnabledInput,
  AgentTeamMarketplaceSummary,
} from "@/domain/community/plaza/records";
import { type AppError, QuillmereError, toAppError } from "@/domain/core/app-error";
import { SIGNED_OUT_STATE } from "./state";

/** Null when the answer no longer counts. */
export type PlazaListResult =
  { readonly page: AgentTeamMarketplacePage } | { readonly error: AppError } | null;

/**
 * One action runs at a time, besides `list`. Null and false mean that it was refused, came too late
 * for its account, or failed; only a failure is then in `agentTeamPlazaError`.
 */
export interface AgentTeamPlazaActions {
  list(
    filter: AgentTeamMarketplaceListFilter,
    mine: boolean,
    signal: AbortSignal,
  ): Promise<PlazaListResult>;
  detail(id: string, mine?: boolean): Promise<AgentTeamMarketplaceDetail | null>;
  like(input: AgentTeamMarketplaceLikeInput): Promise<MarketplaceLikeResult | null>;
  setEnabled(
    input: AgentTeamMarketplaceSetEnabledInput,
  ): Promise<AgentTeamMarketplaceSummary | null>;
  delete(id: string): Promise<boolean>;
  install(id: string): Promise<AgentTeamMarketplaceInstallResult | null>;
  /** With an id, as a new version of that publication. */
  publish(
    input: AgentTeamMarketplacePublishInput,
    id?: string,
  ): Promise<AgentTeamMarketplaceDetail | null>;
}

interface PlazaOptions {
  readonly store: ObservableStore;
  readonly gate: WorkspaceGate;
  readonly service: Pick<QuillmereService, "agentTeamMarketplace">;
}

export function createAgentTeamPlazaActions(options: PlazaOptions): AgentTeamPlazaActions {
  const { store, gate } = options;
  const plaza = options.service.agentTeamMarketplace;
  const { remote } = plaza;

  /**
   * Null when the account changed meanwhile, even if the same user is back: the 401 for their old
   * token must not end their new session.
   */
  async function asAccount<T>(work: () => Promise<T>, signal?: AbortSignal) {
    const account = signedInUserId(store.get().marketplaceSession);
    // Stays true once set. Comparing ids only at the end would miss a user who signed out and in
    // again during the work.
    let hasChanged = false;
    const unsubscribe = store.subscribe(({ marketplaceSession }) => {
      hasChanged ||= signedInUserId(marketplaceSession) !== account;
    });
    const isCurrent = () => !hasChanged && !signal?.aborted;
    try {
      // Thrown inside the `try`, so a missing account is reported like any other failure and
      // `work` never starts.
      if (account === undefined) throw new QuillmereError("configuration", "请先登录广场账号。");
      const value = await work();
      return isCurrent() ? { value } : null;
    } catch (failure) {
      // `report` runs only for an outcome that still counts, so a late failure changes nothing in
      // the store.
      return isCurrent() ? { error: report(failure) } : null;
    } finally {
      unsubscribe();
    }
  }

  // Records a failure for the whole app and for the plaza. Status 401 also signs the user out, and
  // the error is returned so that `list` can pass it on.
  function report(failure: unknown): AppError {
    const error = toAppError(failure);
    if (error.status === 401) store.set(SIGNED_OUT_STATE);
    store.set({ lastError: error, agentTeamPlazaError: error });
    return error;
  }

  async function run<T>(work: () => Promise<T>): Promise<T | null> {
    // A refused action returns before it touches the store, so the error and pending flag of the
    // running one survive. No await separates this check from setting the flag, so two calls can't
    // both pass.
    if (store.get().agentTeamPlazaPending) return null;
    store.set({ agentTeamPlazaPending: true, agentTeamPlazaError: null });
    const result = await asAccount(work);
    // `asAccount` turns a failure of `work` into a result, so the flag is cleared after failures
    // too.
    store.set({ agentTeamPlazaPending: false });
    return result?.value ?? null;
  }

  async function install(id: string): Promise<AgentTeamMarketplaceInstallResult> {
    const installAndShow = async () => {
      const result = await plaza.install({ id });
      // The store follows the changed catalog while the operation still holds the gate, and even
      // if the account has changed meanwhile.
      store.set({ agentTeamCatalog: result.catalog });
      return result;
    };
    // Settled, since the gate would report a failure even after the account has changed.
    const outcome = await gate.runTeamOperation(() => Promise.allSettled([installAndShow()]));
    if (outcome.status !== "done") {
      throw new QuillmereError("configuration", "智能体团队正在保存，请稍后再安装。");
    }
    const [settled] = outcome.value;
    // Thrown again outside the gate, so that `asAccount` decides whether the failure still counts.
    if (settled.status === "rejected") throw settled.reason;
    return settled.value;
  }

  return {
    async list(filter, mine, signal) {
      // The signal is used twice: the request gets it, and `asAccount` drops whatever arrives
      // after an abort.
      const result = await asAccount(() => remote.list(filter, mine, signal), signal);
      return result && (result.error ? { error: result.error } : { page: result.value });
    },
    detail: (id, mine) => run(() => remote.detail({ id }, mine)),
    like: (input) => run(() => remote.like(input)),
    setEnabled: (input) => run(() => remote.setEnabled(input)),
    // `run` gives null for a refused, late or failed call, and the comparison turns that into
    // false.
    delete: async (id) => (await run(() => remote.delete({ id }).then(() => true))) === true,
    install: (id) => run(() => install(id)),
    publish: (input, id) =>
      run(() => (id === undefined ? plaza.publish(input) : plaza.update({ ...input, id }))),
  };
}
