import type { Conversation } from "@/domain/conversation/conversation";
import type { ConversationRewrite } from "@/domain/conversation/rewrite";
import { QuillmereError, wrapStorageError } from "@/domain/core/app-error";
import type { UserPreferences } from "@/domain/preferences/preferences";
import { createLegacyShortProjectTemplate } from "@/domain/templates/book-template";
import { recoveryWarning } from "@/domain/workspace/recovery-warning";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { type LegacyWorkspaceImportMarker, shouldImportLegacyWorkspace } from "./legacy/import";
import { LegacyConversationUnavailableError } from "./legacy/recovery";
import type { FileWorkspaceRepository, WorkspaceSettings } from "./legacy/workspace";
import type { WorkspaceBootstrap, WorkspaceContentLoad } from "./loads";
import { type ProjectWorkspaceLoad, projectSummaries } from "./project-bootstrap";
import type { NewProject } from "./project-creation";
import type { ProjectWorkspaceRepository } from "./project-workspace";
import { reconcileSyncedCreationDefaults } from "./synced-creation-defaults";

export interface CompositeWorkspaceOptions {
  readonly backend: FileTreeBackend;
  readonly projects: ProjectWorkspaceRepository;
  /** The single document and conversation of the first versions, and today's settings. */
  readonly legacy: FileWorkspaceRepository;
  readonly importMarker: LegacyWorkspaceImportMarker;
  now(): string;
}

interface LoadedContent {
  readonly works: ProjectWorkspaceLoad;
  readonly settings: WorkspaceSettings;
  /** What is there before the first work. */
  readonly firstText?: { readonly document: string; readonly conversation: Conversation };
}

const PREFERENCES_QUEUE_KEY = "preferences";

/**
 * The whole workspace: the works, the settings, and what the first versions kept beside them, which
 * becomes a work of its own once it holds anything.
 */
export class CompositeWorkspaceRepository {
  readonly projects: ProjectWorkspaceRepository;
  private readonly preferenceQueue = new ProjectOperationQueue();

  constructor(private readonly options: CompositeWorkspaceOptions) {
    this.projects = options.projects;
  }

  /** A start may write the preferences, so no other change of them comes in between. */
  bootstrap(): Promise<WorkspaceBootstrap> {
    return this.preferenceQueue.enqueue(PREFERENCES_QUEUE_KEY, async () => {
      try {
        return await this.openWorkspace();
      } catch (failure) {
        throw wrapStorageError(failure, "本地工作区初始化失败，请重试。");
      }
    });
  }

  loadSettings(): Promise<WorkspaceSettings> {
    return this.options.legacy.loadSettings();
  }

  savePreferences(preferences: UserPreferences): Promise<void> {
    return this.preferenceQueue.enqueue(PREFERENCES_QUEUE_KEY, () =>
      this.options.legacy.savePreferences(preferences),
    );
  }

  /** Saves a text that belongs to no work: there is none yet. */
  async saveDocument(text: string): Promise<void> {
    const open = await this.projects.documents.currentSelection();
    if (open) return this.projects.documents.save(open, text);
    await this.options.importMarker.forget();
    await this.options.legacy.saveDocument(text);
  }

  async saveConversation(conversation: Conversation, rewrite?: ConversationRewrite): Promise<void> {
    const { documents } = this.projects;
    const open = await documents.currentSelection();
    if (open) return documents.saveConversation(open.projectId, conversation, rewrite);
    if (conversation.messages.length > 0) await this.options.importMarker.forget();
    await this.options.legacy.saveConversation(conversation, rewrite);
  }

  async createProject(template: NewProject): Promise<WorkspaceContentLoad> {
    if (await this.isLegacyImportDue()) await this.loadContent(true);
    return contentLoad(await this.projects.createProject(template));
  }

  private async openWorkspace(): Promise<WorkspaceBootstrap> {
    const { backend, legacy } = this.options;
    const { settings, firstText, works } = await this.loadAtStart();
    const warnings = [...settings.recoveryWarnings.map(recoveryWarning), ...works.recoveryWarnings];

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
      await legacy.savePreferences(preferences).catch(() => {}); // the next start finds them again
    }

    return {
      ...(works.active || !firstText ? contentLoad(works) : firstText),
      modelSettings: settings.modelSettings,
      preferences,
      ...(catalogLibraries && { catalogLibraries }),
      recoveryWarnings: warnings,
    };
  }

  /** An old text that can't become a work, as on a full disk, is shown where it is. */
  private async loadAtStart(): Promise<LoadedContent> {
    if (!(await this.isLegacyImportDue())) return this.loadContent(false);
    try {
      return await this.loadContent(true);
    } catch (failure) {
      const content = await this.loadContent(false);
      if (content.works.active) return content; // it has become one after all
      return { ...content, works: withImportWarning(content.works, failure) };
    }
  }

  /**
   * The works, with the old single document among them if it is due. Otherwise that document is
   * opened only when there is nothing else to show.
   */
  private async loadContent(isImportDue: boolean): Promise<LoadedContent> {
    const works = await this.projects.bootstrap();
    if (works.active && !isImportDue) return { works, settings: await this.loadSettings() };
    try {
      const old = await this.options.legacy.bootstrap();
      const all = isImportDue ? await this.importLegacy(old, works) : works;
      return { works: all, settings: old, firstText: old };
    } catch (failure) {
      if (!works.active) throw failure;
      return { works: withImportWarning(works, failure), settings: await this.loadSettings() };
    }
  }

  private isLegacyImportDue(): Promise<boolean> {
    const { backend, importMarker } = this.options;
    return shouldImportLegacyWorkspace(backend, importMarker);
  }

  /** Makes a short story of the old text and conversation. What was open stays open. */
  private async importLegacy(
    legacy: { readonly document: string; readonly conversation: Conversation },
    works: ProjectWorkspaceLoad,
  ): Promise<ProjectWorkspaceLoad> {
    const template = createLegacyShortProjectTemplate({
      document: legacy.document,
      conversation: legacy.conversation,
      migratedAt: this.options.now(),
    });
    const isThere = projectSummaries(works.catalog.registry).some(
      ({ id }) => id === template.projectId,
    );
    if (isThere) return works;
    if (await this.options.backend.exists(template.rootPath)) {
      // No failure: this one would never pass, and keep the author from making any work.
      const taken = new QuillmereError("storage", "先前导入的旧版文稿无法打开，请恢复备份后重试。");
      return withImportWarning(works, taken);
    }

    const imported = await this.projects.createProject(template);
    await this.options.importMarker.recordCompleted().catch(() => {}); // the work itself tells as well
    const openBefore = works.active?.document.selection;
    if (!openBefore) return imported;
    const reopened = await this.projects.documents.select(openBefore);
    return {
      ...imported,
      active: reopened.active,
      catalog: { ...imported.catalog, session: reopened.session },
      recoveryWarnings: [...imported.recoveryWarnings, ...reopened.recoveryWarnings],
    };
  }
}

function withImportWarning(works: ProjectWorkspaceLoad, failure: unknown): ProjectWorkspaceLoad {
  return {
    ...works,
    recoveryWarnings: [recoveryWarning(importWarning(failure)), ...works.recoveryWarnings],
  };
}

/** Why the old document is not among the works yet. Each start tries again. */
function importWarning(failure: unknown): string {
  if (failure instanceof LegacyConversationUnavailableError) {
    return "旧版会话无法读取，原始文件已保留并停止写入；已打开可用作品，请恢复旧版数据备份。";
  }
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
    recoveryWarnings,
  };
}
