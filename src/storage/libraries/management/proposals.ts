import { carryOverLibraryEdit } from "@/domain/catalog/library/edit-carry-over";
import {
  type LibraryCreateMutation,
  type LibraryEditMutation,
  libraryMutationSelection,
  renamesEntry,
} from "@/domain/catalog/library/mutation";
import {
  isSettledLibraryProposal,
  type LibraryProposal,
  libraryProposalSchema,
} from "@/domain/catalog/library/proposal";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { oneLine } from "@/domain/core/text/one-line";
import { assertStageAllowed, isTitleTaken, planNewEntry, planTextChange } from "./changes";
import {
  findEntry,
  type LibraryChange,
  type LibraryFileAccess,
  type OpenLibrary,
  selectedEntry,
} from "./file-access";
import type { LibraryProposalFiles } from "./proposal-files";

/** What accepting a proposal would write, or why the author has to see it once more; and its new state. */
type Acceptance = { readonly result?: Partial<LibraryProposal> } & (
  | { readonly conflict: string }
  | { readonly change: LibraryChange }
);

const TITLE_TAKEN = { conflict: "当前栏目已有同名条目。请先修改那个条目的标题，再重新确认。" };

const ACCEPTED_MESSAGES = {
  "request-approval": "已保存到本地。",
  "auto-approve": "已自动批准并保存到本地。",
} as const;

/** Carries out the decisions on library proposals. Each gives the proposal as it is stored. */
export class LibraryProposalStorage {
  constructor(
    private readonly files: LibraryFileAccess,
    private readonly proposals: LibraryProposalFiles,
  ) {}

  async apply(library: OpenLibrary, proposalId: string): Promise<LibraryProposal> {
    const stored = await this.proposals.read(library, proposalId);
    if (isSettledLibraryProposal(stored)) return stored;
    this.files.assertMutable(library);
    const { mutation } = stored;
    const updatedAt = this.files.options.now();
    const plan = await (mutation.operation === "create"
      ? this.planCreation(library, mutation, updatedAt)
      : this.planEdit(library, stored, mutation, updatedAt));
    if ("conflict" in plan) {
      const conflict = { status: "conflict", statusMessage: plan.conflict, updatedAt } as const;
      return this.proposals.save(library, { ...stored, ...plan.result, ...conflict });
    }
    return this.commit(library, plan.change, {
      ...stored,
      ...plan.result,
      status: "accepted",
      statusMessage: ACCEPTED_MESSAGES[stored.approvalMode],
      updatedAt,
    });
  }

  async reject(library: OpenLibrary, proposalId: string): Promise<LibraryProposal> {
    const stored = await this.proposals.read(library, proposalId);
    if (isSettledLibraryProposal(stored)) return stored;
    return this.proposals.save(library, {
      ...stored,
      status: "rejected",
      statusMessage: "已拒绝此修改，原文保持不变。",
      updatedAt: this.files.options.now(),
    });
  }

  /** Undoes an accepted edit, as long as its text and title are as it left them. */
  async discard(library: OpenLibrary, proposalId: string): Promise<LibraryProposal> {
    const stored = await this.proposals.read(library, proposalId);
    this.files.assertMutable(library);
    const { status, discardedAt, undoSnapshot, mutation, baseContent } = stored;
    if (status !== "accepted" || discardedAt || !undoSnapshot || mutation.operation === "create") {
      throw new QuillmereError("storage", "这项修改没有可用的撤销记录。");
    }
    const entry = selectedEntry(library, libraryMutationSelection(mutation).entryId);
    const renamed = renamesEntry(mutation) ? entry : null;
    const hasOwnTitle = !renamed || renamed.title === mutation.title;
    if (!hasOwnTitle || (await this.files.content(library, entry)) !== mutation.text) {
      throw new QuillmereError("storage", "这份内容在保存后又改过，无法撤销；已保留当前内容。");
    }
    const title = undoSnapshot.beforeTitle;
    if (renamed && isTitleTaken(library, { ...renamed, title }, oneLine)) {
      throw new QuillmereError("storage", `另一条目已改用原标题“${title}”，无法撤销。`);
    }
    const now = this.files.options.now();
    const before = { text: baseContent, ...(renamed && { title }) };
    return this.commit(library, planTextChange(library, entry, before, now), {
      ...stored,
      statusMessage: "已撤销这次修改，恢复到应用前的内容。",
      discardedAt: now,
      updatedAt: now,
    });
  }

  private async planCreation(
    library: OpenLibrary,
    mutation: LibraryCreateMutation,
    now: string,
  ): Promise<Acceptance> {
    assertStageAllowed(library, mutation.stageId);
    if (isTitleTaken(library, mutation, oneLine)) return TITLE_TAKEN;
    const change = await planNewEntry(this.files, library, mutation, now);
    return { change, result: { createdEntryId: change.entryId } };
  }

  private async planEdit(
    library: OpenLibrary,
    proposal: LibraryProposal,
    asked: LibraryEditMutation,
    now: string,
  ): Promise<Acceptance> {
    const entry = asked.operation === "edit" ? findEntry(library, asked.entryId) : null;
    if (entry === undefined) return { conflict: "要修改的条目已不存在，请重新选择目标后生成。" };
    const current = {
      text: await this.files.content(library, entry),
      title: entry?.title ?? asked.title,
    };
    const later =
      current.text === proposal.baseContent
        ? []
        : await this.acceptedLaterEdits(library, proposal, asked.documentId);
    const edit = carryOverLibraryEdit(proposal, asked, current, later);
    const { conflict, ...result } = edit;
    if (conflict !== undefined) return { conflict, result };
    const { mutation } = edit;
    const { title, text } = mutation;
    const renamed = renamesEntry(mutation) ? entry : null;
    if (renamed && isTitleTaken(library, { ...renamed, title }, oneLine)) return TITLE_TAKEN;
    if (entry) await this.files.restoreLostFile(library, entry);
    const change = planTextChange(library, entry, { text, ...(renamed && { title }) }, now);
    const undoSnapshot = {
      beforeTitle: current.title,
      appliedProjectRevision: change.manifest.revision,
    };
    return { change, result: { ...result, undoSnapshot } };
  }

  /** What was proposed later for the same text and accepted first; the last comes first. */
  private async acceptedLaterEdits(
    library: OpenLibrary,
    { sessionId, createdAt }: LibraryProposal,
    documentId: string,
  ) {
    const ofSession = await this.proposals.list(library, sessionId);
    return ofSession
      .filter(
        ({ status, discardedAt, mutation, ...other }) =>
          status === "accepted" &&
          discardedAt === undefined &&
          other.createdAt > createdAt &&
          mutation.operation !== "create" &&
          mutation.documentId === documentId,
      )
      .sort((a, b) => b.updatedAt.localeCompare(a.updatedAt))
      .map(({ baseContent, mutation }) => ({ before: baseContent, after: mutation.text }));
  }

  private async commit(
    library: OpenLibrary,
    change: LibraryChange,
    decided: LibraryProposal,
  ): Promise<LibraryProposal> {
    const proposal = parse(libraryProposalSchema, decided);
    await this.files.commit(library, { ...change, proposal });
    return proposal;
  }
}
