import type { LibraryAgentRunSpec } from "@/agent/library/run-spec";
import { withChange } from "@/agent/toolkit/repeated-changes";
import type { LibraryToolState } from "./state";

export type LibraryToolSpec = Pick<
  LibraryAgentRunSpec,
  | "workspace"
  | "profile"
  | "sharedState"
  | "attachedSkills"
  | "writeApprovalMode"
  | "takeFailedChanges"
>;

/** What the tools of one run share. They run one at a time, so nothing here needs a lock. */
export interface ToolScope extends LibraryToolSpec, LibraryToolState {
  /** Where entries may be created. */
  readonly allowedStages: readonly string[];
  /** Those, and every other stage that has an entry. */
  readonly filterStages: readonly string[];
  /** Entries that the model has read, found or created. It may edit only these. */
  readonly seen: Set<string>;
  /** Those of them that it has asked for in the reply whose calls are running. */
  readonly arriving: Set<string>;
}

export function markShown({ seen, arriving }: ToolScope, entryId: string): void {
  if (!seen.has(entryId)) arriving.add(entryId);
  seen.add(entryId);
}

export function rememberChange(
  { earlierTexts }: ToolScope,
  documentId: string,
  before: string,
  after: string,
): void {
  earlierTexts.set(documentId, withChange(earlierTexts.get(documentId) ?? [], before, after));
}
