import type { DeletionReach } from "@/domain/conversation/sessions";
import { wrapStorageError } from "@/domain/core/app-error";
import type { WorkspaceDocumentSelection, WorkspaceType } from "@/domain/core/workspace-records";
import type { UserPreferences } from "@/domain/preferences/preferences";
import { recoveryWarning } from "@/domain/workspace/recovery-warning";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { projectRootPath } from "@/storage/files/layout/project-paths";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import type { RootContent } from "./legacy/root-content";
import type { FileWorkspaceRepository, WorkspaceSettings } from "./legacy/workspace";
import type { WorkspaceBootstrap, WorkspaceContentLoad } from "./loads";
import type { LostStructures } from "./lost-structures";
import type { SyncRecovery } from "./ports";
import type { ProjectWorkspaceLoad } from "./projects/bootstrap";
import type { ProjectMutationCoordinator } from "./projects/changes";
import type { NewProject } from "./projects/creation";
import type { ProjectWorkspaceRepository } from "./projects/workspace";
import { reconcileSyncedCreationDefaults } from "./synced-creation-defaults";

export interface CompositeWorkspaceOptions {
  readonly backend: FileTreeBackend;
  readonly projects: ProjectWorkspaceRepository;
  readonly changes: ProjectMutationCoordinator;
  /** Owns the root files, the settings among them. */
  readonly legacy: FileWorkspaceRepository;
  readonly root: RootContent;
  readonly sync: SyncRecovery;
  readonly lostStructures: LostStructures;
}

const PREFERENCES_QUEUE_KEY = "preferences";

/** The whole workspace: the works, the settings, and the root text that is shown without a work. */
export class CompositeWorkspaceRepository {
  readonly projects: ProjectWorkspaceRepository;
  private readonly preferenceQueue = new ProjectOperationQueue();

  constructor(private readonly options: CompositeWorkspaceOptions) {
    this.projects = options.projects;
  }

  /** The load at start-up. It opens another document when the stored one cannot be read. */
  bootstrap(): Promise<WorkspaceBootstrap> {
    return this.load(async () => {
      const works = await this.projects.bootstrap();
      const copied = await this.copyLostTexts(works);
      if (copied.length === 0) return works;
      const loaded = await this.projects.reload();
      const recoveryWarnings = [...works.recoveryWarnings, ...copied.map(recoveryWarning)];
      return { ...loaded, recoveryWarnings };
    });
  }

  /** The load after a change. It fails when the open document cannot be read. */
  reload(): Promise<WorkspaceBootstrap> {
    return this.load(() => this.projects.reload());
  }

  loadSettings(): Promise<WorkspaceSettings> {
    return this.options.legacy.loadSettings();
  }

  savePreferences(preferences: UserPreferences): Promise<void> {
    return this.preferenceQueue.enqueue(PREFERENCES_QUEUE_KEY, () =>
      this.options.legacy.savePreferences(preferences),
    );
  }

  async createProject(template: NewProject): Promise<WorkspaceContentLoad> {
    await this.options.sync.recoverOrBlock(); // the loads report its warning
    try {
      await this.options.root.importIfDue([]);
    } catch (failure) {
      // The root text is on the screen and would vanish behind the new work.
      if ((await this.projects.documents.currentSelection()) === null) throw failure;
    }
    return contentLoad(await this.projects.createProject(template));
  }

  async deleteProject(projectId: string, type: WorkspaceType): Promise<void> {
    await this.options.root.discardCopyOf(projectId);
    await this.options.changes.deleteProject(projectId, type);
  }

  /** Begins a new conversation, and keeps the unreadable one. Without a selection, that of the root text. */
  async setConversationAside(selection: WorkspaceDocumentSelection | null): Promise<void> {
    if (selection === null) return this.options.root.setConversationAside();
    const { sync } = this.options;
    await this.projects.documents.setConversationAside(selection, () =>
      sync.forgetConversation(selection),
    );
  }

  /** A session that can't be read here may be whole on another device. */
  async deletionReach(
    selection: WorkspaceDocumentSelection,
    sessionId: string,
  ): Promise<DeletionReach> {
    if (!(await this.options.sync.hasSyncedSession(selection, sessionId))) return "this device";
    return (await this.canReadSession(selection, sessionId))
      ? "all devices"
      : "this device for now";
  }

