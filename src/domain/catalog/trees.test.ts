/*
 * Checks how a catalog snapshot is projected into the drawer's trees, and which records the
 * catalog's schemas accept. Small builders make raw manifests, snapshot() parses them into a full
 * snapshot, and projectCatalogTrees turns that into nodes. drawn() flattens the nodes to indented
 * text, so that order, nesting and badges are compared in one go. The second group of tests mostly
 * feeds inputs straight to the schemas and compares the issues they report.
 */
import { describe, expect, it } from "vitest";
import { parse } from "@/domain/core/schema";
import { issuesOf } from "../../../tests/support/issues";
import {
  createCatalogGroupInputSchema,
  createCatalogLibraryInputSchema,
  saveCatalogOverviewInputSchema,
} from "./inputs";
import { skillLibraryManifestSchema } from "./manifests";
import {
  type CatalogLibrarySnapshot,
  catalogLibrarySnapshotSchema,
  catalogProjectRegistrationSchema,
} from "./registrations";
import { type CatalogTreeNode, projectCatalogTrees } from "./trees";

const WRITTEN_AT = "2026-01-01T00:00:00.000Z";
const project = { schemaVersion: 1, revision: 0, createdAt: WRITTEN_AT, updatedAt: WRITTEN_AT };
/**
 * The path follows from the id unless given, so two entries with the same id also collide on their
 * file.
 */
const entry = (id: string, path = `${id}.md`) => ({
  id,
  title: id,
  path,
  createdAt: WRITTEN_AT,
  updatedAt: WRITTEN_AT,
  stageId: "draft",
});

const skill = (id: string, skillKind: string, isBuiltin = false) => ({
  ...project,
  kind: "quillmere.skill-library",
  id,
  title: `技能 ${id}`,
  skillType: "short",
  skillKind,
  overview: "",
  isBuiltin,
  entries: [entry("e1")],
});

const material = (id: string, materialKind: string) => ({
  ...project,
  kind: "quillmere.material-library",
  id,
  title: `素材 ${id}`,
  materialType: "short",
  materialKind,
  parentGenre: "",
  subGenre: "",
  overview: "",
  entries: [],
});

const skillGroup = (id: string, members: object) => ({
  ...project,
  kind: "quillmere.skill-group",
  id,
  title: `分组 ${id}`,
  members,
});

/**
 * Parsing applies the rules across lists as well, so a snapshot with a repeated id in one domain
 * throws here, before any tree is built.
 */
function snapshot(changes: object): CatalogLibrarySnapshot {
  return parse(catalogLibrarySnapshotSchema, {
    schemaVersion: 1,
    revision: 1,
    updatedAt: WRITTEN_AT,
    materials: [],
    materialGroups: [],
    skills: [],
    skillGroups: [],
    projectDiagnostics: [],
    ...changes,
  });
}

/** A tree as the drawer draws it: one line a node. */
function drawn(nodes: readonly CatalogTreeNode[], depth = 0): string[] {
  // Two spaces mark each level, and empty parts are dropped before joining: a node with the label
  // "技能 a" and the tag "文风" that is read-only at depth 1 becomes "  文风 | 技能 a | 只读".
  return nodes.flatMap(({ label, badge, categoryTag, readOnly, children }) => [
    `${"  ".repeat(depth)}${[categoryTag, label, badge, readOnly && "只读"].filter(Boolean).join(" | ")}`,
    ...drawn(children, depth + 1),
  ]);
}

