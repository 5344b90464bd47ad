import {
  type Conversation,
  conversationSchema,
  createEmptyConversation,
} from "@/domain/conversation/conversation";
import { normalizeInterruptedConversation } from "@/domain/conversation/interrupted-work";
import type { ConversationRewrite } from "@/domain/conversation/rewrite";
import { allConversationMessages } from "@/domain/conversation/sessions";
import { QuillmereError } from "@/domain/core/app-error";
import { safeParse } from "@/domain/core/schema";
import { type ConversationFile, EVERY_SESSION } from "@/storage/conversations/file-store";
import { isDamagedManifest } from "@/storage/conversations/files";
import {
  CONVERSATION_DATA_DIRECTORY,
  CONVERSATION_MAINTENANCE_FILE,
  CONVERSATION_MIGRATION_FILE,
} from "@/storage/conversations/layout";
import { readConversationFile } from "@/storage/conversations/reader";
import {
  ConversationRepository,
  type ConversationRepositoryOptions,
  type OpenedConversation,
} from "@/storage/conversations/repository";
import { restoreMissingRootConversationBlobs } from "./recovery";
import { CONVERSATION_FILE_NAME } from "./root-files";

const PATH = CONVERSATION_FILE_NAME;
const INDEX_IS_MISSING = "会话索引缺失，原始数据已保留，请恢复备份后重试。";
const BLOBS_ARE_MISSING = "会话分块无法读取，原始数据已保留，请恢复备份后重试。";

/**
 * The conversation in the root files. One that can't be read is left untouched, and an empty one
 * stands in for it, so that the root text still opens.
 */
export class LegacyConversation {
  private readonly options: ConversationRepositoryOptions;
  private conversations: ConversationRepository;

  constructor(options: ConversationRepositoryOptions) {
    this.options = options;
    this.conversations = new ConversationRepository(options);
  }

  async load(warnings: string[]): Promise<Omit<OpenedConversation, "warnings">> {
    try {
      return { conversation: await this.open(warnings), isUnreadable: false };
    } catch {
      return { conversation: createEmptyConversation(this.options.now()), isUnreadable: true };
    }
  }

  /** Whether it can't be read though the device reads every file that is there. */
  async isDamaged(): Promise<boolean> {
    const { backend } = this.options;
    let hasDeviceFailed = false;
    const exists = (path: string) =>
      backend.exists(path).catch((failure) => {
        hasDeviceFailed = true;
        throw failure;
      });
    const read = (path: string) =>
      backend.read(path).catch(async (failure) => {
        if (await exists(path)) hasDeviceFailed = true;
        throw failure;
      });
    const fileVersion = async () => null;
    return readConversationFile({ exists, read, fileVersion }, PATH).then(
      () => false,
      () => !hasDeviceFailed,
    );
  }

  /** Keeps an unreadable conversation under other names, so that the next load begins a new one. */
  async setAside(): Promise<void> {
    if (!(await this.load([])).isUnreadable) return;
    const { corruptBackup } = this.options;
    await this.conversations.files.moveAway(PATH, (file) => corruptBackup.move(file));
  }

  async save(conversation: Conversation, rewrite?: ConversationRewrite): Promise<void> {
    if (!safeParse(conversationSchema, conversation).success) {
      throw new QuillmereError("storage", "会话数据无效，无法保存。");
    }
    const isThere = await this.options.backend.exists(PATH);
    if (!isThere && (rewrite || (await this.conversations.files.hasSegments(PATH)))) {
      throw new QuillmereError("storage", INDEX_IS_MISSING);
    }
    await this.conversations.save(PATH, conversation, rewrite);
  }

  async delete(): Promise<void> {
    this.conversations = new ConversationRepository(this.options); // drops its caches of the blobs
    for (const path of [
      CONVERSATION_DATA_DIRECTORY,
      CONVERSATION_MIGRATION_FILE,
      CONVERSATION_MAINTENANCE_FILE,
      PATH,
    ]) {
      await this.options.backend.delete(path);
    }
  }

  private async open(warnings: string[]): Promise<Conversation> {
    const { files } = this.conversations;
    if (!(await this.options.backend.exists(PATH))) {
      if (await files.hasSegments(PATH)) {
        throw new QuillmereError("storage", INDEX_IS_MISSING);
      }
      return this.createEmpty();
    }
    const stored = await this.read(warnings);
    if (stored === null) return this.createEmpty();

    let conversation = normalizeInterruptedConversation(stored.conversation, this.options.now());
    const wasInterrupted = conversation !== stored.conversation;
    if (wasInterrupted) warnings.push("上次执行已中断，已保存的内容已保留。");
    const isOlder = !stored.segmented && allConversationMessages(conversation).length > 0;
    if (wasInterrupted || isOlder) {
      try {
        conversation = await files.write(PATH, conversation);
      } catch {
        // On a full disk the conversation is readable all the same; the next start tries again.
        return conversation;
      }
    }
    warnings.push(...(await files.collectGarbage(PATH)));
    return conversation;
  }

  /** Null when the file was damaged and has been set aside. */
  private async read(warnings: string[]): Promise<ConversationFile | null> {
    const { backend, corruptBackup } = this.options;
    const { files } = this.conversations;
    const text = await backend.read(PATH);
    try {
      return await files.read(PATH, text, EVERY_SESSION);
    } catch (cause) {
      if (!isDamagedManifest(text) && !(await files.hasSegments(PATH))) {
        await corruptBackup.move(PATH);
        warnings.push("会话文件已损坏，已备份并创建新会话。");
        return null;
      }
      if (!(await restoreMissingRootConversationBlobs(this.options, text))) {
        throw new QuillmereError("storage", BLOBS_ARE_MISSING, { cause });
      }
      const restored = await files.read(PATH, text, EVERY_SESSION);
      warnings.push("已从本地迁移备份恢复旧版会话，原始记录已保留。");
      return restored;
    }
  }

  /**
   * Creates an empty conversation as a single file. Blobs come with the first message: after a crash,
   * blobs without their manifest would look like a lost conversation.
   */
  private async createEmpty(): Promise<Conversation> {
    const empty = createEmptyConversation(this.options.now());
    return this.options.writer.writeJson(PATH, empty, conversationSchema);
  }
}
