/*
 * Lists what can be created in each domain and turns a chosen option into the input for creating a
 * library. Each option carries its domain along with its kind, and the request is built from that
 * pair. The lists are filled while the module loads, by helpers declared further down; this works
 * because function declarations are hoisted, and const arrow functions in their place would throw.
 */
import type { CreateCatalogLibraryInput } from "@/domain/catalog/inputs";
import type { MaterialKind, SkillKind } from "@/domain/catalog/kinds";
import type { IconName } from "@/ui/kit/controls/app-icon";

export type CatalogLibraryType = CreateCatalogLibraryInput["libraryType"];

interface OptionTexts {
  readonly label: string;
  readonly description: string;
  readonly icon: IconName;
}

/**
 * Ties a kind to its domain, so a check of the domain also narrows the type of the kind.
 */
type OptionOf<Domain, Kind> = OptionTexts & { readonly domain: Domain; readonly kind: Kind };

/** One item of the create menu. */
export type CatalogCreateOption = OptionOf<"skill", SkillKind> | OptionOf<"material", MaterialKind>;

export const CATALOG_CREATE_OPTIONS = {
  skill: [
    skillLibrary("general", "通用技能库", "多个写作阶段均可使用", "library"),
    skillLibrary("plot", "剧情设计技能库", "人物、剧情和大纲方法", "sparkles"),
    skillLibrary("style", "文风写作技能库", "正文与章节写作方法", "edit"),
    skillLibrary("other", "其他技能库", "自定义写作方法", "library"),
  ],
  material: [
    materialLibrary("character", "人设素材库", "人物与关系设定", "user"),
    materialLibrary("plot", "剧情素材库", "剧情、导语与细化", "sparkles"),
    materialLibrary("gimmick", "梗素材库", "核心创意与钩子", "archive"),
    materialLibrary("draft", "正文素材库", "正文片段与表达参考", "file"),
    materialLibrary("other", "其他素材库", "未归入以上分类的素材", "archive"),
  ],
} as const;

/**
 * The create dialog parses the picked value with catalogLibraryTypeSchema, so a value added here
 * must be known to that schema too.
 */
export const CATALOG_LIBRARY_TYPE_OPTIONS = [
  { value: "short", label: "短篇", description: "用于短篇创作" },
  { value: "long", label: "长篇", description: "用于长篇创作" },
  { value: "script", label: "剧本", description: "用于剧本创作" },
] as const;

export function catalogCreateRequest(
  option: CatalogCreateOption,
  title: string,
  libraryType: CatalogLibraryType,
): CreateCatalogLibraryInput {
  // The kind alone can't decide, since "plot" and "other" exist in both domains. The skill option
  // "plot" becomes skillKind "plot", the material one materialKind "plot".
  return option.domain === "skill"
    ? { domain: "skill", title, libraryType, skillKind: option.kind }
    : { domain: "material", title, libraryType, materialKind: option.kind };
}

function skillLibrary(
  kind: SkillKind,
  label: string,
  description: string,
  icon: IconName,
): CatalogCreateOption {
  return { domain: "skill", kind, label, description, icon };
}

function materialLibrary(
  kind: MaterialKind,
  label: string,
  description: string,
  icon: IconName,
): CatalogCreateOption {
  return { domain: "material", kind, label, description, icon };
}
