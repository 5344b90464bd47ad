import { parse } from "@/domain/core/schema";
import type { LongLedgerProjections } from "@/domain/novels/changes/chapter-deletion";
import {
  EMPTY_LONG_CONTINUITY_PROJECTION,
  type LongContinuityProjection,
  LongContinuityProjectionSchema,
} from "@/domain/novels/continuity";
import {
  type LongLedgerCommitRecord,
  LongLedgerCommitRecordSchema,
} from "@/domain/novels/ledger-record";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { FileTreeBackend } from "@/storage/files/file-tree-backend";
import { projectFilePath } from "@/storage/files/project-paths";

/**
 * What the ledger knew after each of its commits. Only the last state is stored: the others are
 * told again from the records, for when chapters go and the ledger must step back.
 */
export async function loadLongLedgerProjections(
  backend: FileTreeBackend,
  projectId: string,
  { ledger }: LongWorkspaceIndex,
  signal?: AbortSignal,
): Promise<LongLedgerProjections> {
  const projections = new Map<string, LongContinuityProjection>();
  let projection: LongContinuityProjection = EMPTY_LONG_CONTINUITY_PROJECTION;
  for (const commit of ledger.commits.toSorted((a, b) => a.sequence - b.sequence)) {
    if (signal?.aborted) throw signal.reason ?? new Error("智能体运行已停止。");
    // Commits of the other modes keep what they settled in the chapters' own files.
    if (commit.mode === "structured") {
      const text = await backend.read(projectFilePath("long", projectId, commit.recordFile.path));
      const record = parse(LongLedgerCommitRecordSchema, JSON.parse(text));
      const { id, bookId, sequence } = record;
      if (id !== commit.id || bookId !== projectId || sequence !== commit.sequence) {
        throw new Error("连续性记录与索引不一致，无法安全重建。");
      }
      if (record.schemaVersion >= 3) projection = after(projection, record);
    }
    projections.set(commit.id, projection);
  }
  return projections;
}

function after(
  { facts, knowledge, openLoops }: LongContinuityProjection,
  record: LongLedgerCommitRecord,
): LongContinuityProjection {
  return parse(LongContinuityProjectionSchema, {
    throughCommitId: record.id,
    facts: replacing(facts, record.factChanges, ({ factId }) => factId),
    knowledge: replacing(knowledge, record.knowledgeChanges, (known) =>
      [known.factId, known.audienceType, known.audienceId ?? ""].join("\0"),
    ),
    openLoops: replacing(openLoops, record.openLoopChanges, ({ loopId }) => loopId),
    latestHandoff: {
      ...record.chapterOutputs.handoff,
      chapterCardId: record.chapterCardId,
      commitId: record.id,
    },
  });
}

/** A changed entry stays where the first one of its key stood; new ones follow at the end. */
function replacing<T>(
  entries: readonly T[],
  changes: readonly { readonly after: T }[],
  keyOf: (entry: T) => string,
): readonly T[] {
  const byKey = new Map(entries.map((entry) => [keyOf(entry), entry]));
  for (const { after: entry } of changes) byKey.set(keyOf(entry), entry);
  return [...byKey.values()];
}
