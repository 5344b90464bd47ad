import type { SyncConfig } from "@/domain/sync/config";
import type { SyncIssue } from "@/domain/sync/metadata";
import type {
  SyncCredentialStore,
  SyncMetadataStore,
  SyncPackCache,
  SyncRuntime,
  SyncTransport,
  SyncWorkspace,
} from "@/domain/sync/ports";
import type { SyncProgress } from "@/domain/sync/status";

/** All that the engine may touch. */
export interface SyncEngineOptions {
  readonly metadata: SyncMetadataStore;
  readonly credentials: SyncCredentialStore;
  readonly workspace: SyncWorkspace;
  readonly packs: SyncPackCache;
  readonly runtime: SyncRuntime;
  readonly transport: (config: SyncConfig, password: string) => SyncTransport;
}

/** Written by the running operation, and read by the status beside it. */
export interface SyncRunState {
  progress: SyncProgress;
  issues: readonly SyncIssue[];
}

/** A short story, script or novel of this device. */
export interface SyncWork {
  readonly key: string;
  readonly title: string;
}
