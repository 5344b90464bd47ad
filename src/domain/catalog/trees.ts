import type { CatalogDomain, MaterialKind, SkillKind } from "./kinds";
import {
  MATERIAL_CATEGORY_LABELS,
  MATERIAL_CATEGORY_ORDER,
  MATERIAL_MEMBER_ORDER,
  SKILL_CATEGORY_LABELS,
  SKILL_MEMBER_LABELS,
  SKILL_ORDER,
} from "./labels";
import type { CatalogLibrarySnapshot, CatalogProjectDiagnostic } from "./registrations";

export interface CatalogTreeNode {
  /** Names what is shown, not the place: a library in two groups appears twice with one id. */
  readonly id: string;
  readonly nodeType: "category" | "group" | "library" | "overview" | "entry" | "diagnostic";
  readonly label: string;
  readonly badge?: string;
  readonly libraryId?: string;
  readonly entryId?: string;
  readonly readOnly?: true;
  readonly unavailable?: true;
  /** Which slot of its group a library fills. */
  readonly categoryTag?: string;
  readonly children: readonly CatalogTreeNode[];
}

export interface CatalogTrees {
  readonly skills: readonly CatalogTreeNode[];
  readonly materials: readonly CatalogTreeNode[];
}

/** The two trees of the drawer: what can't be read, then the groups, then what no group holds. */
export function projectCatalogTrees(snapshot: CatalogLibrarySnapshot): CatalogTrees {
  const skills = snapshot.skills.map((library) => ({ ...library, category: library.skillKind }));
  const materials = snapshot.materials.map((library) => ({
    ...library,
    category: library.materialKind === "mixed" ? "other" : library.materialKind,
    isBuiltin: false,
  }));
  return {
    skills: treeOf(SKILLS, skills, snapshot.skillGroups, snapshot),
    materials: treeOf(MATERIALS, materials, snapshot.materialGroups, snapshot),
  };
}

interface TreeWords {
  readonly domain: CatalogDomain;
  readonly library: string;
  readonly group: string;
  readonly overview: string;
}

/** How one tree is laid out: libraries by their kind, and groups with a slot for each kind. */
interface TreePlan<Kind extends string> extends TreeWords {
  readonly categories: readonly Kind[];
  readonly categoryLabels: Readonly<Record<Kind, string>>;
  readonly slots: readonly Kind[];
  readonly slotLabels: Readonly<Record<Kind, string>>;
}

const SKILLS: TreePlan<SkillKind> = {
  domain: "skill",
  library: "技能库",
  group: "技能分组",
  overview: "库说明",
  categories: SKILL_ORDER,
  categoryLabels: SKILL_CATEGORY_LABELS,
  slots: SKILL_ORDER,
  slotLabels: SKILL_MEMBER_LABELS,
};

const MATERIALS: TreePlan<MaterialKind> = {
  domain: "material",
  library: "素材库",
  group: "素材分组",
  overview: "库介绍",
  categories: MATERIAL_CATEGORY_ORDER,
  categoryLabels: MATERIAL_CATEGORY_LABELS,
  slots: MATERIAL_MEMBER_ORDER,
  slotLabels: MATERIAL_CATEGORY_LABELS,
};

interface Library {
  readonly id: string;
  readonly title: string;
  readonly category: string;
  readonly isBuiltin: boolean;
  readonly entries: readonly { readonly id: string; readonly title: string }[];
}

interface Group {
  readonly id: string;
  readonly title: string;
  readonly members: Readonly<Record<string, string | undefined>>;
}

function treeOf<Kind extends string>(
  words: TreePlan<Kind>,
  libraries: readonly Library[],
  groups: readonly Group[],
  { projectDiagnostics }: CatalogLibrarySnapshot,
): readonly CatalogTreeNode[] {
  const libraryById = new Map(libraries.map((library) => [library.id, library]));
  const grouped = new Set(groups.flatMap(({ members }) => Object.values(members)));
  const free = libraries.filter(({ id }) => !grouped.has(id));
  return [
    ...projectDiagnostics
      .filter(({ domain }) => domain.startsWith(words.domain))
      .map((diagnostic) => diagnosticNode(words, diagnostic)),
    ...groups.map((group) => groupNode(words, group, libraryById)),
    ...words.categories.flatMap((category) => {
      const members = free.filter((library) => library.category === category);
      return members.length === 0 ? [] : categoryNode(words, category, members);
    }),
  ];
}

function diagnosticNode(
  words: TreeWords,
  { projectId, projectPath, domain, code }: CatalogProjectDiagnostic,
): CatalogTreeNode {
  const project = domain.endsWith("-group") ? words.group : words.library;
  return {
    id: treeId(words.domain, "diagnostic", projectId, projectPath),
    nodeType: "diagnostic",
    label: `无法读取的${project}（${projectId}）`,
    badge: code === "unavailable" ? "不可用" : "配置损坏",
    unavailable: true,
    children: [],
  };
}

function groupNode<Kind extends string>(
  words: TreePlan<Kind>,
  { id, title, members }: Group,
  libraryById: ReadonlyMap<string, Library>,
): CatalogTreeNode {
  const children = words.slots.flatMap((slot) => {
    const libraryId = members[slot];
    if (libraryId === undefined) return [];
    const library = libraryById.get(libraryId);
    const node = library ? libraryNode(words, library) : missingLibraryNode(words, libraryId);
    return { ...node, categoryTag: words.slotLabels[slot] };
  });
  return { id: treeId(`${words.domain}-group`, id), nodeType: "group", label: title, children };
}

function missingLibraryNode(words: TreeWords, libraryId: string): CatalogTreeNode {
  return {
    id: treeId(words.domain, "missing-library", libraryId),
    nodeType: "diagnostic",
    label: `已丢失的${words.library}（${libraryId}）`,
    badge: "缺失",
    libraryId,
    unavailable: true,
    children: [],
  };
}

function categoryNode<Kind extends string>(
  words: TreePlan<Kind>,
  category: Kind,
  libraries: readonly Library[],
): CatalogTreeNode {
  return {
    id: treeId(`${words.domain}-category`, category),
    nodeType: "category",
    label: words.categoryLabels[category],
    badge: String(libraries.length),
    children: libraries.map((library) => libraryNode(words, library)),
  };
}

function libraryNode(words: TreeWords, library: Library): CatalogTreeNode {
  const { id: libraryId, title, entries } = library;
  const { domain } = words;
  const shared = { libraryId, ...(library.isBuiltin && { readOnly: true as const }) };
  return {
    ...shared,
    id: treeId(`${domain}-library`, libraryId),
    nodeType: "library",
    label: title,
    children: [
      {
        ...shared,
        id: treeId(`${domain}-overview`, libraryId),
        nodeType: "overview",
        label: words.overview,
        children: [],
      },
      ...entries.map((entry) => ({
        ...shared,
        id: treeId(`${domain}-entry`, libraryId, entry.id),
        nodeType: "entry" as const,
        label: entry.title,
        entryId: entry.id,
        children: [],
      })),
    ],
  };
}

/** No part can act as a separator. */
function treeId(...parts: readonly string[]): string {
  // A lone surrogate cannot be URI-encoded, and would otherwise break the whole drawer.
  const encoded = parts.map((part) =>
    encodeURIComponent(part.replace(/\p{Surrogate}/gu, "\ufffd")),
  );
  return ["catalog", ...encoded].join(":");
}
