import type { WorkspaceDocumentSelection, WorkspaceType } from "@/domain/core/workspace-records";
import { assertLongWorkspaceDocumentWritable } from "@/domain/novels/documents";
import {
  type WorkspaceAppendIntent,
  workspaceAppendIntentSchema,
} from "@/domain/workspace/append-intent";
import type { BookProjectRepository } from "@/storage/books/repository";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import type { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import {
  projectAppendIntentPath,
  projectConversationPath,
  selectionFilePath,
} from "@/storage/files/layout/project-paths";
import { InvalidWorkspaceJsonError, readValidatedJson } from "@/storage/files/validated-json";
import type { LongProjectRepository } from "@/storage/novels/repository";
import type { ProjectRecovery, ProjectSyncBlock } from "@/storage/workspace/ports";
import { replayAppend } from "./replay";

export interface ProjectAppendOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly corruptBackup: CorruptFileBackup;
  readonly books: BookProjectRepository;
  readonly longProjects: LongProjectRepository;
  readonly syncBlock: ProjectSyncBlock;
}

const DAMAGED_INTENT =
  "一部作品上次追加的正文没有写完，追加记录已损坏并换名保留；作品可以继续编辑，请核对最近的正文。";

/**
 * Replays appends that a crash interrupted in an earlier version. No current code writes these
 * intents, but an author may upgrade from such a version.
 *
 * A work stays locked until its append is replayed. An intent that doesn't fit is backed up, and
 * keeps the work locked at every start for as long as the backup exists. One that is no JSON can't be
 * replayed by anybody, so it only is backed up.
 */
export class ProjectAppendTransactionCoordinator {
  private readonly options: ProjectAppendOptions;
  private readonly lockedProjects = new Set<string>();

  constructor(options: ProjectAppendOptions) {
    this.options = options;
  }

  assertMutable(projectId: string): void {
    if (this.lockedProjects.has(projectId)) {
      throw new Error(`作品 ${projectId} 的正文追加尚未恢复，编辑已锁定。`);
    }
    this.options.syncBlock.assertProjectWritable(projectId);
  }

  isLocked(projectId: string): boolean {
    return this.lockedProjects.has(projectId) || this.syncBlocked(projectId);
  }

  lockedProjectIds(): readonly string[] {
    const blocked = this.options.syncBlock.blockedProjectId ?? [];
    return [...new Set([...this.lockedProjects].concat(blocked))];
  }

  syncBlocked(projectId: string): boolean {
    return this.options.syncBlock.blockedProjectId === projectId;
  }

  lockProject(projectId: string): void {
    this.lockedProjects.add(projectId);
  }

  async recover(type: WorkspaceType, projectId: string): Promise<ProjectRecovery> {
    const { backend, corruptBackup } = this.options;
    const path = projectAppendIntentPath(type, projectId);
    if (!(await backend.exists(path))) {
      if (!(await corruptBackup.hasJson(path))) return this.unlocked(projectId);
      const warning = `作品 ${projectId} 存在未解决的损坏追加事务，编辑保持锁定。`;
      return this.keepLocked(projectId, warning);
    }
    this.lockProject(projectId);
    if (await corruptBackup.moveUnlessJson(path)) {
      const { locked } = await this.recover(type, projectId); // an earlier backup may lock the work
      return { recovered: false, locked, warnings: [DAMAGED_INTENT] };
    }
    const intent = await this.readIntent(path, type, projectId);
    if (intent === null) {
      const backup = await corruptBackup.move(path);
      const warning = `作品 ${projectId} 的追加事务损坏，已备份到 ${backup}；编辑保持锁定。`;
      return this.keepLocked(projectId, warning);
    }
    await this.apply(intent);
    this.lockedProjects.delete(projectId);
    const warnings = [`已恢复作品 ${projectId} 上次未完成的正文追加。`];
    return { recovered: true, locked: false, warnings };
  }

  async apply(intent: WorkspaceAppendIntent): Promise<void> {
    const { workspaceType, projectId, conversation, documentContent } = intent;
    const { writer, longProjects } = this.options;
    const selection = selectionFromIntent(intent);
    await replayAppend(this.options, {
      intentPath: projectAppendIntentPath(workspaceType, projectId),
      conversationPath: projectConversationPath(workspaceType, projectId),
      conversation,
      writeDocument: () =>
        workspaceType === "long"
          ? longProjects.writeDocument(selection, documentContent)
          : writer.write(selectionFilePath(selection), documentContent),
    });
  }

  private keepLocked(projectId: string, warning: string): ProjectRecovery {
    this.lockProject(projectId);
    return { recovered: false, locked: true, warnings: [warning] };
  }

  /** Also lifts the lock that an earlier look at a failing disk has left. */
  private unlocked(projectId: string): ProjectRecovery {
    this.lockedProjects.delete(projectId);
    return { recovered: false, locked: false, warnings: [] };
  }

  /** Null for an intent that is corrupt or does not fit its work. */
  private async readIntent(
    path: string,
    type: WorkspaceType,
    projectId: string,
  ): Promise<WorkspaceAppendIntent | null> {
    const { backend, books, longProjects } = this.options;
    // Load the work first: a failure to read it must not make the intent count as corrupt.
    await (type === "long" ? longProjects.load(projectId) : books.loadManifest(type, projectId));
    const stored = readValidatedJson(backend, path, workspaceAppendIntentSchema);
    const intent = await stored.catch((failure) => {
      if (failure instanceof InvalidWorkspaceJsonError) return null;
      throw failure;
    });
    if (intent?.projectId !== projectId || intent.workspaceType !== type) return null;
    return this.validateSelection(selectionFromIntent(intent)).then(
      () => intent,
      () => null,
    );
  }

  private async validateSelection(selection: WorkspaceDocumentSelection): Promise<unknown> {
    const { books, longProjects } = this.options;
    if (selection.workspaceType !== "long") return books.validateDocumentSelection(selection);
    const { index } = await longProjects.load(selection.projectId);
    assertLongWorkspaceDocumentWritable(index, selection);
    return longProjects.validateDocumentSelection(selection);
  }
}

function selectionFromIntent(intent: WorkspaceAppendIntent): WorkspaceDocumentSelection {
  const { projectId, workspaceType, documentId, documentPath } = intent;
  return { projectId, workspaceType, documentId, documentPath, title: documentPath };
}
