import { isRecord } from "@/domain/core/is-record";
import { memoizeWeakly } from "@/domain/core/memoize-weakly";
import { stableSyncJson } from "./canonical-json";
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

/**
 * Takes libraries that are gone out of a group, since the author can't. One that was never uploaded is
 * gone when this device's own group names it.
 */
export function withoutGoneMembers(
  item: SyncItem,
  initial: SyncItem | null,
  absenceOf: (key: string) => SyncItemAbsence,
): SyncItem {
  const family = GROUPED_KINDS[item.kind];
  const manifest: unknown = family && JSON.parse(item.files["quillmere.json"] ?? "null");
  if (!family || !isRecord(manifest) || !isRecord(manifest.members)) return item;
  const members = Object.entries(manifest.members);
  const own = initial ? syncDependencies(initial) : [];
  const kept = members.filter(([, id]) => {
    const library = `${family}:${id}`;
    const absence = absenceOf(library);
    return absence === "awaited" || (absence === "never uploaded" && !own.includes(library));
  });
  if (kept.length === members.length) return item;
  const text = stableSyncJson({ ...manifest, members: Object.fromEntries(kept) });
  return { ...item, files: { ...item.files, "quillmere.json": `${text}\n` } };
}

const GROUPED_KINDS: Partial<Record<SyncKind, SyncKind>> = {
  "material-group": "material-library",
  "skill-group": "skill-library",
};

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
  readonly absenceOf: (key: string) => SyncItemAbsence;
}

/** Why an item isn't on this device. One that is awaited may come with a later sync. */
export type SyncItemAbsence = "awaited" | "deleted" | "never uploaded";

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
    const gone = missing.filter((library) => check.absenceOf(library) !== "awaited");
    if (isWorkKey(key) && gone.length > 0) {
      const bound = initial ? syncDependencies(initial) : [];
      const isBoundHere = gone.some((library) => bound.includes(library));
      if (!isBoundHere && gone.some((library) => check.absenceOf(library) === "never uploaded")) {
        const advice = "请在来源设备的“同步范围”中打开该资料库并上传，然后重新同步。";
        return issue(`此作品绑定的资料库还没有上传。${advice}`, []);
      }
      const place = isBoundHere ? "请" : "请在来源设备";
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
