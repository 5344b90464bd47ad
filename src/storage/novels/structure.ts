/*
 * Carries out edits to a novel's structure in two stages: domain functions turn the loaded index
 * and the expected revision into a plan, and commitPlan turns that plan into texts, deletions and
 * one commit through the records. The texts are gathered before the commit, because a plan may
 * read from files that it also removes. AGENTS.md takes a shorter way, as it is written directly
 * and leaves the index alone. Each public edit ends by loading again, so callers receive what
 * storage now holds. The one piece of state kept between calls is the counter behind new ids.
 */
import { QuillmereError } from "@/domain/core/app-error";
import { createWorkspaceStableId } from "@/domain/core/workspace-ids";
import {
  LONG_AGENTS_MD_MAX_CHARACTERS,
  LONG_AGENTS_MD_PATH,
  longAgentsMdCharacterCount,
} from "@/domain/novels/agents-md";
import {
  applyLongStructureMutation,
  type LongStructureMutation,
  type LongStructureSnapshot,
  toLongStructureSnapshot,
} from "@/domain/novels/changes/structure-mutations";
import {
  assertLongRevision,
  type LongStructurePlan,
  type LongStructurePrewrite,
} from "@/domain/novels/changes/structure-plan";
import { buildLongWorldbuildingSyncPlan } from "@/domain/novels/changes/worldbuilding-sync";
import type { LongWorkspaceFileReference } from "@/domain/novels/files/long-files";
import type { LongProjectManifest } from "@/domain/novels/long-manifest";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { projectFilePath } from "@/storage/files/layout/project-paths";
import type { CreateOperationId } from "@/storage/files/operation-ids";
import { loadLongLedgerProjections } from "./ledger-projections";
import type { NovelRecords } from "./records";

export interface LongStructureStorageOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly records: NovelRecords;
  readonly createOperationId: CreateOperationId;
  /**
   * It is taken out of the options and called on its own, so an implementation must not depend on
   * `this`.
   */
  now(): string;
}

/** Loads and edits a novel's structure, and creates and deletes the files that an edit requires. */
export class LongStructureStorage {
  private readonly options: LongStructureStorageOptions;
  /**
   * Grows with each id and is not reset between edits, so two ids from this instance differ even
   * if the operation ids repeat.
   */
  private idSequence = 0;

  constructor(options: LongStructureStorageOptions) {
    this.options = options;
  }

  async load(projectId: string): Promise<LongStructureSnapshot> {
    const { backend, records } = this.options;
    const { index } = await records.load(projectId);
    const path = projectFilePath("long", projectId, LONG_AGENTS_MD_PATH);
    // A novel without the file gets an empty text instead of a failed read.
    return toLongStructureSnapshot(
      index,
      (await backend.exists(path)) ? await backend.read(path) : "",
    );
  }

  async mutate(
    projectId: string,
    expectedRevision: string,
    mutation: LongStructureMutation,
  ): Promise<LongStructureSnapshot> {
    const { backend, records, now } = this.options;
    const { manifest, index } = await records.load(projectId);
    // The projections are read from files, so they are loaded just for the deletion of a chapter,
    // where the ledger may have to step back. For other mutations the spread of `false` adds no
    // key.
    const plan = applyLongStructureMutation(index, expectedRevision, mutation, {
      now: now(),
      nextId: (prefix) => this.nextId(prefix),
      ...(mutation.type === "delete-chapter" && {
        ledgerProjections: await loadLongLedgerProjections(backend, projectId, index),
      }),
    });
    // The novel is its own source here, so a copied text would be read from the same novel.
    await this.commitPlan(projectId, manifest, plan);
    return this.load(projectId);
  }

  /** Replaces the worldbuilding of a novel by a copy of another one's. */
  async syncWorldbuilding(
    projectId: string,
    expectedRevision: string,
    sourceProjectId: string,
  ): Promise<LongStructureSnapshot> {
    const { records, now } = this.options;
    const [{ manifest, index }, source] = await Promise.all([
      records.load(projectId),
      records.load(sourceProjectId),
    ]);
    // Only the index of the source is needed for planning. Its texts are read later, in
    // commitPlan, through the source id.
    const { plan } = buildLongWorldbuildingSyncPlan(index, expectedRevision, source.index, {
      now: now(),
      nextId: (prefix) => this.nextId(prefix),
    });
    // The manifest belongs to the novel being changed and the id to the one being copied. Swapping
    // the two roles would write to the wrong novel.
    await this.commitPlan(sourceProjectId, manifest, plan);
    return this.load(projectId);
  }

