/*
 * Loads the official announcements into the store, with at most one load running at a time. A
 * failure sets a fixed message in its own field and leaves the earlier announcements in place.
 */
import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import { APP_ALERTS_FAILED } from "@/domain/official/alerts";

export interface AppAlertActions {
  /** Joins the load that is running. Never rejects: a failure is in `appAlertsError` only. */
  refreshAppAlerts(): Promise<void>;
}

interface AppAlertActionsOptions {
  readonly store: StoreAccess;
  readonly service: Pick<QuillmereService, "appAlerts">;
}

export function createAppAlertActions({ store, service }: AppAlertActionsOptions): AppAlertActions {
  let inFlight: Promise<void> | null = null;

  async function load(): Promise<void> {
    store.set({ appAlertsPending: true, appAlertsError: null });
    const answer = await service.appAlerts.load().then(
      (appAlerts) => ({ appAlerts }),
      () => ({ appAlertsError: APP_ALERTS_FAILED }),
    );
    // Cleared before the result is stored, so a refresh asked for in response to that update
    // starts a new load.
    inFlight = null;
    store.set({ ...answer, appAlertsPending: false });
  }

  return {
    refreshAppAlerts() {
      inFlight ??= load();
      return inFlight;
    },
  };
}
