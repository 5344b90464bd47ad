/*
 * Turns the stored files into one snapshot of all works, the session and the open document. The
 * order matters: cleanup comes before the registry scan, pending transactions are replayed before
 * the trees are built, and the selection is resolved last, against those trees. One mutable
 * `warnings` array travels through the steps and collects what went wrong in single works, so that
 * one damaged work does not stop the others from loading. It becomes part of the result at the
 * very end.
 */
import { projectBookWorkspaceTree } from "@/domain/books/tree";
import { wrapStorageError } from "@/domain/core/app-error";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import { projectLongWorkspaceTree } from "@/domain/novels/tree";
import {
  toWorkspaceProjectSummary,
  type WorkspaceProjectSummary,
} from "@/domain/workspace/project-summaries";
import {
  type RecoveryWarning,
  recoveryWarning,
  registrySyncWarning,
} from "@/domain/workspace/recovery-warning";
import type { WorkspaceProjectRegistry } from "@/domain/workspace/registries";
import type { WorkspaceCatalogSnapshot } from "@/domain/workspace/snapshots";
import type { BookProjectRepository } from "@/storage/books/repository";
import type { WorkspaceStartupCleanup } from "@/storage/files/cleanup/startup-cleanup";
import { withReason } from "@/storage/files/with-reason";
import type { CatalogScan } from "@/storage/libraries/scan";
import type { LongProjectRepository } from "@/storage/novels/repository";
import type { LoadKind } from "@/storage/workspace/loads";
import type { RegistryRepository } from "@/storage/workspace/registries";
import type { ActiveSelection, SessionRepository } from "@/storage/workspace/session";
import type { WorkspaceSessionRecovery } from "@/storage/workspace/session-recovery";
import { type ProjectRecoveryOptions, recoverProjectTransactions } from "./recovery";

/** All works as they were just loaded, and the open document with its work's conversation. */
export interface ProjectWorkspaceLoad {
  /** The registries' scan of the libraries, passed on so that they are not scanned twice. */
  readonly catalogScan: CatalogScan;
  /** The titles, by folder, of works that could be opened until now. */
  readonly formerTitles: ReadonlyMap<string, string>;
  /**
   * Its session is the one that came out of session recovery, which can differ from the stored
   * one.
   */
  readonly catalog: WorkspaceCatalogSnapshot;
  /**
   * Can be shorter than `catalog.projects`, because a work whose tree failed to load has no entry.
   * Match the two by id, not by position.
   */
  readonly trees: readonly WorkspaceTreeNode[];
  readonly active: ActiveSelection | null;
  readonly recoveryWarnings: readonly RecoveryWarning[];
}

export interface ProjectBootstrapOptions extends ProjectRecoveryOptions {
  readonly books: BookProjectRepository;
  readonly cleanup: WorkspaceStartupCleanup;
  readonly longProjects: LongProjectRepository;
  readonly registries: RegistryRepository;
  readonly sessions: SessionRepository;
  readonly sessionRecovery: WorkspaceSessionRecovery;
  /**
   * Called without its object, so an implementation must not rely on `this`. Reloads report the
   * same steps as a start.
   */
  markStartup(step: string): void;
}

/**
 * Loads all works. A failure in one work becomes a warning. The load fails only on shared files, or
 * when a reload cannot read the open document.
 */
export async function bootstrapProjectWorkspace(
  options: ProjectBootstrapOptions,
  kind: LoadKind,
): Promise<ProjectWorkspaceLoad> {
  try {
    // The `await` is needed: a bare `return` of the promise would leave the `try` before a
    // rejection arrives, and the failure would not be wrapped.
    return await openWorkspace(options, kind);
  } catch (failure) {
    throw wrapStorageError(failure, "本地工作区初始化失败，请重试。");
  }
}

