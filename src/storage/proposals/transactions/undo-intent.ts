import { bookProjectManifestSchema } from "@/domain/books/manifest";
import { QuillmereError } from "@/domain/core/app-error";
import { serializeJson } from "@/domain/core/json-text";
import { parse } from "@/domain/core/schema";
import type { BookType } from "@/domain/core/workspace-records";
import { nextLongRevision } from "@/domain/novels/changes/structure-plan";
import { revertedLongIndex } from "@/domain/proposals/applying/revert-index";
import type { ProposalUndoSnapshot } from "@/domain/proposals/intent";
import { type AgentProposal, agentProposalSchema } from "@/domain/proposals/proposal";
import { PROJECT_MANIFEST_FILE } from "@/storage/files/layout/project-paths";
import {
  type FileChanges,
  type IntentBuilderOptions,
  novelRecordWrites,
  type PreparedProposal,
  prepareIntent,
} from "./intent-files";
import type { Work } from "./work-files";

/** The intent that takes an applied proposal back, unless anything it wrote has changed since. */
export async function buildUndoIntent(
  options: IntentBuilderOptions,
  applied: AgentProposal,
): Promise<PreparedProposal> {
  const { workspaceType, projectId, undoSnapshot: snapshot } = applied;
  if (applied.status !== "applied" || applied.discardedAt !== undefined || !snapshot) {
    throw new QuillmereError("configuration", "这项修改没有可用的撤销记录。");
  }
  const discardedAt = options.now();
  const changes = await (workspaceType === "long"
    ? restoreNovel(options, applied, snapshot, discardedAt)
    : restoreBook(options, { workspaceType, projectId }, snapshot, discardedAt));
  const undone = parse(agentProposalSchema, {
    ...applied,
    revision: applied.revision + 1,
    discardedAt,
    statusMessage: "已撤销这次修改，恢复到应用前的内容。",
  });
  return prepareIntent(options, undone, changes);
}

async function restoreBook(
  options: IntentBuilderOptions,
  work: Work & { readonly workspaceType: BookType },
  snapshot: ProposalUndoSnapshot,
  now: string,
): Promise<FileChanges> {
  await assertUnchanged(options, work, snapshot);
  const current = await options.books.loadManifest(work.workspaceType, work.projectId);
  const fileWrites = snapshot.fileWrites.map((write) => {
    if (write.path !== PROJECT_MANIFEST_FILE) return write;
    const before = parse(bookProjectManifestSchema, JSON.parse(write.content));
    const updatedAt = nextLongRevision(current.updatedAt, now);
    const restored = { ...before, revision: current.revision + 1, updatedAt };
    return { ...write, content: serializeJson(restored) };
  });
  return { fileWrites, fileDeletes: snapshot.fileDeletes };
}

/** The index and the manifest are made from today's, since the app keeps writing times into them. */
async function restoreNovel(
  options: IntentBuilderOptions,
  applied: AgentProposal,
  { indexPath, fileWrites, fileDeletes }: ProposalUndoSnapshot,
  now: string,
): Promise<FileChanges> {
  const batch = applied.longOperationBatch;
  if (!batch) throw new QuillmereError("storage", "撤销记录缺少长篇索引片段。");
  const documents = fileWrites.filter(
    ({ path }) => path !== indexPath && path !== PROJECT_MANIFEST_FILE,
  );
  await assertUnchanged(options, applied, { fileWrites: documents, fileDeletes });
  const { manifest, index } = await options.novels.load(applied.projectId);
  const reverted = revertedLongIndex(batch, index, nextLongRevision(index.updatedAt, now));
  if (!reverted) throw changedSinceApplied();
  const records = await novelRecordWrites(options, applied, manifest, reverted);
  return {
    fileWrites: [...documents, records.indexWrite, records.manifestWrite],
    fileDeletes,
    writtenNovel: records.writtenNovel,
  };
}

async function assertUnchanged(
  { revisions }: IntentBuilderOptions,
  work: Work,
  { fileWrites, fileDeletes }: FileChanges,
): Promise<void> {
  for (const { path, expectedContentRevision } of [...fileWrites, ...fileDeletes]) {
    if (!(await revisions.fileMatches(work, path, expectedContentRevision))) {
      throw changedSinceApplied();
    }
  }
}

function changedSinceApplied(): QuillmereError {
  return new QuillmereError("storage", "目标内容在保存后已变化，无法撤销；已保留当前内容。");
}
