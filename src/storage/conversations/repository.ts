import { mergeConversationCommittedFacts } from "@/domain/conversation/committed-facts";
import {
  type Conversation,
  type ConversationSession,
  conversationSchema,
  createEmptyConversation,
} from "@/domain/conversation/conversation";
import {
  hasUnfinishedWork,
  normalizeInterruptedConversation,
  normalizeInterruptedSession,
} from "@/domain/conversation/interrupted-work";
import { applyConversationRewrite, type ConversationRewrite } from "@/domain/conversation/rewrite";
import type { SessionPart } from "@/domain/conversation/sessions";
import { wrapStorageError } from "@/domain/core/app-error";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import type { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { projectConversationPath } from "@/storage/files/layout/project-paths";
import type { CreateOperationId } from "@/storage/files/operation-ids";
import type { NeedsSession } from "./codec";
import {
  type ConversationFile,
  ConversationFileStore,
  type ConversationFileStoreOptions,
  isReadIn,
  type SessionListing,
} from "./file-store";
import { isDamagedManifest } from "./files";
import { commitConversationRewrite } from "./rewrite";
import { unreadableConversation, unreadableSession } from "./unreadable-conversation";

export interface ConversationRepositoryOptions extends ConversationFileStoreOptions {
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

interface SettingAside {
  /** With "same", the new session has the id of the damaged one, by which its proposals are found. */
  readonly sessionId?: "new" | "same";
  /** Runs before any session is moved away. */
  beforeMoving?(): Promise<void>;
}

export type IsLostMessage = (messageId: string) => boolean;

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

  /**
   * Begins a new session beside the stored ones, of which the open one can't be read. Where their list is
   * damaged, the conversation is kept under other names, so that the next load begins a new one. Tells which
   * messages are out of reach now; null when the device had only failed to read the conversation.
   */
  async setAside(
    path: string,
    { sessionId = "new", beforeMoving }: SettingAside = {},
  ): Promise<IsLostMessage | null> {
    if (!(await this.open(path)).isUnreadable) return null;
    const damagedId = await this.files.beginBeside(path, this.empty(), sessionId);
    if (damagedId !== null) return this.messagesOf(path, damagedId);
    await beforeMoving?.();
    await this.files.moveAway(path, (file) => this.options.corruptBackup.move(file));
    return () => true;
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
        conversation = await this.files.write(path, conversation);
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
  async readCurrent(path: string, needs?: NeedsSession): Promise<Conversation> {
    return (await this.files.read(path, undefined, needs)).conversation;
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
    // What is stored must be read of the same sessions, for the two to be merged.
    const file = await this.files.read(path, undefined, isReadIn(conversation));
    const stored = file.conversation;
    if (rewrite) {
      const next = applyConversationRewrite(conversation, stored, rewrite);
      const saved = await commitConversationRewrite(this.files, path, next, file.raw);
      await this.files.collectGarbage(path);
      return saved;
    }
    const next = mergeConversationCommittedFacts(conversation, stored);
    const saved = await this.files.write(path, next);
    // While a reply grows, every save leaves garbage; it is collected once, at the end.
    if (!hasUnfinishedWork(saved)) await this.files.collectGarbage(path);
    return saved;
  }

  /**
   * An earlier session for the author, who opens it or sees it in the history. Null when there is none.
   * A damaged one fails, and costs only itself.
   */
  async readSession(
    path: string,
    sessionId: string,
    part: SessionPart,
  ): Promise<ConversationSession | null> {
    try {
      // An opened session will be saved, so the cache gets it too.
      if (part === "whole") await this.files.read(path, undefined, (id) => id === sessionId);
      const session = await this.files.readSession(path, sessionId, part);
      return session ? normalizeInterruptedSession(session, this.options.now()) : null;
    } catch (cause) {
      throw unreadableSession(cause);
    }
  }

  /** Fails for a lost conversation: to a sync, sessions that aren't listed were deleted. */
  async listSessions(path: string): Promise<readonly SessionListing[]> {
    if (await this.options.backend.exists(path)) return this.files.listSessions(path);
    if (await this.files.hasSegments(path)) throw unreadableConversation();
    return [];
  }

  /** For replacing a conversation only if it is unchanged since it was read. */
  async readForReplace(path: string, needs?: NeedsSession): Promise<ReplaceableConversation> {
    if (await this.options.backend.exists(path)) return this.files.read(path, undefined, needs);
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
    if (text === null) await this.begin(path);
    const { raw } = await this.files.read(path);
    await commitConversationRewrite(this.files, path, conversation, raw);
    await this.files.collectGarbage(path);
    return true;
  }

  /** Of a damaged session. Where even their list is damaged, all that no other session has. */
  private async messagesOf(path: string, sessionId: string): Promise<IsLostMessage> {
    const sessions = await this.files.listSessions(path);
    const own = new Set(sessions.find(({ id }) => id === sessionId)?.messageIds);
    if (own.size > 0) return (id) => own.has(id);
    const others = new Set(sessions.flatMap(({ messageIds }) => messageIds));
    return (id) => !others.has(id);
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

  async readCurrent(
    type: WorkspaceType,
    projectId: string,
    needs?: NeedsSession,
  ): Promise<ConversationLoad> {
    try {
      const path = projectConversationPath(type, projectId);
      return { conversation: await this.conversations.readCurrent(path, needs), warnings: [] };
    } catch (failure) {
      throw wrapStorageError(failure, "无法读取作品会话，请重新打开作品后重试。");
    }
  }

  open(type: WorkspaceType, projectId: string): Promise<OpenedConversation> {
    return this.conversations.open(projectConversationPath(type, projectId));
  }

  setAside(
    type: WorkspaceType,
    projectId: string,
    options?: SettingAside,
  ): Promise<IsLostMessage | null> {
    return this.conversations.setAside(projectConversationPath(type, projectId), options);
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

  readSession(
    type: WorkspaceType,
    projectId: string,
    sessionId: string,
    part: SessionPart,
  ): Promise<ConversationSession | null> {
    return this.conversations.readSession(
      projectConversationPath(type, projectId),
      sessionId,
      part,
    );
  }

  /** A session as it is stored, for a reader of many. */
  async readForExport(
    type: WorkspaceType,
    projectId: string,
    sessionId: string,
  ): Promise<ConversationSession | null> {
    const { files } = this.conversations;
    const path = projectConversationPath(type, projectId);
    return (await files.readSession(path, sessionId, "whole")) ?? null;
  }

  listSessions(type: WorkspaceType, projectId: string): Promise<readonly SessionListing[]> {
    return this.conversations.listSessions(projectConversationPath(type, projectId));
  }

  readForSync(
    type: WorkspaceType,
    projectId: string,
    needs?: NeedsSession,
  ): Promise<ReplaceableConversation> {
    return this.conversations.readForReplace(projectConversationPath(type, projectId), needs);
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
