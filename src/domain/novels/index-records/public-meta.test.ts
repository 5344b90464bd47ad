/*
 * Checks `applyLongPublicMeta` against a small sample novel: which index fields an edit reports as
 * changed, which edits are refused and with what message, and how characters are renumbered when
 * one changes its type. Every case calls `smallNovel()` for its index and names its target through
 * the constants below or a target built in the table.
 */
import { expect, test } from "vitest";
import type { LongEditMeta } from "@/domain/agent/tools/long-vocabulary";
import type { LongTarget } from "@/domain/proposals/batches/novel-targets";
import {
  chapterTarget,
  characterTarget,
  continuityTarget,
  objectTarget,
} from "@/domain/proposals/planning/long/targets";
import { smallNovel } from "../../../../tests/support/works/small-novel";
import { applyLongPublicMeta } from "./public-meta";

/**
 * The sample lists this volume's chapters as chapter_6, chapter_7: giving that order counts as no
 * change, while the reverse is reported.
 */
const VOLUME = objectTarget("volume", "volume_2");
const CHAPTER = chapterTarget("chapter_5", "card");
const CHARACTER = characterTarget("character_2", "core_profile");

test.each<[LongTarget, LongEditMeta, string[]]>([
  [CHARACTER, { aliases: ["阿远"], name: "陆远" }, ["aliases"]],
  [CHAPTER, { title: "第5章", primary_arc_id: null }, ["primaryArcId"]],
  [VOLUME, { chapter_order: ["chapter_6", "chapter_7"], title: "新" }, ["title"]],
  [VOLUME, { chapter_order: ["chapter_7", "chapter_6"], title: "新" }, ["title", "chapterOrder"]],
  [objectTarget("event", "event_1"), { time_label: "" }, ["timeLabel"]],
])("%j with %j changes %j", (target, meta, fields) => {
  // `toEqual` compares the order of the names too: "title" must stand before "chapterOrder", which
  // is appended last.
  expect(applyLongPublicMeta(smallNovel(), target, meta).changedFields).toEqual(fields);
});

test.each<[LongTarget, LongEditMeta, string]>([
  [CHARACTER, { name: "陆远", aliases: [] }, "无需修改：人物信息"],
  [CHAPTER, { title: "第5章", primary_arc_id: "arc_2" }, "无需修改：章卡标题"],
  [VOLUME, { chapter_order: ["chapter_6", "chapter_7"] }, "无需修改：本卷章节顺序"],
  [CHARACTER, { type_id: "chartype_gone" }, "目标人物类型不存在。"],
  [CHAPTER, { name: "新" }, "chapter 的 meta 只接受：title、primary_arc_id。"],
  [{ workspaceType: "long", kind: "book_line", id: "book_line" }, { title: "新" }, "只接受：无。"],
  [continuityTarget("character_1", "history", "chapter_1"), { name: "新" }, "不支持修改 meta"],
])("%j with %j is refused", (target, meta, message) => {
  // `toThrow` with a string looks for it anywhere in the message, so the tables may quote a part.
  expect(() => applyLongPublicMeta(smallNovel(), target, meta)).toThrow(message);
});

test("a character that changes its type comes last there, and leaves no gap", () => {
  // The moved character is numbered after the one already in its new type, and the type it left
  // counts from 1 again.
  const { index } = applyLongPublicMeta(smallNovel(), CHARACTER, { type_id: "protagonist" });
  expect(index.characters.map(({ group, order }) => `${group} ${order}`)).toEqual([
    "protagonist 1",
    "protagonist 2",
    "passerby 1",
  ]);
});
