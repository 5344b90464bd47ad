/*
 * Stands between the app and workspace storage: it claims and loads the workspace, puts back
 * unsaved text and preferences, and creates, renames and deletes works. Both ways of loading end
 * in `withUsableModel`, so a conversation whose model is gone gets a usable one before the caller
 * sees it. The service keeps no state besides its injected options. Callers open with `bootstrap`
 * first and then hand the result to `recoverUnsaved`, which may load once more.
 */
import { type DeletionReach, withAvailableSelectedModel } from "@/domain/conversation/sessions";
import { QuillmereError } from "@/domain/core/app-error";
import { workspaceTitleSchema } from "@/domain/core/field-schemas";
import { parse, safeParse } from "@/domain/core/schema";
import { createWorkspaceStableId } from "@/domain/core/workspace-ids";
import {
  PROJECT_PREFIX,
  type WorkspaceDocumentSelection,
  type WorkspaceType,
} from "@/domain/core/workspace-records";
import { selectAvailableModelId } from "@/domain/models/settings";
import type { LongStructureSnapshot } from "@/domain/novels/changes/structure-mutations";
import {
  confirmLongWritingContextUpgrade,
  type LongWritingContextUpgrade,
  previewLongWritingContextUpgrade,
} from "@/domain/novels/long-writing-context";
import {
  createScriptProjectTemplate,
  createShortProjectTemplate,
} from "@/domain/templates/book-template";
import { createLongProjectTemplate } from "@/domain/templates/novel-template";
import { recoveryWarning } from "@/domain/workspace/recovery-warning";
import type { CompositeWorkspaceRepository } from "@/storage/workspace/composite-workspace";
import type { RootContent } from "@/storage/workspace/legacy/root-content";
import type { WorkspaceBootstrap, WorkspaceContentLoad } from "@/storage/workspace/loads";
import type { ProjectMutationCoordinator } from "@/storage/workspace/projects/changes";
import type { NewProject } from "@/storage/workspace/projects/creation";
import type { ProjectDocumentCoordinator } from "@/storage/workspace/projects/documents";
import type { UnsavedPreferencesJournal } from "@/storage/workspace/unsaved-preferences-journal";
import type { UnsavedTextJournal } from "@/storage/workspace/unsaved-text-journal";

export interface WorkspaceCreation {
  readonly workspaceType: WorkspaceType;
  readonly title: string;
  readonly genre?: string;
}

interface WorkspaceServiceOptions {
  /** False while another window has the author's works open. */
  claimWorkspace(): Promise<boolean>;
  readonly repository: CompositeWorkspaceRepository;
  readonly root: RootContent;
  readonly documents: ProjectDocumentCoordinator;
  readonly changes: ProjectMutationCoordinator;
  readonly textJournal: UnsavedTextJournal;
  readonly preferencesJournal: UnsavedPreferencesJournal;
  /** The unique part of a new id. */
  createToken(): string;
  /**
   * Gives the time stamped on new works and the one handed over when a conversation's model is
   * replaced.
   */
  now(): string;
}

/** Opens the workspace, and creates, renames and deletes its works. */
export class WorkspaceService {
  constructor(private readonly options: WorkspaceServiceOptions) {}

  /**
   * The claim comes before the first read, so a window that doesn't get it throws `busy` without
   * loading or saving anything.
   */
  async bootstrap(): Promise<WorkspaceBootstrap> {
    if (!(await this.options.claimWorkspace())) {
      throw new QuillmereError(
        "busy",
        "本地工作区已在另一个窗口中打开。请先关闭那个窗口，再重新加载。",
      );
    }
    return this.withUsableModel(await this.options.repository.bootstrap());
  }

  /** Loads the workspace after a change. A failed read fails it, and changes nothing. */
  async reload(): Promise<WorkspaceBootstrap> {
    return this.withUsableModel(await this.options.repository.reload());
  }

  /** Saves what was typed or set last, if the app went away before it could. */
  async recoverUnsaved(opened: WorkspaceBootstrap): Promise<WorkspaceBootstrap> {
    const { repository, textJournal, preferencesJournal } = this.options;
    // Text is recovered before preferences because it can force a new load, and the preferences
    // must be applied to the state that load returns.
    const { hadEntries, warnings } = await textJournal.recover();
    // Recovered entries may have made `opened` older than the store, so the workspace is read
    // again; without entries the second read is spared.
    const loaded = hadEntries ? await this.bootstrap() : opened;
    // When nothing was reloaded, `loaded` is `opened` itself and its warnings stand here twice,
    // which the next step undoes.
    const all = [
      ...opened.recoveryWarnings,
      ...loaded.recoveryWarnings,
      ...warnings.map(recoveryWarning),
    ];
    // Keyed by message, a warning keeps its first position but the last object with that text: A,
    // B, A becomes A, B.
    const recoveryWarnings = [
      ...new Map(all.map((warning) => [warning.message, warning])).values(),
    ];
    return preferencesJournal.recover({ ...loaded, recoveryWarnings }, (preferences) =>
      repository.savePreferences(preferences),
    );
  }

  /** For the work of this document; null for the root text. */
  setConversationAside(selection: WorkspaceDocumentSelection | null): Promise<void> {
    return this.options.repository.setConversationAside(selection);
  }

  deletionReach(selection: WorkspaceDocumentSelection, sessionId: string): Promise<DeletionReach> {
    return this.options.repository.deletionReach(selection, sessionId);
  }

