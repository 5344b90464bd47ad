// The field schemas of a novel's tools.
import { type TSchema, Type } from "typebox";
import { kilnStringEnum, strictObject, textParameter } from "@/agent/toolkit/parameters";
import { LONG_STAGES, LONG_TOOL_DOCUMENTS } from "@/domain/agent/tools/long-vocabulary";
import { ID_MAX_LENGTH } from "@/domain/core/workspace-ids";
import { LONG_BUILTIN_CHARACTER_TYPE_IDS } from "@/domain/novels/characters";
import {
  LONG_FORESHADOWING_BEAT_TYPES,
  LongForeshadowingSpanSchema,
} from "@/domain/novels/foreshadowing";
import {
  LONG_EVENT_CONNECTION_TYPES,
  LongDisclosureLevelSchema,
  LongNarrativeModeSchema,
  LongStoryTimeModeSchema,
} from "@/domain/novels/plot";

/**
 * Callers can set a description and nothing else, so spreading the options last leaves lengths and
 * patterns alone.
 */
interface Described {
  readonly description?: string;
}

/**
 * Starts and ends with a letter or digit, with dots, underscores, colons and hyphens allowed
 * between. `1` and `a.b` match, `a_` doesn't. It has no anchors, because it is built into longer
 * patterns.
 */
const STABLE_ID_SUFFIX_PATTERN = "[A-Za-z0-9](?:[A-Za-z0-9._:-]*[A-Za-z0-9])?";

/**
 * For the prefix `arc` this takes `arc_1` and rejects `arc_` and `volume_1`. The anchors matter,
 * as a JSON Schema pattern otherwise matches anywhere in the string.
 */
export function stableIdParameter(prefix: string, options: Described = {}) {
  const pattern = `^${prefix}_${STABLE_ID_SUFFIX_PATTERN}$`;
  return Type.String({ minLength: 3, maxLength: ID_MAX_LENGTH, pattern, ...options });
}

/**
 * No prefix is demanded, so an id of an unknown kind passes the schema and is refused by kindOf
 * with a text that the model can act on. Both singletons fit the pattern, since an underscore may
 * stand inside.
 */
export const entityIdParameter = Type.String({
  minLength: 3,
  maxLength: ID_MAX_LENGTH,
  pattern: `^${STABLE_ID_SUFFIX_PATTERN}$`,
  description: "稳定业务 id，前缀决定对象类型；固定单例为 book_line 与 character_overview。",
});

export const chapterContextIdParameter = stableIdParameter("chapter", {
  description:
    "可选章节范围，仅用于人物 current_state 或 history；" +
    "不传时读取最新已提交账本映射，传入时精确定位该章的人物连续性文件。",
});

/**
 * Shorter ids are allowed than for an entity, and a prefix isn't required: a character scope can
 * be a bare word such as `protagonist`. Whether the scope suits the stage is not checked by the
 * schema.
 */
export const listScopeIdParameter = Type.String({
  minLength: 1,
  maxLength: ID_MAX_LENGTH,
  pattern: `^${STABLE_ID_SUFFIX_PATTERN}$`,
  description:
    "当前 stage 允许的容器业务 id，来自固定上下文或上一次 list 的容器项，不是所有返回 id。" +
    "worldbuilding：world_ 分类；character：人物类型 id；" +
    "plot：book_line、volume_、arc_、chapter_、event_、foreshadow_；" +
    "draft：volume_ 或 arc_；continuity：volume_、chapter_ 或 character_。" +
    "不要对 worlditem_、storyplot_、connection_、placement_、beat_、character_overview 调用 list。",
});

export const stageParameter = kilnStringEnum(LONG_STAGES, {
  description:
    "阶段，必须与 scope_id 匹配。worldbuilding 世界观分类；character 人物类型；plot 剧情结构；" +
    "draft 正文目录（仅 volume_/arc_）；continuity 连续性（仅 volume_/chapter_/character_，禁止 arc_）。",
});

/**
 * One enum serves both kinds, so body for a character passes here and is refused by
 * normalizeLongAddress.
 */
export const documentParameter = kilnStringEnum(LONG_TOOL_DOCUMENTS, {
  description:
    "人物或章卡的具体文档；其余对象不要传。人物：core_profile、relationships、current_state、history。" +
    "章卡：card、body、character_state、handoff、foreshadowing_changes、world_reveals。" +
    "人物 current_state/history 可用 chapter_id 精确限定章节。",
});

/**
 * Create and edit share this limit, so a text that could be created can also be rewritten in one
 * call.
 */
export const LONG_CONTENT_MAX_LENGTH = 10_000_000;

export const contentParameter = textParameter(
  0,
  LONG_CONTENT_MAX_LENGTH,
  '该对象自身的正文文本；传入空字符串（content=""）表示清空目标正文，保留对象；创建时表示初始正文为空。' +
    "写小说正文时不得混入章节标题、相邻章节、分析过程或写作说明。",
);

const titleParameter = textParameter(1, 256);
/**
 * Zero length is allowed, so a note can be sent empty; a title needs at least one character.
 */
const noteParameter = textParameter(0, 1000);
/**
 * distinctList and the other helpers stand at the end of the module. They must stay function
 * declarations, which are hoisted: as constants they would not be initialised yet when these lines
 * run.
 */
