import type { SiteQuota } from "@/domain/models/managed/quota";
import type { AppAlerts } from "@/domain/official/alerts";
import { hasNewAppVersion } from "@/domain/official/versions";

/** What the build was given; it never changes. A text that it lacks is empty. */
export interface BuildFacts {
  readonly appVersion: string;
  readonly managedModelsConfigured: boolean;
  readonly siteShopUrl: string;
}

export interface OfficialState {
  /** The last ones that were loaded; a failed load keeps them. */
  readonly appAlerts: AppAlerts | null;
  readonly appAlertsPending: boolean;
  readonly appAlertsError: string | null;
  /** Null whenever it may be stale. */
  readonly siteModelQuota: SiteQuota | null;
}

export const EMPTY_OFFICIAL_STATE: OfficialState = {
  appAlerts: null,
  appAlertsPending: false,
  appAlertsError: null,
  siteModelQuota: null,
};

export function isNewVersionPublished(state: OfficialState & BuildFacts): boolean {
  return hasNewAppVersion(state.appAlerts?.appLatestVersion, state.appVersion);
}
