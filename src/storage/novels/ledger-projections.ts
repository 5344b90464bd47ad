import { parse } from "@/domain/core/schema";
import type { LongLedgerProjections } from "@/domain/novels/changes/chapter-deletion";
import type { LongLedgerCommit } from "@/domain/novels/ledger/commits";
import {
  EMPTY_LONG_CONTINUITY_PROJECTION,
  type LongContinuityProjection,
  LongContinuityProjectionSchema,
} from "@/domain/novels/ledger/continuity";
import type { LongLedgerCommitRecord } from "@/domain/novels/ledger/record";
import { LongLedgerCommitRecordSchema } from "@/domain/novels/ledger/record-rules";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { projectFilePath } from "@/storage/files/layout/project-paths";

/**
 * What the ledger knew after each commit, for rolling it back when chapters are deleted. Only the
 * last state is stored; the others are replayed from the records, lazily, since those of every
 * commit of a long novel would fill a phone's memory.
 */
export async function loadLongLedgerProjections(
  backend: FileTreeBackend,
  projectId: string,
  { ledger }: LongWorkspaceIndex,
  signal?: AbortSignal,
): Promise<LongLedgerProjections> {
  const records: LongLedgerCommitRecord[] = [];
  const recordsThrough = new Map<string, number>();
  for (const commit of ledger.commits.toSorted((a, b) => a.sequence - b.sequence)) {
    if (signal?.aborted) throw new Error("智能体运行已停止。");
    // Commits of the other modes keep what they settled in the chapters' own files.
    if (commit.mode === "structured") {
      const record = await readRecord(backend, projectId, commit);
      if (record.schemaVersion >= 3) records.push(record);
    }
    recordsThrough.set(commit.id, records.length);
  }
  return {
    get(commitId) {
      const count = recordsThrough.get(commitId);
      return count === undefined ? undefined : projectionAfter(records.slice(0, count));
    },
  };
}

async function readRecord(
  backend: FileTreeBackend,
  projectId: string,
  commit: LongLedgerCommit,
): Promise<LongLedgerCommitRecord> {
  const text = await backend.read(projectFilePath("long", projectId, commit.recordFile.path));
  const record = parse(LongLedgerCommitRecordSchema, JSON.parse(text));
  const { id, bookId, sequence } = record;
  if (id !== commit.id || bookId !== projectId || sequence !== commit.sequence) {
    throw new Error("连续性记录与索引不一致，无法安全重建。");
  }
  return record;
}

function projectionAfter(records: readonly LongLedgerCommitRecord[]): LongContinuityProjection {
  const last = records.at(-1);
  if (!last) return EMPTY_LONG_CONTINUITY_PROJECTION;
  const facts = records.flatMap(({ factChanges }) => factChanges);
  const knowledge = records.flatMap(({ knowledgeChanges }) => knowledgeChanges);
  const openLoops = records.flatMap(({ openLoopChanges }) => openLoopChanges);
  return parse(LongContinuityProjectionSchema, {
    throughCommitId: last.id,
    facts: latestOfEach(facts, ({ factId }) => factId),
    knowledge: latestOfEach(knowledge, ({ factId, audienceType, audienceId }) =>
      [factId, audienceType, audienceId ?? ""].join("\0"),
    ),
    openLoops: latestOfEach(openLoops, ({ loopId }) => loopId),
    latestHandoff: {
      ...last.chapterOutputs.handoff,
      chapterCardId: last.chapterCardId,
      commitId: last.id,
    },
  });
}

/** A changed entry stays where the first one of its key stood. */
function latestOfEach<T>(
  changes: readonly { readonly after: T }[],
  keyOf: (entry: T) => string,
): readonly T[] {
  return [...new Map(changes.map(({ after }) => [keyOf(after), after])).values()];
}
