/*
 * Checks a novel's tools from the model's arguments to the intents that the executor receives. A
 * support harness runs each call and gives back its text, along with a list of the intents that
 * got through. One table covers calls that must arrive, a second covers calls that must be refused
 * and leave the list empty. The last test opens a chapter or a character file and checks which
 * chapter is used by default.
 */
import { expect, test } from "vitest";
import { writingTools } from "../../../../../tests/support/agent/writing-tools";

/**
 * Names no chapter on purpose: the cases add one, or show what happens without it.
 */
const COMMIT = { summary: "归档", foreshadowing_touchpoint_decisions: [] };
/**
 * The one combination in which a chapter_id is allowed. Cases override its document to get a
 * refusal.
 */
const LIN_IN_CHAPTER = { id: "character_lin", document: "history", chapter_id: "chapter_2" };

// Columns are the tool, its arguments and the part of the intent that matters. The two world
// categories differ in format, hence overview for one and content for the other. The last cases
// pass an id wrapped in a title or in `volume_id=`; the bare id must arrive, although neither form
// fits the id patterns as written.
test.each<[string, object, object]>([
  ["list", { stage: "character", scope_id: "protagonist" }, { stage: "character_design" }],
  ["read", { id: "world_places" }, { target: { kind: "worldbuilding", document: "overview" } }],
  ["read", { id: "world_rules" }, { target: { document: "content" } }],
  ["read", { id: "character_overview" }, { target: { kind: "character_overview" } }],
  ["read", { id: "storyplot_1" }, { target: { kind: "story_plot" } }],
  [
    "create",
    { kind: "chapter_card", meta: { title: "归来", volume_id: "volume_1", primary_arc_id: null } },
    {
      provisionalId: expect.stringMatching(/^chapter_rt_/),
      summary: "新建章卡《归来》",
      input: { meta: { primary_arc_id: null } },
    },
  ],
  [
    "edit",
    { id: "chapter_1", meta: { title: "雪" } },
    { target: { document: "card" }, change: { mode: "metadata", title: "雪" } },
  ],
  [
    "edit",
    { id: "character_lin", meta: { aliases: ["晚晚"] } },
    { summary: "更新《林晚 · 核心档案》的属性", longMeta: { aliases: ["晚晚"] } },
  ],
  [
    "edit",
    { id: "volume_1", content: "", meta: { title: "汐" }, allow_overwrite_existing: true },
    { summary: "更新《潮》的属性", change: { mode: "metadata" } },
  ],
  [
    "edit",
    { ...LIN_IN_CHAPTER, replacements: [{ original_text: "甲", new_text: "乙" }] },
    {
      summary: "局部修改《林晚 · 历史轨迹 · chapter_2》的内容",
      change: { replacements: [{ originalText: "甲", replacementText: "乙" }] },
    },
  ],
  ["delete", { id: "chapter_1" }, { target: { document: "body" }, summary: "删除《chapter_1》" }],
  ["delete", { id: "character_lin" }, { target: { document: "core_profile" } }],
  ["delete", LIN_IN_CHAPTER, { target: { document: "history", chapterId: "chapter_2" } }],
  [
    "delete",
    { id: "chapter_1", document: "world_reveals" },
    { target: { document: "world_reveals" } },
  ],
  [
    "propose_continuity_commit",
    { ...COMMIT, chapter_card_id: "chapter_1" },
    { chapterIds: ["chapter_1"] },
  ],
  ["load_skill", { name: " 文风 " }, { reference: "文风" }],
  ["read", { id: "「第1章」(chapter_1)", document: "body" }, { target: { id: "chapter_1" } }],
  ["list", { stage: "plot", scope_id: "volume_id=volume_1" }, { scopeId: "volume_1" }],
])("%s %j reaches the executor", async (tool, args, intent) => {
  const { call, intents } = writingTools("long");
  // A refusal also comes back as text, so this line fails with the refusal itself in the report,
  // before the intents are compared.
  expect(await call(tool, args)).toMatch(/^(结果|已提交)$/);
  // The array must hold exactly one intent, but fields that the case doesn't mention are ignored.
  expect(intents).toMatchObject([{ tool, ...intent }]);
});

// The third column is a fragment of the reply. The cases reach different layers: the repeated
// chapter in chapter_order breaks the tool schema, the blank title breaks the domain schema, and
// most others are refused while the address or intent is built.
test.each<[string, object, string]>([
  ["read", { id: "chapter_1" }, "章卡必须指定 document，可选值为 card、body、"],
  [
    "read",
    { id: "character_lin", document: "body" },
    "人物必须指定 document，可选值为 core_profile、",
  ],
  ["read", { id: "volume_1", document: "body" }, "仅人物和章卡接受 document。"],
  ["read", { ...LIN_IN_CHAPTER, document: "core_profile" }, "chapter_id 仅用于人物"],
  ["read", { id: "chartype_1" }, "id 不是受支持的长篇业务对象。"],
  ["read", { id: "world_new" }, "世界观分类不在本轮目录中。"],
  ["create", { kind: "volume", meta: { title: " " } }, "工具参数无效：meta.title"],
  ["edit", { id: "arc_1", summary: "改" }, "edit 至少需要"],
  [
    "edit",
    { id: "arc_1", content: "文", replacements: [{ original_text: "甲", new_text: "" }] },
    "只能二选一",
  ],
  [
    "edit",
    { id: "chapter_1", document: "body", content: "文", meta: { title: "名" } },
    "分成两次调用",
  ],
  ["edit", { id: "volume_1", meta: { chapter_order: ["chapter_1", "chapter_1"] } }, "duplicate"],
  ["delete", { id: "book_line" }, "该容器或单例不能删除"],
  ["delete", { id: "chapter_1", document: "body" }, "只能单独删除可选连续性文件"],
  ["delete", { id: "character_lin", document: "history" }, "只能单独删除可选连续性文件"],
  ["propose_continuity_commit", COMMIT, "请传入 chapter_card_id 或 chapter_card_ids。"],
  [
    "propose_continuity_commit",
    { ...COMMIT, chapter_card_id: "chapter_1", chapter_card_ids: ["chapter_1"] },
    "只能选择一种传入",
  ],
])("%s %j is refused: %s", async (tool, args, text) => {
  const { call, intents } = writingTools("long");
  expect(await call(tool, args)).toContain(text);
  // A refused call must not leave half an effect: the executor has seen nothing.
  expect(intents).toEqual([]);
});

// Two ways for a chapter to be open: as the target itself, or as the chapter to which a
// character's history belongs.
test.each([
  { kind: "chapter", id: "chapter_2", document: "body" },
  { kind: "character", id: "character_lin", document: "history", chapterId: "chapter_2" },
] as const)(
  "a commit or create that names no chapter means that of the open $kind",
  async (open) => {
    const activeTarget = { workspaceType: "long", ...open } as const;
    const { call, intents } = writingTools("long", { activeTarget });
    // Both calls share one harness, so the intents come out in call order. The commit resolves the
    // chapter into its own list, while the create passes it along as activeChapterId beside the
    // input.
    await call("propose_continuity_commit", COMMIT);
    await call("create", { kind: "continuity_world_reveals", meta: {} });
    expect(intents).toMatchObject([
      { chapterIds: ["chapter_2"] },
      { activeChapterId: "chapter_2" },
    ]);
  },
);
