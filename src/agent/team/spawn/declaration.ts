// What the calling model is shown of `spawn_subagent`.
import { Type } from "typebox";
import {
  subagentDrawLabel,
  subagentDrawSettings,
  subagentsAcceptDrawVariants,
} from "@/agent/team/draws/settings";
import { subagentAgentMode, subagentModeLabel } from "@/agent/team/modes";
import { kilnStringEnum, textParameter } from "@/agent/toolkit/parameters";
import { joinPresent } from "@/agent/writing/prompts/lines";
import {
  SUBAGENT_DRAW_MAX_COUNT,
  SUBAGENT_DRAW_MIN_COUNT,
  SUBAGENT_DRAW_VARIANT_MAX_LENGTH,
  SUBAGENT_TASK_BATCH_MAX_COUNT,
  SUBAGENT_TASK_KEY_MAX_LENGTH,
  SUBAGENT_TASK_TEXT_MAX_LENGTH,
} from "@/domain/conversation/replies/subagent-events";
import { isRecord } from "@/domain/core/is-record";
import { SUBAGENT_PARALLEL_MAX_CONCURRENCY } from "@/domain/teams/profile";
import type { SubagentEntry } from "@/domain/teams/subagent-call";

/**
 * Shared by key and depends_on, so a reference is held to the same shape as the key it names. The
 * first character must be a letter or digit: t1 and a_b pass, _a does not.
 */
const KEY = {
  minLength: 1,
  maxLength: SUBAGENT_TASK_KEY_MAX_LENGTH,
  pattern: "^[A-Za-z0-9][A-Za-z0-9_-]*$",
};

const LIBRARY_ID = textParameter(
  1,
  512,
  "仅资料库管理成员使用的目标绑定库 id；普通团队成员不填写，误填会忽略，不改变其作品或资料访问范围。",
);

/**
 * The limits on the count stand in the description, not in the array's schema. A list outside them
 * therefore reaches planning, which merges a single variant into the task and refuses an excess
 * with a reason.
 */
const DRAW_VARIANTS = Type.Array(textParameter(1, SUBAGENT_DRAW_VARIANT_MAX_LENGTH), {
  description: `仅用于标有［按需抽卡］的成员。每条写一份候选相对 task 的差异要求，条数就是抽卡份数，${SUBAGENT_DRAW_MIN_COUNT} 到 ${SUBAGENT_DRAW_MAX_COUNT} 条。各份共同的背景和要求写在 task 里，这里只写差异。不需要多个版本时不填，任务只运行一次。`,
});

/** Stray properties and too many tasks pass: planning ignores or refuses them in better words. */
export function spawnParameters(entries: readonly SubagentEntry[]) {
  // The enum holds just the ids of the given entries, so it has to be rebuilt for each team. With
  // neither a manager nor an on-demand member, a task has only its first four fields.
  const task = Type.Object({
    key: Type.Optional(
      Type.String({
        ...KEY,
        description: "任务标识，供 depends_on 引用；不填时按位置自动编为 t1、t2……",
      }),
    ),
    subagent_id: kilnStringEnum(entries.map(({ definition }) => definition.id)),
    task: textParameter(1, SUBAGENT_TASK_TEXT_MAX_LENGTH),
    depends_on: Type.Optional(
      Type.Array(Type.String(KEY), { description: "必须先完成的任务 key。" }),
    ),
    ...(hasManager(entries) && { library_id: Type.Optional(LIBRARY_ID) }),
    ...(subagentsAcceptDrawVariants(entries) && { draw_variants: Type.Optional(DRAW_VARIANTS) }),
  });
  return Type.Object({ tasks: Type.Array(task, { minItems: 1 }) });
}

