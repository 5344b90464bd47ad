import type { Conversation } from "@/domain/conversation/conversation";
import { createEmptyConversation } from "@/domain/conversation/conversation";
import type { ConversationRewrite } from "@/domain/conversation/rewrite";
import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import { createWorkspaceStableId } from "@/domain/core/workspace-ids";
import { PROJECT_PREFIX, type WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import {
  type BookTemplate,
  createLegacyShortProjectTemplate,
  LEGACY_PROJECT_ID,
} from "@/domain/templates/book-template";
import { DEFAULT_DOCUMENT } from "@/domain/workspace/default-document";
import { unreadableConversation } from "@/storage/conversations/unreadable-conversation";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { projectRootPath } from "@/storage/files/layout/project-paths";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import {
  hasConversationContent,
  importedProjectId,
  type LegacyWorkspaceImportMarker,
  readNextImportId,
  shouldImportLegacyWorkspace,
} from "./import";
import {
  DOCUMENT_FILE_NAME,
  FIRST_IMPORT_DIGEST_FILE_NAME,
  NEXT_IMPORT_FILE_NAME,
} from "./root-files";
import type { FileWorkspaceRepository, LegacyWorkspace } from "./workspace";

export interface RootContentOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly legacy: FileWorkspaceRepository;
  readonly importMarker: LegacyWorkspaceImportMarker;
  readonly projects: { importLegacyV1(template: BookTemplate): Promise<void> };
  /** The unique part of a new id. */
  createToken(): string;
  now(): string;
}

/**
 * The text and conversation in the root files, which are shown while no work is open, and their
 * import as a work.
 *
 * An import commits when the work's folder appears; from then on the root files are a stale copy.
 * That copy is discarded before the root files are shown or written again, and before the work is
 * deleted. The first import has a fixed id. The id of each later one is stored before the root files
 * change, so a crash at any point neither imports a text twice nor skips it.
 */
export class RootContent {
  private readonly lock = new ProjectOperationQueue();

  constructor(private readonly options: RootContentOptions) {}

  open(): Promise<LegacyWorkspace> {
    return this.withLock(async () => {
      await this.discardImported();
      return this.options.legacy.bootstrap();
    });
  }

  readDocument(): Promise<string> {
    return this.withLock(async () => {
      await this.discardImported();
      return this.options.legacy.readDocument();
    });
  }

  saveDocument(text: string): Promise<void> {
    return this.withLock(async () => {
      await this.prepareForNewContent();
      await this.options.legacy.saveDocument(text);
    });
  }

  saveConversation(conversation: Conversation, rewrite?: ConversationRewrite): Promise<void> {
    return this.withLock(async () => {
      if (hasConversationContent(conversation)) await this.prepareForNewContent();
      await this.options.legacy.saveConversation(conversation, rewrite);
    });
  }

  setConversationAside(): Promise<void> {
    return this.withLock(() => this.options.legacy.setConversationAside());
  }

  /** Creates a short story from the root files, if they hold anything that no work has yet. */
  importIfDue(warnings: string[]): Promise<void> {
    const { backend, importMarker, projects, writer, now } = this.options;
    return this.withLock(async () => {
      if (!(await shouldImportLegacyWorkspace(backend, importMarker))) return;
      const { document, conversation, recoveryWarnings } = await this.loadForImport(warnings);
      warnings.push(...recoveryWarnings);
      // The check above counts a conversation that it failed to read as content.
      if (document === DEFAULT_DOCUMENT && !hasConversationContent(conversation)) return;
      const projectId = await this.reserveImportId();
      if (projectId === LEGACY_PROJECT_ID) {
        await writer.write(FIRST_IMPORT_DIGEST_FILE_NAME, sha256Hex(utf8Encode(document)));
      }
      await projects.importLegacyV1(
        createLegacyShortProjectTemplate({ projectId, document, conversation, migratedAt: now() }),
      );
      await importMarker.recordCompleted().catch(() => {}); // the work itself proves the import
    });
  }

