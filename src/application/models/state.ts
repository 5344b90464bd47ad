import type { AppError } from "@/domain/core/app-error";
import type { ModelUsageDashboard } from "@/domain/models/usage-dashboard";

export interface ModelState {
  /** Whether a key is saved, by the id of the configuration. */
  readonly credentialConfiguredByModelId: Readonly<Record<string, boolean>>;
}

export interface ModelUsageState {
  /** The last one that arrived; it may be of another range than the one asked for last. */
  readonly modelUsageDashboard: ModelUsageDashboard | null;
  readonly modelUsagePending: boolean;
  readonly modelUsageError: AppError | null;
}
