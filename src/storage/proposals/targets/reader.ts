/*
 * Resolves a target to its full text plus the two revisions that a proposal is later compared
 * with. Control runs from `read` through resolveForStorage, which validates the target, enters the
 * work's queue and picks the book or the novel branch. A branch loads the manifest or index first,
 * because that structure tells which file holds the text or that no file does. What the branches
 * return is then measured, hashed and labelled in one place. A text is given whole or the read
 * throws, apart from one kind of novel file that may be absent and then reads as empty.
 */
import { longRecordMetadata, missingLongDocument } from "@/domain/agent/reads/long";
import { formatWholeDraft } from "@/domain/agent/reads/whole-draft";
import {
  type AgentRevision,
  type ContentRevision,
  revisionForContent,
} from "@/domain/agent/revisions";
import {
  agentTargetLane,
  type WritingAgentTarget,
  writingAgentTargetSchema,
} from "@/domain/agent/targets";
import { type BookProjectManifest, bookProjectManifestSchema } from "@/domain/books/manifest";
import { QuillmereError } from "@/domain/core/app-error";
import { inOrder } from "@/domain/core/lists/in-order";
import { parse } from "@/domain/core/schema";
import { codePointCount } from "@/domain/core/text/code-points";
import { isLongForeshadowingChangesFileId } from "@/domain/novels/files/long-files";
import { longCharacterMetadataLines } from "@/domain/novels/index-records/public-meta";
import { longRecordContent } from "@/domain/novels/index-records/records";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongTarget } from "@/domain/proposals/batches/novel-targets";
import type { BookTarget } from "@/domain/proposals/book-batch";
import {
  locateBookTarget,
  locateSectionDocument,
  type SectionDocument,
} from "@/domain/proposals/planning/book/locations";
import { locateLongTarget } from "@/domain/proposals/planning/long/locations";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { projectFilePath, projectManifestPath } from "@/storage/files/layout/project-paths";
import { mapConcurrently } from "@/storage/files/map-concurrently";
import { readValidatedJson } from "@/storage/files/validated-json";
import type { AgentTransactionLocks } from "@/storage/proposals/transactions/locks";

/** In code points. */
const CONTENT_LIMIT = 2 ** 25;

export interface AgentWorkspaceReaderOptions {
  readonly backend: FileTreeBackend;
  readonly locks: AgentTransactionLocks;
  /** Runs inside a task of the work's queue, so it must not queue itself. */
  loadLongProject(projectId: string): Promise<{ readonly index: LongWorkspaceIndex }>;
  /**
   * Counted in code points, as the default is; tests lower it to reach the limit with a few
   * characters.
   */
  readonly contentLimit?: number;
}

/** The whole text of a target, with the revisions that a proposal is based on. */
export interface AgentTargetRead {
  readonly projectId: string;
  readonly target: WritingAgentTarget;
  readonly targetLane: string;
  readonly title: string;
  readonly content: string;
  /** The sections of a whole-draft read, in reading order. */
  readonly documents?: readonly DraftSectionRead[];
  /** Of a novel's index records and characters. */
  readonly metadataLines?: readonly string[];
  readonly contentRevision: ContentRevision;
  /**
   * The value is the manifest's `revision` for a book and the index's `updatedAt` for a novel. It
   * says nothing of the text, which contentRevision covers.
   */
  readonly structureRevision: Extract<AgentRevision, { readonly kind: "structure" }>;
  /**
   * "markdown" is the text of one file, "aggregate" a draft joined from its sections, and
   * "structure" a text taken from the novel's index with no file behind it.
   */
  readonly source: "markdown" | "aggregate" | "structure";
  readonly readOnly: boolean;
  readonly complete: true;
}

export interface DraftSectionRead {
  readonly target: Extract<BookTarget, { readonly kind: "draft_section" }>;
  readonly title: string;
  readonly content: string;
  readonly complete: true;
  readonly diagnostics: readonly string[];
  readonly revision: ContentRevision;
}

export interface StoredAgentTarget extends AgentTargetRead {
  /** Only where one file was read. */
  readonly projectRelativePath?: string;
}

/**
 * Both numbers stay readable on the error, so a caller can tell how far the text is over the limit
 * without parsing the message.
 */
class AgentWorkspaceTargetTooLargeError extends QuillmereError {
  override readonly name = "AgentWorkspaceTargetTooLargeError";

  constructor(
    readonly characterCount: number,
    readonly limit: number,
  ) {
    super("configuration", "目标正文过长，不能把不完整内容当作已完整读取；请先拆分目标。");
  }
}

/**
 * What a branch has to supply. The omitted fields are added by resolveForStorage, so no branch can
 * compute a content revision in its own way.
 */
type Resolved = Omit<
  StoredAgentTarget,
  "projectId" | "target" | "targetLane" | "contentRevision" | "complete"
>;

/** Turns an agent's target into its text. Each read is one task of the work's queue; none writes. */
export class AgentWorkspaceReader {
  constructor(private readonly options: AgentWorkspaceReaderOptions) {}

  async read(projectId: string, target: WritingAgentTarget): Promise<AgentTargetRead> {
    // Taking the path out by name leaves the rest of the object as the result, so a field added to
    // StoredAgentTarget would pass through here unless it is taken out too.
    const { projectRelativePath: _, ...read } = await this.resolveForStorage(projectId, target);
    return read;
  }

