import { mergeConversationCommittedFacts } from "@/domain/conversation/committed-facts";
import {
  type Conversation,
  conversationSchema,
  createEmptyConversation,
} from "@/domain/conversation/conversation";
import {
  hasUnfinishedWork,
  normalizeInterruptedConversation,
} from "@/domain/conversation/interrupted-work";
import { applyConversationRewrite, type ConversationRewrite } from "@/domain/conversation/rewrite";
import { wrapStorageError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import type { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { projectConversationPath } from "@/storage/files/layout/project-paths";
import type { CreateOperationId } from "@/storage/files/operation-ids";
import { type ConversationFile, ConversationFileStore, WITHOUT_COLLECTION } from "./file-store";
import { isDamagedManifest } from "./files";
import { commitConversationRewrite } from "./rewrite";
import { unreadableConversation } from "./unreadable-conversation";

export interface ConversationRepositoryOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly corruptBackup: CorruptFileBackup;
  readonly createOperationId: CreateOperationId;
  /** An ISO 8601 time. */
  now(): string;
}

export interface ConversationLoad {
  readonly conversation: Conversation;
  readonly warnings: readonly string[];
}

export interface OpenedConversation extends ConversationLoad {
  /** What is stored can't be read, and takes no saves. The conversation is an empty stand-in. */
  readonly isUnreadable: boolean;
}

export interface ReplaceableConversation {
  readonly conversation: Conversation;
  /** What the file holds; null when there is none. */
  readonly raw: string | null;
}

/**
 * Loads and saves conversations: it creates a missing one, settles an interrupted run, and merges
 * what transactions stored meanwhile. Damaged conversations are left as they are until the author has
 * them set aside.
 */
export class ConversationRepository {
  /** For transactions that write a conversation with other files, so that both share one cache. */
  readonly files: ConversationFileStore;
  private readonly options: ConversationRepositoryOptions;

  constructor(options: ConversationRepositoryOptions) {
    this.options = options;
    this.files = new ConversationFileStore(options);
  }

  /** Like `load`, but never fails: the texts beside an unreadable conversation must still open. */
  async open(path: string, normalizing = true): Promise<OpenedConversation> {
    try {
      return { ...(await this.load(path, normalizing)), isUnreadable: false };
    } catch {
      return { conversation: this.empty(), warnings: [], isUnreadable: true };
    }
  }

  /** Keeps an unreadable conversation under other names, so that the next load begins a new one. */
  async setAside(path: string): Promise<void> {
    if (!(await this.open(path)).isUnreadable) return; // the device had only failed to read it
    await this.files.moveAway(path, (file) => this.options.corruptBackup.move(file));
  }

  async load(path: string, normalizing = true): Promise<ConversationLoad> {
    const { backend, corruptBackup, now } = this.options;
    if (!(await backend.exists(path))) await this.begin(path);
    const text = await backend.read(path);
    let file: ConversationFile;
    try {
      file = await this.files.read(path, text);
    } catch (failure) {
      if (isDamagedManifest(text) || (await this.files.hasSegments(path))) {
        throw unreadableConversation(failure);
      }
      if (!normalizing) throw failure;
      await corruptBackup.move(path);
      const { conversation } = await this.load(path);
      return { conversation, warnings: ["会话已损坏，已备份原文件并创建空会话。"] };
    }

    const warnings: string[] = [];
    let { conversation } = file;
    if (normalizing) conversation = normalizeInterruptedConversation(conversation, now());
    const wasInterrupted = conversation !== file.conversation;
    if (wasInterrupted) warnings.push("上次执行已中断，已保存的内容已保留。");
    if (wasInterrupted || !file.segmented) {
      try {
        conversation = await this.files.write(path, conversation, WITHOUT_COLLECTION);
      } catch {
        // On a full disk the work must still open; what is stored stays as it was.
        warnings.push("会话暂时无法整理，原始记录已保留；释放存储空间后会重试。");
        return { conversation, warnings };
      }
    }
    warnings.push(...(await this.files.collectGarbage(path)));
    return { conversation, warnings };
  }

  /**
   * Settles an interrupted run, and returns warnings for the author. It runs for every work at
   * start-up, so a settled conversation is not opened.
   */
  async recover(path: string): Promise<readonly string[]> {
    if (await this.files.isSettled(path)) return [];
    return (await this.open(path)).warnings;
  }

  /** The conversation as it is stored; nothing is settled or written. */
  async readCurrent(path: string): Promise<Conversation> {
    return (await this.files.read(path)).conversation;
  }

  /** Only a rewrite can remove single messages. Gives the conversation as it is stored. */
  async save(
    path: string,
    conversation: Conversation,
    rewrite?: ConversationRewrite,
  ): Promise<Conversation> {
    if (!(await this.options.backend.exists(path))) {
      if (rewrite) throw unreadableConversation();
      await this.begin(path);
    }
    const { conversation: stored } = await this.files.read(path);
    if (rewrite) {
      const next = applyConversationRewrite(conversation, stored, rewrite);
      const saved = await commitConversationRewrite(this.files, path, next, stored);
      await this.files.collectGarbage(path);
      return saved;
    }
    const next = mergeConversationCommittedFacts(conversation, stored);
    return this.files.write(path, next, { collectGarbage: leavesGarbage(stored, next) });
  }

  /** For replacing a conversation only if it is unchanged since it was read. */
  async readForReplace(path: string): Promise<ReplaceableConversation> {
    if (await this.options.backend.exists(path)) return this.files.read(path);
    if (await this.files.hasSegments(path)) throw unreadableConversation();
    return { conversation: this.empty(), raw: null };
  }

  /** False, with nothing changed, when the file no longer holds the text that was read. */
  async replace(
    path: string,
    expected: string | null,
    conversation: Conversation,
  ): Promise<boolean> {
    const { backend } = this.options;
    const text = (await backend.exists(path)) ? await backend.read(path) : null;
    if (text !== expected) return false;
    const next = parse(conversationSchema, conversation);
    if (text === null) await this.begin(path);
    const previous = await this.files.read(path);
    await commitConversationRewrite(this.files, path, next, previous.conversation);
    await this.files.collectGarbage(path);
    return true;
  }

  /**
   * Creates an empty conversation as a single file. Blobs without a conversation file mean a lost
   * conversation, so a crash here must not leave any.
   */
  private async begin(path: string): Promise<void> {
    if (await this.files.hasSegments(path)) throw unreadableConversation();
    await this.options.writer.writeJson(path, this.empty(), conversationSchema);
  }

  /** Its session has an id of its own: two devices may begin a chat of one work in the same instant. */
  private empty(): Conversation {
    const { createOperationId, now } = this.options;
    return createEmptyConversation(now(), "", `session_${createOperationId()}`);
  }
}

/** The conversations of works. */
export class ProjectConversationRepository {
  readonly conversations: ConversationRepository;

  constructor(options: ConversationRepositoryOptions) {
    this.conversations = new ConversationRepository(options);
  }

  async readCurrent(type: WorkspaceType, projectId: string): Promise<ConversationLoad> {
    try {
      const path = projectConversationPath(type, projectId);
      return { conversation: await this.conversations.readCurrent(path), warnings: [] };
    } catch (failure) {
      throw wrapStorageError(failure, "无法读取作品会话，请重新打开作品后重试。");
    }
  }

  open(type: WorkspaceType, projectId: string): Promise<OpenedConversation> {
    return this.conversations.open(projectConversationPath(type, projectId));
  }

  setAside(type: WorkspaceType, projectId: string): Promise<void> {
    return this.conversations.setAside(projectConversationPath(type, projectId));
  }

  recover(type: WorkspaceType, projectId: string): Promise<readonly string[]> {
    return this.conversations.recover(projectConversationPath(type, projectId));
  }

  save(
    type: WorkspaceType,
    projectId: string,
    conversation: Conversation,
    rewrite?: ConversationRewrite,
  ): Promise<Conversation> {
    const path = projectConversationPath(type, projectId);
    return this.conversations.save(path, conversation, rewrite);
  }

  readForSync(type: WorkspaceType, projectId: string): Promise<ReplaceableConversation> {
    return this.conversations.readForReplace(projectConversationPath(type, projectId));
  }

  replaceForSync(
    type: WorkspaceType,
    projectId: string,
    expected: string | null,
    conversation: Conversation,
  ): Promise<boolean> {
    const path = projectConversationPath(type, projectId);
    return this.conversations.replace(path, expected, conversation);
  }
}

/** While a reply grows, every save leaves garbage; it is collected once, at the end. */
function leavesGarbage(stored: Conversation, next: Conversation): boolean {
  const kept = new Set([next.activeSessionId, ...next.history.map(({ id }) => id)]);
  const hadSessions = stored.history.map(({ id }) => id);
  if (stored.messages.length > 0) hadSessions.push(stored.activeSessionId);
  const hasFinished = hasUnfinishedWork(stored) && !hasUnfinishedWork(next);
  return hasFinished || hadSessions.some((id) => !kept.has(id));
}
