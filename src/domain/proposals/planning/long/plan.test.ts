/*
 * Drives the planner with single create, edit and delete intents against small in-memory novels,
 * and checks the batch that comes back or the message of the refusal. Most cases go through the
 * local `plan` helper, which pins the clock and the IDs so that results can be compared exactly.
 * The deletes look at which ledger commits survive, the creates at validity and document writes,
 * the edits at changed fields and at beats that follow their event. The last table tests by itself
 * the rule that decides when a chapter's Markdown counts as written.
 */
import { describe, expect, test } from "vitest";
import { agentCreateIntentSchema } from "@/domain/agent/tools/create-intents";
import type { ToolIntentOf } from "@/domain/agent/workspace-port";
import { parse } from "@/domain/core/schema";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongTarget } from "@/domain/proposals/batches/novel-targets";
import { deleting, longCreate, longMetaEdit } from "../../../../../tests/support/storage/staging";
import { generatedNovel } from "../../../../../tests/support/works/novel";
import {
  beat,
  ledgerProjection,
  smallNovel,
  WRITTEN_AT,
  withLedgerFact,
} from "../../../../../tests/support/works/small-novel";
import { withCharacterContinuity } from "./chapter-files";
import { hasSubstantiveMarkdownBody } from "./document-facts";
import { planAgentLongOperation } from "./plan";
import { chapterTarget, characterTarget, continuityTarget, objectTarget } from "./targets";

/**
 * Hands over no prepared writes, so an edit planned here can't bring new text. The intent comes
 * first because most cases keep the default novel.
 */
function plan(
  intent: ToolIntentOf<"create" | "edit" | "delete">,
  novel: LongWorkspaceIndex = smallNovel(),
) {
  return planAgentLongOperation(novel.bookId, novel, intent, [], {
    // Makes IDs predictable: the prefix "batch" gives "batch_1" on each call.
    createId: (prefix) => `${prefix}_1`,
    // A clock that stands still. The planner has to derive a later time by itself, which the
    // metadata test below relies on.
    now: () => WRITTEN_AT,
    ledgerProjections: new Map([1, 2].map((n) => [`commit_${n}`, ledgerProjection(n)])),
  });
}

