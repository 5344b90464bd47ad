import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongTarget } from "@/domain/proposals/batches/novel-targets";
import type {
  LongWorkspaceDocumentWrite,
  LongWorkspaceOperation,
} from "@/domain/proposals/batches/operations";

/** What one intent does to a novel. The index is not validated yet and has the time of the base. */
export interface LongChange {
  readonly index: LongWorkspaceIndex;
  readonly operation: LongWorkspaceOperation;
  readonly documentWrites: readonly LongWorkspaceDocumentWrite[];
  /** The bodies of the remaining chapters whose ledger commit is dropped. */
  readonly invalidatedTargets?: readonly LongTarget[];
  readonly invalidatedCommitIds?: readonly string[];
}
