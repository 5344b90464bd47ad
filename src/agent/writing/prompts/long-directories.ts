/*
 * Renders the directories of a long novel as Chinese prompt text: worldbuilding categories,
 * character groups, and the plot navigation with its volumes and a window of chapter cards. The
 * lists may be cut short, so each renderer says how much is left out and which list call with
 * which id fetches the rest. Lines that don't apply are passed as false and dropped by
 * joinPresent. The functions only read the directory they are given.
 */
import {
  CHAPTER_WINDOW_HEAD,
  CHAPTER_WINDOW_TAIL,
  type ChapterWindowEntry,
  type DirectorySnapshotEntry,
  type LongDirectorySnapshot,
} from "@/domain/agent/directory-snapshot";
import { joinPresent, type OptionalLine } from "./lines";

type Volume = LongDirectorySnapshot["volumes"][number];

export function renderLongWorldbuildingDirectory(
  categories: LongDirectorySnapshot["worldbuilding"],
): string {
  // A text category has no entries and takes a single line. The others give a heading, their
  // entries and, if some were cut, a note with the scope_id to query.
  const lines = categories.flatMap(({ id, title, format, items, totalCount, omittedCount }) =>
    format === "text"
      ? [`- ${title}（category_id=${id}；类型=文本）`]
      : [
          `- ${title}（category_id=${id}；类型=条目列表；共 ${totalCount} 项）`,
          entryLines(items, "item_id"),
          omittedCount > 0 &&
            `  - 另有 ${omittedCount} 项未进入固定上下文，需要时调用 list（stage=worldbuilding, scope_id=${id}）查询。`,
        ],
  );
  // Each category yields at least its heading, so this fallback appears only when there are no
  // categories at all.
  return joinPresent(lines) || "- 暂无世界观分类";
}

export function renderLongCharacterDirectory({ characterGroups }: LongDirectorySnapshot): string {
  const lines = characterGroups.flatMap(({ id, title, characters, totalCount, omittedCount }) => [
    `- ${title}（type_id=${id}；共 ${totalCount} 人）`,
    entryLines(characters, "id"),
    omittedCount > 0 &&
      `  - 另有 ${omittedCount} 人未进入固定上下文，需要时调用 list（stage=character, scope_id=${id}）查询。`,
  ]);
  return joinPresent(lines) || "- 暂无人物类型";
}

/**
 * Never returns an empty string: joinPresent would drop it, and an empty category would show a
 * heading with nothing beneath it. The id name is a parameter because worldbuilding entries are
 * addressed by item_id and characters by id.
 */
function entryLines(entries: readonly DirectorySnapshotEntry[], idName: string): string {
  const lines = entries.map(
    ({ id, title, order }) => `  - ${title}（${idName}=${id}；顺序=${order}）`,
  );
  return lines.join("\n") || "  - 暂无条目";
}

/** Totals, volumes with their arcs, and the chapters around the open one. */
export function renderLongPlotNavigation(directory: LongDirectorySnapshot): string {
  const { volumes, chapterWindow, writtenChapterCount, emptyChapterCount } = directory;
  const volumeById = new Map(volumes.map((volume) => [volume.id, volume]));
  // The example call uses the open chapter's id, so the model can copy it as it stands. Without an
  // open chapter it shows the accepted kinds of id as a placeholder.
  const scope = activeChapter(directory)?.id ?? "<volume_id|chapter_id|character_id>";
  // A card without a volume id, or with one that isn't among the listed volumes, gets undefined
  // here, and chapterLine copes with that.
  const cards = chapterWindow.map((card) => chapterLine(card, volumeById.get(card.volumeId ?? "")));
  return joinPresent([
    totalsLine(directory),
    "全书故事线入口：book_line",
    `正文进度：已写 ${writtenChapterCount} 章，空白 ${emptyChapterCount} 章。`,
    continuityLine(directory),
    `查连续性：list（stage=continuity, scope_id=${scope}）。连续性只接受 volume_、chapter_ 或 character_，不要对 arc_ 使用 continuity。`,
    "【分卷与剧情点】",
    ...volumes.map(volumeLine),
    `【章卡目录（由早到晚；共 ${chapterTotal(directory)} 张）】`,
    cards.join("\n") || "- 暂无章卡",
    windowNote(directory),
  ]);
}

export function activeChapter(directory: LongDirectorySnapshot): ChapterWindowEntry | undefined {
  return directory.chapterWindow.find(({ active }) => active);
}

export function quotedEntry({ title, id }: Pick<DirectorySnapshotEntry, "title" | "id">): string {
  return `「${title}」(${id})`;
}