  async resolveForStorage(
    projectId: string,
    requested: WritingAgentTarget,
  ): Promise<StoredAgentTarget> {
    const { locks, contentLimit = CONTENT_LIMIT } = this.options;
    // An invalid target throws here, before it takes a place in the queue. The parsed target is
    // used from here on, not the requested one.
    const target: WritingAgentTarget = parse(writingAgentTargetSchema, requested);
    // Structure and text are read within the same task. In two tasks, a queued write could come
    // between them and pair an old structure revision with a newer text.
    return locks.runExclusive(projectId, async () => {
      const resolved =
        target.workspaceType === "long"
          ? await this.resolveLong(projectId, target)
          : await this.resolveBook(projectId, target);
      const characterCount = codePointCount(resolved.content);
      // The limit itself is still allowed: with a limit of 2, two characters pass and three throw.
      // A whole draft is exempt, whatever its length.
      if (resolved.source !== "aggregate" && characterCount > contentLimit) {
        throw new AgentWorkspaceTargetTooLargeError(characterCount, contentLimit);
      }
      return {
        projectId,
        target,
        targetLane: agentTargetLane(target),
        ...resolved,
        contentRevision: revisionForContent(resolved.content),
        complete: true,
      };
    });
  }

  private async resolveBook(projectId: string, target: BookTarget): Promise<Resolved> {
    const manifest = await readValidatedJson(
      this.options.backend,
      projectManifestPath(target.workspaceType, projectId),
      bookProjectManifestSchema,
    );
    // The manifest was found by its path, so its own id and type still have to agree with what was
    // asked for.
    if (manifest.id !== projectId || manifest.bookType !== target.workspaceType) {
      throw new Error("作品身份与目标不匹配。");
    }
    // A whole draft has no single file to locate, so it leaves before locateBookTarget. Without a
    // named document it means the bodies.
    if (target.kind === "draft") return this.resolveWholeDraft(manifest, target.document ?? "body");
    const { reference, title } = locateBookTarget(manifest, target);
    return {
      title,
      ...(await this.readReference(projectId, target, reference)),
      structureRevision: { kind: "structure", value: manifest.revision },
      readOnly: false,
    };
  }

  private async resolveWholeDraft(
    { id: projectId, bookType, draft, revision }: BookProjectManifest,
    document: SectionDocument,
  ): Promise<Resolved> {
    // The sections are sorted before their files are read; the formatted text and `documents` are
    // both built from this one list.
    const sections = await mapConcurrently(inOrder(draft.sections), async (section) => {
      const { reference, title } = locateSectionDocument(section, document);
      const path = projectFilePath(bookType, projectId, reference.path);
      const content = await this.readFile(path, "作品正文文件不存在。");
      // This revision covers the section's own text. That of the aggregate is computed later from
      // the formatted whole, title included, so a change to one section alters both, while the
      // other sections keep theirs.
      const read: DraftSectionRead = {
        target: { workspaceType: bookType, kind: "draft_section", id: section.id, document },
        title,
        content,
        complete: true,
        diagnostics: [],
        revision: revisionForContent(content),
      };
      return read;
    });
    return {
      title: draft.title,
      content: formatWholeDraft(draft.title, document, sections),
      documents: sections,
      structureRevision: { kind: "structure", value: revision },
      source: "aggregate",
      readOnly: true,
    };
  }

  private async resolveLong(projectId: string, target: LongTarget): Promise<Resolved> {
    const { index } = await this.options.loadLongProject(projectId);
    if (index.bookId !== projectId) throw new Error("长篇索引与作品身份不匹配。");
    // Decides from the index alone whether the target is a file, a record or neither; no document
    // has been read yet.
    const location = locateLongTarget(index, target);
    const structureRevision = { kind: "structure", value: index.updatedAt } as const;
    // There is no default, so a new kind of location fails the type check here until it has a case
    // of its own.
    switch (location.kind) {
      case "unsupported":
        // The index goes along so that the message can fit the case, such as a chapter that
        // doesn't exist or one that has no such file yet.
        throw missingLongDocument(index, target);
      case "record":
        // The content may well be empty: "arc_1" in the tests has "" with its title and volume in
        // metadataLines. An empty text is therefore no sign of a missing record.
        return {
          title: location.title,
          content: longRecordContent(index, target),
          metadataLines: longRecordMetadata(index, target),
          structureRevision,
          source: "structure",
          readOnly: false,
        };
      case "file":
        // A character's text is in its file but its metadata is in the index, so both are joined
        // here. For other kinds the spread adds nothing, and metadataLines stays absent instead of
        // being undefined.
        return {
          title: location.title,
          ...(await this.readReference(projectId, target, location.reference)),
          ...(target.kind === "character" && {
            metadataLines: longCharacterMetadataLines(index, target),
          }),
          structureRevision,
          readOnly: location.readOnly,
        };
    }
  }

  private async readReference(
    projectId: string,
    { workspaceType }: WritingAgentTarget,
    { id, path: projectRelativePath }: { readonly id: string; readonly path: string },
  ) {
    const path = projectFilePath(workspaceType, projectId, projectRelativePath);
    // Only files with such an id may be absent; they read as "" and get the revision of an empty
    // text. For any other id the first test is false, and readFile throws if the file is gone.
    const isMissing =
      isLongForeshadowingChangesFileId(id) && !(await this.options.backend.exists(path));
    const content = isMissing ? "" : await this.readFile(path, "作品目标正文不存在。");
    return { content, source: "markdown", projectRelativePath } as const;
  }

  private async readFile(path: string, whenMissing: string): Promise<string> {
    const { backend } = this.options;
    // Checked first so that the caller's own message is thrown, not whatever error the backend has
    // for a missing file.
    if (!(await backend.exists(path))) throw new Error(whenMissing);
    return backend.read(path);
  }
}
