import type { SyncStatus } from "@/domain/sync/status";

export interface DeviceSyncState {
  /** Null until the first status arrives. */
  readonly syncStatus: SyncStatus | null;
}

export const EMPTY_DEVICE_SYNC_STATE: DeviceSyncState = { syncStatus: null };
