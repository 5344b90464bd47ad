import { createShortWorkspaceContentRevision } from "@/domain/catalog/content-revision";
import { removesMostOfLibraryText } from "@/domain/catalog/library/emptied-text";
import type { LibraryManagementRepository } from "@/domain/catalog/library/management";
import { type LibraryMutation, libraryMutationSelection } from "@/domain/catalog/library/mutation";
import {
  type LibraryProposal,
  libraryProposalSchema,
  libraryWriteApprovalMode,
} from "@/domain/catalog/library/proposal";
import { type LibraryAddress, libraryDocumentId } from "@/domain/catalog/library/selection";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { REMOVES_MOST_OF_TEXT } from "@/domain/proposals/author-approval";
import { changedDocumentId } from "./next-tool-state";

export type LibraryStagingPort = Pick<
  LibraryManagementRepository,
  "loadDocument" | "loadProposals" | "saveProposal" | "applyProposal" | "rejectProposal"
>;

/** The run and the reply that a proposal belongs to. */
export interface LibraryStageRequest {
  readonly selection: LibraryAddress;
  readonly runId: string;
  readonly sessionId: string;
  readonly assistantMessageId: string;
  readonly runSettings: { readonly approvalMode: string };
  /**
   * The texts on which the run's next changes rest, by the tools' document ids; staging a change puts its
   * text there. The author may have typed since.
   */
  readonly seenTexts?: Map<string | undefined, string>;
}

/**
 * Turns an agent's mutations into stored proposals. A reply's successive changes to one document
 * fold into one pending proposal, from the text before the first to the text after the last.
 */
export class LibraryProposalStager {
  constructor(
    private readonly libraries: LibraryStagingPort,
    private readonly now: () => string,
  ) {}

  /**
   * Under automatic approval the proposal is applied too, unless it removes most of a text. Null when the
   * run was stopped.
   */
  async stage(
    request: LibraryStageRequest,
    asked: LibraryMutation,
    toolCallId: string,
    signal: AbortSignal,
  ): Promise<LibraryProposal | null> {
    const { selection, runId, sessionId, assistantMessageId, seenTexts } = request;
    const documentId = changedDocumentId(asked);
    const seenText = seenTexts?.get(documentId) ?? "";
    seenTexts?.set(documentId, asked.text);
    if (asked.domain !== selection.domain || asked.libraryId !== selection.libraryId) {
      throw new QuillmereError("storage", "目标资料库不在本轮可写范围内。");
    }
    const stored = await this.libraries.loadProposals(selection, sessionId);
    const ofReply = stored.filter(
      (one) => one.runId === runId && one.assistantMessageId === assistantMessageId,
    );
    const mutation = asEditIfCreated(asked, ofReply);
    const target = libraryMutationSelection(mutation);
    const document = await this.libraries.loadDocument(target);
    if (signal.aborted) return null;
    if (document.readOnly) {
      throw new QuillmereError("storage", "目标资料库或条目不可写，本次智能体变更未进入审阅。");
    }

    const folded = ofReply.findLast(
      (one) => one.status === "pending" && haveSameTarget(one.mutation, mutation),
    );
    // What was typed since is merged when the change is written.
    const baseContent =
      mutation.operation === "create"
        ? ""
        : (folded?.baseContent ?? (isBaseOf(mutation, seenText) ? seenText : document.content));
    if (!isBaseOf(mutation, folded?.mutation.text ?? baseContent)) throw outdated();
    const now = this.now();
    const removesMost = removesMostOfLibraryText(baseContent, mutation.text);
    const proposal = parse(libraryProposalSchema, {
      schemaVersion: 1,
      id: folded?.id ?? unusedId(`${runId}:${toolCallId}`, stored),
      runId,
      sessionId,
      assistantMessageId,
      toolCallIds: [...new Set([...(folded?.toolCallIds ?? []), toolCallId])],
      mutation: folded ? { ...mutation, ...baseOf(folded.mutation) } : mutation,
      baseContent,
      status: "pending",
      statusMessage: removesMost ? REMOVES_MOST_OF_TEXT : "等待审阅。",
      approvalMode: removesMost
        ? "request-approval"
        : libraryWriteApprovalMode(request.runSettings),
      createdAt: folded?.createdAt ?? now,
      updatedAt: now,
    });
    await this.libraries.saveProposal(proposal);

    if (signal.aborted) {
      await this.libraries.rejectProposal(target, proposal.id);
      return null;
    }
    if (proposal.approvalMode === "request-approval") return proposal;
    return this.libraries.applyProposal(target, proposal.id);
  }
}

/** What the agent saw before the first of the changes that fold into one. */
function baseOf({ baseRevision, ...first }: LibraryMutation): Partial<LibraryMutation> {
  const baseTitle = "baseTitle" in first ? first.baseTitle : undefined;
  return { baseRevision, ...(baseTitle !== undefined && { baseTitle }) };
}

/**
 * The tools send every change to an entry that the run has made as its creation once more. When
 * that creation was accepted meanwhile, the change is an edit of the entry that now exists.
 */
function asEditIfCreated(
  mutation: LibraryMutation,
  proposals: readonly LibraryProposal[],
): LibraryMutation {
  if (mutation.operation !== "create") return mutation;
  const entryId = proposals.findLast(
    (one) => one.status === "accepted" && haveSameTarget(one.mutation, mutation),
  )?.createdEntryId;
  if (entryId === undefined) return mutation;
  const { creationId: _, ...fields } = mutation;
  const documentId = libraryDocumentId({ ...fields, entryId });
  return { ...fields, operation: "edit", entryId, documentId };
}

/** Creations without an id of their own never fold: providers repeat the ids of tool calls. */
function haveSameTarget(one: LibraryMutation, other: LibraryMutation): boolean {
  if (one.operation === "create") {
    return (
      other.operation === "create" &&
      one.creationId !== undefined &&
      one.creationId === other.creationId
    );
  }
  return other.operation !== "create" && one.documentId === other.documentId;
}

function isBaseOf({ baseRevision }: LibraryMutation, text: string): boolean {
  return baseRevision === createShortWorkspaceContentRevision(text);
}

const outdated = () =>
  new QuillmereError(
    "storage",
    "资料库内容版本已变化，本次智能体变更未进入审阅，也没有覆盖你的最新编辑。",
  );

/** A repeated call id must not replace the earlier call's proposal. */
function unusedId(wanted: string, proposals: readonly LibraryProposal[]): string {
  const taken = new Set(proposals.map(({ id }) => id));
  let id = wanted;
  for (let ordinal = 2; taken.has(id); ordinal += 1) id = `${wanted}:${ordinal}`;
  return id;
}
