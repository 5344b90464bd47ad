// Showing the versions of an issue, and settling it for one of them.
import { isRecord } from "@/domain/core/is-record";
import { ownMember, syncEqual } from "./canonical-json";
import { isJsonFile, sameSyncContent } from "./content";
import type { SyncItem } from "./item";
import { ITEM_CONFLICT, mergeSyncItems, TITLE_CONFLICT } from "./merge/item";
import { entityIdOf } from "./merge/value";
import type { SyncIssue } from "./metadata";

/**
 * Keeps the changes of every side that don't collide, and takes `preferred` where they do. It may
 * not be a valid item, since a novel's index and its files are merged one by one.
 */
export function resolveSyncVersion(issue: SyncIssue, preferred: SyncItem | null): SyncItem | null {
  const { base, local, versions, paths } = issue;
  if (!base || !local || !preferred || paths.includes(ITEM_CONFLICT)) return preferred;
  const keepsLocal = sameSyncContent(preferred, local);
  return versions.reduce<SyncItem | null>((merged, { item }) => {
    // The chosen side may have changed a text whose entry the other has deleted: both come back.
    const common = item ? withoutDeleted(base, keepsLocal ? item : local) : base;
    return mergeSyncItems(common, merged, item, { preferred }).item;
  }, local);
}

/** The base as if it had never held what `other` has deleted, so that a merge keeps that. */
function withoutDeleted(base: SyncItem, other: SyncItem): SyncItem {
  const files: Record<string, string> = {};
  for (const [path, text] of Object.entries(base.files)) {
    const otherText = ownMember(other.files, path);
    if (otherText === undefined) continue;
    files[path] =
      isJsonFile(path) && otherText !== text
        ? JSON.stringify(commonPart(JSON.parse(text), JSON.parse(otherText)))
        : text;
  }
  return { ...base, files };
}

/** The value without the members and the list elements that the other lacks. */
function commonPart(value: unknown, other: unknown): unknown {
  if (Array.isArray(value) && Array.isArray(other)) {
    const others = new Map(other.map((element) => [entityIdOf(element), element]));
    return value.flatMap((element) => {
      const id = entityIdOf(element);
      if (id === undefined) return [element];
      return others.has(id) ? [commonPart(element, others.get(id))] : [];
    });
  }
  if (!isRecord(value) || !isRecord(other)) return value;
  const common = Object.entries(value).filter(([name]) => Object.hasOwn(other, name));
  return Object.fromEntries(
    common.map(([name, member]) => [name, commonPart(member, ownMember(other, name))]),
  );
}

/** What a version holds under the name of a conflict. Of a JSON file, only what the other lacks. */
export function syncVersionPreview(
  version: SyncItem | null,
  conflict: string,
  other?: SyncItem | null,
): string {
  if (version === null) return "此版本已删除";
  if (conflict === TITLE_CONFLICT) return version.title;
  if (conflict === ITEM_CONFLICT) {
    const documents = Object.entries(version.files).filter(([path]) => path.endsWith(".md"));
    return [version.title, ...documents.map(([path, text]) => `${path}\n${text}`)].join("\n\n");
  }
  const text = ownMember(version.files, conflict);
  if (text === undefined) return "此版本不含该内容";
  if (!isJsonFile(conflict)) return text;
  const otherText = other?.files[conflict];
  const lines = differences(JSON.parse(text), otherText ? JSON.parse(otherText) : undefined, "");
  return lines.length > 0 ? lines.join("\n") : "与对方的结构相同";
}

function differences(value: unknown, other: unknown, label: string): readonly string[] {
  if (syncEqual(value, other)) return [];
  if (Array.isArray(value)) return listDifferences(value, Array.isArray(other) ? other : [], label);
  if (!isRecord(value)) return [`${label}：${value ?? "无"}`];
  const others = isRecord(other) ? other : {};
  return [...new Set([...Object.keys(value), ...Object.keys(others)])]
    .filter((name) => !UNLISTED_MEMBERS.has(name))
    .flatMap((name) => {
      const shown = ownMember(MEMBER_NAMES, name) ?? name;
      const memberLabel = label === "" ? shown : `${label} / ${shown}`;
      return differences(ownMember(value, name), ownMember(others, name), memberLabel);
    });
}

function listDifferences(list: readonly unknown[], others: readonly unknown[], label: string) {
  const othersById = new Map([...others].reverse().map((other) => [textOf(other, "id"), other]));
  const changed = list.flatMap((element, position) => {
    const id = textOf(element, "id");
    const name = textOf(element, "title") ?? `第 ${position + 1} 项`;
    const counterpart = id === undefined ? others[position] : othersById.get(id);
    return differences(element, counterpart, `${label} / ${name}`);
  });
  const ids = new Set(list.map((element) => textOf(element, "id")));
  const deleted = others.flatMap((other) => {
    const id = textOf(other, "id");
    if (id === undefined || ids.has(id)) return [];
    return [`${label} / ${textOf(other, "title") ?? id}：已删除`];
  });
  return [...changed, ...deleted, ...(list.length === 0 ? [`${label}：空`] : [])];
}

function textOf(value: unknown, member: "id" | "title"): string | undefined {
  const text = isRecord(value) ? value[member] : undefined;
  return typeof text === "string" ? text : undefined;
}

const UNLISTED_MEMBERS = new Set([
  "id",
  "schemaVersion",
  "revision",
  "projectRevision",
  "updatedAt",
  "createdAt",
  "kind",
]);

const MEMBER_NAMES: Readonly<Record<string, string>> = {
  title: "名称",
  description: "说明",
  summary: "概述",
  order: "顺序",
  status: "状态",
  genre: "题材",
  enabled: "启用",
  characterStructure: "人物结构",
  items: "条目",
  plotStages: "剧情阶段",
  draft: "正文",
  sections: "章节",
  documents: "文档",
  entries: "资料",
  chapters: "章节",
  characters: "人物",
  world: "世界观",
  worldReveals: "世界信息",
  linkedMaterialIdsByKind: "绑定素材",
  linkedSkillIdsByKind: "绑定技能",
  materialLibraryIds: "素材库",
  skillLibraryIds: "技能库",
  character: "人物",
  gimmick: "创意",
  plot: "剧情",
  general: "通用",
  style: "文风",
  other: "其他",
  body: "正文",
  characterState: "人物状态",
  wordCountRequirement: "字数要求",
  format: "格式",
  path: "文档位置",
  apiKey: "API Key",
};
