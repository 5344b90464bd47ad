import {
  BOOK_WRITING_CONTEXT_MAX_CHARACTERS,
  bookWritingContextCharacterCount,
  defaultBookWritingContext,
} from "@/domain/books/writing-contexts";
import { QuillmereError } from "@/domain/core/app-error";
import type { BookType } from "@/domain/core/workspace-records";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { PROJECT_AGENTS_FILE, projectFilePath } from "@/storage/files/layout/project-paths";
import type { BookManifests } from "./manifests";

/** What agents are told about a work on every run. */
export interface BookWritingContext {
  readonly projectId: string;
  readonly workspaceType: BookType;
  readonly content: string;
  /** The file is longer than `content`. */
  readonly truncated: boolean;
}

export interface BookWritingContextOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly manifests: BookManifests;
}

const WORK = { short: "短篇", script: "剧本" } as const;

export class BookWritingContextStorage {
  private readonly options: BookWritingContextOptions;

  constructor(options: BookWritingContextOptions) {
    this.options = options;
  }

  async load(type: BookType, projectId: string): Promise<BookWritingContext> {
    const { backend, writer, manifests } = this.options;
    await manifests.load(type, projectId); // a work that can't be opened gets no new file
    const path = projectFilePath(type, projectId, PROJECT_AGENTS_FILE);
    if (!(await backend.exists(path))) await writer.write(path, defaultBookWritingContext(type));

    const characters = Array.from(await backend.read(path));
    const content = characters.slice(0, BOOK_WRITING_CONTEXT_MAX_CHARACTERS).join("");
    const truncated = characters.length > BOOK_WRITING_CONTEXT_MAX_CHARACTERS;
    return { projectId, workspaceType: type, content, truncated };
  }

  async save(type: BookType, projectId: string, content: string): Promise<BookWritingContext> {
    const { writer, manifests } = this.options;
    await manifests.load(type, projectId);
    if (bookWritingContextCharacterCount(content) > BOOK_WRITING_CONTEXT_MAX_CHARACTERS) {
      const limit = `${WORK[type]}上下文最多支持 ${BOOK_WRITING_CONTEXT_MAX_CHARACTERS} 个字符。`;
      throw new QuillmereError("configuration", limit);
    }
    await writer.write(projectFilePath(type, projectId, PROJECT_AGENTS_FILE), content);
    return { projectId, workspaceType: type, content, truncated: false };
  }
}
