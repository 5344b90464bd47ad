import { createShortWorkspaceContentRevision } from "@/domain/catalog/content-revision";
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

/** What accepting a proposal would write and note in it, or why it no longer fits the library. */
type Acceptance =
  | { readonly conflict: string }
  | {
      readonly change: LibraryChange;
      readonly result: Pick<LibraryProposal, "createdEntryId" | "undoSnapshot">;
    };

const TITLE_TAKEN = { conflict: "当前栏目已有同名条目，请修改标题后重新生成。" };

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
      return this.proposals.save(library, { ...stored, ...conflict });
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
    { baseContent }: LibraryProposal,
    mutation: LibraryEditMutation,
    now: string,
  ): Promise<Acceptance> {
    const { title, baseRevision } = mutation;
    const entry = mutation.operation === "edit" ? findEntry(library, mutation.entryId) : null;
    if (entry === undefined) return { conflict: "要修改的条目已不存在，请重新选择目标后生成。" };
    const text = await this.files.content(library, entry);
    if (text !== baseContent || createShortWorkspaceContentRevision(text) !== baseRevision) {
      return { conflict: "资料库内容版本已变化，没有覆盖你的最新编辑，请重新生成。" };
    }
    const renamed = renamesEntry(mutation) ? entry : null;
    if (renamed && mutation.operation === "edit") {
      const { baseTitle = renamed.title } = mutation;
      if (![baseTitle, title].includes(renamed.title)) {
        return { conflict: `条目后来改名为“${renamed.title}”，没有覆盖这个标题，请重新生成。` };
      }
      if (isTitleTaken(library, { ...renamed, title }, oneLine)) return TITLE_TAKEN;
    }
    if (entry) await this.files.restoreLostFile(library, entry);
    const edited = { text: mutation.text, ...(renamed && { title }) };
    const change = planTextChange(library, entry, edited, now);
    const undoSnapshot = {
      beforeTitle: entry?.title ?? title,
      appliedProjectRevision: change.manifest.revision,
    };
    return { change, result: { undoSnapshot } };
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
