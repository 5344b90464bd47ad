/*
 * Holds the display texts for the catalog's and marketplace's fixed values, and the helpers that
 * turn them into select options and short lines. Each table is typed by its key union, so a value
 * added to the union fails to compile until it has a label here. Labels are joined by `dotted`,
 * which lets callers pass parts that may be absent.
 */
import type { SkillKind, SkillStageId } from "@/domain/catalog/kinds";
import { type MarketplaceStatus, parseServiceTime } from "@/domain/community/fields";
import type {
  MarketplaceContentType,
  MarketplaceLibraryType,
} from "@/domain/community/marketplace/content";
import type { FormSelectOption } from "@/ui/kit/forms/select-list";

/** The order of the keys is the order of the options. */
export type Labels<Key extends string> = Readonly<Record<Key, string>>;

export const contentLabels: Labels<MarketplaceContentType> = {
  skill: "单技能",
  library: "技能库",
  group: "技能组",
};

export const kindLabels: Labels<SkillKind> = {
  general: "通用",
  plot: "剧情",
  style: "风格",
  other: "其他",
};

export const libraryLabels: Labels<MarketplaceLibraryType> = {
  short: "短篇",
  long: "长篇",
  script: "剧本",
};

export const statusLabels: Labels<MarketplaceStatus> = {
  draft: "草稿",
  pending: "待审核",
  published: "已发布",
  rejected: "未通过",
  archived: "已归档",
  deleted: "已删除",
};

export const stageLabels: Labels<SkillStageId> = {
  character_design: "人物设计",
  plot_design: "剧情设计",
  outline: "大纲",
  draft: "正文",
  expert_section_writer: "专家段落",
};

export function labelOptions(labels: Labels<string>): FormSelectOption[] {
  return Object.entries(labels).map(([value, label]) => ({ value, label }));
}

/** A select reports plain text; this gives it back the type of the table's keys. */
export function isLabelKey<Key extends string>(labels: Labels<Key>, value: string): value is Key {
  // Looks at own keys only, so the empty value of an “any” option is refused, and so are inherited
  // names such as "toString".
  return Object.hasOwn(labels, value);
}

/** One option for each entry; its value is its position. */
export function entryOptions(entries: readonly { readonly title: string }[]): FormSelectOption[] {
  // Two entries with the same title stay distinct: positions 0 and 1 give the values "0" and "1"
  // and labels that start with "1. " and "2. ".
  return entries.map(({ title }, at) => ({ value: String(at), label: numbered(at, title) }));
}

export function numbered(index: number, text: string): string {
  return `${index + 1}. ${text}`;
}

/** Joins the parts that are present. */
export function dotted(...parts: readonly (string | false | undefined)[]): string {
  // An empty string is dropped like false and undefined, so no separator is left dangling: "a", ""
  // and "b" give "a · b".
  return parts.filter(Boolean).join(" · ");
}

export function classLabel(skill: {
  readonly kind?: SkillKind | undefined;
  readonly libraryType?: MarketplaceLibraryType | undefined;
  readonly stageId?: SkillStageId | undefined;
}): string {
  const { kind, libraryType, stageId } = skill;
  return dotted(
    kind && kindLabels[kind],
    libraryType && libraryLabels[libraryType],
    stageId && stageLabels[stageId],
  );
}

export function ownerLabel(item: { readonly ownerName: string; readonly ownerUsername: string }) {
  // `||` rather than `??`, since an empty owner name must also fall back to the username.
  return item.ownerName || item.ownerUsername;
}

export function localDateTime(time: string): string {
  // The format is fixed to Chinese, while the time zone is the device's.
  return new Date(parseServiceTime(time)).toLocaleString("zh-CN");
}
