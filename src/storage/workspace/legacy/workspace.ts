/*
 * Keeps the settings, document and conversation at the workspace's root, and runs each public call
 * as a task queued under one key, so that loads and saves take turns. `bootstrap` sets the order
 * for a start: leftovers of writes go first, then an interrupted append is recovered, and then the
 * contents are read. Document and conversation saves ask the same append coordinator for
 * permission before they write. Warnings travel in an array that the caller creates and the
 * loading steps add to.
 */
import type { Conversation } from "@/domain/conversation/conversation";
import type { ConversationRewrite } from "@/domain/conversation/rewrite";
import type { ModelSettings } from "@/domain/models/settings";
import type { UserPreferences } from "@/domain/preferences/preferences";
import { DEFAULT_DOCUMENT } from "@/domain/workspace/default-document";
import type { ConversationRepositoryOptions } from "@/storage/conversations/repository";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { WORKSPACE_ROOT } from "@/storage/files/backend/file-tree-paths";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import {
  MODEL_FILE_NAME,
  PREFERENCES_FILE_NAME,
  SettingsFiles,
} from "@/storage/workspace/settings-files";
import { AppendTransactionCoordinator } from "./append-transaction";
import { LegacyConversation } from "./conversation";
import { cleanupRootConversationTemporaries } from "./root-conversation-temporaries";
import {
  APPEND_INTENT_FILE_NAME,
  CONVERSATION_FILE_NAME,
  DOCUMENT_FILE_NAME,
  FIRST_IMPORT_DIGEST_FILE_NAME,
  NEXT_IMPORT_FILE_NAME,
} from "./root-files";

export interface WorkspaceSettings {
  readonly modelSettings: ModelSettings;
  readonly preferences: UserPreferences;
  readonly recoveryWarnings: readonly string[];
}

export interface LegacyWorkspace extends WorkspaceSettings {
  readonly document: string;
  readonly conversation: Conversation;
  readonly isConversationUnreadable: boolean;
}

export interface FileWorkspaceOptions extends ConversationRepositoryOptions {
  /** Called before lost model settings are replaced by the defaults. */
  beforeModelReset(): Promise<void>;
}

/**
 * Base names for the cleanup of temporaries. A root file that is missing from this list keeps its
 * leftovers in that loop, so a new one belongs here too.
 */
const ROOT_FILES = [
  DOCUMENT_FILE_NAME,
  CONVERSATION_FILE_NAME,
  MODEL_FILE_NAME,
  PREFERENCES_FILE_NAME,
  APPEND_INTENT_FILE_NAME,
  NEXT_IMPORT_FILE_NAME,
  FIRST_IMPORT_DIGEST_FILE_NAME,
];

/**
 * Owns the files at the workspace's root: the app's settings, and the document and conversation
 * that are shown while no work is open.
 */
export class FileWorkspaceRepository {
  private readonly backend: FileTreeBackend;
  private readonly writer: AtomicFileWriter;
  private readonly settings: SettingsFiles;
  private readonly conversation: LegacyConversation;
  private readonly appends: AppendTransactionCoordinator;
  private readonly queue = new ProjectOperationQueue();
  /**
   * Becomes true at the end of a complete cleanup. `loadSettings` skips its cleanup then, while
   * `bootstrap` cleans up whatever the flag says.
   */
  private isCleanedUp = false;

  constructor(files: FileWorkspaceOptions) {
    this.backend = files.backend;
    this.writer = files.writer;
    this.settings = new SettingsFiles(files);
    this.conversation = new LegacyConversation(files);
    // The file names come after the spread, so they win over fields of the same name in `files`.
    this.appends = new AppendTransactionCoordinator({
      ...files,
      documentFileName: DOCUMENT_FILE_NAME,
      conversationFileName: CONVERSATION_FILE_NAME,
      intentFileName: APPEND_INTENT_FILE_NAME,
    });
  }

  bootstrap(): Promise<LegacyWorkspace> {
    return this.withLock(async () => {
      const recoveryWarnings: string[] = [];
      // Unlike in `loadSettings`, a failed cleanup rejects the whole start.
      await this.removeTemporaries();
      // Must precede the reads below, because the coordinator works on the same document and
      // conversation files. Reading first could return contents from before the recovery.
      await this.appends.recover(recoveryWarnings);
      // Reached when `recover` resolves. If it rejects, the start fails and the coordinator is not
      // marked.
      this.appends.markRecovered();
      const document = await this.loadDocument();
      const { conversation, isUnreadable } = await this.conversation.load(recoveryWarnings);
      const settings = await this.settings.load(recoveryWarnings);
      const content = { document, conversation, isConversationUnreadable: isUnreadable };
      // The shared array is placed last, so the result carries the warnings of the append,
      // conversation and settings steps together.
      return { ...content, ...settings, recoveryWarnings };
    });
  }