describe("a delete", () => {
  // Each row pairs a target with the commits that survive its deletion. The survivors are a
  // leading part of the ledger: a commit is never kept behind one that was dropped. Chapter 6
  // costs nothing, chapter 3 costs the second commit, and the beat costs both.
  test.each<[LongTarget, string[]]>([
    [characterTarget("character_3", "core_profile"), ["commit_1", "commit_2"]],
    [objectTarget("worldbuilding_item", "worlditem_1"), ["commit_1", "commit_2"]],
    [objectTarget("beat", "beat_1"), []],
    [objectTarget("event", "event_3"), ["commit_1"]],
    [chapterTarget("chapter_3", "body"), ["commit_1"]],
    [chapterTarget("chapter_6", "body"), ["commit_1", "commit_2"]],
    [objectTarget("story_plot", "storyplot_1"), ["commit_1", "commit_2"]],
  ])("of %j leaves the commits %j", (target, kept) => {
    const { resultIndex, impactPreview } = plan(deleting(target));
    expect(resultIndex.ledger.commits.map(({ id }) => id)).toEqual(kept);
    // Works because `kept` is a prefix: with ["commit_1"] kept, slice(1) leaves ["commit_2"]; with
    // nothing kept, both remain.
    const dropped = ["commit_1", "commit_2"].slice(kept.length);
    // Skips the first warning and compares the rest exactly, so a delete that drops no commit must
    // add no further warning. The planner appends its text about dropped commits behind the
    // batch's own warnings.
    expect(impactPreview.warnings.slice(1)).toEqual(
      dropped.length > 0 ? [`连续性提交 ${dropped.join("、")} 将整批失效并删除账本记录。`] : [],
    );
  });

  test("of an arc shows all that goes with it, and the chapters that lose their commit", () => {
    const { affectedTargets } = plan(deleting(objectTarget("arc", "arc_2"))).impactPreview;
    // Targets that name a document are reduced to the body, so a chapter shows up once here and
    // not once for each of its files.
    const shown = affectedTargets
      .filter(({ target }) => !("document" in target) || target.document === "body")
      .map(({ target, effect }) => `${effect} ${target.id}`);
    // The sequence is part of the expectation: the arc, its events, its chapters, the placements,
    // and last the chapters that stay but lose their commit.
    expect(shown).toEqual([
      ...["arc_2", "event_4", "event_5", "chapter_4", "chapter_5"].map((id) => `delete ${id}`),
      ...["delete placement_4", "delete placement_5"],
      ...["invalidate chapter_2", "invalidate chapter_3"],
    ]);
  });

  test("of a character drops only the commits from the first that records it", () => {
    const small = smallNovel();
    // Gives character_2 a continuity record in chapter_4 and leaves the other chapters as they
    // were. That record is what ties the character to the second commit.
    const chapters = small.chapters.map((chapter) =>
      chapter.chapterCardId === "chapter_4"
        ? withCharacterContinuity(chapter, "character_2", WRITTEN_AT)
        : chapter,
    );
    const character = deleting(characterTarget("character_2", "core_profile"));
    const { resultIndex } = plan(character, { ...small, chapters });
    expect(resultIndex.ledger.commits.map(({ id }) => id)).toEqual(["commit_1"]);
    // Deleting the character takes the record along, but deleting that continuity file directly is
    // refused.
    const state = deleting(continuityTarget("character_2", "current_state", "chapter_4"));
    expect(() => plan(state, { ...small, chapters })).toThrow("不能删除其中的连续性文件");
  });

  // The same delete keeps both commits in the table above, where the ledger has no fact that
  // involves character_3. Here even commit_1 goes.
  test("of a character of whom an older ledger knows something drops that ledger", () => {
    const target = deleting(characterTarget("character_3", "core_profile"));
    // The fact itself is about an event. Character_3 comes in only through the knowledge entry
    // below, as the one who knows the fact.
    const known = withLedgerFact(smallNovel(), { domain: "plot", subjectId: "event_7" });
    const knowledge = [
      {
        factId: "fact_1",
        audienceType: "character",
        audienceId: "character_3",
        level: "knows",
        sourceCommitId: "commit_1",
        sourceChapterCardId: "chapter_1",
        evidence: "原文",
      } as const,
    ];
    const projection = { ...known.ledger.projection, knowledge };
    // Two ways to be involved: as the subject of a fact, and as the audience of someone else's
    // fact. Either must be enough to drop the ledger.
    for (const novel of [
      withLedgerFact(smallNovel(), { domain: "character", subjectId: "character_3" }),
      { ...known, ledger: { ...known.ledger, projection } },
    ]) {
      expect(plan(target, novel).resultIndex.ledger.commits).toEqual([]);
    }
  });

  test("can drop a long ledger", () => {
    // All 300 chapters are recorded and the first one is deleted, so the whole ledger falls.
    const novel = generatedNovel({ chapters: 300, volumes: 3, recorded: 300 });
    const target = chapterTarget(novel.plot.chapterCards[0]?.id ?? "", "body");
    const { resultIndex, impactPreview } = plan(deleting(target), novel);
    expect(resultIndex.ledger.commits).toEqual([]);
    // The ellipsis before the closing words shows that the list of IDs was cut short. The sentence
    // must still end properly, hence the match at the end of the text.
    expect(impactPreview.warnings.at(-1)).toMatch(/… 将整批失效并删除账本记录。$/);
  });

  // In the second row the ledger names an event and not the arc being deleted, so the check has to
  // cover what goes with the target too. Facts about plot objects block the delete, whereas facts
  // about a character drop commits.
  test.each([
    [chapterTarget("chapter_5", "body"), "chapter_5", "“第5章”"],
    [objectTarget("arc", "arc_3"), "event_7", "“事件7”"],
  ])("of %j is refused when the ledger names %s", (target, subjectId, name) => {
    const novel = withLedgerFact(smallNovel(), { domain: "plot", subjectId });
    expect(() => plan(deleting(target), novel)).toThrow(`连续性账本仍引用${name}`);
  });

  test("that no proposal can hold is refused in words", () => {
    // Nothing is recorded, so the refusal comes from the size of the delete and not from the
    // ledger: one volume takes its 1700 chapters with it.
    const novel = generatedNovel({ chapters: 1700, volumes: 1, recorded: 0 });
    const volume = objectTarget("volume", novel.plot.volumes[0]?.id ?? "");
    expect(() => plan(deleting(volume), novel)).toThrow("请拆分为多次较小的修改");
  });
});

