import { areDistinct, validateUniqueValues } from "@/domain/core/lists/distinct";
import type { IssuePath, ReportIssue } from "@/domain/core/schema";
import { portablePath } from "@/domain/core/workspace-paths";
import type { LongChapterFiles } from "@/domain/novels/chapters";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongWorkspaceFileReference } from "./long-files";
import { CHAPTER_CONTINUITY_FOLDER, CHAPTER_FOLDER } from "./long-layout";

/** Called for each file of the novel, with its path in the index. */
type Visit = (file: LongWorkspaceFileReference, ...place: (string | number)[]) => void;
type Walk = (index: FileLists, visit: Visit) => void;

/** The parts of an index that name files. */
export type FileLists = ReturnType<typeof fileListsOf>;

export function fileListsOf(index: LongWorkspaceIndex) {
  const { chapters, bookLine, writeReceipts, worldbuilding, characterOverview } = index;
  return {
    bookLine,
    chapters,
    writeReceipts,
    worldbuilding,
    characterOverview,
    characterFiles: index.characterFiles,
    storyPlots: index.plot.storyPlots,
    commits: index.ledger.commits,
  };
}

/** Every file that the work owns. Write receipts are carried along without belonging to it. */
export function collectLongWorkspaceFileReferences(
  index: LongWorkspaceIndex,
): LongWorkspaceFileReference[] {
  return filesOn(OWNED_FILES, fileListsOf(index));
}

/** No two references share an id, or a path when case and Unicode form are ignored. */
export function validateFileReferences(index: FileLists, addIssue: ReportIssue): void {
  const files = filesOn(ALL_FILES, index);
  const places: IssuePath[] = [];
  for (const walk of ALL_FILES) walk(index, (_, ...place) => places.push(place));
  const pathOf = (field: string) => (position: number) => [...(places[position] ?? []), field];
  validateUniqueValues(
    files.map(({ id }) => id),
    pathOf("id"),
    "long-form file id",
    addIssue,
  );
  validateUniqueValues(
    files.map(({ path }) => portablePath(path)),
    pathOf("path"),
    "portable long-form file path",
    addIssue,
  );
}

/**
 * The fast path, for an index with no issue so far. A file's id is then its owner's id plus a role,
 * and a chapter's continuity files lie in a folder named after the chapter, so distinct owners
 * imply distinct files. A chapter's other files nearly always have their own folder too.
 */
export function filesPlainlyDiffer(lists: FileLists): boolean {
  const { worldbuilding, characterFiles, chapters, storyPlots, commits } = lists;
  const ownersByKind = [
    worldbuilding.map(({ id }) => id),
    worldbuilding.flatMap((c) => (c.format === "list" ? c.items.map(({ id }) => id) : [])),
    characterFiles.map(({ characterId }) => characterId),
    chapters.map(({ chapterCardId }) => chapterCardId),
    storyPlots.map(({ id }) => id),
    commits.map(({ id }) => id),
  ];
  const paths = filesOn(FREELY_PLACED_FILES, lists).map(({ path }) => portablePath(path));
  return (
    !lists.writeReceipts?.length &&
    ownersByKind.every(ownersPlainlyDiffer) &&
    chapters.every(hasUsualFiles) &&
    areDistinct(chapters.map(({ body }) => portablePath(body.path))) &&
    areDistinct(paths) &&
    !paths.some(
      (path) => path.startsWith(CHAPTER_FOLDER) || path.startsWith(CHAPTER_CONTINUITY_FOLDER),
    )
  );
}

function ownersPlainlyDiffer(ids: readonly string[]): boolean {
  // An id with a colon could be mistaken for an id plus a role.
  return areDistinct(ids.map(portablePath)) && !ids.some((id) => id.includes(":"));
}

function hasUsualFiles({ body, card, characterState, handoff }: LongChapterFiles): boolean {
  const folder = body.path.slice(0, body.path.lastIndexOf("/") + 1);
  return (
    folder.startsWith(CHAPTER_FOLDER) &&
    liesAt(body, folder, "body.md") &&
    liesAt(card, folder, "card.md") &&
    liesAt(characterState, folder, "character-state.md") &&
    liesAt(handoff, folder, "handoff.md")
  );
}

function liesAt({ path }: LongWorkspaceFileReference, folder: string, name: string): boolean {
  return path.slice(0, folder.length) === folder && path.slice(folder.length) === name;
}

function filesOn(walks: readonly Walk[], index: FileLists): LongWorkspaceFileReference[] {
  const files: LongWorkspaceFileReference[] = [];
  for (const walk of walks) walk(index, (file) => files.push(file));
  return files;
}

const bookLine: Walk = (index, visit) => visit(index.bookLine, "bookLine");

const writeReceipts: Walk = ({ writeReceipts }, visit) => {
  writeReceipts?.forEach((file, i) => {
    visit(file, "writeReceipts", i);
  });
};

const worldbuildingFiles: Walk = ({ worldbuilding }, visit) => {
  worldbuilding.forEach((category, c) => {
    if (category.format === "text") {
      visit(category.file, "worldbuilding", c, "file");
      return;
    }
    if (category.overview) visit(category.overview, "worldbuilding", c, "overview");
    category.items.forEach(({ file }, k) => {
      visit(file, "worldbuilding", c, "items", k, "file");
    });
  });
};

const characterOverview: Walk = ({ characterOverview }, visit) => {
  if (characterOverview) visit(characterOverview, "characterOverview");
};

const characterFiles: Walk = ({ characterFiles }, visit) => {
  characterFiles.forEach(({ coreProfile, relationships }, e) => {
    visit(coreProfile, "characterFiles", e, "coreProfile");
    visit(relationships, "characterFiles", e, "relationships");
  });
};

const CHAPTER_DOCUMENTS = ["body", "card", "characterState", "handoff"] as const;

const chapterFiles: Walk = ({ chapters }, visit) => {
  chapters.forEach((chapter, e) => {
    for (const role of CHAPTER_DOCUMENTS) visit(chapter[role], "chapters", e, role);
    visit(chapter.foreshadowingChanges, "chapters", e, "foreshadowingChanges");
    if (chapter.worldReveals) visit(chapter.worldReveals, "chapters", e, "worldReveals");
    chapter.characterContinuity.forEach(({ currentState, history }, j) => {
      visit(currentState, "chapters", e, `characterContinuity.${j}.currentState`);
      visit(history, "chapters", e, `characterContinuity.${j}.history`);
    });
  });
};

const storyPlotFiles: Walk = ({ storyPlots }, visit) => {
  storyPlots.forEach(({ file }, p) => {
    visit(file, "plot", "storyPlots", p, "file");
  });
};

const ledgerFiles: Walk = ({ commits }, visit) => {
  commits.forEach(({ recordFile }, i) => {
    visit(recordFile, "ledger", "commits", i, "recordFile");
  });
};

const OWNED_FILES = [
  bookLine,
  characterOverview,
  worldbuildingFiles,
  characterFiles,
  storyPlotFiles,
  chapterFiles,
  ledgerFiles,
];

/** In the order in which duplicates are reported. */
const ALL_FILES = [
  bookLine,
  writeReceipts,
  worldbuildingFiles,
  characterOverview,
  characterFiles,
  chapterFiles,
  storyPlotFiles,
  ledgerFiles,
];

/** All but the files of chapters. */
const FREELY_PLACED_FILES = [
  bookLine,
  worldbuildingFiles,
  characterOverview,
  characterFiles,
  storyPlotFiles,
  ledgerFiles,
];
