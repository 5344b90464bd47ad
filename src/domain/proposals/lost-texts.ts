/*
 * Builds at most two sentences, one for chapters and one for story plots, about written text that
 * a proposal removes beyond its own targets. Chapters are found by comparing the index before the
 * batch with the one after it, story plots by the revisions recorded for removed texts. An empty
 * list means there is nothing to name.
 */
import { revisionForContent, sameAgentRevision } from "@/domain/agent/revisions";
import { byId } from "@/domain/core/lists/by-id";
import { firstTitles } from "@/domain/novels/changes/chapter-order";
import { placesOfChapterFiles } from "@/domain/novels/chapters";
import { orderedLongChapters } from "@/domain/novels/reading-order";
import { headingText } from "@/domain/templates/project-template";
import { removedTextLane } from "./applying/removed-texts";
import { longProposalIndexViews } from "./batches/durable-batch";
import { operationTargets } from "./changes";
import type { AgentProposal } from "./proposal";

/** Names what the author has written and would lose along with the target of a delete. */
export function lostTextNotes(proposal: AgentProposal): readonly string[] {
  const { longOperationBatch: batch, operations, baseRevisions } = proposal;
  if (!batch) return [];
  const { base, result } = longProposalIndexViews(batch);
  // Only the first target of an operation counts as its own; objects that go along with it stay
  // open to the notes.
  const ownTargets = new Set(operations.map((operation) => operationTargets(operation)[0]?.id));
  const places = placesOfChapterFiles(base.chapters);
  const removedTexts = new Map(baseRevisions.map((entry) => [entry.targetLane, entry.revision]));

  // A chapter without a file place falls back to index -1, which reads undefined and therefore
  // never counts as written.
  const chapters = orderedLongChapters(base).filter(
    ({ id }) =>
      !byId(result.plot.chapterCards).has(id) &&
      !ownTargets.has(id) &&
      base.chapters[places.get(id) ?? -1]?.bodyStatus === "written",
  );
  const storyPlots = base.plot.storyPlots.filter(({ id, title, file }) => {
    const text = removedTexts.get(removedTextLane(file));
    // A plot holding just its heading has nothing to lose, so its revision is compared with that
    // of such a text.
    const blank = revisionForContent(headingText(title)); // as a new novel has it
    return !ownTargets.has(id) && text !== undefined && !sameAgentRevision(text, blank);
  });
  return [
    ...(chapters.length > 0
      ? [`其中 ${chapters.length} 章的正文会一并删除：${firstTitles(chapters)}。`]
      : []),
    ...(storyPlots.length > 0
      ? [`其中 ${storyPlots.length} 篇剧情正文会一并删除：${firstTitles(storyPlots)}。`]
      : []),
  ];
}
