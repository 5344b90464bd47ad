import { safeParse } from "@/domain/core/schema";
import { withRecordedThrough } from "@/domain/novels/changes/chapter-order";
import { LONG_WORKSPACE_INDEX_PATH } from "@/domain/novels/files/long-files";
import { LongWorkspaceIndexSnapshotObjectSchema } from "@/domain/novels/long-index";
import { canonicalFile } from "@/domain/sync/canonical-json";
import type { SyncItem } from "@/domain/sync/item";

/**
 * Two devices that each record chapters give their commits the same numbers, and each notes how far
 * its own reach. Numbers them on in the merged order, and notes how far they reach together.
 */
export function withOneLedger(files: SyncItem["files"]): SyncItem["files"] {
  const merged: unknown = JSON.parse(files[LONG_WORKSPACE_INDEX_PATH] ?? "null");
  const parsed = safeParse(LongWorkspaceIndexSnapshotObjectSchema, merged);
  if (!parsed.success) return files; // the item is checked as a whole later
  const index = parsed.output;
  const records: Record<string, string> = {};
  let last = 0;
  // Where both have recorded the same chapters, the author has chosen one side's commit.
  const chosen = new Set(index.chapters.map(({ commitId }) => commitId));
  const recorded = index.ledger.commits.filter(({ id }) => chosen.has(id));
  const commits = recorded.map((commit) => {
    last = Math.max(commit.sequence, last + 1);
    if (last === commit.sequence) return commit;
    const { path } = commit.recordFile;
    const record = files[path];
    if (record !== undefined) {
      records[path] = canonicalFile({ ...JSON.parse(record), sequence: last });
    }
    return { ...commit, sequence: last };
  });
  const next = withRecordedThrough({ ...index, ledger: { ...index.ledger, commits } });
  return { ...files, ...records, [LONG_WORKSPACE_INDEX_PATH]: canonicalFile(next) };
}
