/*
 * Builds the lines for the draft and continuity stages, and supplies filtered, ordered chapter
 * cards to the plot lists. Both entry functions try the scope id against the containers of their
 * stage and throw advice when none matches. Card lines join two sources: the card from the plot,
 * and its written and committed state from index.chapters through filesOf.
 */
import { byId } from "@/domain/core/lists/by-id";
import { type LongChapterFiles, placesOfChapterFiles } from "@/domain/novels/chapters";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongChapterCard } from "@/domain/novels/plot";
import { orderedLongChapters } from "@/domain/novels/reading-order";
import { chapterBeatLines } from "./beats";
import { groupLines, itemText, listScopeHeader, nextReadLine, nextStepLine } from "./lines";
import { leafScope, unlistedScope } from "./refusals";

const DRAFT_KINDS: readonly string[] = ["volume", "arc", "chapter_card"];
const CONTINUITY_KINDS: readonly string[] = ["volume", "chapter_card", "character"];

export function draftScopeLines(index: LongWorkspaceIndex, scopeId: string): readonly string[] {
  const { volumes, arcs, chapterCards } = index.plot;
  const volume = byId(volumes).get(scopeId);
  // A volume wins over an arc. The volume is kept in its own variable because it later decides
  // which card field is compared and which unit is printed.
  const scope = volume ?? byId(arcs).get(scopeId);
  if (!scope) {
    throw byId(chapterCards).has(scopeId)
      ? leafScope(scopeId, `read(id=${scopeId}, document=body)`)
      : unlistedScope(scopeId, (kind) => DRAFT_KINDS.includes(kind));
  }
  // With a volume id this compares card.volumeId; with an arc id such as arc_3 it compares
  // card.primaryArcId.
  const cards = cardsWhere(index, (card) => card[volume ? "volumeId" : "primaryArcId"] === scopeId);
  return [
    listScopeHeader("draft", scope),
    ...groupLines(volume ? "张章卡" : "张主线章卡", cards, (card) => cardText(index, card)),
    nextReadLine("read(id=<chapter_id>, document=body)"),
  ];
}

export function continuityScopeLines(
  index: LongWorkspaceIndex,
  scopeId: string,
): readonly string[] {
  const volume = byId(index.plot.volumes).get(scopeId);
  if (volume) {
    return [
      listScopeHeader("continuity", volume),
      `当前连续记录位置：${index.ledger.committedThroughChapterId ?? "无"}。`,
      ...recordedCardLines(index, "张章卡", ({ volumeId }) => volumeId === scopeId),
      nextStepLine(
        "查看单章连续性时使用 list(stage=continuity, scope_id=<chapter_id>)；不要对 arc_ 使用 continuity",
      ),
    ];
  }
  const card = byId(index.plot.chapterCards).get(scopeId);
  if (card) return chapterContinuityLines(index, card);
  const character = byId(index.characters).get(scopeId);
  if (!character) {
    const hint = "连续性只接受 volume_*、chapter_* 或 character_*。";
    // unlistedScope appends the hint when the home stage of the id is plot, so arc_1 gets it and
    // character_overview does not.
    throw unlistedScope(scopeId, (kind) => CONTINUITY_KINDS.includes(kind), hint);
  }
  return [
    listScopeHeader("continuity", { id: scopeId, title: character.name }),
    ...recordedCardLines(index, "章人物连续性记录", ({ id }) =>
      filesOf(index, id)?.characterContinuity.some(({ characterId }) => characterId === scopeId),
    ),
    nextReadLine("read(id=<人物 id>, document=current_state|history, chapter_id=<chapter_id>)"),
  ];
}

/** In book order. */
export function cardsWhere(
  { plot }: LongWorkspaceIndex,
  isWanted: (card: LongChapterCard) => boolean | undefined,
): readonly LongChapterCard[] {
  // Filtering comes before ordering: orderedLongChapters receives a copy of the plot that holds
  // just the wanted cards, and the index stays unchanged.
  return orderedLongChapters({
    plot: { ...plot, chapterCards: plot.chapterCards.filter(isWanted) },
  });
}

export function cardText(index: LongWorkspaceIndex, card: LongChapterCard): string {
  return itemText(card, [
    `主剧情点：${card.primaryArcId ?? "未关联"}`,
    `正文：${bodyStatusLabel(filesOf(index, card.id))}`,
  ]);
}

function chapterContinuityLines(
  index: LongWorkspaceIndex,
  card: LongChapterCard,
): readonly string[] {
  const files = filesOf(index, card.id);
  // Other lists show a card without files as blank and uncommitted. This one takes its documents
  // and characters from the file record, so it cannot go on without it.
  if (!files) throw new Error(`章卡 ${card.id} 缺少连续性文件索引。`);
  // Three documents are listed for any chapter with a file record; world_reveals joins them when
  // the record has that file. For chapter_1 in the tests, three documents and one beat make the
  // count of 4.
  const documents = [
    { id: "character_state", title: "章末人物状态" },
    { id: "handoff", title: "下一章接续包" },
    { id: "foreshadowing_changes", title: "伏笔变化" },
    ...(files.worldReveals ? [{ id: "world_reveals", title: "世界观揭露" }] : []),
  ];
  return [
    listScopeHeader("continuity", card),
    `状态：正文 ${bodyStatusLabel(files)}；连续记录 ${commitLabel(files)}。`,
    ...groupLines("份章节连续性文档", documents, itemText),
    ...groupLines("名连续性人物", files.characterContinuity, ({ characterId: id }) =>
      itemText({ id, title: byId(index.characters).get(id)?.name ?? id }, [
        "current_state、history",
      ]),
    ),
    ...chapterBeatLines(index.plot, card.id, "个可核验伏笔触点"),
    nextReadLine(`read(id=${card.id}, document=<连续性文档>)`),
  ];
}

function recordedCardLines(
  index: LongWorkspaceIndex,
  unit: string,
  isWanted: (card: LongChapterCard) => boolean | undefined,
): readonly string[] {
  return groupLines(unit, cardsWhere(index, isWanted), (card) => {
    const files = filesOf(index, card.id);
    return itemText(card, [`正文：${bodyStatusLabel(files)}`, `连续记录：${commitLabel(files)}`]);
  });
}

function filesOf({ chapters }: LongWorkspaceIndex, cardId: string): LongChapterFiles | undefined {
  // A card without files gets place -1, and index -1 of an array reads as undefined.
  return chapters[placesOfChapterFiles(chapters).get(cardId) ?? -1];
}

/**
 * A missing file record counts as blank, as does a status other than written.
 */
function bodyStatusLabel(files: LongChapterFiles | undefined): string {
  return files?.bodyStatus === "written" ? "已写" : "空白";
}

function commitLabel(files: LongChapterFiles | undefined): string {
  return files?.commitId ? "已提交" : "未提交";
}
