// Every refusal tells the calling model what to change. A refused call starts nothing.
import { subagentDrawSettings } from "@/agent/team/draws/settings";
import {
  SUBAGENT_DRAW_MAX_COUNT,
  SUBAGENT_DRAW_MIN_COUNT,
  SUBAGENT_DRAW_VARIANT_MAX_LENGTH,
  SUBAGENT_TASK_BATCH_MAX_COUNT,
  SUBAGENT_TASK_KEY_MAX_LENGTH,
  SUBAGENT_TASK_TEXT_MAX_LENGTH,
  subagentTaskKeySchema,
} from "@/domain/conversation/replies/subagent-events";
import { isRecord } from "@/domain/core/is-record";
import { safeParse } from "@/domain/core/schema";
import type { PlannedSubagentTask, SubagentEntry } from "@/domain/teams/subagent-call";

/**
 * An item as the model sent it. Its fields stay unknown until one of the helpers below has checked
 * them.
 */
type Item = Readonly<Record<string, unknown>>;
type Work = Pick<PlannedSubagentTask, "task" | "draw">;

/**
 * Works in two rounds. Each item is first checked and planned by itself; references are checked
 * once all keys are known, since a task may depend on one listed after it. The map keeps insertion
 * order, so the plan follows the submitted list.
 */
export function planSubagentTasks(
  items: unknown,
  entries: readonly SubagentEntry[],
): readonly PlannedSubagentTask[] {
  assertCount(items);
  const byKey = new Map<string, PlannedSubagentTask>();
  items.forEach((given, index) => {
    // A non-record item goes through the same checks as an empty one, so it needs no refusal of
    // its own.
    const item = isRecord(given) ? given : {};
    const key = keyOf(item, index);
    // Checked before the set, which would replace the earlier task without a word. Given and
    // positional names can collide: a first item keyed t2 and an unnamed second one both claim t2.
    if (byKey.has(key)) throw new Error(`任务 key 重复：${key}。`);
    byKey.set(key, planTask(item, index, key, entries));
  });
  assertReferences(byKey);
  assertAcyclic(byKey);
  return [...byKey.values()];
}

function assertCount(items: unknown): asserts items is readonly unknown[] {
  const most = SUBAGENT_TASK_BATCH_MAX_COUNT;
  if (!Array.isArray(items) || items.length === 0) {
    throw new Error(`tasks 必须包含 1 到 ${most} 个子任务。`);
  }
  if (items.length > most) {
    throw new Error(
      `tasks 必须包含 1 到 ${most} 个子任务，本次提交了 ${items.length} 个，未执行任何任务。请按依赖关系拆成多次调用，每次不超过 ${most} 个。`,
    );
  }
}

function keyOf(item: Item, index: number): string {
  // A missing, blank or non-string key falls back to the position counted from 1. The index in the
  // plan stays counted from 0.
  const key = trimmed(item.key) || `t${index + 1}`;
  if (safeParse(subagentTaskKeySchema, key).success) return key;
  throw new Error(
    `任务 key「${key}」无效：只能使用字母、数字、下划线和连字符，最长 ${SUBAGENT_TASK_KEY_MAX_LENGTH} 个字符。`,
  );
}

function planTask(
  item: Item,
  index: number,
  key: string,
  entries: readonly SubagentEntry[],
): PlannedSubagentTask {
  const id = String(item.subagent_id ?? "");
  const entry = entries.find(({ definition }) => definition.id === id);
  if (!entry) throw new Error(`未知或已停用的子智能体：${id}`);
  const work = workOf(entry, key, taskText(item, key), textList(item, "draw_variants", key));
  // Names are trimmed before they reach the Set, so "b" and " b " are one dependency.
  const dependsOn = [...new Set(textList(item, "depends_on", key))];
  const task = { index, key, entry, ...work, dependsOn };
  // A member's library_id is ignored, not refused, as the field's description promises. A
  // manager's task is marked exclusive, which makes the scheduler run it with nothing beside it.
  if (entry.kind === "member") return task;
  const libraryId = trimmed(item.library_id);
  return { ...task, exclusive: true, ...(libraryId && { libraryId }) };
}

function taskText(item: Item, key: string): string {
  // Length is measured after the trim and in UTF-16 units, so most emoji count as two or more.
  const task = String(item.task ?? "").trim();
  if (task === "") throw new Error("子智能体任务不能为空。");
  if (task.length > SUBAGENT_TASK_TEXT_MAX_LENGTH) {
    throw new Error(`任务 ${key} 的内容超过 ${SUBAGENT_TASK_TEXT_MAX_LENGTH} 字。`);
  }
  return task;
}