export function spawnDescription(
  entries: readonly SubagentEntry[],
  parallel: boolean,
  writable: boolean,
): string {
  // Conditional parts that come out false are dropped, so a rule about draws, restricted modes or
  // libraries is shown only to a team it concerns. The advice on ordering writes needs both flags:
  // in a serial call no two tasks overlap. The list of entries stands last, under its own heading.
  return joinPresent([
    parallel
      ? `调用预先配置的子智能体完成明确、边界清晰的子任务。当前团队已开启并行：互不依赖的任务同时运行，最多 ${SUBAGENT_PARALLEL_MAX_CONCURRENCY} 个。调用会阻塞到全部任务结束，只返回各任务的最终交接摘要。`
      : "调用预先配置的子智能体完成明确、边界清晰的子任务。tasks 按依赖关系和列表顺序逐个执行；调用会阻塞到全部任务结束，只返回各任务的最终交接摘要。单个委派只需提交一个任务。",
    `单次调用最多 ${SUBAGENT_TASK_BATCH_MAX_COUNT} 个任务；任务多于可同时运行的数量时会自动排队，无需自行分批。`,
    "depends_on 填写必须先完成的任务 key：前置任务失败时本任务跳过，前置交接摘要会自动提供给本任务。每个任务都要独立写清背景与要求，子智能体看不到彼此的过程。",
    parallel &&
      writable &&
      "把前后无关的子任务放进同一次调用，让它们并行。并行任务的写入由系统逐个执行，但先后顺序和是否冲突由你安排：不要让并行任务修改同一对象；某任务要读取或接着改另一任务的成果，用 depends_on 排在它后面；新增、删除对象和提交连续性记录要按需要的顺序用 depends_on 串起来。后写的任务发现对象已被改动会被拒绝并要求重读。",
    entries.some((entry) => subagentAgentMode(entry) !== "standard") &&
      "带［纯净］标记的成员是受限运行模式：只读成员不能修改作品，无工具成员既看不到作品与素材也不能调用任何工具，需要写入时交给常规成员，或自行根据它们的交接摘要写入。",
    subagentsAcceptDrawVariants(entries) &&
      `带［按需抽卡］标记的成员由你决定每次抽几份：用户指明了份数或差异方向，就照用户的写；只说了份数，由你拟定互不相同、贴合任务的方向；用户没提但任务明显值得多试（标题、开头、关键段落的不同处理），可以自行决定份数，宁少勿多。用户要的份数超过 ${SUBAGENT_DRAW_MAX_COUNT}，按 ${SUBAGENT_DRAW_MAX_COUNT} 份执行，并在回复里告诉用户。draw_variants 写的是同一任务的不同处理方向（语气、节奏、视角、切入点、篇幅），不同的任务拆成多个 task；不要在 task 里要求成员给几个版本。`,
    "用户消息里写作 #成员名 的是点名：对应工作必须交给该成员，不要自己做或改派他人。",
    entries.some(({ kind }) => kind === "member") &&
      "普通团队成员看不到本作品的 AGENTS.md，也不能加载技能或向用户提问：把其中与任务有关的要求写进 task；技能先用 load_skill 加载，要用户决定的事先问清楚。",
    hasManager(entries) &&
      "library_id 仅用于资料库管理成员，填写本轮允许的绑定库 id；调用普通团队成员时省略，任务背景与参考资料要求写在 task 中。",
    "可用子智能体：",
    ...entries.map(entryLine),
  ]);
}

/** Models also send a single task without its list, and a `write_scope` that nothing reads. */
export function normalizeSpawnArguments(raw: unknown): unknown {
  // The tool passes this function as prepareArguments and also calls it itself, so a second pass
  // must change nothing: cleaned arguments already have tasks and take the branch below. Input it
  // can't make sense of goes back untouched, and planning refuses it.
  if (!isRecord(raw)) return raw;
  if ("tasks" in raw) {
    return {
      ...raw,
      tasks: Array.isArray(raw.tasks) ? raw.tasks.map(withoutWriteScope) : raw.tasks,
    };
  }
  if (!("subagent_id" in raw)) return raw;
  const { subagent_id, task, library_id } = raw;
  // A bare task with key "a" becomes a list of one without that key, and planning then names it
  // t1. An absent library_id adds no property.
  return { tasks: [{ subagent_id, task, ...(library_id !== undefined && { library_id }) }] };
}

function hasManager(entries: readonly SubagentEntry[]): boolean {
  return entries.some(({ kind }) => kind === "manager");
}

function entryLine(entry: SubagentEntry): string {
  const { id, name, description } = entry.definition;
  const draw = subagentDrawSettings(entry);
  // The mode label comes before the draw label. The separator is empty, so a missing label leaves
  // no gap between the name and the colon.
  const labels = [subagentModeLabel(subagentAgentMode(entry)), draw && subagentDrawLabel(draw)];
  return `- ${name} (${id})${joinPresent(labels, "")}：${description}`;
}

function withoutWriteScope(item: unknown): unknown {
  // Left for planning, which reads a non-record item as one with every field missing.
  if (!isRecord(item)) return item;
  const { write_scope: _, ...task } = item;
  return task;
}
