/*
 * Builds the parts of a proposal intent: file writes with the revision they expect, the records of
 * a novel, and the finished intent with the proposal's own file added. Nothing is written to the
 * work here. The expected revisions are read from the files as they stand, so they hold for a
 * later commit only if both happen in the same task of the queue.
 */
import type { ContentRevision } from "@/domain/agent/revisions";
import { QuillmereError } from "@/domain/core/app-error";
import { serializeJson } from "@/domain/core/text/json-text";
import { LONG_WORKSPACE_INDEX_PATH } from "@/domain/novels/files/long-files";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongProjectManifest } from "@/domain/novels/long-manifest";
import {
  type AgentProposalIntent,
  type IntentFileWrite,
  MAX_INTENT_FILES,
} from "@/domain/proposals/intent";
import type { AgentProposal } from "@/domain/proposals/proposal";
import type { BookProjectRepository } from "@/storage/books/repository";
import type { ConversationFileStore } from "@/storage/conversations/file-store";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { PROJECT_MANIFEST_FILE } from "@/storage/files/layout/project-paths";
import type { CreateOperationId } from "@/storage/files/operation-ids";
import type { NovelRecords } from "@/storage/novels/records";
import type { ContentRevisions } from "./content-revisions";
import type { PreparedIntent, WrittenNovel } from "./proposal-coordinator";
import { proposalFile, type Work } from "./work-files";

/** Intents are built inside a task of the work's queue, so none of these may queue. */
export interface IntentBuilderOptions {
  readonly backend: FileTreeBackend;
  readonly books: Pick<BookProjectRepository, "loadManifest">;
  readonly novels: NovelRecords;
  readonly conversationFiles: ConversationFileStore;
  readonly revisions: ContentRevisions;
  readonly createOperationId: CreateOperationId;
  /**
   * Its text goes into the intent's `createdAt` unchanged.
   */
  now(): string;
}

export interface PreparedProposal extends PreparedIntent {
  /** The proposal as the intent stores it. */
  readonly proposal: AgentProposal;
}

/**
 * What a caller supplies. The write of the proposal's own file is left out, because
 * `prepareIntent` adds it.
 */
export type FileChanges = Pick<AgentProposalIntent, "fileWrites" | "fileDeletes"> &
  Pick<PreparedIntent, "writtenNovel">;

/** The intent that makes these changes and then stores `proposal` as the next revision of its file. */
export async function prepareIntent(
  options: IntentBuilderOptions,
  proposal: AgentProposal,
  { fileWrites, fileDeletes, ...rest }: FileChanges,
): Promise<PreparedProposal> {
  // `proposal` already carries its next revision, and the intent names the one before it, which
  // the commit compares with the stored file. A proposal at revision 5 thus gives a
  // `proposalRevision` of 4.
  const { id, projectId, workspaceType, revision } = proposal;
  // Expects the proposal file as it is now, since an intent whose own write expects `null` is
  // refused by the rules.
  const ownWrite = await replacingWrite(
    options,
    proposal,
    proposalFile(id),
    serializeJson(proposal),
  );
  const intent: AgentProposalIntent = {
    schemaVersion: 1,
    operationId: options.createOperationId(),
    projectId,
    workspaceType,
    proposalId: id,
    proposalRevision: revision - 1,
    fileWrites: [...fileWrites, ownWrite],
    fileDeletes,
    createdAt: options.now(),
  };
  // `rest` passes `writtenNovel` on, which the commit needs to fill its caches.
  return { ...rest, intent, proposal };
}

/** Leaves room for the index, the manifest, the conversation and the proposal. */
export function assertFileCountFits(count: number): void {
  // Four places are kept free whether or not they are used. With a limit of 100, a count of 96
  // would pass and 97 would fail.
  if (count + 4 <= MAX_INTENT_FILES) return;
  throw new QuillmereError("configuration", "这项修改涉及的文件过多，请拆分后重新生成提案。");
}

/** The writes of a novel's index and of its manifest, which repeats the index's time. */
export async function novelRecordWrites(
  options: IntentBuilderOptions,
  work: Work,
  manifest: LongProjectManifest,
  index: LongWorkspaceIndex,
) {
  const { novel, indexText, manifestText } = options.novels.serialize(manifest, index);
  // The revision is taken from the same text that the index write carries, so it can be cached
  // after the commit without reading the file.
  const writtenNovel: WrittenNovel = {
    novel,
    indexRevision: await options.revisions.ofText(indexText),
  };
  return {
    writtenNovel,
    indexWrite: await replacingWrite(options, work, LONG_WORKSPACE_INDEX_PATH, indexText),
    manifestWrite: await replacingWrite(options, work, PROJECT_MANIFEST_FILE, manifestText),
  };
}

/** A write that expects the file as it is now. */
export async function replacingWrite(
  { revisions }: IntentBuilderOptions,
  work: Work,
  path: string,
  content: string,
): Promise<IntentFileWrite> {
  // A missing file gives `null`, and the write then expects that there is still none.
  return fileWrite(path, await revisions.ofFile(work, path), content);
}

export function fileWrite(
  path: string,
  expectedContentRevision: ContentRevision | null,
  content: string,
): IntentFileWrite {
  return { path, contentType: contentTypeOf(path), expectedContentRevision, content };
}

function contentTypeOf(path: string): IntentFileWrite["contentType"] {
  // The type follows the ending, with case: "a.md" is markdown, "a.MD" is text. It matters for
  // "json", whose content has to parse before the intent is accepted.
  if (path.endsWith(".md")) return "markdown";
  return path.endsWith(".json") ? "json" : "text";
}
