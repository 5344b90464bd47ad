/*
 * Finds where the text of a target lies: in a workspace file, in the index record itself, or
 * nowhere. `locateLongTarget` branches on the kind, and the helpers look the object up, pick the
 * file reference and build a title for it. A missing object throws, while an existing object
 * without the file asked for gives "unsupported". Continuity files also carry a read-only mark,
 * which depends on the chapter and on how the target was addressed.
 * `resolveLongTargetFileReference` reduces all this to the file, for callers that need no title.
 */
import {
  checkpointsInReadingOrder,
  isLongChapterContinuityReadOnly,
} from "@/domain/novels/documents";
import type { LongWorkspaceFileReference } from "@/domain/novels/files/long-files";
import {
  findLongObject,
  type LongObjectKind,
  type LongObjects,
} from "@/domain/novels/index-records/objects";
import type { LongRecordTarget } from "@/domain/novels/index-records/records";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongTarget } from "@/domain/proposals/batches/novel-targets";
import { documentTitle } from "@/domain/proposals/planning/titles";
import { findChapterFiles } from "./chapter-files";
import type { TargetOf } from "./targets";

export interface LongTargetFile {
  readonly reference: LongWorkspaceFileReference;
  readonly readOnly: boolean;
}

/** Where the text of a target lies. "unsupported": the object exists, but has no such file. */
export type LongLocation =
  | (LongTargetFile & { readonly kind: "file"; readonly title: string })
  | { readonly kind: "record"; readonly title: string }
  | { readonly kind: "unsupported" };

/** Nothing for index records and for files that the index does not have. */
export function resolveLongTargetFileReference(
  index: LongWorkspaceIndex,
  target: LongTarget,
): LongTargetFile | undefined {
  const location = locateLongTarget(index, target);
  // Drops the difference between a record and an unsupported file, but an object that doesn't
  // exist still throws from the call above.
  if (location.kind !== "file") return undefined;
  return { reference: location.reference, readOnly: location.readOnly };
}

/** Fails, in words for the agent, when the target's object does not exist. */
export function locateLongTarget(index: LongWorkspaceIndex, target: LongTarget): LongLocation {
  switch (target.kind) {
    case "worldbuilding":
      return locateCategory(index, target);
    case "worldbuilding_item":
    case "story_plot": {
      const { file, title } = existing(index, target.kind, target.id);
      return fileLocation(file, title);
    }
    case "character_overview":
      return fileLocation(index.characterOverview, "人物概览");
    case "book_line":
      return fileLocation(index.bookLine, "全书故事线");
    case "character":
      return locateCharacterDocument(index, target);
    case "chapter":
      return locateChapterDocument(index, target);
    // What remains are the kinds whose text is a field of the record: volumes, arcs, events,
    // connections, placements, threads and beats.
    default:
      return { kind: "record", title: recordTitle(index, target) };
  }
}

export const LONG_OBJECT_LABELS: Readonly<Record<LongObjectKind, string>> = {
  worldbuilding: "世界观分类",
  worldbuilding_item: "世界观条目",
  character: "人物",
  volume: "分卷",
  arc: "剧情点",
  story_plot: "剧情正文",
  chapter: "章卡",
  event: "故事事件",
  connection: "事件连接",
  placement: "叙事落点",
  foreshadow: "伏笔线",
  beat: "伏笔触点",
};

/**
 * The shared check that an object exists. The type parameter ties the result to the kind, so
 * callers get the fields of that kind without a cast.
 */
function existing<K extends LongObjectKind>(
  index: LongWorkspaceIndex,
  kind: K,
  id: string,
): LongObjects[K] {
  const object = findLongObject(index, kind, id);
  if (!object)
    throw new Error(`${LONG_OBJECT_LABELS[kind]}不存在（${id}）。请以当前目录中的完整 id 为准。`);
  return object;
}

function fileLocation(
  reference: LongWorkspaceFileReference | null | undefined,
  title: string,
  readOnly = false,
): LongLocation {
  // The one place where an absent reference turns into "unsupported", so callers can pass optional
  // file fields straight in.
  return reference ? { kind: "file", reference, title, readOnly } : { kind: "unsupported" };
}

