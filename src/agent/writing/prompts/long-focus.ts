/*
 * Turns the author's current target in a novel into short prompt lines: plot workspace, character
 * or worldbuilding stage, active chapter card and current resource. The renderers work from a
 * directory snapshot, share no state and need no order of calls. Those that take a target first
 * check that it belongs to a long workspace, then switch on its kind and look its id up through
 * withId. An id that the snapshot lacks is handled by section: plot focus goes silent, while stage
 * lines fall back to the raw id.
 */
import type { LongDirectorySnapshot } from "@/domain/agent/directory-snapshot";
import type { WritingAgentTarget } from "@/domain/agent/targets";
import { CHARACTER_DOCUMENT_LABELS } from "@/domain/proposals/planning/long/locations";
import { joinPresent } from "./lines";
import { activeChapter, quotedEntry } from "./long-directories";

// Where in a novel the author is working. A section with nothing to say is the empty text.

type LongTarget = Extract<WritingAgentTarget, { readonly workspaceType: "long" }>;

export function renderLongPlotFocus(
  directory: LongDirectorySnapshot,
  target: WritingAgentTarget | null,
): string {
  // A null target or one of another workspace makes this false, and an id that the snapshot lacks
  // makes it undefined. Both end as the empty text.
  const focus = target?.workspaceType === "long" && plotFocus(directory, target);
  return focus ? `当前剧情工作区: ${focus}` : "";
}

function plotFocus(directory: LongDirectorySnapshot, target: LongTarget): string | undefined {
  const { volumes, chapterWindow } = directory;
  switch (target.kind) {
    case "book_line":
      return "全书故事线";
    case "foreshadow":
      return "伏笔总览";
    case "volume": {
      const volume = withId(volumes, target.id);
      return volume && `分卷${quotedEntry(volume)} 的剧情点列表，尚未选中具体剧情点`;
    }
    case "arc": {
      // The text names both the plot point and its volume, so the owner is found by searching the
      // arcs nested in each volume.
      const volume = volumes.find(({ arcs }) => withId(arcs, target.id));
      const arc = volume && withId(volume.arcs, target.id);
      return volume && arc && `剧情点${quotedEntry(arc)}，所属分卷${quotedEntry(volume)}`;
    }
    case "chapter": {
      // Only the card document counts as plot work here: a chapter target on its body gives
      // undefined, and so no focus line.
      const card = target.document === "card" ? withId(chapterWindow, target.id) : undefined;
      const volume = withId(volumes, card?.volumeId);
      // A card whose volume is not in the directory is still named, just without the volume part.
      return card && `章卡${quotedEntry(card)}${volume ? `，所属分卷${quotedEntry(volume)}` : ""}`;
    }
    default:
      return undefined;
  }
}

export function renderLongCurrentStageSection(
  directory: LongDirectorySnapshot,
  target: WritingAgentTarget | null,
): string {
  const lines = target?.workspaceType === "long" ? stageLines(directory, target) : [];
  // The heading is added only when there are lines, so kinds such as volume or chapter leave no
  // bare heading behind.
  return lines.length > 0 ? ["【当前阶段信息与要求】", ...lines].join("\n") : "";
}

function stageLines(directory: LongDirectorySnapshot, target: LongTarget): readonly string[] {
  switch (target.kind) {
    case "character_overview":
      return ["当前用户所处的人物阶段: 人物概览", readHint("人物概览", "id=character_overview")];
    case "character":
      return characterLines(directory, target);
    case "worldbuilding_item":
      return worldItemLines(directory, target.id);
    case "worldbuilding":
      return worldCategoryLines(directory, target.id);
    default:
      return [];
  }
}

function characterLines(
  { characterGroups }: LongDirectorySnapshot,
  { id, document }: Extract<LongTarget, { readonly kind: "character" }>,
): readonly string[] {
  // The group supplies both type_id and the name. For an id in no group, the id itself stands in
  // for the name and the group entry stays undefined.
  const group = characterGroups.find(({ characters }) => withId(characters, id));
  const name = withId(group?.characters ?? [], id)?.title ?? id;
  const detail = joinPresent(
    [`id=${id}`, `document=${document}`, group && `type_id=${group.id}`],
    "；",
  );
  return [
    `当前用户所处的人物阶段: 「${name}」 / ${CHARACTER_DOCUMENT_LABELS[document]}（${detail}）`,
    readHint("当前人物文档", `id=${id}, document=${document}`),
  ];
}

