/*
 * Plans creates whose relations arrive in the request's meta and whose text arrives as content.
 * Each function reads its meta, lets the helpers in additions extend the index, and pairs the
 * result with a write for each new document. The given content goes to one document, and any
 * companions start empty. The two continuity kinds add files to an existing chapter instead of a
 * new object, so they first pass through uncommittedChapter.
 */
import type { LongChapterFiles } from "@/domain/novels/chapters";
import { longStoryPlotFilePath } from "@/domain/novels/files/long-layout";
import { findLongObject } from "@/domain/novels/index-records/objects";
import { HOW_TO_RECORD_AGAIN } from "@/domain/novels/ledger/commits";
import { newDocumentWrite } from "@/domain/proposals/changes";
import type { LongChange } from "@/domain/proposals/planning/long/change";
import {
  findChapterFiles,
  hasCharacterContinuity,
  withChapterFiles,
  withCharacterContinuity,
  withWorldReveals,
} from "@/domain/proposals/planning/long/chapter-files";
import {
  chapterTarget,
  characterTarget,
  continuityTarget,
  objectTarget,
} from "@/domain/proposals/planning/long/targets";
import {
  addChapter,
  addCharacter,
  addStoryPlot,
  addWorldbuildingItem,
  creation,
  findListCategory,
} from "./additions";
import { resolveItemTitle } from "./item-title";
import { type CreateRequest, missingMeta, required } from "./request";

// The kinds of the create tool whose text lies in files.

export function createWorldbuildingItem(request: CreateRequest): LongChange {
  const { index, id, title, meta, content, time } = request;
  const category = findListCategory(index, required(meta, "category_id"));
  if (!category) throw new Error("世界观条目只能建在已有的列表型分类下。");
  // The index stores the title resolved from meta and content, while the document write below
  // carries the title of the request.
  const item = { id, title: resolveItemTitle(meta, content) };
  const target = objectTarget("worldbuilding_item", id);
  return creation(addWorldbuildingItem(index, category, item, time), target, category.id, [
    newDocumentWrite(target, title, content),
  ]);
}

export function createCharacter(request: CreateRequest): LongChange {
  const { index, id, title, meta, content, time } = request;
  const name = required(meta, "name");
  const group = required(meta, "type_id");
  // Checked at once to give a clear message. A missing group would otherwise surface only when the
  // resulting index is validated.
  if (!index.characterTypes.some((type) => type.id === group)) throw new Error("人物类型不存在。");
  const character = { id, name, group, aliases: meta.aliases ?? [] };
  const target = characterTarget(id, "core_profile");
  // The profile takes the content and is the operation's target. The relationships file is written
  // empty so that both documents exist from the start.
  return creation(addCharacter(index, character, time), target, group, [
    newDocumentWrite(target, title, content),
    newDocumentWrite(characterTarget(id, "relationships"), title, ""),
  ]);
}

export function createStoryPlot(request: CreateRequest): LongChange {
  const { index, id, title, meta, content, time } = request;
  // The arc is not looked up here; the validation of the resulting index has to catch an unknown
  // one.
  const storyPlot = { id, arcId: required(meta, "arc_id"), title: required(meta, "title") };
  const added = addStoryPlot(index, storyPlot, longStoryPlotFilePath(id), time);
  const target = objectTarget("story_plot", id);
  return creation(added, target, storyPlot.arcId, [newDocumentWrite(target, title, content)]);
}

/**
 * The card is left out because it receives the content; listing it here would produce a second,
 * empty write for the same document.
 */
const EMPTY_AT_FIRST = ["body", "character_state", "handoff", "foreshadowing_changes"] as const;

export function createChapter(request: CreateRequest): LongChange {
  const { index, id, title, meta, content, time } = request;
  // The primary arc is optional and becomes null when absent. Neither it nor the volume is looked
  // up at this point.
  const card = {
    id,
    volumeId: required(meta, "volume_id"),
    title: required(meta, "title"),
    primaryArcId: meta.primary_arc_id ?? null,
  };
  const target = chapterTarget(id, "card");
  return creation(addChapter(index, card, time), target, card.volumeId, [
    newDocumentWrite(target, title, content),
    ...EMPTY_AT_FIRST.map((document) => newDocumentWrite(chapterTarget(id, document), title, "")),
  ]);
}

export function createWorldReveals(request: CreateRequest): LongChange {
  const { index, content, time } = request;
  const chapter = uncommittedChapter(request);
  // Must precede withWorldReveals, which returns the chapter unchanged when the file exists. The
  // create would then add no file and still write over the present text.
  if (chapter.worldReveals) throw new Error("本章已有世界观揭露文件，请用 edit 写入或修改。");
  const added = withChapterFiles(index, withWorldReveals(chapter, time));
  const target = chapterTarget(chapter.chapterCardId, "world_reveals");
  return creation(added, target, chapter.chapterCardId, [
    newDocumentWrite(target, "世界观揭露", content),
  ]);
}

export function createCharacterContinuity(request: CreateRequest): LongChange {
  const { index, meta, content, time } = request;
  const chapter = uncommittedChapter(request);
  const characterId = required(meta, "character_id");
  const named = required(meta, "document");
  if (!findLongObject(index, "character", characterId)) throw new Error("人物不存在。");
  // The same guard as for world reveals: withCharacterContinuity would pass silently over an
  // existing entry, and the writes below would replace both texts.
  if (hasCharacterContinuity(chapter, characterId)) {
    throw new Error("本章已有该人物的连续性文件，请用 edit 写入或修改。");
  }
  const chapterId = chapter.chapterCardId;
  // Both documents are written because the chapter gains them as a pair. If meta names history,
  // current_state starts empty and history takes the content; the operation's target is the named
  // one.
  const writes = (["current_state", "history"] as const).map((document) =>
    newDocumentWrite(
      continuityTarget(characterId, document, chapterId),
      "人物连续性",
      document === named ? content : "",
    ),
  );
  const added = withChapterFiles(index, withCharacterContinuity(chapter, characterId, time));
  return creation(added, continuityTarget(characterId, named, chapterId), chapterId, writes);
}

/**
 * Finds the chapter that a continuity file is meant for and refuses one that is already in the
 * ledger. The chapter in meta wins over the active one. An empty id in meta does not fall back to
 * the active chapter but is reported as missing.
 */
function uncommittedChapter({ index, meta, activeChapterId }: CreateRequest): LongChapterFiles {
  const chapterId = meta.chapter_card_id ?? activeChapterId;
  if (!chapterId) throw missingMeta("chapter_card_id");
  const chapter = findChapterFiles(index, chapterId);
  if (!chapter) throw new Error("章节不存在，不能创建连续性文件。");
  // A recorded chapter has a commit that stands for its continuity files as they were, so the
  // message also tells how to record it again.
  if (chapter.commitId !== null) {
    throw new Error(`本章已写入连续性账本，不能创建连续性文件。${HOW_TO_RECORD_AGAIN}`);
  }
  return chapter;
}