  /** Before a session is deleted. Sync must not take one that can't be read for deleted, so it comes back. */
  async prepareSessionDeletion(
    selection: WorkspaceDocumentSelection,
    sessionId: string,
  ): Promise<void> {
    const { sync } = this.options;
    if (!(await sync.hasSyncedSession(selection, sessionId).catch(() => true))) return;
    if (await this.canReadSession(selection, sessionId)) return;
    await this.options.sync.forgetConversation(selection, sessionId);
  }

  private canReadSession(selection: WorkspaceDocumentSelection, sessionId: string) {
    return this.projects.documents.readSession(selection, sessionId, "whole").then(
      () => true,
      () => false,
    );
  }

  private copyLostTexts({ trees, catalog, catalogScan, formerTitles }: ProjectWorkspaceLoad) {
    const works = trees.map(({ workspaceType, projectId }) =>
      projectRootPath(workspaceType, projectId),
    );
    const libraries = catalogScan.registrations.map(({ projectPath }) => projectPath);
    const known = new Set([...works, ...libraries]);
    const titles = new Map(formerTitles);
    for (const { id, workspaceType, title } of catalog.projects) {
      titles.set(projectRootPath(workspaceType, id), title);
    }
    const copying = this.options.lostStructures.copyTexts(known, titles);
    return copying.catch(() => []); // the next start tries again
  }

  /** A load may write the preferences, so it holds their lock. */
  private load(loadWorks: () => Promise<ProjectWorkspaceLoad>): Promise<WorkspaceBootstrap> {
    return this.preferenceQueue.enqueue(PREFERENCES_QUEUE_KEY, async () => {
      try {
        // First of all: in a half-replaced workspace, the old root text would be imported again.
        const syncWarnings = await this.options.sync.recoverOrBlock();
        const importWarnings = await this.tryImport();
        const warnings = [...syncWarnings, ...importWarnings];
        return await this.openWorkspace(await loadWorks(), warnings);
      } catch (failure) {
        throw wrapStorageError(failure, "本地工作区初始化失败，请重试。");
      }
    });
  }

  /** A root text that cannot be imported, as on a full disk, stays for the next load to try. */
  private async tryImport(): Promise<readonly string[]> {
    const warnings: string[] = [];
    await this.options.root
      .importIfDue(warnings)
      .catch((failure) => warnings.push(importWarning(failure)));
    return warnings;
  }

  private async openWorkspace(
    works: ProjectWorkspaceLoad,
    earlierWarnings: readonly string[],
  ): Promise<WorkspaceBootstrap> {
    const { backend, legacy, root } = this.options;
    const rootContent = works.active ? null : await root.open();
    const settings = rootContent ?? (await this.loadSettings());
    const warnings = [
      ...[...earlierWarnings, ...settings.recoveryWarnings].map(recoveryWarning),
      ...works.recoveryWarnings,
    ];

    const catalogLibraries = await this.projects.libraries
      .bootstrap({ registry: works.catalog.registry, catalogScan: works.catalogScan })
      .catch((failure) => {
        const warning = "技能库或素材库初始化失败，已跳过损坏项。";
        warnings.push(recoveryWarning(wrapStorageError(failure, warning).message));
        return undefined;
      });

    const { workspaceCreationDefaults } = settings.preferences;
    const synced = await reconcileSyncedCreationDefaults(
      backend,
      works.catalog.projects,
      workspaceCreationDefaults,
    );
    warnings.push(...synced.warnings.map(recoveryWarning));
    const preferences = { ...settings.preferences, workspaceCreationDefaults: synced.defaults };
    if (synced.defaults !== workspaceCreationDefaults) {
      await legacy.savePreferences(preferences).catch(() => {}); // the next load finds them again
    }

    return {
      ...(rootContent ?? contentLoad(works)),
      modelSettings: settings.modelSettings,
      preferences,
      ...(catalogLibraries && { catalogLibraries }),
      recoveryWarnings: warnings,
    };
  }
}

function importWarning(failure: unknown): string {
  const { message } = wrapStorageError(failure, "请重新加载后重试。");
  return `旧版文稿尚未导入，原始文件已保留：${message}`;
}

function contentLoad(works: ProjectWorkspaceLoad): WorkspaceContentLoad {
  const { catalog, trees, active, recoveryWarnings } = works;
  if (!active) throw new Error("Workspace project has no active document.");
  return {
    workspace: { catalog, trees, activeDocument: active.document.selection },
    document: active.document.content,
    conversation: active.conversation,
    isConversationUnreadable: active.isConversationUnreadable,
    recoveryWarnings,
  };
}