function worldItemLines({ worldbuilding }: LongDirectorySnapshot, id: string): readonly string[] {
  // Category and item are found together or not at all. For an unlisted worlditem_7 both names
  // read worlditem_7, the detail in brackets is dropped, and the hint says plain read without
  // arguments.
  const category = worldbuilding.find(({ items }) => withId(items, id));
  const item = withId(category?.items ?? [], id);
  const detail = category ? `（category_id=${category.id}；item_id=${id}）` : "";
  return [
    `当前用户所处的世界观阶段: 列表型分类「${category?.title ?? id}」 / 条目「${item?.title ?? id}」${detail}`,
    readHint("当前页面", item && `id=${id}`),
  ];
}

function worldCategoryLines(directory: LongDirectorySnapshot, id: string): readonly string[] {
  const category = withId(directory.worldbuilding, id);
  // Only a category found with the list format gets the list wording. A missing one falls to the
  // text wording with its id as the title, and loses the category_id detail.
  const place =
    category?.format === "list"
      ? `列表型分类「${category.title}」 / 分类概览`
      : `文本型分类「${category?.title ?? id}」`;
  return [
    `当前用户所处的世界观阶段: ${place}${category ? `（category_id=${id}）` : ""}`,
    readHint("当前页面", `id=${id}`),
  ];
}

function readHint(subject: string, readArguments: string | undefined): string {
  const call = readArguments ? `read（${readArguments}）` : "read";
  return `当前阶段简要信息: 仅定位${subject}，正文未注入；需要时调用 ${call}读取。`;
}

export function renderLongActiveChapterLine(directory: LongDirectorySnapshot): string {
  const chapter = activeChapter(directory);
  return chapter ? `当前章卡: ${chapter.id}` : "";
}

export function renderLongCurrentResource(
  directory: LongDirectorySnapshot,
  target: WritingAgentTarget | null,
): string {
  // resourceTitle runs only for a long target, so a title also proves to the compiler that target
  // is one, as resourceArea requires. An empty title counts as none.
  const title = target?.workspaceType === "long" && resourceTitle(directory, target);
  return title ? `当前资源: ${title} (${resourceArea(target)})` : "当前资源: 未提供";
}

function resourceTitle(directory: LongDirectorySnapshot, target: LongTarget): string | undefined {
  const { worldbuilding, characterGroups, volumes, chapterWindow } = directory;
  const titleIn = (entries: readonly { readonly id: string; readonly title: string }[]) =>
    withId(entries, target.id)?.title;
  switch (target.kind) {
    case "book_line":
      return "全书故事线";
    case "character_overview":
      return "人物概览";
    case "worldbuilding":
      return titleIn(worldbuilding);
    case "worldbuilding_item":
      return titleIn(worldbuilding.flatMap(({ items }) => items));
    case "character":
      return titleIn(characterGroups.flatMap(({ characters }) => characters));
    case "volume":
      return titleIn(volumes);
    case "arc":
      return titleIn(volumes.flatMap(({ arcs }) => arcs));
    case "chapter":
      return titleIn(chapterWindow);
    default:
      // Kinds without a case above, such as foreshadow, show their raw id as the title.
      return target.id;
  }
}

function resourceArea(target: LongTarget): string {
  if (target.kind === "worldbuilding" || target.kind === "worldbuilding_item") {
    return "worldbuilding";
  }
  if (target.kind === "character" || target.kind === "character_overview") return "character";
  // Only a chapter opened on its body is draft. Its other documents, and volumes, arcs and the
  // book line, fall under plot.
  return target.kind === "chapter" && target.document === "body" ? "draft" : "plot";
}

/**
 * Entry ids are strings, so an undefined id matches nothing and callers can pass an optional field
 * unchecked.
 */
function withId<T extends { readonly id: string }>(entries: readonly T[], id: string | undefined) {
  return entries.find((entry) => entry.id === id);
}