  /** AGENTS.md is not part of the structure, so the revision stays as it is. */
  async saveAgentsMd(
    projectId: string,
    expectedRevision: string,
    text: string,
  ): Promise<LongStructureSnapshot> {
    const { writer, records } = this.options;
    const { index } = await records.load(projectId);
    // The revision is checked before the length, so an outdated call gets the revision error even
    // when its text is also too long.
    assertLongRevision(index, expectedRevision);
    if (longAgentsMdCharacterCount(text) > LONG_AGENTS_MD_MAX_CHARACTERS) {
      const message = `长篇上下文最多支持 ${LONG_AGENTS_MD_MAX_CHARACTERS} 个字符。`;
      throw new QuillmereError("configuration", message);
    }
    await writer.write(projectFilePath("long", projectId, LONG_AGENTS_MD_PATH), text);
    return this.load(projectId);
  }

  /**
   * Reads or builds every text first and commits last. If one read fails, the commit is not
   * reached and the structure stays as it was.
   */
  private async commitPlan(
    sourceProjectId: string,
    manifest: LongProjectManifest,
    { index, prewrites, deleteAfterCommit }: LongStructurePlan,
  ): Promise<void> {
    const texts = new Map<string, string>();
    for (const prewrite of prewrites) {
      texts.set(prewrite.reference.path, await this.textOf(prewrite, manifest.id, sourceProjectId));
    }
    // A path that receives a new text is taken off the deletions, since they follow the commit and
    // would remove what was just written. This happens when a plan reuses the path of a file it
    // replaces.
    const deletes = deleteAfterCommit.map(({ path }) => path).filter((path) => !texts.has(path));
    await this.options.records.commit(manifest, index, texts, deletes);
  }

  /**
   * Copies read from the source novel, while merges read from the novel being changed. There is no
   * default case, so a new kind of prewrite needs its own branch here.
   */
  private async textOf(
    prewrite: LongStructurePrewrite,
    projectId: string,
    sourceProjectId: string,
  ): Promise<string> {
    switch (prewrite.kind) {
      case "initial":
        return prewrite.content;
      case "copy-worldbuilding":
        return this.read(sourceProjectId, prewrite.source);
      case "merge-worldbuilding":
        return this.mergedContent(projectId, prewrite);
    }
  }

  /** Each item keeps its name as a heading, also when it has no text yet. */
  private async mergedContent(
    projectId: string,
    { title, overview, items }: Extract<LongStructurePrewrite, { kind: "merge-worldbuilding" }>,
  ): Promise<string> {
    const introduction = overview ? bodyUnder(title, await this.read(projectId, overview)) : "";
    // The reads run together, but Promise.all returns the entries in the order of the items,
    // whichever read ends first.
    const entries = await Promise.all(
      items.map(async (item) => {
        const body = bodyUnder(item.title, await this.read(projectId, item.file));
        // For an item without text the trim removes the blank lines after the heading, so "南海"
        // gives just "## 南海".
        return `## ${item.title}\n\n${body}`.trim();
      }),
    );
    // An empty introduction is left out, as it would otherwise put a separator ahead of the first
    // item. Without introduction and items the result is the title heading alone.
    const parts = introduction === "" ? entries : [introduction, ...entries];
    const body = parts.length > 0 ? `${parts.join("\n\n---\n\n")}\n` : "";
    return `# ${title}\n\n${body}`;
  }

  private read(projectId: string, { path }: LongWorkspaceFileReference): Promise<string> {
    return this.options.backend.read(projectFilePath("long", projectId, path));
  }

  /**
   * Joins a cleaned operation id with the counter in base 36. If the third call gets the operation
   * id "Op.7", the stable id is made from "op-7_3"; the 36th call would end in "_10". The cut to
   * 92 characters limits the length of the token, and it comes before the counter is added so that
   * the distinguishing part survives.
   */
  private nextId(prefix: string): string {
    this.idSequence += 1;
    const operation = this.options.createOperationId().toLowerCase();
    const token = operation.replace(/[^a-z0-9_-]/g, "-").slice(0, 92) || "structure";
    return createWorkspaceStableId(prefix, `${token}_${this.idSequence.toString(36)}`);
  }
}

/** The text without the heading that it may repeat. */
function bodyUnder(title: string, text: string): string {
  // Only the first line counts as a possible heading. With the title "北境", the text "#
  // 北境\n\n终年有雪。" becomes "终年有雪。", while a text starting with "# 北境概况" is kept whole.
  const [firstLine = "", ...others] = text.trim().split("\n");
  const heading = /^#+ +(.+)/.exec(firstLine)?.[1]?.trim();
  return heading === title ? others.join("\n").trim() : text.trim();
}
