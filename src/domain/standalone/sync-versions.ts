/*
 * Describes one version of a synced item for a reader who compares two sides of a conflict, and
 * separately reduces an item to the content that counts when versions are compared. The preview
 * goes by the conflict's name: the title, the whole item, or the path of one file. For a JSON file
 * it walks both sides together, records by member name and lists by element id, and gathers
 * labelled lines where they differ.
 */
import { isRecord } from "@/domain/core/is-record";
import { ownMember, syncEqual } from "@/domain/sync/canonical-json";
import { BOOKKEEPING_MEMBERS, isJsonFile } from "@/domain/sync/content";
import type { SyncItem } from "@/domain/sync/item";
import { ITEM_CONFLICT, TITLE_CONFLICT } from "@/domain/sync/merge/item";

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
  // Without a file on the other side the walk compares with undefined, and so lists what this
  // version holds.
  const lines = differences(JSON.parse(text), otherText ? JSON.parse(otherText) : undefined, "");
  return lines.length > 0 ? lines.join("\n") : "与对方的结构相同";
}

function differences(value: unknown, other: unknown, label: string): readonly string[] {
  // Equal parts end here, so the walk goes deeper only where the sides differ.
  if (syncEqual(value, other)) return [];
  if (Array.isArray(value)) return listDifferences(value, Array.isArray(other) ? other : [], label);
  // A member that only the other side has arrives as undefined and is shown as "无", like null.
  if (!isRecord(value)) return [`${label}：${value ?? "无"}`];
  const others = isRecord(other) ? other : {};
  // Names are taken from both sides; going by this version's alone would hide the members that it
  // lacks.
  return [...new Set([...Object.keys(value), ...Object.keys(others)])]
    .filter((name) => !UNLISTED_MEMBERS.has(name))
    .flatMap((name) => {
      const shown = ownMember(MEMBER_NAMES, name) ?? name;
      const memberLabel = label === "" ? shown : `${label} / ${shown}`;
      return differences(ownMember(value, name), ownMember(others, name), memberLabel);
    });
}

function listDifferences(list: readonly unknown[], others: readonly unknown[], label: string) {
  // A map keeps the last entry for a key, so reversing the list first lets the earliest of several
  // elements with one id win.
  const othersById = new Map([...others].reverse().map((other) => [textOf(other, "id"), other]));
  const changed = list.flatMap((element, position) => {
    const id = textOf(element, "id");
    const name = textOf(element, "title") ?? `第 ${position + 1} 项`;
    // Elements with an id are matched wherever they stand, the others by position. Lists that hold
    // the same elements a, b and b, a therefore give no lines.
    const counterpart = id === undefined ? others[position] : othersById.get(id);
    return differences(element, counterpart, `${label} / ${name}`);
  });
  const ids = new Set(list.map((element) => textOf(element, "id")));
  const deleted = others.flatMap((other) => {
    const id = textOf(other, "id");
    // Only an element with an id can be reported as deleted, since position says nothing certain
    // about the others.
    if (id === undefined || ids.has(id)) return [];
    return [`${label} / ${textOf(other, "title") ?? id}：已删除`];
  });
  // An empty list has no elements to describe. Without this line it would show nothing when the
  // other side's elements have no ids.
  return [...changed, ...deleted, ...(list.length === 0 ? [`${label}：空`] : [])];
}

function textOf(value: unknown, member: "id" | "title"): string | undefined {
  const text = isRecord(value) ? value[member] : undefined;
  return typeof text === "string" ? text : undefined;
}

/**
 * These names are skipped at each level of the walk, so a difference in them alone produces no
 * line.
 */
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

/** The form of an item that `sameSyncContent` compares. */
export function syncContent(item: SyncItem | null) {
  // A deletion has no content and stays null, which keeps it distinct from an item without files.
  if (item === null) return null;
  const files = Object.entries(item.files).map(([path, text]): [string, unknown] => [
    path,
    isJsonFile(path) ? withoutBookkeeping(JSON.parse(text)) : text,
  ]);
  return { ...item, files: Object.fromEntries(files) };
}

/**
 * Goes down through lists and records, so bookkeeping members disappear at any depth. Other values
 * come back unchanged.
 */
function withoutBookkeeping(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutBookkeeping);
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value)
      .filter(([name]) => !BOOKKEEPING_MEMBERS.has(name))
      .map(([name, member]) => [name, withoutBookkeeping(member)]),
  );
}
