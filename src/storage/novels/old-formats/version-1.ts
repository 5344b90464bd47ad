/*
 * Accepts an index of the first format only when its records agree with one another as well as
 * having the right shape. The record schema comes first in the pipe, then the rules compare ids
 * across the lists: characters against types, chapters against cards and characters, and the
 * ledger against cards and chapters. A broken reference is reported through addIssue and checking
 * goes on, so one pass can report several problems. The migration to version 2 parses with this
 * schema before it converts anything.
 */
import * as v from "valibot";
import { areDistinct } from "@/domain/core/lists/distinct";
import { type ReportIssue, rules } from "@/domain/core/schema";
import {
  hasSoundHandoff,
  idsOf,
  nameEachOnce,
  validateDistinctIds,
  validateOutline,
} from "./shared-rules";
import { type FirstIndex, firstIndexSchema } from "./version-1-records";

/**
 * The first index of novels on the phone. Today's index says that it is version 1 as well: only their
 * records tell the two apart.
 */
export const longWorkspaceIndexSchema = v.pipe(
  firstIndexSchema,
  rules((index, addIssue) => validateLongWorkspaceIndex(index, addIssue)),
);

function validateLongWorkspaceIndex(index: FirstIndex, addIssue: ReportIssue): void {
  const { characterTypes, characters, characterFiles, plot, chapters, ledger } = index;
  const typeIds = idsOf(characterTypes);
  characters.forEach(({ group }, i) => {
    if (!typeIds.has(group)) {
      addIssue(["characters", i, "group"], "Character group does not exist.");
    }
  });
  validateOutline(plot, addIssue);

  const cardIds = idsOf(plot.chapterCards);
  const characterIds = idsOf(characters);
  chapters.forEach(({ chapterCardId, characterContinuity }, i) => {
    if (!cardIds.has(chapterCardId)) {
      addIssue(["chapters", i, "chapterCardId"], "Unknown chapter card.");
    }
    characterContinuity.forEach(({ characterId }, j) => {
      if (characterIds.has(characterId)) return;
      addIssue(["chapters", i, "characterContinuity", j, "characterId"], "Unknown character.");
    });
  });
  const charactersWithFiles = characterFiles.map(({ characterId }) => characterId);
  if (!nameEachOnce(charactersWithFiles, characters)) {
    addIssue(["characterFiles"], "Each character requires exactly one file bundle.");
  }
  const chaptersWithFiles = chapters.map(({ chapterCardId }) => chapterCardId);
  if (!nameEachOnce(chaptersWithFiles, plot.chapterCards)) {
    addIssue(["chapters"], "Each chapter card requires exactly one file bundle.");
  }

  validateLedger(index, cardIds, addIssue);
  const commitIds = ledger.commits.map(({ id }) => id);
  validateDistinctIds(index, commitIds, addIssue);
}

function validateLedger(
  index: FirstIndex,
  cardIds: ReadonlySet<string>,
  addIssue: ReportIssue,
): void {
  const { commits, committedThroughChapterId: through } = index.ledger;
  // The migration to version 2 builds batch ids partly from these numbers, so it relies on their
  // being distinct.
  if (!areDistinct(commits.map(({ sequence }) => sequence))) {
    addIssue(["ledger", "commits"], "Ledger commit sequences must be unique.");
  }
  commits.forEach(({ chapterCardId }, i) => {
    if (!cardIds.has(chapterCardId)) {
      addIssue(["ledger", "commits", i, "chapterCardId"], "Unknown chapter card.");
    }
  });
  const chapterOfCommit = new Map(commits.map(({ id, chapterCardId }) => [id, chapterCardId]));
  // A chapter without a commit passes. If commit_3 covers chapter_4 and commit_2 another chapter,
  // then chapter_4 naming commit_2 is refused. An unknown commit id fails too, because the lookup
  // gives undefined.
  index.chapters.forEach(({ commitId, chapterCardId }, i) => {
    if (commitId !== null && chapterOfCommit.get(commitId) !== chapterCardId) {
      addIssue(["chapters", i, "commitId"], "Chapter commit does not match.");
    }
  });
  // The chapter of any commit will do here. Version 2 is stricter and wants the checkpoint of the
  // commit with the highest sequence.
  if (through !== null && !commits.some(({ chapterCardId }) => chapterCardId === through)) {
    addIssue(["ledger", "committedThroughChapterId"], "Recorded chapter is not committed.");
  }
  if (!hasSoundHandoff(index)) {
    const path = ["ledger", "projection", "latestHandoff"];
    addIssue(path, "Latest handoff is not a chapter file.");
  }
}
