/*
 * Pins down what a new novel contains: its folders, the text of its files, its opening document
 * and the tree shown in the drawer. The expected paths are built from literal ids, and those ids
 * come from one counter shared by all kinds, so the tests also fix the order in which the parts
 * are created. Further tests cover an author's own defaults and refused input, and a helper prints
 * the tree as indented lines for comparison.
 */
import { expect, test } from "vitest";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import { longStorageKey } from "@/domain/novels/files/long-layout";
import { createLongCreationDefaults } from "@/domain/preferences/creation-defaults";
import { createLongProjectTemplate, type LongTemplateInput } from "./novel-template";

const INPUT: LongTemplateInput = {
  projectId: "longbook_p",
  title: "雨夜",
  genre: "悬疑",
  now: "2026-01-01T00:00:00.000Z",
};
/**
 * In the order of the default categories: the position gives the id, so the first is world 1 and
 * the seventh world 7.
 */
const CATEGORIES = ["规则", "势力", "地理", "历史", "术语", "境界", "物品"];
/**
 * The seven categories take 1 to 7. The character is then 8, the volume 9, the arc a, the story
 * plot b and the chapter c. The folder name is the storage key of the id, not the id itself.
 */
const CHARACTER = `long/characters/${longStorageKey("character_longbook_p_8")}`;
const STORY_PLOT = `long/story-plots/${longStorageKey("storyplot_longbook_p_b")}`;
const CHAPTER = `long/chapters/${longStorageKey("chapter_longbook_p_c")}`;

