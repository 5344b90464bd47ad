import { bookProjectManifestSchema } from "@/domain/books/manifest";
import {
  type AgentResourceBindings,
  agentResourceBindingsSchema,
  createEmptyAgentResourceBindings,
  duplicateAgentResourceLibraryIds,
} from "@/domain/catalog/resource-bindings";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { serializeJson } from "@/domain/core/text/json-text";
import type { BookType, WorkspaceType } from "@/domain/core/workspace-records";
import { nextLongRevision } from "@/domain/novels/changes/structure-plan";
import { LongProjectManifestSchema } from "@/domain/novels/long-manifest";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import type { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import {
  PROJECT_AGENT_RESOURCES_FILE,
  projectAgentResourcesPath,
  projectManifestPath,
  projectRootPath,
} from "@/storage/files/layout/project-paths";
import { InvalidWorkspaceJsonError, readValidatedJson } from "@/storage/files/validated-json";
import type { LoadedLongProject } from "@/storage/novels/parse-cache";
import type { NovelRecords } from "@/storage/novels/records";
import type { AgentTransactionLocks } from "@/storage/proposals/transactions/locks";

export interface AgentResourceStorageOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly corruptBackup: CorruptFileBackup;
  readonly locks: AgentTransactionLocks;
  readonly novels: Pick<NovelRecords, "open" | "commit">;
  now(): string;
}

export type LinkedLibraries = Pick<
  AgentResourceBindings,
  "linkedMaterialIdsByKind" | "linkedSkillIdsByKind"
>;

class AgentResourceRevisionConflictError extends QuillmereError {
  override readonly name = "AgentResourceRevisionConflictError";

  constructor(
    readonly expectedRevision: number,
    readonly actualRevision: number,
  ) {
    super("busy", "作品素材或技能绑定已发生变化，请刷新后重试。");
  }
}

/**
 * The libraries bound to each work. A novel also has them in its manifest, which the desktop edition
 * shares: there the manifest wins, and the bindings file only adds the revision.
 */
export class AgentResourceStorage {
  constructor(private readonly options: AgentResourceStorageOptions) {}

  load(projectId: string, type: WorkspaceType): Promise<AgentResourceBindings> {
    return this.options.locks.runExclusive(projectId, () => this.loadUnlocked(projectId, type));
  }

  /** Whether the bindings that `load` gives are empty because they can't be read. */
  async isUnreadable(projectId: string, type: WorkspaceType): Promise<boolean> {
    if (type === "long") return false; // the manifest has them too
    return this.readFile(projectId, type).then(
      () => false,
      () => true,
    );
  }

  save(
    projectId: string,
    type: WorkspaceType,
    expectedRevision: number,
    libraries: LinkedLibraries,
  ): Promise<AgentResourceBindings> {
    return this.options.locks.runExclusive(projectId, async () => {
      assertEachBoundOnce(libraries);
      const current = await this.loadUnlocked(projectId, type);
      if (current.revision !== expectedRevision) {
        throw new AgentResourceRevisionConflictError(expectedRevision, current.revision);
      }
      const next = nextBindings(current, libraries, this.options.now());
      return type === "long" ? this.saveLongResourceBindings(next) : this.write(next);
    });
  }

  private async loadUnlocked(
    projectId: string,
    type: WorkspaceType,
  ): Promise<AgentResourceBindings> {
    if (!(await this.options.backend.exists(projectManifestPath(type, projectId)))) {
      throw new Error("作品不存在，不能读取或更新智能体资源绑定。");
    }
    if (type === "long") return this.loadLongResourceBindings(projectId);
    return this.read(projectId, type, await this.loadBookTimestamp(projectId, type));
  }

  private async loadBookTimestamp(projectId: string, type: BookType): Promise<string> {
    const path = projectManifestPath(type, projectId);
    const manifest = await readValidatedJson(this.options.backend, path, bookProjectManifestSchema);
    if (manifest.id !== projectId || manifest.bookType !== type) {
      throw new InvalidWorkspaceJsonError(path);
    }
    return manifest.updatedAt;
  }

