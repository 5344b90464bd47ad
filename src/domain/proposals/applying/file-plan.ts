/*
 * Works out which files a batch writes, adds and removes, before anything is written. A text that
 * exists already gets its path from the base manifest or index, a new one from the result. Files
 * are removed when the base refers to them and neither the result nor a planned write does. A
 * target without a writable file throws, so a returned plan covers every write of its batch.
 */
import { type BookProjectManifest, bookFileReferences } from "@/domain/books/manifest";
import { QuillmereError } from "@/domain/core/app-error";
import { serializeJson } from "@/domain/core/text/json-text";
import { HISTORICAL_CONTINUITY_READ_ONLY_MESSAGE } from "@/domain/novels/documents";
import { collectLongWorkspaceFileReferences } from "@/domain/novels/files/references";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongTarget } from "@/domain/proposals/batches/novel-targets";
import type { LongWorkspaceOperationBatch } from "@/domain/proposals/batches/operation-batch";
import type { LongWorkspaceDocumentWrite } from "@/domain/proposals/batches/operations";
import type { BookDocumentWrite, BookWorkspaceOperationBatch } from "@/domain/proposals/book-batch";
import { resolveBookTargetFileReference } from "@/domain/proposals/planning/book/locations";
import { resolveLongTargetFileReference } from "@/domain/proposals/planning/long/locations";
import { filesMissingFrom, type WorkFile } from "./removed-texts";

/** What a batch does to a work's files, apart from its manifest and index. */
export interface FilePlan<Write> {
  readonly documents: readonly PlannedDocument<Write>[];
  /** Ledger records, which no proposal changes once they exist. */
  readonly records: readonly NewFile[];
  /**
   * Compared by path, not by id. If the base refers to a.md and b.md, the result to b.md and c.md,
   * and nothing writes a.md, this holds a.md alone.
   */
  readonly removedFiles: readonly WorkFile[];
}

export interface PlannedDocument<Write> {
  readonly path: string;
  /** Without a base revision the file is new, and must not exist yet. */
  readonly write: Write;
}

export interface NewFile {
  readonly path: string;
  readonly content: string;
}

const NO_FILE_FOR_NEW_TEXT = "新建正文目标没有可写文件引用。";

export function bookFilePlan(batch: BookWorkspaceOperationBatch): FilePlan<BookDocumentWrite> {
  const { baseManifest, resultManifest } = batch;
  const documents = batch.documentWrites.map((write) => ({
    write,
    path: bookDocumentPath(write.baseRevision ? baseManifest : resultManifest, write),
  }));
  // Written documents count as kept even where the result doesn't refer to them; otherwise one
  // path could be both written and removed.
  const kept = [...bookFileReferences(resultManifest), ...documents];
  const removedFiles = filesMissingFrom(kept, bookFileReferences(baseManifest));
  return { documents, records: [], removedFiles };
}

export function longFilePlan(
  batch: LongWorkspaceOperationBatch,
): FilePlan<LongWorkspaceDocumentWrite> {
  const documents = batch.documentWrites.map((write) => ({
    write,
    path: longDocumentPath(batch, write),
  }));
  const records = ledgerRecords(batch);
  // The new records are listed as well, so a path that is about to be created can't land among the
  // removed ones.
  const kept = [...collectLongWorkspaceFileReferences(batch.resultIndex), ...documents, ...records];
  const before = collectLongWorkspaceFileReferences(batch.baseIndex);
  return { documents, records, removedFiles: filesMissingFrom(kept, before) };
}

function bookDocumentPath(manifest: BookProjectManifest, write: BookDocumentWrite): string {
  const reference = resolveBookTargetFileReference(manifest, write.target);
  if (reference) return reference.path;
  throw new Error(write.baseRevision ? "聚合目标不能进入写回事务。" : NO_FILE_FOR_NEW_TEXT);
}

function longDocumentPath(
  { baseIndex, resultIndex }: LongWorkspaceOperationBatch,
  { target, baseRevision }: LongWorkspaceDocumentWrite,
): string {
  if (baseRevision === null) {
    const file = resolveLongTargetFileReference(resultIndex, target);
    // A read-only file may be created but not overwritten: it passes only while the base index has
    // no reference for the target. A write without a base revision therefore can't get round the
    // read-only check further down.
    if (!file || (file.readOnly && longReferenceExists(baseIndex, target))) {
      throw new Error(NO_FILE_FOR_NEW_TEXT);
    }
    return file.reference.path;
  }
  const file = resolveLongTargetFileReference(baseIndex, target);
  if (!file) throw new Error("只读、聚合或纯结构目标不能进入写回事务。");
  if (file.readOnly) throw new QuillmereError("storage", HISTORICAL_CONTINUITY_READ_ONLY_MESSAGE);
  return file.reference.path;
}

/**
 * Any error from the lookup counts as absence, so asking about a target that only the result index
 * knows doesn't stop the planning.
 */
function longReferenceExists(index: LongWorkspaceIndex, target: LongTarget): boolean {
  try {
    return resolveLongTargetFileReference(index, target) !== undefined;
  } catch {
    return false; // the target's object is new as well
  }
}

function ledgerRecords({ operations, resultIndex }: LongWorkspaceOperationBatch) {
  return operations.flatMap((operation): NewFile[] => {
    if (operation.kind !== "continuity-commit") return [];
    // The path comes from the commit in the result index and the content from the operation, so
    // both must carry the same commit id.
    const commit = resultIndex.ledger.commits.find(({ id }) => id === operation.commitId);
    if (!commit) throw new Error("连续性批次缺少账本文件引用。");
    return [{ path: commit.recordFile.path, content: serializeJson(operation.ledgerRecord) }];
  });
}