/**
 * Written and empty chapters together make up the whole book, whereas chapterWindow holds only the
 * cards shown. Totals must therefore not be taken from the window's length.
 */
function chapterTotal(directory: LongDirectorySnapshot): number {
  return directory.writtenChapterCount + directory.emptyChapterCount;
}

function totalsLine(directory: LongDirectorySnapshot): string {
  const { volumes, storyPlotCount = 0, storyEventCount = 0, foreshadowingCount = 0 } = directory;
  const arcTotal = volumes.reduce((sum, { totalCount }) => sum + totalCount, 0);
  return [
    `全书共 ${volumes.length + directory.omittedVolumeCount} 卷`,
    `${arcTotal} 个剧情点`,
    `${chapterTotal(directory)} 张章卡`,
    `${storyPlotCount} 条故事情节`,
    `${storyEventCount} 个故事事件`,
    `${foreshadowingCount} 条伏笔线`,
  ].join("、");
}

function continuityLine({
  committedChapterCount: count,
  committedThroughChapterId: id,
  committedThroughChapterTitle: title,
}: LongDirectorySnapshot): string {
  if (count === 0) return "连续性记录：0 章。记录不会限制正文写作或结构调整。";
  // Both id and title are needed to name the position. Records may exist without an unbroken run
  // from the first chapter, and the text then says so instead of naming a chapter.
  const position =
    id && title
      ? `最高连续记录位置为${quotedEntry({ id, title })}`
      : "尚未形成从第一章开始的连续记录区间";
  return `连续性记录：${count} 章；${position}。记录只作参考，不锁定正文或结构。`;
}

function volumeLabel(volume: Volume): string {
  return `第 ${volume.order} 卷${quotedEntry(volume)}`;
}

function volumeLine(volume: Volume): string {
  const { id, arcs, omittedCount } = volume;
  return joinPresent(
    [
      `- ${volumeLabel(volume)}: ${arcs.map(quotedEntry).join("、") || "暂无剧情点"}`,
      omittedCount > 0 &&
        `另有 ${omittedCount} 个剧情点未列出，需要时调用 list（stage=plot, scope_id=${id}）`,
    ],
    "；",
  );
}

function chapterLine(card: ChapterWindowEntry, volume: Volume | undefined): string {
  // The arc is looked up only in the card's own volume, whose arc list may be shortened. An arc
  // that isn't found is shown by its bare id, so the model can still refer to it; 未关联 is left for
  // cards that have none.
  const arc = volume?.arcs.find(({ id }) => id === card.primaryArcId);
  return joinPresent(
    [
      `${card.bookPosition}. ${quotedEntry(card)}`,
      `分卷=${volume ? volumeLabel(volume) : (card.volumeId ?? "未关联")}`,
      `卷内顺序=${card.narrativeOrder}`,
      `主剧情点=${arc ? quotedEntry(arc) : (card.primaryArcId ?? "未关联")}`,
      `正文=${card.bodyStatus === "written" ? "已写" : "空白"}`,
      card.active && "当前章=是",
    ],
    "；",
  );
}

function windowNote(directory: LongDirectorySnapshot): OptionalLine {
  const { chapterWindow, omittedChapterCount } = directory;
  if (omittedChapterCount === 0) return false;
  const first = chapterWindow[0]?.bookPosition ?? 1;
  const last = chapterWindow.at(-1)?.bookPosition ?? 0;
  // Worked example: with 100 chapters and an open one whose window covers 41 to 60, 40 are left
  // out before (41 - 1) and 40 after (100 - 60). The clamp keeps the count from going below zero.
  const omittedAfter = Math.max(0, chapterTotal(directory) - last);
  // Without an open chapter the window is the start and the end of the book, so the gap lies in
  // the middle and a first-to-last range would misstate what is shown.
  const shown = activeChapter(directory)
    ? `围绕当前章展示第 ${first}-${last} 张（前最多 ${CHAPTER_WINDOW_HEAD} 张、后最多 ${CHAPTER_WINDOW_TAIL} 张）；之前省略 ${first - 1} 张，之后省略 ${omittedAfter} 张。`
    : `当前未选中章卡，展示最前 ${CHAPTER_WINDOW_HEAD} 张与最后 ${CHAPTER_WINDOW_TAIL} 张；中间省略 ${omittedChapterCount} 张。`;
  return `目录窗口：${shown}需要完整目录时按上下文中的 volume_id 调用 list（stage=draft, scope_id=<volume_id>）查询。`;
}
