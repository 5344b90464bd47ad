/*
 * Declares the one object through which library code receives its store, gate, persistence, reload
 * and services.
 */
import type { WorkspaceGate } from "@/application/gate";
import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import type { LibraryPersistence } from "./persistence";
import type { LibraryReload } from "./reload";

/** What the library slices share. */
export interface LibraryContext {
  readonly store: StoreAccess;
  readonly gate: WorkspaceGate;
  readonly persistence: LibraryPersistence;
  readonly reload: LibraryReload;
  readonly service: Pick<
    QuillmereService,
    "libraryManagement" | "libraryAgent" | "catalog" | "textJournal"
  >;
  /**
   * Ids and times are supplied from outside, so whoever builds the context decides how they are
   * made.
   */
  createId(): string;
  now(): string;
}
