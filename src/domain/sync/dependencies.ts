import { isRecord } from "@/domain/core/is-record";
import { memoizeWeakly } from "@/domain/core/memoize-weakly";
import { isWorkKey, type SyncItem, type SyncKind, syncKey } from "./item";
import { type SyncBaseline, type SyncIssue, syncIssue } from "./metadata";

/** The keys of the libraries that a work binds, or that a group holds. */
export const syncDependencies = memoizeWeakly((item: SyncItem): readonly string[] => {
  const manifest: unknown = JSON.parse(item.files["quillmere.json"] ?? "null");
  if (!isRecord(manifest)) return [];
  const bound = (byCategory: unknown) => valuesOf(byCategory).filter(Array.isArray).flat();
  const members = (group: SyncKind) => (item.kind === group ? valuesOf(manifest.members) : []);
  return [
    ...new Set([
      ...keysOf("material-library", bound(manifest.linkedMaterialIdsByKind)),
      ...keysOf("skill-library", bound(manifest.linkedSkillIdsByKind)),
      ...keysOf("material-library", members("material-group")),
      ...keysOf("skill-library", members("skill-group")),
    ]),
  ];
});

/** Libraries and models come before groups, and groups before works. */
export function syncDependencyOrder(key: string): 0 | 1 | 2 {
  if (isWorkKey(key)) return 2;
  return key.includes("-group:") ? 1 : 0;
}

export interface DependencyCheck {
  readonly key: string;
  readonly title: string;
  readonly initial: SyncItem | null;
  /** Null when the item is to be deleted. */
  readonly next: SyncItem | null;
  readonly local: ReadonlyMap<string, SyncItem>;
  /** What this run has settled so far. It stands in place of the local item. */
  readonly accepted: ReadonlyMap<string, SyncBaseline>;
  /** Whether a missing library was deleted, and won't come with a later sync. */
  readonly isDeleted: (key: string) => boolean;
}

/** Refuses a change that would leave an item bound to a library which isn't there. */
export function syncDependencyIssue(check: DependencyCheck): SyncIssue | null {
  const { key, title, initial, next, local, accepted } = check;
  const issue = (message: string, paths: readonly string[]) =>
    syncIssue({ key, title, reason: "unsupported", local: initial, message, paths });
  const itemOf = (other: string) =>
    accepted.has(other) ? accepted.get(other)?.item : local.get(other);

  if (next !== null) {
    const missing = syncDependencies(next).filter((dependency) => !itemOf(dependency));
    if (missing.length === 0) return null;
    if (isWorkKey(key) && missing.some(check.isDeleted)) {
      const bound = initial ? syncDependencies(initial) : [];
      const place = missing.some((library) => bound.includes(library)) ? "请" : "请在来源设备";
      const advice = `${place}打开作品菜单的“资料绑定”，取消勾选不可用的库并保存，然后重新同步。`;
      return issue(`此作品绑定的资料库已被删除。${advice}`, []);
    }
    return issue("绑定的资料尚未就绪，请加入对应资料库并处理其同步事项。", missing);
  }
  const referrers = [...new Set([...local.keys(), ...accepted.keys()])].flatMap((other) => {
    // A group loses the library together with it.
    const item = isWorkKey(other) ? itemOf(other) : null;
    return item && syncDependencies(item).includes(key) ? [`作品「${item.title}」`] : [];
  });
  if (referrers.length === 0) return null;
  const names = referrers.join("、");
  return issue(`此资料仍被${names}引用，请先解除引用，或将引用方一并确认同步删除。`, []);
}

function valuesOf(value: unknown): readonly unknown[] {
  return isRecord(value) ? Object.values(value) : [];
}

function keysOf(kind: SyncKind, ids: readonly unknown[]): readonly string[] {
  return ids.filter((id) => typeof id === "string").map((id) => syncKey({ kind, id }));
}