/**
 * Null or missing means an empty list. One non-string refuses the whole field, while blank strings
 * are dropped quietly, so later counts and positions refer to the entries that are left.
 */
function textList(item: Item, field: string, key: string): readonly string[] {
  const list = item[field] ?? [];
  if (!Array.isArray(list) || list.some((text) => typeof text !== "string")) {
    throw new Error(`任务 ${key} 的 ${field} 必须是字符串数组。`);
  }
  return list.map(trimmed).filter(Boolean);
}

function workOf(
  entry: SubagentEntry,
  key: string,
  task: string,
  variants: readonly string[],
): Work {
  const settings = subagentDrawSettings(entry);
  // On-demand members are handled apart because only they may bring variants. For the others an
  // empty list is the one accepted form: a fixed-draw member gets its configured count, a plain
  // one runs once.
  if (settings?.countMode === "auto") return onDemandWork(key, task, variants);
  if (variants.length === 0) return settings ? { task, draw: { count: settings.count } } : { task };
  const { name } = entry.definition;
  const reason = settings
    ? `成员「${name}」每次固定抽 ${settings.count} 份，不接受 draw_variants`
    : `只有按需抽卡成员接受 draw_variants，成员「${name}」不是`;
  throw new Error(`${reason}，未执行任何任务。去掉任务 ${key} 的 draw_variants 即可。`);
}

function onDemandWork(key: string, task: string, variants: readonly string[]): Work {
  const count = variants.length;
  // Length is checked before the count, so a list that breaks both limits is refused for its first
  // overlong entry.
  const tooLong = variants.findIndex(({ length }) => length > SUBAGENT_DRAW_VARIANT_MAX_LENGTH);
  if (tooLong >= 0) {
    throw new Error(
      `任务 ${key} 的第 ${tooLong + 1} 条 draw_variants 超过 ${SUBAGENT_DRAW_VARIANT_MAX_LENGTH} 字，未执行任何任务。共同要求写进 task，这里只写差异。`,
    );
  }
  if (count > SUBAGENT_DRAW_MAX_COUNT) {
    throw new Error(
      `任务 ${key} 的 draw_variants 有 ${count} 条，超过上限 ${SUBAGENT_DRAW_MAX_COUNT}，未执行任何任务。请删减到 ${SUBAGENT_DRAW_MAX_COUNT} 条以内。`,
    );
  }
  if (count >= SUBAGENT_DRAW_MIN_COUNT) return { task, draw: { count, variants } };
  // Too few variants for a draw. None leaves the task as it is; one is appended as an extra
  // requirement. The joined text can outgrow the limit that the task alone has passed, hence the
  // second check.
  const whole = [task, ...variants].join("\n\n【补充要求】");
  if (whole.length <= SUBAGENT_TASK_TEXT_MAX_LENGTH) return { task: whole };
  throw new Error(
    `任务 ${key} 并入 draw_variants 后超过 ${SUBAGENT_TASK_TEXT_MAX_LENGTH} 字，未执行任何任务。请精简 task。`,
  );
}

function assertReferences(byKey: ReadonlyMap<string, PlannedSubagentTask>): void {
  for (const { key, dependsOn } of byKey.values()) {
    for (const needed of dependsOn) {
      if (needed === key) throw new Error(`任务 ${key} 不能依赖自己。`);
      if (!byKey.has(needed)) throw new Error(`任务 ${key} 依赖了不存在的任务：${needed}。`);
    }
  }
}

/**
 * A depth-first walk that carries the path it came by. A key on that path closes a cycle; a key in
 * done is only a shared prerequisite, as when b and c both need a. A key is done after everything
 * it needs, so no branch is walked twice.
 */
function assertAcyclic(byKey: ReadonlyMap<string, PlannedSubagentTask>): void {
  const done = new Set<string>();
  function visit(key: string, path: readonly string[]): void {
    if (done.has(key)) return;
    const chain = [...path, key];
    // The chain includes the way into the cycle: starting at t1, it can read t1 → t2 → t3 → t2.
    if (path.includes(key)) throw new Error(`任务依赖形成循环：${chain.join(" → ")}。`);
    // References were checked before this walk, so each key is found and the empty fallback does
    // not come into play.
    for (const needed of byKey.get(key)?.dependsOn ?? []) visit(needed, chain);
    done.add(key);
  }
  for (const key of byKey.keys()) visit(key, []);
}

function trimmed(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}
