// The results of successful writes: a sentence for the model, and the mutation to be staged.
import {
  AUTO_APPROVE_PROPOSAL_SUBMITTED,
  PROPOSAL_WAITS_FOR_AUTHOR,
} from "@/agent/writing/prompts/approval";
import { removesMostOfLibraryText } from "@/domain/catalog/library/emptied-text";
import { TITLE_SEPARATOR } from "@/domain/catalog/resource-titles";
import { textStart } from "@/domain/core/text/cut-text";
import { type LibraryToolResult, textResult } from "./definition";
import type { ToolScope } from "./scope";
import type { LibraryToolEntry, LibraryToolOverview } from "./state";
import { OVERVIEW_NOUNS } from "./wording";

export const MAX_MUTATION_TITLE_LENGTH = 256;

/**
 * Takes the entry as it is after the change, and what it was before. An entry that is still to be
 * created is sent as a creation again, which the stager recognises by its `creationId`. `done` has no
 * full stop.
 */
export function mutationResult(
  scope: ToolScope,
  { pendingCreate, entryId, documentId, stageId, title, content }: LibraryToolEntry,
  before: Pick<LibraryToolEntry, "title" | "content" | "revision">,
  done: string,
): LibraryToolResult {
  const target = pendingCreate
    ? ({ operation: "create", creationId: documentId } as const)
    : ({ operation: "edit", entryId, documentId } as const);
  return textResult(answer(scope, done, before.content, { documentId, content }), {
    kind: "library-entry-mutation",
    ...target,
    ...commonFields(scope, before.revision, done),
    stageId,
    title,
    baseTitle: before.title,
    text: content,
  });
}

export function overviewMutationResult(
  scope: ToolScope,
  before: Pick<LibraryToolOverview, "content" | "revision">,
  done: string,
): LibraryToolResult {
  const { workspace, overview } = scope;
  const suffix = TITLE_SEPARATOR + OVERVIEW_NOUNS[workspace.domain];
  return textResult(answer(scope, done, before.content, overview), {
    kind: "library-overview-mutation",
    operation: "edit-overview",
    ...commonFields(scope, before.revision, done),
    documentId: overview.documentId,
    // A library's own title may already be as long as a mutation's.
    title: textStart(workspace.title, MAX_MUTATION_TITLE_LENGTH - suffix.length) + suffix,
    text: overview.content,
  });
}

function answer(
  scope: ToolScope,
  done: string,
  before: string,
  { documentId, content }: Pick<LibraryToolOverview, "documentId" | "content">,
): string {
  if (scope.writeApprovalMode !== "auto-approve") return waitingSummary(done);
  // What follows a change that waits becomes part of it.
  const base = scope.textsBeforeWaiting.get(documentId) ?? before;
  const waits = removesMostOfLibraryText(base, content);
  if (waits) scope.textsBeforeWaiting.set(documentId, base);
  else scope.textsBeforeWaiting.delete(documentId);
  return `${done}，${waits ? PROPOSAL_WAITS_FOR_AUTHOR : AUTO_APPROVE_PROPOSAL_SUBMITTED}`;
}

function waitingSummary(done: string): string {
  return `${done}，等待用户审阅。`;
}

function commonFields(scope: ToolScope, baseRevision: string, done: string) {
  const { domain, libraryId, projectRevision } = scope.workspace;
  return {
    domain,
    libraryId,
    baseRevision,
    ...(projectRevision !== undefined && { baseProjectRevision: projectRevision }),
    summary: scope.writeApprovalMode === "auto-approve" ? `${done}。` : waitingSummary(done),
  };
}
