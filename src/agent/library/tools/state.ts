// The working copy of a library that one run's tools read and change in place.
import type { EarlierTexts } from "@/agent/toolkit/repeated-changes";
import type { LibraryAgentWorkspaceSnapshot } from "@/domain/catalog/agent/snapshot";
import type { LibraryMutation } from "@/domain/catalog/library/mutation";

export interface LibraryToolState {
  readonly entries: LibraryToolEntry[];
  readonly overview: LibraryToolOverview;
  /** Of each text that the run has changed, by document id. */
  readonly earlierTexts: Map<string, EarlierTexts>;
  /** The text before a change that waits under automatic approval, by document id. */
  readonly textsBeforeWaiting: Map<string, string>;
}

export interface LibraryToolOverview {
  readonly documentId: string;
  content: string;
  revision: string;
  /** The snapshot holds only the start of the text, so it can't be edited. */
  readonly truncated: boolean;
  readonly originalLength?: number;
}

export interface LibraryToolEntry extends LibraryToolOverview {
  readonly entryId: string;
  readonly stageId: string;
  title: string;
  readonly readOnly: boolean;
  /** Made by the create tool; its ids begin with "pending:". */
  readonly pendingCreate: boolean;
  readonly sourceLibraryId: string;
  readonly sourceLibraryTitle: string;
  readonly isCurrentLibrary: boolean;
}

/** What a delegated run was given, and what it made of it. */
export interface EarlierToolState {
  readonly workspace: LibraryAgentWorkspaceSnapshot;
  readonly state: LibraryToolState;
}

/** A change that its tool has reported as submitted, and that could not be staged or saved. */
export interface FailedLibraryChange {
  readonly mutation: LibraryMutation;
  readonly reason: string;
  /** The library as it is without the change. */
  readonly workspace: LibraryAgentWorkspaceSnapshot;
}

export function createLibraryToolState(workspace: LibraryAgentWorkspaceSnapshot): LibraryToolState {
  const [entries, overview] = [mutableEntries(workspace), mutableOverview(workspace)];
  return { entries, overview, earlierTexts: new Map(), textsBeforeWaiting: new Map() };
}

/** By document id. */
export function textsOf({ entries, overview }: LibraryToolState): Map<string | undefined, string> {
  return new Map([...entries, overview].map(({ documentId, content }) => [documentId, content]));
}

function mutableEntries(workspace: LibraryAgentWorkspaceSnapshot): LibraryToolEntry[] {
  return workspace.entries.map((entry) => {
    const { sourceLibraryId = workspace.libraryId, originalLength } = entry;
    const isCurrentLibrary = sourceLibraryId === workspace.libraryId;
    return {
      entryId: entry.id,
      documentId: entry.documentId,
      stageId: entry.stageId,
      title: entry.title,
      content: entry.content,
      revision: entry.revision,
      truncated: entry.truncated === true,
      ...(originalLength !== undefined && { originalLength }),
      readOnly: workspace.readOnly || entry.readOnly || !isCurrentLibrary,
      pendingCreate: false,
      sourceLibraryId,
      sourceLibraryTitle: entry.sourceLibraryTitle ?? workspace.title,
      isCurrentLibrary,
    };
  });
}

export function mutableOverview(workspace: LibraryAgentWorkspaceSnapshot): LibraryToolOverview {
  const { overviewOriginalLength: originalLength } = workspace;
  return {
    documentId: workspace.overviewDocumentId,
    content: workspace.overview,
    revision: workspace.overviewRevision,
    truncated: workspace.overviewTruncated === true,
    ...(originalLength !== undefined && { originalLength }),
  };
}

/** A fresh state with an earlier run's changes. Fails where somebody else has changed the same. */
export function reconcileLibraryToolState(
  workspace: LibraryAgentWorkspaceSnapshot,
  earlier?: EarlierToolState,
): LibraryToolState {
  if (!earlier) return createLibraryToolState(workspace);
  const entries = mutableEntries(workspace);
  const baselines = new Map(mutableEntries(earlier.workspace).map((old) => [old.entryId, old]));
  for (const entry of earlier.state.entries) {
    const baseline = baselines.get(entry.entryId);
    if (entry.pendingCreate) carryCreation(entry, entries);
    else if (baseline) carryEdit(entry, baseline, entries);
  }
  return { ...earlier.state, entries, overview: carriedOverview(workspace, earlier) };
}

function carryCreation(created: LibraryToolEntry, entries: LibraryToolEntry[]): void {
  const stored = entries.find(
    ({ title, stageId, isCurrentLibrary }) =>
      isCurrentLibrary && title === created.title && stageId === created.stageId,
  );
  if (!stored) entries.push({ ...created });
  else if (stored.content !== created.content) {
    throw new Error("新建条目与当前资料库发生冲突，请先完成审阅后重新运行。");
  }
}

function carryEdit(
  { entryId, title, content, revision }: LibraryToolEntry,
  baseline: LibraryToolEntry,
  entries: readonly LibraryToolEntry[],
): void {
  if (content === baseline.content && title === baseline.title) return;
  const fresh = entries.find((entry) => entry.entryId === entryId);
  if (
    !fresh ||
    ![baseline.content, content].includes(fresh.content) ||
    ![baseline.title, title].includes(fresh.title)
  ) {
    throw new Error("资料库条目已被其它操作修改，请先处理冲突后重新运行。");
  }
  Object.assign(fresh, { title, content, revision });
}

function carriedOverview(
  workspace: LibraryAgentWorkspaceSnapshot,
  { workspace: { overview: baseline }, state: { overview } }: EarlierToolState,
): LibraryToolOverview {
  if (overview.content === baseline) return mutableOverview(workspace);
  if (![baseline, overview.content].includes(workspace.overview)) {
    throw new Error("库介绍已被其它操作修改，请重新运行。");
  }
  return { ...overview };
}