async function openWorkspace(
  options: ProjectBootstrapOptions,
  kind: LoadKind,
): Promise<ProjectWorkspaceLoad> {
  const { cleanup, registries, sessions, sessionRecovery, markStartup } = options;
  markStartup("project-initialize");
  // Copied into a new array, because the later steps append to it.
  const warnings = [...(await cleanup.run())];
  markStartup("cleanup-ready");

  let works = await registries.bootstrap();
  warnings.push(...works.warnings);
  const syncNotices = [...works.syncNotices];
  // Kept from the first scan even when `works` is replaced below. The registry and `catalogScan`
  // come from the latest scan instead.
  const { formerTitles } = works;
  markStartup("registry-ready");
  const stored = await sessions.load();
  warnings.push(...stored.warnings);

  // Recovery covers the works found by the first scan. A replay can change manifests, so the
  // registries are then read again. Notices of both scans are kept.
  if (await recoverProjects(projectSummaries(works.registry), options, kind, warnings)) {
    works = await registries.bootstrap();
    warnings.push(...works.warnings);
    syncNotices.push(...works.syncNotices);
  }
  const { registry, catalogScan } = works;
  const projects = projectSummaries(registry);
  const trees = await loadProjectTrees(projects, options, warnings);
  markStartup("trees-ready");

  // `warnings` is shared with session recovery, and is converted after this await, so entries
  // added there still reach the caller.
  const { session, active } = await (kind === "start"
    ? sessionRecovery.resolve(stored.session, registry, trees, warnings)
    : sessionRecovery.reopen(stored.session, registry, trees, warnings));
  markStartup("selection-ready");
  return {
    catalogScan,
    formerTitles,
    catalog: { schemaVersion: 1, registry, projects, session },
    trees,
    active,
    recoveryWarnings: [...syncNotices.map(registrySyncWarning), ...warnings.map(recoveryWarning)],
  };
}

export function projectSummaries({
  catalog,
  longProjects,
}: WorkspaceProjectRegistry): readonly WorkspaceProjectSummary[] {
  // Books come first, then novels, and recovery and tree loading follow this order. With two books
  // and one novel, the novel is at index 2.
  return [...catalog.projects, ...longProjects.projects].map(toWorkspaceProjectSummary);
}

/** True when any transaction was replayed, which may have made the registries stale. */
async function recoverProjects(
  projects: readonly WorkspaceProjectSummary[],
  options: ProjectRecoveryOptions,
  kind: LoadKind,
  warnings: string[],
): Promise<boolean> {
  let anyRecovered = false;
  for (const project of projects) {
    // Awaited in its own statement, so that recovery runs for every work. Put to the right of
    // `||=`, it would be skipped after the first true. Results of false, true, false give true.
    const recovery = await recoverProjectTransactions(project, options, kind);
    warnings.push(...recovery.warnings);
    anyRecovered ||= recovery.recovered;
  }
  return anyRecovered;
}

async function loadProjectTrees(
  projects: readonly WorkspaceProjectSummary[],
  options: ProjectBootstrapOptions,
  warnings: string[],
): Promise<readonly WorkspaceTreeNode[]> {
  const trees: WorkspaceTreeNode[] = [];
  for (const project of projects) {
    // The `try` is inside the loop, so a failure costs one tree. If the second of three works
    // fails, two trees and one warning remain.
    try {
      trees.push(await loadProjectTree(project, options));
    } catch (failure) {
      warnings.push(withReason(`无法加载作品结构 ${project.id}`, failure));
    }
  }
  return trees;
}

async function loadProjectTree(
  { id, workspaceType }: WorkspaceProjectSummary,
  { books, longProjects }: ProjectBootstrapOptions,
): Promise<WorkspaceTreeNode> {
  if (workspaceType !== "long") {
    return projectBookWorkspaceTree(await books.loadManifest(workspaceType, id));
  }
  // A novel's tree needs its index as well as its manifest, while a book's tree is built from the
  // manifest alone.
  const { manifest, index } = await longProjects.load(id);
  return projectLongWorkspaceTree(manifest, index);
}
