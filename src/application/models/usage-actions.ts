/*
 * Loads the usage figures for a range into the store, where the newest request wins. Each call
 * takes a number, and an answer is stored only if no later call has begun since. A failure sets
 * only the error and leaves the dashboard that was there.
 */
import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import { toAppError } from "@/domain/core/app-error";
import type { ModelUsageRange } from "@/domain/models/usage-dashboard";
import type { ModelUsageState } from "./state";

export interface ModelUsageActions {
  /** Never rejects: a failure is in `modelUsageError`. */
  loadModelUsage(range: ModelUsageRange): Promise<void>;
}

export const EMPTY_MODEL_USAGE_STATE: ModelUsageState = {
  modelUsageDashboard: null,
  modelUsagePending: false,
  modelUsageError: null,
};

interface ModelUsageActionsOptions {
  readonly store: StoreAccess;
  readonly service: Pick<QuillmereService, "modelUsage">;
}

export function createModelUsageActions({
  store: { get, set },
  service,
}: ModelUsageActionsOptions): ModelUsageActions {
  let latestRequest = 0;

  return {
    async loadModelUsage(range) {
      const request = ++latestRequest;
      set({ modelUsagePending: true, modelUsageError: null });
      const answer = await service.modelUsage.query(range, get().modelSettings.models).then(
        (modelUsageDashboard) => ({ modelUsageDashboard }),
        (failure) => ({ modelUsageError: toAppError(failure) }),
      );
      // If request 1 answers after request 2 was made, it is dropped whole, and the pending flag
      // stays on until request 2 answers.
      if (request === latestRequest) set({ ...answer, modelUsagePending: false });
    },
  };
}