  loadSettings(): Promise<WorkspaceSettings> {
    return this.withLock(async () => {
      // `bootstrap` is skipped when a work opens. A failed cleanup is retried by the next load.
      if (!this.isCleanedUp) await this.removeTemporaries().catch(() => {});
      const recoveryWarnings: string[] = [];
      return { ...(await this.settings.load(recoveryWarnings)), recoveryWarnings };
    });
  }

  /**
   * Can write as well as read: when the document is absent, the default is stored first, and a
   * failed write rejects the read.
   */
  readDocument(): Promise<string> {
    return this.withLock(() => this.loadDocument());
  }

  /** Deletes the root text and conversation. The next load starts with the defaults. */
  deleteContent(): Promise<void> {
    return this.withLock(async () => {
      // If this deletion rejects, the conversation is left untouched.
      await this.backend.delete(DOCUMENT_FILE_NAME);
      await this.conversation.delete();
    });
  }

  saveDocument(text: string): Promise<void> {
    return this.withLock(async () => {
      // Checked inside the queued task, not at the call. A save requested while `bootstrap` is
      // running is therefore judged after the recovery has ended.
      this.appends.assertMutable();
      await this.writer.write(DOCUMENT_FILE_NAME, text);
    });
  }

  saveConversation(conversation: Conversation, rewrite?: ConversationRewrite): Promise<void> {
    return this.withLock(async () => {
      this.appends.assertMutable();
      await this.conversation.save(conversation, rewrite);
    });
  }

  isConversationDamaged(): Promise<boolean> {
    return this.withLock(() => this.conversation.isDamaged());
  }

  setConversationAside(): Promise<void> {
    return this.withLock(() => this.conversation.setAside());
  }

  readModelSettings(): Promise<ModelSettings> {
    return this.withLock(() => this.settings.readModelSettings());
  }

  saveModelSettings(settings: ModelSettings): Promise<void> {
    return this.withLock(() => this.settings.saveModelSettings(settings));
  }

  /** Reads, changes and writes the settings under one lock. */
  updateModelSettings(
    change: (settings: ModelSettings) => ModelSettings | Promise<ModelSettings>,
  ): Promise<void> {
    return this.withLock(async () => {
      // Without the shared lock, two updates that each add 1 to a value of 1 could both read 1 and
      // store 2; in turn they store 3. `change` runs while the lock is held, so it must not await
      // another method of this repository, which would queue behind it. If it throws, nothing is
      // saved.
      const settings = await this.settings.readModelSettings();
      await this.settings.saveModelSettings(await change(settings));
    });
  }

  savePreferences(preferences: UserPreferences): Promise<void> {
    return this.withLock(() => this.settings.savePreferences(preferences));
  }

  /**
   * Not reentrant: a task that awaits another task under the same key waits for itself. That is
   * why locked tasks call `loadDocument` and `removeTemporaries` directly instead of a public
   * method.
   */
  private withLock<T>(task: () => Promise<T>): Promise<T> {
    return this.queue.enqueue(WORKSPACE_ROOT, task);
  }

  private async loadDocument(): Promise<string> {
    // Tests for existence instead of catching a failed read, so a document that is there but
    // cannot be read raises an error and is not overwritten with the default.
    if (await this.backend.exists(DOCUMENT_FILE_NAME)) return this.backend.read(DOCUMENT_FILE_NAME);
    await this.writer.write(DOCUMENT_FILE_NAME, DEFAULT_DOCUMENT);
    return DEFAULT_DOCUMENT;
  }

  /** Earlier versions named temporaries "<file>.tmp", without an operation id. */
  private async removeTemporaries(): Promise<void> {
    for (const { name, path, kind } of await this.backend.list(WORKSPACE_ROOT)) {
      // For a root file `x`, both `x.tmp` and `x.tmp-7` match, while `x` itself and `x.tmp7` do
      // not.
      const isTemporary = ROOT_FILES.some(
        (file) => name === `${file}.tmp` || name.startsWith(`${file}.tmp-`),
      );
      // A folder with a matching name is left alone.
      if (isTemporary && kind === "file") await this.backend.delete(path);
    }
    await cleanupRootConversationTemporaries(this.backend);
    // Set last, so a deletion that fails above leaves the flag as it was.
    this.isCleanedUp = true;
  }
}