  prepareSessionDeletion(selection: WorkspaceDocumentSelection, sessionId: string): Promise<void> {
    return this.options.repository.prepareSessionDeletion(selection, sessionId);
  }

  async createWorkspace(creation: WorkspaceCreation): Promise<WorkspaceContentLoad> {
    // The whole project is built first, so an invalid title or a failed read of the settings
    // rejects before the repository is asked to create anything.
    return this.options.repository.createProject(await this.newProject(creation));
  }

  async renameWorkspaceProject(
    projectId: string,
    workspaceType: WorkspaceType,
    title: string,
  ): Promise<void> {
    // The schema's output is what gets saved, not the raw argument. A bad title becomes an error
    // with a message that the author can read.
    const checked = safeParse(workspaceTitleSchema, title);
    if (!checked.success) {
      throw new QuillmereError("configuration", "作品名称不能为空，且最多 256 字。");
    }
    await this.options.changes.renameProject(projectId, workspaceType, checked.output);
  }

  async deleteWorkspaceProject(projectId: string, workspaceType: WorkspaceType): Promise<void> {
    // The journal forgets the work only after the deletion succeeded. In the other order, a failed
    // deletion would leave the work in place but drop its unsaved text.
    await this.options.repository.deleteProject(projectId, workspaceType);
    this.options.textJournal.forgetWork(projectId);
  }

  /** What the author is shown before a novel's old writing method gives way to today's. */
  async previewWorkspaceLongWritingContextUpgrade(
    projectId: string,
    title: string,
  ): Promise<LongWritingContextUpgrade> {
    const { agentsMd } = await this.options.changes.loadLongStructure(projectId);
    return previewLongWritingContextUpgrade(agentsMd, title);
  }

  /**
   * Loads the structure again instead of relying on the preview. The expected revision ties the
   * author's answer to the text that was shown.
   */
  async confirmWorkspaceLongWritingContextUpgrade(
    projectId: string,
    expectedRevision: string,
    title: string,
    confirmed: boolean,
  ): Promise<LongStructureSnapshot> {
    const structure = await this.options.changes.loadLongStructure(projectId);
    // This is checked before the answer is looked at, so an outdated revision fails even when the
    // author declines.
    if (structure.revision !== expectedRevision) {
      throw new QuillmereError("busy", "长篇写作方法已更新，请刷新预览后重试。");
    }
    const upgrade = previewLongWritingContextUpgrade(structure.agentsMd, title);
    const chosen = confirmLongWritingContextUpgrade(upgrade, confirmed);
    // An unchanged text, as after a refusal, is returned as loaded. Saving it would be a write
    // with nothing to change.
    if (chosen === structure.agentsMd) return structure;
    return this.options.changes.saveLongAgentsMd(projectId, expectedRevision, chosen);
  }

  /**
   * Gives back the very object it received when there is nothing to replace. Otherwise it may
   * write to the store, so even a plain load can cause a save.
   */
  private async withUsableModel(opened: WorkspaceBootstrap): Promise<WorkspaceBootstrap> {
    const { root, documents } = this.options;
    const { conversation, modelSettings, recoveryWarnings, workspace } = opened;
    if (opened.isConversationUnreadable) return opened;
    const usable = withAvailableSelectedModel(conversation, modelSettings, this.options.now());
    // The same reference means that the model is still available, which keeps an ordinary opening
    // from writing.
    if (usable === conversation) return opened;
    try {
      // Without a workspace the open text is the root text, whose conversation is stored apart
      // from those of the works.
      if (workspace) await documents.saveConversation(workspace.activeDocument.projectId, usable);
      else await root.saveConversation(usable);
      return { ...opened, conversation: usable };
    } catch {
      // One work that takes no changes must not keep the author from all the others.
      const warning = recoveryWarning(
        "会话所选模型已不可用，已临时改用可用模型，但未能保存到会话。",
      );
      // The usable model still applies in memory and earlier warnings are kept. The stored
      // conversation still names the old model, so a later load tries the replacement again.
      return { ...opened, conversation: usable, recoveryWarnings: [...recoveryWarnings, warning] };
    }
  }

  /** A new work begins as the author's settings say. */
  private async newProject(creation: WorkspaceCreation): Promise<NewProject> {
    const { workspaceType, genre } = creation;
    const { modelSettings, preferences } = await this.options.repository.loadSettings();
    const { short, script, long } = preferences.workspaceCreationDefaults;
    // An invalid title throws here. A genre of spaces trims to an empty text, and `||` turns that
    // into "其他" just as it does for a missing genre; `??` would let the empty text through.
    const input = {
      projectId: createWorkspaceStableId(PROJECT_PREFIX[workspaceType], this.options.createToken()),
      title: parse(workspaceTitleSchema, creation.title),
      genre: genre?.trim() || "其他",
      now: this.options.now(),
      selectedModelId: selectAvailableModelId(modelSettings),
    };
    // There is no default case, so under strict checks a further workspace type doesn't compile
    // until it gets a template here.
    switch (workspaceType) {
      case "short":
        return createShortProjectTemplate({ ...input, bookDefaults: short });
      case "script":
        return createScriptProjectTemplate({ ...input, bookDefaults: script });
      case "long":
        return createLongProjectTemplate({ ...input, longDefaults: long });
    }
  }
}
