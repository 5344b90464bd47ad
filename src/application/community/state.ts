import { type MarketplaceSession, SIGNED_OUT_SESSION } from "@/domain/community/account";
import type { MarketplaceContentPage } from "@/domain/community/marketplace/content";
import type { AppError } from "@/domain/core/app-error";

export interface CommunityState {
  /** Null until the first `restore` has an answer. The plaza and feedback use the same account. */
  readonly marketplaceSession: MarketplaceSession | null;
  /** The last sign-out could not remove the token from the key store. */
  readonly marketplaceSignOutFailed: boolean;
  /** An action on the account or on one publication is running. */
  readonly marketplacePending: boolean;
  readonly marketplaceListPending: boolean;
  readonly marketplacePage: MarketplaceContentPage | null;
  readonly marketplaceListError: AppError | null;
  readonly marketplaceError: AppError | null;
  /** A plaza action other than `list` is running. */
  readonly agentTeamPlazaPending: boolean;
  readonly agentTeamPlazaError: AppError | null;
}

export const EMPTY_COMMUNITY_STATE: CommunityState = {
  marketplaceSession: null,
  marketplaceSignOutFailed: false,
  marketplacePending: false,
  marketplaceListPending: false,
  marketplacePage: null,
  marketplaceListError: null,
  marketplaceError: null,
  agentTeamPlazaPending: false,
  agentTeamPlazaError: null,
};

/** What a sign-out or a revoked token changes, wherever it is noticed. */
export const SIGNED_OUT_STATE = { marketplaceSession: SIGNED_OUT_SESSION, marketplacePage: null };
