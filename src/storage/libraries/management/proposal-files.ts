import * as v from "valibot";
import {
  isSettledLibraryProposal,
  type LibraryProposal,
  libraryProposalSchema,
} from "@/domain/catalog/library/proposal";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { serializeJson } from "@/domain/core/text/json-text";
import { assertFileTreeEntry } from "@/storage/files/backend/file-tree-backend";
import { joinWorkspacePath } from "@/storage/files/backend/file-tree-paths";
import { mapConcurrently } from "@/storage/files/map-concurrently";
import { InvalidWorkspaceJsonError, readValidatedJson } from "@/storage/files/validated-json";
import {
  isLibraryProposalPath,
  LIBRARY_PROPOSALS_DIRECTORY,
  libraryProposalPath,
} from "@/storage/libraries/proposal-path";
import type { LibraryFiles } from "@/storage/libraries/transactions/commit";
import { isProposalAt } from "@/storage/libraries/transactions/intent";
import type { OpenLibrary } from "./file-access";

/**
 * Which session each proposal file belongs to, so that a listing skips the files of the others:
 * they hold whole texts and are never deleted. A proposal never changes its session, so a row can't
 * go stale; files without a row are read, and a lost index is rebuilt.
 */
const INDEX_PATH = "agent/library-proposal-index.json";
const indexSchema = v.strictObject({
  schemaVersion: v.literal(1),
  proposals: v.array(v.strictObject({ path: v.string(), sessionId: v.string() })),
});

/** The proposal files of libraries. Callers hold the library's locks. */
export class LibraryProposalFiles {
  constructor(private readonly files: LibraryFiles) {}

  /**
   * The proposals of one session, oldest first. A damaged file is left out, and left in place: it
   * must not keep the author from the library's texts. A failed read fails the list.
   */
  async list(library: OpenLibrary, sessionId: string): Promise<readonly LibraryProposal[]> {
    const paths = await this.listPaths(library);
    if (paths.length === 0) return [];
    const indexed = await this.readIndex(library);
    const rows: { path: string; sessionId: string }[] = [];
    const proposals: LibraryProposal[] = [];
    for (const path of paths) {
      let owner = indexed.get(path);
      if (owner === undefined || owner === sessionId) {
        const proposal = await this.readAt(library, path).catch(skipDamaged);
        if (proposal === null) continue;
        owner = proposal.sessionId;
        if (owner === sessionId) proposals.push(proposal);
      }
      rows.push({ path, sessionId: owner });
    }
    if (rows.some(({ path }) => !indexed.has(path))) {
      const text = serializeJson({ schemaVersion: 1, proposals: rows });
      // The next listing tries again.
      await this.files.writer
        .write(joinWorkspacePath(library.root, INDEX_PATH), text)
        .catch(() => {});
    }
    return proposals.sort(byCreation);
  }

  read(library: OpenLibrary, proposalId: string): Promise<LibraryProposal> {
    return this.readAt(library, libraryProposalPath(proposalId));
  }

  /** Those of all sessions, oldest first, without the damaged ones. */
  async listAll(library: OpenLibrary): Promise<readonly LibraryProposal[]> {
    const paths = await this.listPaths(library);
    const read = await mapConcurrently(paths, (path) =>
      this.readAt(library, path).catch(() => null),
    );
    return read.filter((proposal) => proposal !== null).sort(byCreation);
  }

  /** Gives the proposal as it is stored. */
  async save(library: OpenLibrary, input: LibraryProposal): Promise<LibraryProposal> {
    const proposal = parse(libraryProposalSchema, input);
    const path = libraryProposalPath(proposal.id);
    assertIdentity(library, proposal, path);
    const file = joinWorkspacePath(library.root, path);
    if (await this.files.backend.exists(file)) {
      assertReplaceable(await this.readAt(library, path), proposal);
    }
    await this.files.writer.write(file, serializeJson(proposal));
    return proposal;
  }

  private async listPaths({ root }: OpenLibrary): Promise<readonly string[]> {
    const { backend } = this.files;
    const folder = joinWorkspacePath(root, LIBRARY_PROPOSALS_DIRECTORY);
    if (!(await backend.exists(folder))) return [];
    // A failed listing must not pass for an empty one: a pending proposal would be staged twice.
    const items = await backend.listStrict(folder).catch((cause) => {
      throw new QuillmereError("storage", "无法读取本地工作区文件。", { cause });
    });
    return items
      .filter((item) => assertFileTreeEntry(item, folder).kind === "file")
      .map(({ name }) => joinWorkspacePath(LIBRARY_PROPOSALS_DIRECTORY, name))
      .filter(isLibraryProposalPath);
  }

  private async readIndex({ root }: OpenLibrary): Promise<ReadonlyMap<string, string>> {
    const path = joinWorkspacePath(root, INDEX_PATH);
    const index = await readValidatedJson(this.files.backend, path, indexSchema).catch(() => null);
    return new Map(index?.proposals.map((row) => [row.path, row.sessionId]));
  }

  private async readAt(library: OpenLibrary, path: string): Promise<LibraryProposal> {
    const { backend } = this.files;
    const file = joinWorkspacePath(library.root, path);
    const proposal = await readValidatedJson(backend, file, libraryProposalSchema);
    assertIdentity(library, proposal, path);
    return proposal;
  }
}

class MisplacedProposalError extends QuillmereError {
  constructor() {
    super("storage", "资料库提案身份不一致。");
  }
}

function byCreation(a: LibraryProposal, b: LibraryProposal): number {
  return Date.parse(a.createdAt) - Date.parse(b.createdAt);
}

function skipDamaged(failure: unknown): null {
  if (failure instanceof InvalidWorkspaceJsonError) return null;
  if (failure instanceof MisplacedProposalError) return null;
  throw failure;
}

function assertIdentity({ manifest }: OpenLibrary, proposal: LibraryProposal, path: string): void {
  if (!isProposalAt(path, manifest, proposal)) throw new MisplacedProposalError();
}

function assertReplaceable(stored: LibraryProposal, next: LibraryProposal): void {
  if (isSettledLibraryProposal(stored)) {
    throw new QuillmereError("storage", "资料库提案已经处理，不能覆盖其保存状态。");
  }
  if (
    stored.runId !== next.runId ||
    stored.sessionId !== next.sessionId ||
    stored.assistantMessageId !== next.assistantMessageId
  ) {
    throw new QuillmereError("storage", "资料库提案与来源会话不一致。");
  }
}