  /** Call before deleting a work: its stale copy in the root files would bring it back. */
  discardCopyOf(projectId: string): Promise<void> {
    return this.withLock(async () => {
      const importId = (await readNextImportId(this.options.backend)) ?? LEGACY_PROJECT_ID;
      if (projectId === importId) await this.discardImported();
    });
  }

  /** Call before another device's first import arrives: this device's then takes a new id. */
  giveUpFirstImportId(): Promise<void> {
    return this.withLock(async () => {
      if ((await this.reserveImportId()) === LEGACY_PROJECT_ID) await this.reserveNewImportId();
    });
  }

  /** The document that took over the root text, unless the root files have been used since. */
  async importedDocument(): Promise<WorkspaceDocumentSelection | null> {
    const projectId = await importedProjectId(this.options.backend);
    if (projectId === null) return null;
    const migratedAt = this.options.now();
    const empty = { document: "", conversation: createEmptyConversation(migratedAt) };
    return createLegacyShortProjectTemplate({ ...empty, projectId, migratedAt }).initialDocument;
  }

  /** The files of an imported conversation are deleted later, so an unreadable one is kept aside. */
  private async loadForImport(warnings: string[]): Promise<LegacyWorkspace> {
    const { legacy } = this.options;
    const loaded = await legacy.bootstrap();
    if (!loaded.isConversationUnreadable) return loaded;
    // What the device fails to read may be whole. Only the author can give that up.
    if (!(await legacy.isConversationDamaged())) throw unreadableConversation();
    await legacy.setConversationAside();
    const reloaded = await legacy.bootstrap();
    if (reloaded.isConversationUnreadable) throw unreadableConversation();
    if (!hasConversationContent(reloaded.conversation)) {
      warnings.push("首页的对话记录已损坏，原始文件已换名保留；正文不受影响。");
    }
    return reloaded;
  }

  private async prepareForNewContent(): Promise<void> {
    await this.discardImported();
    await this.reserveImportId();
  }

  /** Writes nothing, so it works on a full disk. It can be repeated after a crash. */
  private async discardImported(): Promise<void> {
    const { backend, legacy } = this.options;
    const projectId = await importedProjectId(backend);
    if (projectId === null) return;
    if (projectId === LEGACY_PROJECT_ID) await this.setAsideUnlessImported();
    await legacy.deleteContent();
    await backend.delete(NEXT_IMPORT_FILE_NAME);
  }

  /**
   * Earlier versions went on saving into the root text after its import, and recorded no digest.
   * Such a text may be an old copy or the only one, so it is neither shown again nor deleted.
   */
  private async setAsideUnlessImported(): Promise<void> {
    const { backend } = this.options;
    if (!(await backend.exists(DOCUMENT_FILE_NAME))) return;
    const text = await backend.read(DOCUMENT_FILE_NAME);
    if (text === DEFAULT_DOCUMENT) return;
    const digest = sha256Hex(utf8Encode(text));
    const isImported =
      (await backend.exists(FIRST_IMPORT_DIGEST_FILE_NAME)) &&
      (await backend.read(FIRST_IMPORT_DIGEST_FILE_NAME)) === digest;
    if (isImported) return;
    await backend.move(DOCUMENT_FILE_NAME, `root-text-${digest.slice(0, 8)}.md`, true);
  }

  private async reserveImportId(): Promise<string> {
    const { backend, importMarker } = this.options;
    const reserved = await readNextImportId(backend);
    if (reserved) return reserved;
    if (reserved === null) return this.reserveNewImportId();
    const isFirstIdUsed =
      (await importMarker.isCompleted()) ||
      (await backend.exists(projectRootPath("short", LEGACY_PROJECT_ID)));
    return isFirstIdUsed ? this.reserveNewImportId() : LEGACY_PROJECT_ID;
  }

  private async reserveNewImportId(): Promise<string> {
    const { writer, createToken } = this.options;
    const projectId = createWorkspaceStableId(PROJECT_PREFIX.short, `legacy_${createToken()}`);
    await writer.write(NEXT_IMPORT_FILE_NAME, `${projectId}\n`);
    return projectId;
  }

  private withLock<T>(task: () => Promise<T>): Promise<T> {
    return this.lock.enqueue("root-content", task);
  }
}
