/*
 * Keeps a novel's index in step with its saved documents: the time of each file, and whether a
 * chapter has a text. Two checks tell whether a save changes anything worth recording, and two
 * functions build the new index. These pass a `Revise` function down through the chapters or the
 * other parts, and it returns a file as it is unless its time has to change. Parts rebuilt with
 * `changeEach` and `withValues` thus keep their identity when none of their files changed.
 */
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import type { LongChapterFiles } from "@/domain/novels/chapters";
import { novelDocument } from "@/domain/novels/documents";
import type { LongWorkspaceFileReference } from "@/domain/novels/files/long-files";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongWorldbuildingCategory } from "@/domain/novels/worldbuilding";
import { changeEach, withValues } from "./kept-parts";
import { nextLongRevision } from "./structure-plan";

/** How long a document's time may lag behind its text, so that typing leaves the index alone. */
const LONG_DOCUMENT_METADATA_REFRESH_MS = 60_000;

/** Whether saving this text makes its chapter written, or empty again. */
export function changesLongBodyStatus(
  index: LongWorkspaceIndex,
  { id }: LongWorkspaceFileReference,
  content: string,
): boolean {
  const chapter = novelDocument(index, id)?.chapter;
  // Only the body counts, so saving a chapter's card gives false, as does a document outside the
  // chapters. Saving "雨" into an empty body gives true; saving a longer text after that gives
  // false.
  return chapter?.body.id === id && chapter.bodyStatus !== bodyStatus(content);
}

/** Whether the index's entry for a saved document is out of date. */
export function longDocumentMetadataIsStale(
  index: LongWorkspaceIndex,
  reference: LongWorkspaceFileReference,
  content: string,
  now: string,
): boolean {
  // A change of status doesn't wait for the time limit.
  if (changesLongBodyStatus(index, reference, content)) return true;
  // An invalid time counts as out of date.
  const age = Date.parse(now) - Date.parse(reference.updatedAt);
  // The negation matters: comparisons with NaN are false, so `age >=
  // LONG_DOCUMENT_METADATA_REFRESH_MS` would take an unreadable time for a fresh one.
  return !(age < LONG_DOCUMENT_METADATA_REFRESH_MS);
}

/** The index after a document was saved: its time, and whether its chapter has a text. */
export function updateLongDocumentMetadata(
  index: LongWorkspaceIndex,
  { documentId, documentPath }: WorkspaceDocumentSelection,
  content: string,
  now: string,
): LongWorkspaceIndex {
  const document = novelDocument(index, documentId);
  // Id and path must both match. An unknown id gives an undefined path and is refused here too.
  if (document?.file.path !== documentPath) throw new Error("长篇文档不存在。");
  // The document and the index get the same time. With a clock that was set back, this is the old
  // revision plus 1 ms and not `now`.
  const updatedAt = nextLongRevision(index.updatedAt, now);
  const { file, chapter } = document;
  // Files are compared by identity, so `file` has to be the object that sits in this index. A copy
  // would match nothing, and the old time would stay.
  const revise: Revise = (one) => (one === file ? { ...one, updatedAt } : one);
  if (!chapter) return { ...reviseOtherFiles(index, revise), updatedAt };

  const revised = reviseChapter(chapter, revise);
  // The status depends on the content only when the body itself was saved. The text of a card must
  // not make its chapter written.
  const written = file === chapter.body ? { bodyStatus: bodyStatus(content) } : {};
  const chapters = index.chapters.map((one) =>
    one === chapter ? { ...revised, ...written } : one,
  );
  return { ...index, updatedAt, chapters };
}

/** Sets `updatedAt` of these documents. The index's own `updatedAt` is unchanged. */
export function withFileTimes(
  index: LongWorkspaceIndex,
  fileIds: ReadonlySet<string>,
  updatedAt: string,
): LongWorkspaceIndex {
  const revise: Revise = (file) => (fileIds.has(file.id) ? { ...file, updatedAt } : file);
  // `undefined` in this set stands for ids that belong to no chapter. The ids of a body and of the
  // book line give that chapter and `undefined`, so both the chapters and the other files are
  // revised below.
  const owners = new Set([...fileIds].map((id) => novelDocument(index, id)?.chapter));
  // `reviseChapter` copies its chapter even when no file changes, so chapters without a listed
  // file are left out to keep their identity.
  const chapters = changeEach(index.chapters, (chapter) =>
    owners.has(chapter) ? reviseChapter(chapter, revise) : chapter,
  );
  return { ...(owners.has(undefined) ? reviseOtherFiles(index, revise) : index), chapters };
}

/** All documents but those of chapters. */
function reviseOtherFiles(index: LongWorkspaceIndex, revise: Revise): LongWorkspaceIndex {
  const { characterOverview, plot } = index;
  return {
    ...index,
    bookLine: revise(index.bookLine),
    ...(characterOverview && { characterOverview: revise(characterOverview) }),
    worldbuilding: changeEach(index.worldbuilding, (category) => reviseCategory(category, revise)),
    characterFiles: changeEach(index.characterFiles, (files) =>
      withValues(files, {
        coreProfile: revise(files.coreProfile),
        relationships: revise(files.relationships),
      }),
    ),
    plot: withValues(plot, {
      storyPlots: changeEach(plot.storyPlots, (storyPlot) =>
        withValues(storyPlot, { file: revise(storyPlot.file) }),
      ),
    }),
  };
}

type Revise = (file: LongWorkspaceFileReference) => LongWorkspaceFileReference;

/**
 * Text made only of whitespace is empty, including line breaks and full-width spaces.
 */
function bodyStatus(content: string): LongChapterFiles["bodyStatus"] {
  return /\S/.test(content) ? "written" : "empty";
}

function reviseChapter(chapter: LongChapterFiles, revise: Revise): LongChapterFiles {
  const { worldReveals } = chapter;
  return {
    ...chapter,
    body: revise(chapter.body),
    card: revise(chapter.card),
    characterState: revise(chapter.characterState),
    handoff: revise(chapter.handoff),
    foreshadowingChanges: revise(chapter.foreshadowingChanges),
    worldReveals: worldReveals && revise(worldReveals),
    characterContinuity: changeEach(chapter.characterContinuity, (files) =>
      withValues(files, {
        currentState: revise(files.currentState),
        history: revise(files.history),
      }),
    ),
  };
}

function reviseCategory(
  category: LongWorldbuildingCategory,
  revise: Revise,
): LongWorldbuildingCategory {
  // A text category has a single file. A list category has a file for each item and perhaps an
  // overview, which is added only when it exists.
  if (category.format === "text") return withValues(category, { file: revise(category.file) });
  const { overview } = category;
  return withValues(category, {
    ...(overview && { overview: revise(overview) }),
    items: changeEach(category.items, (item) => withValues(item, { file: revise(item.file) })),
  });
}
