/*
 * Completes a reply append that stopped halfway, so that the migration afterwards reads the
 * finished text and chat. The ids of manifest, index and directory must agree, no proposal intent
 * may be open, and the append intent must name a file of the index. Each of these checks throws
 * before the first write, which leaves a refused novel as it was. The writes replace whole files,
 * so a second run after a stop gives the same result.
 */
import { conversationSchema } from "@/domain/conversation/conversation";
import { parse } from "@/domain/core/schema";
import { workspaceAppendIntentSchema } from "@/domain/workspace/append-intent";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { joinWorkspacePath, workspaceBaseName } from "@/storage/files/backend/file-tree-paths";
import {
  PROJECT_AGENT_PROPOSAL_GENERATION_INTENT_FILE,
  PROJECT_AGENT_PROPOSAL_INTENT_FILE,
  PROJECT_APPEND_INTENT_FILE,
  PROJECT_CONVERSATION_FILE,
} from "@/storage/files/layout/project-paths";
import { collectLongWorkspaceV2FileReferences, continuityFiles } from "./old-files";
import { longProjectManifestSchema } from "./old-manifest";
import { OLD_NOVEL_COPY } from "./old-novel-copy";
import { parseOrMigrateLongWorkspaceIndexV2 } from "./version-2";

/**
 * Finishes an interrupted append before an old novel is migrated. A novel that can't be migrated
 * safely is refused and left as it is.
 */
export async function recoverLegacyLongBeforeMigration(
  backend: FileTreeBackend,
  writer: AtomicFileWriter,
  projectRoot: string,
  storedManifest: unknown,
  storedIndex: unknown,
): Promise<void> {
  const { id } = parse(longProjectManifestSchema, storedManifest);
  const index = parseOrMigrateLongWorkspaceIndexV2(storedIndex);
  if (index.bookId !== id || workspaceBaseName(projectRoot) !== id) {
    throw new Error("旧版长篇目录与清单身份不一致，已停止升级。");
  }
  const inNovel = (path: string) => joinWorkspacePath(projectRoot, path);
  // Proposal intents are only detected here, not completed: one of either kind is enough to refuse
  // the novel.
  const hasProposalIntents = await Promise.all([
    backend.exists(inNovel(PROJECT_AGENT_PROPOSAL_INTENT_FILE)),
    backend.exists(inNovel(PROJECT_AGENT_PROPOSAL_GENERATION_INTENT_FILE)),
  ]);
  if (hasProposalIntents.includes(true)) {
    throw new Error(
      "旧版长篇有未完成的智能体写回事务，请先用升级前版本完成恢复；原始数据保持完整。",
    );
  }
  const intentPath = inNovel(PROJECT_APPEND_INTENT_FILE);
  if (!(await backend.exists(intentPath))) return;

  const intentText = await backend.read(intentPath);
  const intent = parse(workspaceAppendIntentSchema, JSON.parse(intentText));
  // Id and path must match the same reference; a known id with another file's path finds nothing.
  const document = collectLongWorkspaceV2FileReferences(index).find(
    (file) => file.id === intent.documentId && file.path === intent.documentPath,
  );
  // The set compares by identity, which works because both lists hold the index's own reference
  // objects. Bodies and cards stay open to an append, continuity files don't.
  const sealed = new Set(index.chapters.flatMap(continuityFiles));
  if (!document || sealed.has(document) || intent.projectId !== id) {
    throw new Error("旧版长篇追加事务无法验证，已停止升级；原始数据保持完整。");
  }
  // oldNovelCopies skips the transactions directory, so this is the copy that outlives the
  // deletion below.
  await writer.write(inNovel(`${OLD_NOVEL_COPY}/${PROJECT_APPEND_INTENT_FILE}`), intentText);
  await writer.write(inNovel(document.path), intent.documentContent);
  const conversationPath = inNovel(PROJECT_CONVERSATION_FILE);
  await writer.writeJson(conversationPath, intent.conversation, conversationSchema);
  await backend.delete(intentPath); // last: until then the next start does all of it again
}
