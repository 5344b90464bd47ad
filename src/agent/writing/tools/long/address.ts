// A novel's tools name an object by its id alone: the prefix tells its kind.
import type { WritingAgentRunContext } from "@/agent/writing/run-context";
import { refuse } from "@/agent/writing/tools/execution";
import type { LongDirectorySnapshot } from "@/domain/agent/directory-snapshot";
import { type WritingAgentTarget, writingAgentTargetSchema } from "@/domain/agent/targets";
import type { LongAddress } from "@/domain/agent/tools/long-vocabulary";
import { parse } from "@/domain/core/schema";
import { CHARACTER_DOCUMENT_LABELS } from "@/domain/proposals/planning/long/locations";

/**
 * The directory inside the runtime context is the one part of a run read here, so the wider run
 * type of the intent builders fits as well.
 */
type LongRun = Pick<WritingAgentRunContext, "runtimeContext">;
type LongKind = Extract<WritingAgentTarget, { workspaceType: "long" }>["kind"];

/**
 * Keys are the text before an id's first underscore. A prefix that is absent, such as `chartype`,
 * makes kindOf refuse the id, so a character type can be a list scope but can't be read or edited.
 */
const KIND_BY_ID_PREFIX: ReadonlyMap<string, LongKind> = new Map([
  ["world", "worldbuilding"],
  ["worlditem", "worldbuilding_item"],
  ["character", "character"],
  ["volume", "volume"],
  ["arc", "arc"],
  ["storyplot", "story_plot"],
  ["chapter", "chapter"],
  ["event", "event"],
  ["connection", "connection"],
  ["placement", "placement"],
  ["foreshadow", "foreshadow"],
  ["beat", "beat"],
]);

/**
 * The keys decide which documents a chapter accepts and are listed in this order when a call is
 * refused; the values go on the approval card.
 */
const CHAPTER_ADDRESS_LABELS = new Map([
  ["card", "章卡"],
  ["body", "正文"],
  ["character_state", "人物状态"],
  ["handoff", "接续包"],
  ["foreshadowing_changes", "伏笔变化"],
  ["world_reveals", "世界观揭露"],
]);

/** The two kinds with several documents, and which one stands for the whole object. */
const DOCUMENTS_BY_KIND = new Map([
  [
    "character",
    {
      noun: "人物",
      labels: new Map(Object.entries(CHARACTER_DOCUMENT_LABELS)),
      meta: "core_profile",
      delete: "core_profile",
    },
  ],
  ["chapter", { noun: "章卡", labels: CHAPTER_ADDRESS_LABELS, meta: "card", delete: "body" }],
]);

/** "text" reads or writes a document; "meta" changes only the object's fields. */
export function normalizeLongAddress(
  address: LongAddress,
  run: LongRun,
  purpose: "text" | "meta" | "delete" = "text",
): WritingAgentTarget {
  const { id, chapter_id: chapterId } = address;
  const kind = kindOf(id);
  const changesByChapter = address.document === "current_state" || address.document === "history";
  // A chapter_id without a document is refused here too, since the document must be spelled out as
  // current_state or history.
  if (chapterId && !(kind === "character" && changesByChapter)) {
    refuse("chapter_id 仅用于人物 current_state 或 history。");
  }
  const documents = DOCUMENTS_BY_KIND.get(kind);
  // This also refuses a document given for a worldbuilding category, so the one looked up below
  // never overrides a caller's choice.
  if (address.document && !documents) refuse("仅人物和章卡接受 document。");
  // Must look at the address as given, before a document is implied. Deleting `chapter_1` implies
  // body and passes, while deleting `chapter_1` with an explicit body is refused.
  if (purpose === "delete") assertDeletable(kind, address);

  // Text access gets no default, so a chapter or character without a document fails the check
  // below. For metadata `chapter_1` falls back to card, and `character_lin` to core_profile.
  const implied = purpose === "text" ? undefined : documents?.[purpose];
  const document =
    kind === "worldbuilding" ? worldbuildingDocument(id, run) : (address.document ?? implied);
  // A missing document becomes the empty string, which neither label map holds. One check thus
  // covers both an absent document and one of the other kind, such as body for a character.
  if (documents && !documents.labels.has(document ?? "")) {
    const choices = [...documents.labels.keys()].join("、");
    refuse(`工具参数无效：${documents.noun}必须指定 document，可选值为 ${choices}。`);
  }
  return parse(writingAgentTargetSchema, {
    workspaceType: "long",
    kind,
    id,
    ...(document && { document }),
    ...(chapterId && { chapterId }),
  });
}