describe("a create", () => {
  // Each message is a fragment, since toThrow with a string looks for a substring. The item with
  // the text "## 题" still lacks a title, because a second-level heading doesn't supply one. The
  // last two rows expect words from the message that plan.ts uses for contradictions with the
  // ledger.
  test.each([
    [longCreate("story_event", "chapter_x", { title: "题" }), "ID 与类型不匹配"],
    [longCreate("arc", "arc_x", {}), "meta.volume_id"],
    [
      longCreate("chapter_card", "chapter_x", {
        title: "题",
        volume_id: "volume_1",
        arc_id: "arc_1",
        aliases: [],
      }),
      "chapter_card 的 meta 不接受 arc_id，只接受：title、volume_id、primary_arc_id。",
    ],
    [longCreate("worldbuilding_item", "worlditem_x", { category_id: "world_1" }), "列表型分类"],
    [
      longCreate("worldbuilding_item", "worlditem_x", { category_id: "world_2" }, "## 题"),
      "meta.title",
    ],
    [
      longCreate("continuity_world_reveals", "chapter_x", { chapter_card_id: "chapter_1" }),
      "已写入连续性账本",
    ],
    [longCreate("story_event", "event_x", { title: "题", arc_ids: ["arc_9"] }), "arcIds"],
    [
      longCreate("narrative_placement", "placement_x", {
        event_id: "event_1",
        chapter_card_id: "chapter_1",
        mode: "dream",
        disclosure: "hint",
      }),
      "请改用尚未归档的章节",
    ],
    [
      longCreate("foreshadowing_beat", "beat_x", {
        foreshadowing_id: "foreshadow_1",
        type: "reinforce",
        chapter_card_id: "chapter_1",
      }),
      "请改用尚未归档的章节",
    ],
  ])("is refused: %#", (intent, message) => {
    expect(() => plan(intent)).toThrow(message);
  });

  // Six of eight chapters are recorded, and the new one lands at the end of the first volume.
  // Being unrecorded, it interrupts the run, which now ends at the chapter before it. The commits
  // themselves stay.
  test("of a chapter in a volume that the ledger has passed ends the recorded run there", () => {
    const novel = generatedNovel({ chapters: 8, volumes: 2, recorded: 6 });
    const [volume] = novel.plot.volumes;
    const intent = longCreate("chapter_card", "chapter_x", {
      volume_id: volume?.id ?? "",
      title: "番外",
    });
    const { resultIndex } = plan(intent, novel);
    // Read from the novel before the change, so this is the old last chapter of the volume and not
    // chapter_x.
    const last = novel.plot.chapterCards.filter(({ volumeId }) => volumeId === volume?.id).at(-1);
    expect(resultIndex.ledger.committedThroughChapterId).toBe(last?.id);
    expect(resultIndex.ledger.commits).toEqual(novel.ledger.commits);
  });

  test("of an item takes its title from the text's heading", () => {
    // Puts a byte order mark, a blank line, a leading space and closing hashes around the heading;
    // the title must come out without them.
    const content = "\uFEFF\r\n # 西域 ##\r\n正文";
    const intent = longCreate(
      "worldbuilding_item",
      "worlditem_x",
      { category_id: "world_2" },
      content,
    );
    // Index 2 means that the new item is appended as the third of its category.
    expect(plan(intent).resultIndex.worldbuilding[1]).toHaveProperty("items.2.title", "西域");
  });

  // The columns are entity, new ID, parent, relations and number of files written. A chapter
  // starts five files, an item or a plot one, and the other kinds none because they live in the
  // index.
  test.each([
    ["worldbuilding_item", "worlditem_x", "world_2", { categoryId: "world_2" }, 1],
    ["volume", "volume_x", null, {}, 0],
    ["arc", "arc_x", "volume_1", { volumeId: "volume_1" }, 0],
    ["story_plot", "storyplot_x", "arc_1", { arcId: "arc_1" }, 1],
    ["chapter", "chapter_x", "volume_2", { volumeId: "volume_2", primaryArcId: "arc_3" }, 5],
    ["event", "event_x", "storyplot_1", { storyPlotId: "storyplot_1" }, 0],
    [
      "connection",
      "connection_x",
      null,
      { fromEventId: "event_1", toEventId: "event_2", connectionKind: "causes" },
      0,
    ],
    [
      "placement",
      "placement_x",
      null,
      { eventId: "event_1", chapterId: "chapter_6", purpose: "回忆", placementStatus: "planned" },
      0,
    ],
    ["foreshadow", "foreshadow_x", null, { foreshadowStatus: "planned" }, 0],
    [
      "beat",
      "beat_x",
      "foreshadow_1",
      {
        foreshadowId: "foreshadow_1",
        eventId: null,
        chapterId: "chapter_7",
        beatKind: "aftermath",
      },
      0,
    ],
  ])(
    "of the entity %s gives a valid index",
    (entity, provisionalId, parentId, relations, files) => {
      const fields = { tool: "create", workspaceType: "long", title: "题", summary: "新建" };
      const intent = { ...fields, entity, provisionalId, parentId, ...relations };
      // Parsing with the tool's own schema keeps the rows to what an agent can send. The planner
      // validates the resulting index and throws if it is invalid, so getting a batch back is
      // already part of the test.
      const { operations, documentWrites } = plan(parse(agentCreateIntentSchema, intent));
      expect(operations).toMatchObject([{ target: { kind: entity, id: provisionalId }, parentId }]);
      // Every new file holds just the title as a heading, which the last table of these tests
      // counts as not yet written.
      expect(documentWrites.map(({ finalContent }) => finalContent)).toEqual(
        Array(files).fill("# 题\n\n"),
      );
    },
  );

  test("of the entity character starts its two documents, and needs its type", () => {
    const novel = smallNovel();
    // Numbered right behind the existing types, so that the added type keeps their order unbroken.
    const type = { id: "chartype_x", title: "过客", order: novel.characterTypes.length + 1 };
    const intent = parse(agentCreateIntentSchema, {
      ...{ tool: "create", workspaceType: "long", title: "阿青", summary: "新建" },
      ...{ entity: "character", provisionalId: "character_x", afterId: null },
      ...{ parentId: type.id, characterTypeId: type.id },
    });
    const withType = { ...novel, characterTypes: [...novel.characterTypes, type] };
    const { resultIndex, documentWrites } = plan(intent, withType);
    expect(resultIndex.characters.at(-1)).toMatchObject({ name: "阿青", group: type.id });
    expect(documentWrites.map(({ target }) => target)).toMatchObject([
      { id: "character_x", document: "core_profile" },
      { id: "character_x", document: "relationships" },
    ]);
    // The same intent against the default novel, which doesn't have the type chartype_x.
    expect(() => plan(intent)).toThrow("人物需要有效的人物类型");
  });
});