function recordTitle(index: LongWorkspaceIndex, { kind, id }: LongRecordTarget): string {
  const record = existing(index, kind, id);
  // Some records have no title. A connection with the ID c1 is then called `事件连接 c1`.
  return "title" in record ? record.title : `${LONG_OBJECT_LABELS[kind]} ${id}`;
}

function locateCategory(
  index: LongWorkspaceIndex,
  { id, document }: TargetOf<"worldbuilding">,
): LongLocation {
  // The document must suit the format: `content` for a text category, `overview` for a list that
  // has such a file. Any other pairing throws instead of giving "unsupported".
  const category = existing(index, "worldbuilding", id);
  if (category.format === "text" && document === "content") {
    return fileLocation(category.file, category.title);
  }
  if (category.format === "list" && document === "overview" && category.overview) {
    return fileLocation(category.overview, documentTitle(category.title, "概览"));
  }
  throw new Error("世界观目标与当前分类格式不匹配。");
}

export const CHARACTER_DOCUMENT_LABELS = {
  core_profile: "核心档案",
  relationships: "人物关系",
  current_state: "当前状态",
  history: "历史轨迹",
} as const;

function locateCharacterDocument(
  index: LongWorkspaceIndex,
  { id, document, chapterId }: TargetOf<"character">,
): LongLocation {
  // Looked up first, so an unknown character is reported as such, before any complaint about its
  // files.
  const { name } = existing(index, "character", id);
  const title = documentTitle(name, CHARACTER_DOCUMENT_LABELS[document]);
  const isOfCharacter = (files: { readonly characterId: string }) => files.characterId === id;

  if (document === "core_profile" || document === "relationships") {
    const files = index.characterFiles.find(isOfCharacter);
    if (!files) throw new Error("人物正文索引不存在。");
    return fileLocation(
      document === "core_profile" ? files.coreProfile : files.relationships,
      title,
    );
  }
  // Without a chapter, the state after the last checkpoint in reading order is meant. With
  // checkpoints for c1, c2 and c5, in that order, c5 is used; with none there is no state to show,
  // and the next line throws.
  const stateChapterId = chapterId ?? checkpointsInReadingOrder(index).at(-1)?.id;
  if (!stateChapterId) throw new Error("尚无已提交章节可供读取人物连续性。");
  const chapter = findChapterFiles(index, stateChapterId);
  const files = chapter?.characterContinuity.find(isOfCharacter);
  // A chapter that holds no continuity for this character is an ordinary case, not an error.
  if (!chapter || !files) return { kind: "unsupported" };
  // State reached without naming a chapter is read-only, because the chapter was picked here and
  // not by the target. For a named chapter, the chapter itself decides.
  const readOnly = chapterId === undefined || isLongChapterContinuityReadOnly(index, chapter);
  const file = document === "current_state" ? files.currentState : files.history;
  return fileLocation(file, title, readOnly);
}

export const CHAPTER_DOCUMENT_LABELS = {
  card: "章卡",
  body: "正文",
  character_state: "人物状态",
  handoff: "章节交接",
  foreshadowing_changes: "伏笔变化",
  world_reveals: "世界观揭示",
} as const;

/**
 * Maps the document names of targets to the fields of the chapter's files. A new chapter document
 * needs an entry here before it can be located.
 */
const CHAPTER_FILE_FIELDS = {
  card: "card",
  body: "body",
  character_state: "characterState",
  handoff: "handoff",
  foreshadowing_changes: "foreshadowingChanges",
  world_reveals: "worldReveals",
} as const;

function locateChapterDocument(
  index: LongWorkspaceIndex,
  { id, document }: TargetOf<"chapter">,
): LongLocation {
  // The card gives the title and the chapter's files are a separate entry in the index, so both
  // are checked.
  const { title } = existing(index, "chapter", id);
  const files = findChapterFiles(index, id);
  if (!files) throw new Error("章卡不存在。");
  // The body and the card never become read-only here; only the other four documents ask the
  // chapter.
  const isContinuity = document !== "body" && document !== "card";
  return fileLocation(
    files[CHAPTER_FILE_FIELDS[document]],
    documentTitle(title, document),
    isContinuity && isLongChapterContinuityReadOnly(index, files),
  );
}