/** For the approval card. The run's directory lacks most objects of a large novel: then the id. */
export function longEditTargetTitle(target: WritingAgentTarget, run: LongRun): string {
  // The two singletons are not among the titled records, so without these lines the card would
  // show their raw ids.
  if (target.kind === "book_line") return "全书故事线";
  if (target.kind === "character_overview") return "人物概览";
  const title = titledRecords(run).find(({ id }) => id === target.id)?.title ?? target.id;
  const labels = DOCUMENTS_BY_KIND.get(target.kind)?.labels;
  const label = "document" in target && labels?.get(target.document);
  // Absent parts drop out: a volume gives its title alone, a character's history in one chapter
  // gives "林晚 · 历史轨迹 · chapter_2".
  return [title, label, "chapterId" in target && target.chapterId].filter(Boolean).join(" · ");
}

function kindOf(id: string): LongKind {
  // Has to come before the prefix is cut off, or `character_overview` would be taken for a
  // character.
  if (id === "book_line" || id === "character_overview") return id;
  // Without an underscore indexOf gives -1, and slice would then drop the last letter: `volumes`
  // would pass as `volume`. Clamping to 0 gives an empty prefix, which is refused.
  const prefix = id.slice(0, Math.max(0, id.indexOf("_")));
  return (
    KIND_BY_ID_PREFIX.get(prefix) ??
    refuse("id 不是受支持的长篇业务对象。请照抄目录或 list 返回的完整 id，不带标题和括号。")
  );
}

function assertDeletable(kind: LongKind, { document, chapter_id }: LongAddress): void {
  if (kind === "worldbuilding" || kind === "character_overview" || kind === "book_line") {
    refuse("该容器或单例不能删除，请在界面上维护结构。");
  }
  // A chapter may lose its world_reveals file alone. For a character the chapter_id decides: the
  // history of `chapter_2` can go, the history without a chapter can't.
  const isOptionalFile = kind === "chapter" ? document === "world_reveals" : Boolean(chapter_id);
  if (document && !isOptionalFile) {
    refuse("只能单独删除可选连续性文件；删除整个对象请省略 document。");
  }
}

/**
 * The category's format picks the document, so a category that the directory lacks, or a run
 * without a novel's directory, is refused instead of guessed at.
 */
function worldbuildingDocument(categoryId: string, run: LongRun): string {
  const category = longDirectory(run)?.worldbuilding.find(({ id }) => id === categoryId);
  if (!category) refuse("世界观分类不在本轮目录中。请照抄目录中的 category_id。");
  return category.format === "list" ? "overview" : "content";
}

/**
 * Chapters come from the window alone, and kinds such as events or foreshadowing are not
 * collected, so their cards fall back to the id.
 */
function titledRecords(run: LongRun): { readonly id: string; readonly title: string }[] {
  const directory = longDirectory(run);
  if (!directory) return [];
  const { worldbuilding, characterGroups, volumes, chapterWindow } = directory;
  return [
    ...worldbuilding,
    ...worldbuilding.flatMap(({ items }) => items),
    ...characterGroups.flatMap(({ characters }) => characters),
    ...volumes,
    ...volumes.flatMap(({ arcs }) => arcs),
    ...chapterWindow,
  ];
}

function longDirectory({ runtimeContext }: LongRun): LongDirectorySnapshot | undefined {
  return runtimeContext?.directory.kind === "long" ? runtimeContext.directory : undefined;
}