describe("the drawer's trees", () => {
  it("show what can't be read, then groups with their gaps, then libraries of no group", () => {
    // Library "a" fills a slot in both groups, "b" and "c" are in none, and "lost" names a library
    // that doesn't exist. That covers shared, loose and missing members at once.
    const { skills, materials } = projectCatalogTrees(
      snapshot({
        skills: [skill("a", "style", true), skill("b", "style"), skill("c", "general")],
        skillGroups: [
          skillGroup("g", { style: "a", general: "lost" }),
          skillGroup("h", { plot: "a" }),
        ],
        materials: [material("m", "mixed"), material("n", "plot")],
        projectDiagnostics: [
          {
            projectId: "p",
            domain: "material-group",
            projectPath: "素材/p",
            code: "invalid",
            message: "清单损坏。",
          },
        ],
      }),
    );
    // The tag is a parameter because it follows the slot, not the library's own kind: "a" is a
    // style library, yet appears as "剧情" in group h. The read-only mark is expected on its
    // children too.
    const builtin = (tag: string) => [
      `  ${tag} | 技能 a | 只读`,
      "    库说明 | 只读",
      "    e1 | 只读",
    ];
    // The general slot comes first although the group lists `style` before it. Library "a" is not
    // repeated among the loose ones, so the style heading counts 1, and kinds without loose
    // libraries get no heading.
    expect(drawn(skills)).toEqual([
      "分组 g",
      "  通用 | 已丢失的技能库（lost） | 缺失",
      ...builtin("文风"),
      "分组 h",
      ...builtin("剧情"),
      "通用技能库 | 1",
      "  技能 c",
      "    库说明",
      "    e1",
      "文风写作技能库 | 1",
      "  技能 b",
      "    库说明",
      "    e1",
    ]);
    // The kind "mixed" has no heading of its own here and is listed under "其他". The broken group
    // stands first, named by its project id.
    expect(drawn(materials)).toEqual([
      "无法读取的素材分组（p） | 配置损坏",
      "剧情 | 1",
      "  素材 n",
      "    库介绍",
      "其他 | 1",
      "  素材 m",
      "    库介绍",
    ]);
    // The path is percent-encoded as UTF-8, so its slash becomes %2F and can't be confused with
    // the id's own structure.
    expect(materials[0]?.id).toBe("catalog:material:diagnostic:p:%E7%B4%A0%E6%9D%90%2Fp");
  });

  it("survive an id that has no encoding", () => {
    // Half of a surrogate pair makes encodeURIComponent throw a URIError, so building node ids has
    // to cope with such a library id.
    const trees = projectCatalogTrees(snapshot({ skills: [skill("half-\ud83d", "general")] }));
    expect(trees.skills[0]?.children).toHaveLength(1);
  });
});

describe("the catalog's records", () => {
  it("one library may belong to several groups, but fills one slot of each", () => {
    const input = (members: object) => ({ domain: "skill", title: "组", members });
    expect(issuesOf(createCatalogGroupInputSchema, input({ plot: "a", other: "a" }))).toEqual([
      "members: Group member ids must be unique.",
    ]);
    // `draft` is no slot of a skill group and is dropped, so the second "a" no longer counts as a
    // duplicate.
    expect(parse(createCatalogGroupInputSchema, input({ plot: "a", draft: "a" }))).toEqual(
      input({ plot: "a" }),
    );
    // Here the foreign slot `style` is refused, with a single issue, although both member ids
    // differ.
    const material = { domain: "material", title: "组", members: { plot: "a", style: "b" } };
    expect(issuesOf(createCatalogGroupInputSchema, material)).toHaveLength(1);
  });

  it("entries that share an id and a file are refused for both", () => {
    // Both issues are expected together: the check on ids must not stop the one on paths.
    const library = { ...skill("a", "plot"), entries: [entry("e1"), entry("e1")] };
    expect(issuesOf(skillLibraryManifestSchema, library)).toEqual([
      "entries: Entry ids must be unique.",
      "entries: Entry paths must be unique.",
    ]);
  });

  it("an id may come from anywhere, only not from another domain of the catalog", () => {
    const issues = (id: string) =>
      issuesOf(catalogProjectRegistrationSchema, {
        id,
        domain: "skill-group",
        projectPath: "skills/a",
        registeredAt: WRITTEN_AT,
      });
    // Three ids pass for a skill group: one with its own domain's prefix, one with a prefix that
    // belongs to no project domain, and one without any prefix.
    expect(["skillgroup_a", "entry_a", "文风"].flatMap(issues)).toEqual([]);
    expect(issues("skilllib_a")).toEqual(["id: Catalog id/domain mismatch."]);

    const overview = { domain: "skill", libraryId: "materiallib_a", content: "" };
    expect(issuesOf(saveCatalogOverviewInputSchema, overview)).toEqual([
      "libraryId: Library id/domain mismatch.",
    ]);
  });

  it("a library of one domain takes no fields of the other", () => {
    const skillInput = { domain: "skill", title: "库", libraryType: "long", skillKind: "plot" };
    expect(issuesOf(createCatalogLibraryInputSchema, skillInput)).toEqual([]);
    // Even an empty `subGenre` is refused, so the presence of the field counts, not its value.
    expect(issuesOf(createCatalogLibraryInputSchema, { ...skillInput, subGenre: "" })).toHaveLength(
      1,
    );
  });

  it("one id may stand in two domains, never twice in one", () => {
    const twice = { skills: [skill("a", "plot")], materials: [material("a", "plot")] };
    expect(snapshot(twice).skills).toHaveLength(1);
    // The two libraries differ in kind but share the skill domain, so the kind doesn't make an id
    // distinct.
    expect(() => snapshot({ skills: [skill("a", "plot"), skill("a", "style")] })).toThrow(
      "Catalog project ids must be unique.",
    );
  });
});