const aliasesParameter = distinctList(textParameter(1, 120), 64);
const arcIdsParameter = distinctList(stableIdParameter("arc"), 200);
const characterIdsParameter = distinctList(stableIdParameter("character"), 200);
/**
 * Either a built-in type id or one with the `chartype_` prefix.
 */
const characterTypeIdParameter = Type.Union([
  kilnStringEnum(LONG_BUILTIN_CHARACTER_TYPE_IDS),
  stableIdParameter("chartype"),
]);
const storyTimeModeParameter = kilnStringEnum(LongStoryTimeModeSchema.options);
const connectionTypeParameter = kilnStringEnum(LONG_EVENT_CONNECTION_TYPES);
const narrativeModeParameter = kilnStringEnum(LongNarrativeModeSchema.options);
const disclosureParameter = kilnStringEnum(LongDisclosureLevelSchema.options);
const beatTypeParameter = kilnStringEnum(LONG_FORESHADOWING_BEAT_TYPES);
const foreshadowingSpanParameter = kilnStringEnum(LongForeshadowingSpanSchema.options);

/**
 * The fields of all creatable kinds in one flat object, none of them required here. What a given
 * kind needs is settled by the parse in longCreateIntent. An empty object is valid, because a
 * world-reveals file can be created with no metadata at all.
 */
export const createMetaParameter = allOptional({
  title: textParameter(
    1,
    256,
    "对象标题。创建 worldbuilding_item、volume、arc、story_plot、chapter_card、story_event 或 foreshadowing 时必填，不能只写在 content 中。",
  ),
  name: titleParameter,
  aliases: aliasesParameter,
  type_id: characterTypeIdParameter,
  category_id: stableIdParameter("world"),
  volume_id: stableIdParameter("volume"),
  arc_id: stableIdParameter("arc"),
  primary_arc_id: idOrNull("arc"),
  arc_ids: arcIdsParameter,
  character_ids: characterIdsParameter,
  character_id: stableIdParameter("character"),
  chapter_card_id: stableIdParameter("chapter"),
  document: kilnStringEnum(["current_state", "history"], {
    description: "仅 continuity_character：content 写入 current_state 或 history。",
  }),
  event_id: stableIdParameter("event"),
  source_event_id: stableIdParameter("event"),
  target_event_id: stableIdParameter("event"),
  truth_event_id: idOrNull("event"),
  foreshadowing_id: stableIdParameter("foreshadow"),
  placement_id: stableIdParameter("placement"),
  time_mode: storyTimeModeParameter,
  time_label: noteParameter,
  location: noteParameter,
  type: Type.Union([connectionTypeParameter, beatTypeParameter], {
    description: "事件连接类型或伏笔触点类型。",
  }),
  mode: narrativeModeParameter,
  disclosure: disclosureParameter,
  planned_span: foreshadowingSpanParameter,
  planned_scope: noteParameter,
});

/**
 * Narrower than the metadata for creation: category_id, character_id and time_mode, among others,
 * can't be edited. On the other hand chapter_card_id, volume_id and arc_id accept null here. At
 * least one property is required, because longEditIntent takes the mere presence of meta as a
 * change.
 */
export const editMetaParameter = allOptional(
  {
    title: titleParameter,
    name: titleParameter,
    type_id: characterTypeIdParameter,
    primary_arc_id: idOrNull("arc", {
      description: "仅章卡：切换到同一分卷内的主剧情点，传 null 解除关联；保持章卡顺序。",
    }),
    chapter_order: Type.Array(stableIdParameter("chapter"), {
      minItems: 1,
      maxItems: 10_000,
      uniqueItems: true,
      description:
        "仅分卷：按新的叙事顺序完整列出本卷全部章卡 id，用于调整章节先后；章卡、正文和章末文件随章节一起移动。" +
        "已写入连续性账本的章节位置固定，其他章节也不能越过它们。",
    }),
    aliases: aliasesParameter,
    arc_ids: arcIdsParameter,
    character_ids: characterIdsParameter,
    time_label: noteParameter,
    location: noteParameter,
    source_event_id: stableIdParameter("event"),
    target_event_id: stableIdParameter("event"),
    event_id: stableIdParameter("event"),
    truth_event_id: idOrNull("event"),
    chapter_card_id: idOrNull("chapter"),
    volume_id: idOrNull("volume"),
    arc_id: idOrNull("arc"),
    type: Type.Union([connectionTypeParameter, beatTypeParameter]),
    mode: narrativeModeParameter,
    disclosure: disclosureParameter,
    planned_span: foreshadowingSpanParameter,
    planned_scope: noteParameter,
  },
  { minProperties: 1 },
);

/**
 * The field types are lost on the way through the entries, so the static type of the metadata says
 * little. The intent builders parse it again with a domain schema and get typed values from that.
 */
function allOptional(fields: Record<string, TSchema>, options: { minProperties?: number } = {}) {
  const optional = Object.entries(fields).map(([name, field]) => [name, Type.Optional(field)]);
  return strictObject(Object.fromEntries(optional), options);
}

/**
 * Null and absence differ: null is an explicit "none" that reaches the intent, an absent field
 * says nothing about the link.
 */
function idOrNull(prefix: string, options: Described = {}) {
  return Type.Union([stableIdParameter(prefix), Type.Null()], { ...options });
}

/**
 * Repeats are rejected, but an empty list passes, as no minimum is set.
 */
function distinctList(item: TSchema, maxItems: number) {
  return Type.Array(item, { maxItems, uniqueItems: true });
}