test("a new novel has the author's categories, a main character and a first chapter", () => {
  const template = createLongProjectTemplate(INPUT);
  const worlds = CATEGORIES.map((_, i) => `long/worldbuilding/world_longbook_p_${i + 1}`);
  // Skips the first twelve folders and compares the rest, which must be exactly one for each
  // category, the character and the story plot, in that order.
  expect(template.directories.slice(12)).toEqual([...worlds, CHARACTER, STORY_PLOT]);

  // The context file is taken out because only its heading is checked. The others are compared as
  // a whole, so an extra or a missing file fails the test.
  const { "AGENTS.md": agentsMd, ...texts } = Object.fromEntries(template.files);
  expect(agentsMd).toMatch(/^# 长篇上下文\n/);
  expect(texts).toEqual({
    "quillmere.json": `${JSON.stringify(template.manifest, null, 2)}\n`,
    "long/index.json": `${JSON.stringify(template.index, null, 2)}\n`,
    "conversation.json": expect.stringContaining('"messages": []'),
    "long/plot/book-line.md": "# 全书故事线\n\n",
    ...Object.fromEntries(
      worlds.map((path, i) => [`${path}/overview.md`, `# ${CATEGORIES[i]}\n\n`]),
    ),
    "long/characters/overview.md": "# 人物概览\n\n",
    [`${CHARACTER}/core-profile.md`]: "# 主角核心档案\n\n",
    [`${CHARACTER}/relationships.md`]: "# 主角人物关系\n\n",
    [`${STORY_PLOT}/body.md`]: "# 剧情点一\n\n",
    [`${CHAPTER}/card.md`]: "# 第一章章卡\n\n",
    [`${CHAPTER}/body.md`]: "# 第一章\n\n",
    [`${CHAPTER}/character-state.md`]: "",
    [`${CHAPTER}/handoff.md`]: "",
    "long/continuity/chapters/chapter_longbook_p_c/foreshadowing-changes.md": "",
  });
  expect(template.initialDocument).toEqual({
    projectId: "longbook_p",
    workspaceType: "long",
    documentId: "file_chapter_longbook_p_c:body",
    documentPath: `${CHAPTER}/body.md`,
    title: "第一章",
  });
  expect(createLongProjectTemplate(INPUT)).toEqual(template);
});

test("the drawer shows a new novel in five sections", () => {
  // The drawer lists the arc's summary as the sole read-only document, and marks only the volumes
  // under cards and draft as reorderable.
  expect(outline(createLongProjectTemplate(INPUT).tree)).toEqual([
    "project 雨夜 [长篇]",
    "  group:worldbuilding 世界观 [7]",
    ...CATEGORIES.flatMap((title, i) => [
      `    group:world:world_P_${i + 1} ${title}`,
      `      document:file_world_P_${i + 1}:overview 概览`,
    ]),
    "  group:characters 人物设计 [1]",
    "    document:file_characters:overview 概览",
    "    group:character-type:protagonist 主角",
    "      group:character:character_P_8 主角",
    "        document:file_character_P_8:core-profile 核心档案",
    "        document:file_character_P_8:relationships 人物关系",
    "    group:character-type:major_supporting 主要配角",
    "    group:character-type:minor_supporting 次要配角",
    "    group:character-type:passerby 路人",
    "  group:plot 剧情设计 [3]",
    "    document:file_long-book-line 全书故事线",
    "    group:arcs 剧情点",
    "      group:plot-volume:volume_P_9 第一卷",
    "        group:arc:arc_P_a 剧情点一",
    "          document:file_view:arc_P_a 概要 (read-only)",
    "          group:story-plot:storyplot_P_b 剧情点一",
    "            document:file_storyplot_P_b:body 故事线正文",
    "    group:foreshadows 伏笔线",
    "    group:cards 章卡",
    "      group:card-volume:volume_P_9 第一卷 (reorderable)",
    "        document:file_chapter_P_c:card 第一章",
    "  group:draft 正文 [1]",
    "    group:draft-volume:volume_P_9 第一卷 (reorderable)",
    "      document:file_chapter_P_c:body 第一章",
    "  group:continuity 连续性账本 [0]",
    "    group:continuity:chapter_P_c 第一章",
    "      document:file_chapter_P_c:character-state 章末人物状态",
    "      document:file_chapter_P_c:handoff 下一章接续包",
    "      document:file_chapter_P_c:continuity:foreshadowing-changes 伏笔变化",
  ]);
});

test("an author's own defaults shape the novel, and shift the ids that are drawn later", () => {
  const { index, files } = createLongProjectTemplate({
    ...INPUT,
    longDefaults: {
      ...createLongCreationDefaults(),
      worldbuilding: [{ key: "magic", title: "法术", format: "text" }],
      characterTypes: [{ key: "ghost", title: "亡魂" }],
    },
  });
  // One category takes 1, so the author's character type is 2 and the main character 3, where the
  // defaults lead to 8. The character is placed in the author's type, as the usual protagonist
  // type is gone.
  expect(index.characterTypes).toEqual([{ id: "chartype_longbook_p_2", title: "亡魂", order: 1 }]);
  expect(index.characters).toMatchObject([
    { id: "character_longbook_p_3", group: "chartype_longbook_p_2" },
  ]);
  // A category in text format has a single content.md in place of the overview.md that the default
  // categories get.
  expect(files.get("long/worldbuilding/world_longbook_p_1/content.md")).toBe("# 法术\n\n");
});

// The first input fails on the prefix of its id. The second has a valid id but a genre of 121
// characters, and the error must name the field.
test("a novel needs an id of its kind and a genre that its manifest can hold", () => {
  expect(() => createLongProjectTemplate({ ...INPUT, projectId: "book_p" })).toThrow("longbook_");
  expect(() => createLongProjectTemplate({ ...INPUT, genre: "长".repeat(121) })).toThrow("genre");
});

/** One line a node, with "P" for the id of the work. */
function outline(node: WorkspaceTreeNode, depth = 0): string[] {
  // The prefix with the colon has to go first, or the second replacement would turn it into "P:".
  // An id like "longbook_p:group:world:world_longbook_p_1" becomes "group:world:world_P_1".
  const id = node.id.replace("longbook_p:", "").replace("longbook_p", "P");
  // Each mark brings its own leading space, so they join without a separator. A badge of "0" is a
  // non-empty string and still prints, as the continuity line shows.
  const marks = [
    node.badge && ` [${node.badge}]`,
    node.readOnly && " (read-only)",
    node.reorderableChildren && " (reorderable)",
  ].filter(Boolean);
  const line = `${"  ".repeat(depth)}${id} ${node.label}${marks.join("")}`;
  return [line, ...node.children.flatMap((child) => outline(child, depth + 1))];
}
