// From the arguments of a novel's tools to what the executor is asked to do.
import type { Static } from "typebox";
import { provisionalId } from "@/agent/toolkit/stable-token";
import {
  resolveWritingEditSummary,
  textChange,
  withoutIdleContent,
} from "@/agent/writing/tools/edits";
import { refuse, type ToolRunContext } from "@/agent/writing/tools/execution";
import type { WritingAgentToolIntent } from "@/domain/agent/tools/intents";
import {
  LONG_STAGE_ROOTS,
  type LongCreateInput,
  longCommitInputSchema,
  longCreateInputSchema,
  longEditMetaSchema,
} from "@/domain/agent/tools/long-vocabulary";
import { parse } from "@/domain/core/schema";
import { isLongRecordTarget } from "@/domain/novels/index-records/records";
import { longEditTargetTitle, normalizeLongAddress } from "./address";
import type { LONG_TOOL_PARAMETERS } from "./contracts";

/**
 * The run id goes into provisional ids, the active target supplies a default chapter, and the
 * runtime context holds the directory for titles and category formats.
 */
export type LongRun = Pick<ToolRunContext, "runId" | "activeTarget" | "runtimeContext">;

type ArgumentsOf<Name extends keyof typeof LONG_TOOL_PARAMETERS> = Static<
  (typeof LONG_TOOL_PARAMETERS)[Name]
>;

/**
 * A provisional id gets the prefix that kindOf understands, so a new chapter card starts with
 * `chapter_`. The two continuity kinds take the prefix of the chapter or character they belong to.
 */
const ID_PREFIX_BY_CREATE_KIND: Readonly<Record<LongCreateInput["kind"], string>> = {
  worldbuilding_item: "worlditem",
  character: "character",
  volume: "volume",
  arc: "arc",
  story_plot: "storyplot",
  chapter_card: "chapter",
  story_event: "event",
  event_connection: "connection",
  narrative_placement: "placement",
  foreshadowing: "foreshadow",
  foreshadowing_beat: "beat",
  continuity_world_reveals: "chapter",
  continuity_character: "character",
};

const LABEL_BY_CREATE_KIND: Readonly<Record<LongCreateInput["kind"], string>> = {
  worldbuilding_item: "世界观条目",
  character: "人物",
  volume: "分卷",
  arc: "剧情点",
  story_plot: "剧情正文",
  chapter_card: "章卡",
  story_event: "故事事件",
  event_connection: "事件连接",
  narrative_placement: "叙事落点",
  foreshadowing: "伏笔线",
  foreshadowing_beat: "伏笔触点",
  continuity_world_reveals: "世界观揭露",
  continuity_character: "人物连续性文件",
};

/**
 * The model's stage names differ from those of the executor: `character` becomes
 * `character_design`.
 */
export function longListIntent({ stage, scope_id }: ArgumentsOf<"list">): WritingAgentToolIntent {
  return { tool: "list", stage: LONG_STAGE_ROOTS[stage], scopeId: scope_id };
}

/**
 * With the default purpose "text", a chapter or character without a document is refused.
 */
export function longReadIntent(args: ArgumentsOf<"read">, run: LongRun): WritingAgentToolIntent {
  return { tool: "read", target: normalizeLongAddress(args, run), includeAllSections: false };
}

export function longCreateIntent(
  args: ArgumentsOf<"create">,
  run: LongRun,
  toolCallId: string,
): WritingAgentToolIntent {
  // The tool schema leaves the metadata loose; this parse applies the rules of the kind. A title
  // of one blank meets the minimum length there and fails here.
  const input = parse(longCreateInputSchema, args);
  const label = LABEL_BY_CREATE_KIND[input.kind];
  // Kinds that carry a name instead of a title use that. With neither, the title becomes the
  // kind's label and the default summary leaves out the 《》.
  const title = input.meta.title ?? input.meta.name;
  return {
    tool: "create",
    workspaceType: "long",
    entity: "long_object",
    provisionalId: provisionalId(ID_PREFIX_BY_CREATE_KIND[input.kind], run.runId, toolCallId),
    parentId: null,
    title: title ?? label,
    summary: input.summary ?? `新建${label}${title ? `《${title}》` : ""}`,
    input,
    activeChapterId: activeChapterId(run) ?? null,
  };
}