  /** Writes when the manifest was changed elsewhere, so that an open editor's revision goes stale. */
  private async loadLongResourceBindings(projectId: string): Promise<AgentResourceBindings> {
    // Opening comes first: it finishes an interrupted save, which also replaces the bindings file.
    const { manifest } = await this.openNovel(projectId);
    const stored = await this.read(projectId, "long", manifest.updatedAt);
    if (JSON.stringify(librariesOf(stored)) === JSON.stringify(librariesOf(manifest)))
      return stored;
    return this.write(nextBindings(stored, manifest, manifest.updatedAt));
  }

  private async saveLongResourceBindings(
    bindings: AgentResourceBindings,
  ): Promise<AgentResourceBindings> {
    const { manifest, index } = await this.openNovel(bindings.projectId);
    const updatedAt = nextLongRevision(index.updatedAt, bindings.updatedAt);
    const saved = { ...bindings, updatedAt };
    await this.keepUnreadable(bindings);
    await this.options.novels.commit(
      parse(LongProjectManifestSchema, { ...manifest, ...librariesOf(saved) }),
      { ...index, updatedAt },
      [[PROJECT_AGENT_RESOURCES_FILE, serializeJson(saved)]],
    );
    return saved;
  }

  private async openNovel(projectId: string): Promise<LoadedLongProject> {
    const novel = await this.options.novels.open(projectRootPath("long", projectId));
    if (novel.manifest.id !== projectId || novel.index.bookId !== projectId) {
      throw new Error("长篇资源绑定身份不一致。");
    }
    return novel;
  }

  /** Bindings that can't be read count as none: the work's chats must go on without them. */
  private async read(
    projectId: string,
    type: WorkspaceType,
    workUpdatedAt: string,
  ): Promise<AgentResourceBindings> {
    const stored = await this.readFile(projectId, type).catch(() => null);
    return stored ?? createEmptyAgentResourceBindings(projectId, type, workUpdatedAt);
  }

  /** Null when there is no file. */
  private async readFile(
    projectId: string,
    type: WorkspaceType,
  ): Promise<AgentResourceBindings | null> {
    const { backend } = this.options;
    const path = projectAgentResourcesPath(type, projectId);
    if (!(await backend.exists(path))) return null;
    const stored = await readValidatedJson(backend, path, agentResourceBindingsSchema);
    if (stored.projectId !== projectId || stored.workspaceType !== type) {
      throw new InvalidWorkspaceJsonError(path);
    }
    return stored;
  }

  /** Until the author binds libraries anew, the file stays in place, where sync sees that it is damaged. */
  private async keepUnreadable({ projectId, workspaceType }: AgentResourceBindings): Promise<void> {
    const path = projectAgentResourcesPath(workspaceType, projectId);
    await this.readFile(projectId, workspaceType).catch(() =>
      this.options.corruptBackup.move(path),
    );
  }

  private async write(bindings: AgentResourceBindings): Promise<AgentResourceBindings> {
    const path = projectAgentResourcesPath(bindings.workspaceType, bindings.projectId);
    await this.keepUnreadable(bindings);
    return this.options.writer.writeJson(path, bindings, agentResourceBindingsSchema);
  }
}

function assertEachBoundOnce(libraries: LinkedLibraries): void {
  const maps = [libraries.linkedMaterialIdsByKind, libraries.linkedSkillIdsByKind];
  if (maps.some((idsByKind) => duplicateAgentResourceLibraryIds(idsByKind).length > 0)) {
    throw new QuillmereError(
      "storage",
      "[duplicate-library-binding] 同一素材库或技能库只能绑定到一个 kind。",
    );
  }
}

function nextBindings(
  current: AgentResourceBindings,
  libraries: LinkedLibraries,
  time: string,
): AgentResourceBindings {
  return parse(agentResourceBindingsSchema, {
    ...current,
    ...librariesOf(libraries),
    revision: current.revision + 1,
    updatedAt: nextLongRevision(current.updatedAt, time),
  });
}

function librariesOf(holder: LinkedLibraries): LinkedLibraries {
  const { linkedMaterialIdsByKind, linkedSkillIdsByKind } = holder;
  return { linkedMaterialIdsByKind, linkedSkillIdsByKind };
}