// The thread's status is derived from its beats, so correcting a beat has to update it.
test("the corrected type of a recorded beat changes how far its thread has come", () => {
  const edit = longMetaEdit(objectTarget("beat", "beat_1"), { type: "payoff" });
  expect(plan(edit).resultIndex.plot.foreshadowing[0]?.status).toBe("resolved");
});

test("a beat follows its placement to another event, as far as its plans allow", () => {
  const small = smallNovel([]);
  const [thread] = small.plot.foreshadowing;
  const anchors = {
    placementId: "placement_5",
    eventId: "event_5",
    volumeId: "volume_1",
    arcId: "arc_2",
  };
  // Only the first beat names both the placement and its event, so it alone follows. The second
  // knows just the event and the third just the placement; both must stay as they are.
  const beats = [
    beat(1, anchors),
    beat(2, { eventId: "event_5" }),
    beat(3, { placementId: "placement_5" }),
  ];
  const plot = { ...small.plot, foreshadowing: thread ? [{ ...thread, beats }] : [] };
  const beatsAfter = (...edit: Parameters<typeof longMetaEdit>) =>
    plan(longMetaEdit(...edit), { ...small, plot }).resultIndex.plot.foreshadowing[0]?.beats;
  const moved = (eventId: string) =>
    beatsAfter(objectTarget("placement", "placement_5"), { event_id: eventId });
  const others = beats.slice(1);
  // Event_4 belongs to the same arc, so volume_1 and arc_2 still fit. Event_1 fits the volume but
  // not the arc, which becomes null. Event_7 fits neither, so both become null.
  expect(moved("event_4")).toEqual([{ ...beats[0], eventId: "event_4" }, ...others]);
  expect(moved("event_1")).toEqual([{ ...beats[0], eventId: "event_1", arcId: null }, ...others]);
  const elsewhere = { eventId: "event_7", volumeId: null, arcId: null };
  expect(moved("event_7")).toEqual([{ ...beats[0], ...elsewhere }, ...others]);
  // The event itself can leave the plot point as well.
  const retold = beatsAfter(objectTarget("event", "event_5"), { arc_ids: ["arc_1"] });
  // The arc is cleared and not replaced by arc_1: a plan that no longer fits is dropped, and no
  // new one is made up.
  expect(retold).toEqual([{ ...beats[0], arcId: null }, ...others]);
});