export function longEditIntent(given: ArgumentsOf<"edit">, run: LongRun): WritingAgentToolIntent {
  // Must come first. For empty content beside a new title, textChange would otherwise return a
  // rewrite that empties the text.
  const args: ArgumentsOf<"edit"> = withoutIdleContent(given);
  const longMeta = args.meta && parse(longEditMetaSchema, args.meta);
  // Empty content next to replacements is gone by now, so this refuses just the pairs where both
  // carry a wish.
  if (args.content !== undefined && args.replacements) {
    refuse("content 与 replacements 只能二选一。");
  }
  const change = textChange(args);
  if (!change && !longMeta) {
    refuse(
      'edit 至少需要 content、replacements 或 meta。要清空正文，除对象与文档外只传 content="" 和 allow_overwrite_existing=true。',
    );
  }
  // Without a text change the address may leave out the document: new metadata for `chapter_1`
  // lands on its card, while new content for it must name a document.
  const target = normalizeLongAddress(args, run, change ? "text" : "meta");
  // Only a text that is itself a field of the index can change together with the other fields.
  if (change && longMeta && !isLongRecordTarget(target)) {
    refuse("文档对象的 meta 修改与正文写入请分成两次调用。");
  }
  // The summary is made from the arguments after idle content was dropped, so it doesn't claim
  // that the text is emptied. The title comes from the directory and is the old one: renaming 潮 to
  // 汐 reads "更新《潮》的属性".
  return {
    tool: "edit",
    target,
    summary: resolveWritingEditSummary(args.summary, longEditTargetTitle(target, run), args),
    // The planner goes by `longMeta`; a metadata change only needs some field to be valid.
    change: change ?? { mode: "metadata", title: longMeta?.title ?? longMeta?.name ?? target.id },
    ...(longMeta && { longMeta }),
    allowOverwrite: args.allow_overwrite_existing === true,
  };
}

export function longDeleteIntent(
  args: ArgumentsOf<"delete">,
  run: LongRun,
): WritingAgentToolIntent {
  const target = normalizeLongAddress(args, run, "delete");
  // Deleting a whole object shows the bare id. The titled form would add the label of the implied
  // document, and `chapter_1` would look as if just its body were to go.
  const deleted = args.document || args.chapter_id ? longEditTargetTitle(target, run) : args.id;
  return { tool: "delete", target, summary: args.summary?.trim() || `删除《${deleted}》` };
}

export function longCommitIntent(
  args: ArgumentsOf<"propose_continuity_commit">,
  run: LongRun,
): WritingAgentToolIntent {
  // Giving both a single chapter and a list is refused in this parse, so the fallbacks below never
  // have to choose between them.
  const input = parse(longCommitInputSchema, args);
  // A list wins as it stands, then the single id, then the open chapter. With none of these the
  // call is refused, so the intent never holds a missing chapter.
  const chapterIds = input.chapter_card_ids ?? [
    input.chapter_card_id ??
      activeChapterId(run) ??
      refuse("工具参数无效：当前没有打开的章节，请传入 chapter_card_id 或 chapter_card_ids。"),
  ];
  return {
    tool: "propose_continuity_commit",
    chapterIds,
    summary: input.summary,
    foreshadowingDecisions: input.foreshadowing_touchpoint_decisions,
  };
}

/**
 * An open character file can belong to a chapter as well: the history of `character_lin` in
 * `chapter_2` yields `chapter_2`. Other targets without a chapter yield undefined.
 */
function activeChapterId({ activeTarget }: LongRun): string | undefined {
  if (activeTarget?.kind === "chapter") return activeTarget.id;
  return activeTarget && "chapterId" in activeTarget ? activeTarget.chapterId : undefined;
}
