import { byId } from "@/domain/core/lists/by-id";
import type { IssuePath, ReportIssue } from "@/domain/core/schema";
import { longLedgerCommitCheckpointChapterId } from "@/domain/novels/ledger/commits";
import type { LongContinuityFact, LongContinuityOpenLoop } from "@/domain/novels/ledger/continuity";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { beatsById } from "./placed-beats";

/** The projection must come from the ledger's commits and refer to existing objects. */
export function validateIndexProjection(index: LongWorkspaceIndex, addIssue: ReportIssue): void {
  const { commits, projection } = index.ledger;
  const { throughCommitId, latestHandoff, facts, knowledge, openLoops } = projection;
  const place = ["ledger", "projection"];
  const commitById = byId(commits);
  const watermark = commitById.get(throughCommitId ?? "");
  if (throughCommitId !== null && !watermark) {
    addIssue(
      [...place, "throughCommitId"],
      "Continuity projection watermark must reference an indexed ledger commit.",
    );
  }
  if (latestHandoff) {
    const commit = commitById.get(latestHandoff.commitId);
    if (!commit || longLedgerCommitCheckpointChapterId(commit) !== latestHandoff.chapterCardId) {
      addIssue(
        [...place, "latestHandoff", "chapterCardId"],
        "The latest continuity handoff chapter must match its source commit.",
      );
    }
  }

  const validateSource = (
    entry: Pick<LongContinuityFact, "sourceCommitId" | "sourceChapterCardId">,
    at: IssuePath,
  ) => {
    const commit = commitById.get(entry.sourceCommitId);
    if (!commit) {
      addIssue(
        [...at, "sourceCommitId"],
        "Continuity projection entries must reference an indexed source commit.",
      );
      return;
    }
    if (longLedgerCommitCheckpointChapterId(commit) !== entry.sourceChapterCardId) {
      addIssue(
        [...at, "sourceChapterCardId"],
        "Continuity projection entry chapter must match its source commit.",
      );
    }
    if (watermark && commit.sequence > watermark.sequence) {
      addIssue(
        [...at, "sourceCommitId"],
        "Continuity projection entries cannot come from after the projection watermark.",
      );
    }
  };

  const subjects = subjectsByDomain(index);
  facts.forEach((fact, i) => {
    const at = [...place, "facts", i];
    validateSource(fact, at);
    if (!subjects[fact.domain](fact.subjectId)) {
      addIssue(
        [...at, "subjectId"],
        "Continuity facts must reference an existing object in their domain.",
      );
    }
  });
  knowledge.forEach((entry, i) => {
    const at = [...place, "knowledge", i];
    validateSource(entry, at);
    const { audienceType, audienceId } = entry;
    if (audienceType === "character" && audienceId && !subjects.character(audienceId)) {
      addIssue([...at, "audienceId"], "Character knowledge must reference an existing character.");
    }
  });
  openLoops.forEach((loop, i) => {
    const at = [...place, "openLoops", i];
    validateSource(loop, at);
    if (loop.subjectId !== null && !subjects[loop.kind](loop.subjectId)) {
      addIssue(
        [...at, "subjectId"],
        "Continuity open-loop subjects must reference an existing object in their domain.",
      );
    }
  });
}

type SubjectTest = (id: string) => boolean;

/** Whether the novel has an object that a fact or an open loop of each domain may name. */
export function subjectsByDomain({
  bookId,
  worldbuilding,
  characters,
  plot,
}: LongWorkspaceIndex): Record<LongContinuityOpenLoop["kind"], SubjectTest> {
  const { foreshadowing, ...otherLists } = plot;
  const plotLists: readonly (readonly { readonly id: string }[])[] = Object.values(otherLists);
  const isCharacter: SubjectTest = (id) => byId(characters).has(id);
  return {
    character: isCharacter,
    relationship: isCharacter,
    world: (id) => byId(worldbuilding).has(id),
    plot: (id) => id === bookId || plotLists.some((list) => byId(list).has(id)),
    foreshadowing: (id) => byId(foreshadowing).has(id) || beatsById(foreshadowing).has(id),
    knowledge: () => true, // these two domains may have any subject
    continuity: () => true,
  };
}