describe("a metadata change", () => {
  const changing = (target: LongTarget, values: object) =>
    plan({ tool: "edit", target, summary: "改", change: { mode: "metadata", ...values } });

  test("reports what really changed, under a later time than a clock that stands still", () => {
    // The title equals the current one, so only the summary may be reported.
    const { operations, resultIndex } = changing(objectTarget("event", "event_1"), {
      title: "事件1",
      summary: "入城",
    });
    expect(operations).toMatchObject([{ changedFields: ["summary"] }]);
    expect(resultIndex.plot.storyEvents[0]?.summary).toBe("入城");
    // One millisecond past the fixed clock, so the revision still moves forward.
    expect(resultIndex.updatedAt).toBe("2026-01-01T00:00:00.001Z");
  });

  // Covers a value that changes nothing, a field the kind doesn't accept, an unknown target, the
  // status of a recorded placement, and an order number.
  test.each([
    [objectTarget("arc", "arc_1"), { title: "入京" }, "没有产生任何真实变化"],
    [objectTarget("volume", "volume_1"), { title: "新", description: "新" }, "字段：description。"],
    [objectTarget("volume", "volume_9"), { title: "新" }, "元数据目标不存在或不支持修改。"],
    [objectTarget("placement", "placement_1"), { status: "planned" }, "已记账状态"],
    [objectTarget("volume", "volume_1"), { order: 2 }, "order"],
  ])("of %j by %j is refused", (target, values, message) => {
    expect(() => changing(target, values)).toThrow(message);
  });
});

// Headings, rules, empty quotes, comments, wide spaces and front matter don't count as text. Front
// matter must open the file: after a blank line it is text. "#一" lacks the space and seven hashes
// are one too many, so neither is a heading.
test.each([
  ["# 第一章\n\n", false],
  ["***\n> \n<!-- 待写 -->\n\u3000\n", false],
  ["---\ntitle: 一\n---\r\n# 一", false],
  ["\n---\ntitle: 一\n---\n# 一", true],
  ["#一", true],
  ["####### 一", true],
  ["- 雨", true],
])("%j is a written chapter: %s", (text, isWritten) => {
  expect(hasSubstantiveMarkdownBody(text)).toBe(isWritten);
});
