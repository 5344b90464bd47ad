import { validateUniqueValues } from "@/domain/core/distinct";
import type { IssuePath, ReportIssue } from "@/domain/core/schema";
import type { LongForeshadowingBeat } from "@/domain/novels/foreshadowing";
import {
  indexLedgerCommitMemberships,
  type LongLedgerCommit,
  longLedgerCommitChapterIds,
} from "@/domain/novels/ledger-commits";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongChapterCard } from "@/domain/novels/plot";
import { validateIds } from "./list-rules";
import type { PlotTables } from "./plot-rules";

/** Every chapter card has its files, once. */
export function validateChapterFileIndex(
  { chapters, plot }: LongWorkspaceIndex,
  { chapterCards }: PlotTables,
  characterIds: ReadonlySet<string>,
  addIssue: ReportIssue,
): void {
  const cardIds = chapters.map(({ chapterCardId }) => chapterCardId);
  const pathOf = (i: number) => ["chapters", i, "chapterCardId"];
  validateUniqueValues(cardIds, pathOf, "chapter file index", addIssue);
  chapters.forEach(({ chapterCardId, characterContinuity }, i) => {
    if (!chapterCards.has(chapterCardId)) {
      addIssue(pathOf(i), "Chapter file index must reference an existing chapter card.");
    }
    characterContinuity.forEach(({ characterId }, j) => {
      if (!characterIds.has(characterId)) {
        addIssue(
          ["chapters", i, "characterContinuity", j, "characterId"],
          "Chapter character continuity must reference an existing character.",
        );
      }
    });
  });
  const withFiles = new Set(cardIds);
  for (const { id } of plot.chapterCards) {
    if (!withFiles.has(id)) {
      addIssue(["chapters"], `Missing three-file index for chapter ${id}.`);
    }
  }
}

/** What the commits settled, and what chapters, placements and beats say of it, is one story. */
export function validateLedger(
  index: LongWorkspaceIndex,
  tables: PlotTables,
  addIssue: ReportIssue,
): void {
  const { commits } = index.ledger;
  validateIds(commits, ["ledger", "commits"], "ledger commit id", addIssue);
  commits.forEach(({ sequence }, i) => {
    const before = commits[i - 1];
    if (before && sequence <= before.sequence) {
      addIssue(
        ["ledger", "commits", i, "sequence"],
        "Ledger record sequence must be strictly increasing and stored in order.",
      );
    }
  });
  const commitOfChapter = indexLedgerCommitMemberships(
    commits,
    tables.chapterCards.keys(),
    addIssue,
  );
  validateRecordedChapters(index, tables, commitOfChapter, addIssue);

  const beats = placedBeats(index, tables);
  validateDecisions(commits, tables, beats, addIssue);
  validateBindings(index, commitOfChapter, beats, addIssue);
}

type CommitOfChapter = ReadonlyMap<string, LongLedgerCommit>;

function validateRecordedChapters(
  { plot, chapters, ledger }: LongWorkspaceIndex,
  tables: PlotTables,
  commitOfChapter: CommitOfChapter,
  addIssue: ReportIssue,
): void {
  const placeOfFiles = new Map<string, number>();
  chapters.forEach(({ chapterCardId }, i) => {
    if (!placeOfFiles.has(chapterCardId)) placeOfFiles.set(chapterCardId, i);
  });

  let recordedThrough: string | null = null;
  let unbroken = true;
  for (const { id } of inReadingOrder(plot.chapterCards, tables)) {
    const commit = commitOfChapter.get(id);
    unbroken &&= commit !== undefined;
    if (unbroken) recordedThrough = id;

    const i = placeOfFiles.get(id);
    const files = i === undefined ? undefined : chapters[i];
    if (i !== undefined && files && files.commitId !== (commit?.id ?? null)) {
      addIssue(["chapters", i, "commitId"], "Chapter record id must match its ledger record.");
    }
  }
  if (ledger.committedThroughChapterId !== recordedThrough) {
    addIssue(
      ["ledger", "committedThroughChapterId"],
      "Committed-through chapter must match the highest contiguous recorded chapter.",
    );
  }
}

/** A card whose volume is missing comes last, so that the others keep their places. */
function inReadingOrder(
  cards: readonly LongChapterCard[],
  { volumes }: PlotTables,
): readonly LongChapterCard[] {
  const orderOf = (card: LongChapterCard) => volumes.get(card.volumeId)?.order ?? Number.MAX_VALUE;
  return cards.toSorted((a, b) => orderOf(a) - orderOf(b) || a.narrativeOrder - b.narrativeOrder);
}

interface PlacedBeat {
  readonly beat: LongForeshadowingBeat;
  readonly chapterId: string | undefined;
  readonly place: IssuePath;
}

/** The beats of all threads by their ids; the first one, should two share an id. */
function placedBeats(
  { plot }: LongWorkspaceIndex,
  { placements }: PlotTables,
): ReadonlyMap<string, PlacedBeat> {
  const beats = new Map<string, PlacedBeat>();
  plot.foreshadowing.forEach((thread, t) => {
    thread.beats.forEach((beat, b) => {
      if (beats.has(beat.id)) return;
      const chapterId = beat.chapterCardId ?? placements.get(beat.placementId ?? "")?.chapterCardId;
      const place = ["plot", "foreshadowing", t, "beats", b];
      beats.set(beat.id, { beat, chapterId, place });
    });
  });
  return beats;
}

/** Each commit decides placements and beats of its own chapters. */
function validateDecisions(
  commits: readonly LongLedgerCommit[],
  { placements }: PlotTables,
  beats: ReadonlyMap<string, PlacedBeat>,
  addIssue: ReportIssue,
): void {
  commits.forEach((commit, i) => {
    const chapterIds = new Set(longLedgerCommitChapterIds(commit));
    commit.placementIds.forEach((id, j) => {
      const report = (message: string) =>
        addIssue(["ledger", "commits", i, "placementIds", j], message);
      const placement = placements.get(id);
      if (!placement) {
        report("Ledger placement decision must reference an existing placement.");
        return;
      }
      if (!chapterIds.has(placement.chapterCardId)) {
        report("Ledger placement decision must belong to the committed chapter.");
      }
      if (placement.commitId !== commit.id) {
        report("Ledger placement decision must carry the same commit id.");
      }
    });
    commit.foreshadowingBeatIds.forEach((id, j) => {
      const report = (message: string) =>
        addIssue(["ledger", "commits", i, "foreshadowingBeatIds", j], message);
      const placed = beats.get(id);
      if (!placed) {
        report("Ledger beat decision must reference an existing beat.");
        return;
      }
      if (placed.chapterId === undefined || !chapterIds.has(placed.chapterId)) {
        report("Ledger beat decision must resolve to and belong to the committed chapter.");
      }
      if (placed.beat.commitId !== commit.id) {
        report("Ledger beat decision must carry the same commit id.");
      }
    });
  });
}

const PLACEMENT_MESSAGES = {
  undecided: "Every placement in a committed chapter must be decided by that chapter commit.",
  early: "A placement in an uncommitted chapter cannot reference a ledger commit.",
  unknown: "Placement commit id must reference an indexed ledger commit.",
  unlisted: "Committed placement must be indexed by its ledger commit.",
};

const BEAT_MESSAGES: typeof PLACEMENT_MESSAGES = {
  undecided:
    "Every foreshadowing beat in a committed chapter must be decided by that chapter commit.",
  early: "A foreshadowing beat without a committed chapter cannot reference a ledger commit.",
  unknown: "Foreshadowing beat commit id must reference an indexed ledger commit.",
  unlisted: "Committed foreshadowing beat must be indexed by its ledger commit.",
};

/** Everything in a recorded chapter carries its commit, and nothing elsewhere carries one. */
function validateBindings(
  { plot, ledger }: LongWorkspaceIndex,
  commitOfChapter: CommitOfChapter,
  beats: ReadonlyMap<string, PlacedBeat>,
  addIssue: ReportIssue,
): void {
  const commits = new Map(ledger.commits.map((commit) => [commit.id, commit]));
  const commitsDeciding = new Map<string, string[]>();
  for (const { id, placementIds, foreshadowingBeatIds } of commits.values()) {
    for (const decided of [...placementIds, ...foreshadowingBeatIds]) {
      const deciding = commitsDeciding.get(decided);
      if (deciding) deciding.push(id);
      else commitsDeciding.set(decided, [id]);
    }
  }
  const validateBinding = (
    { id, commitId }: { readonly id: string; readonly commitId: string | null },
    chapterId: string | undefined,
    place: IssuePath,
    messages: typeof PLACEMENT_MESSAGES,
  ) => {
    const covering = commitOfChapter.get(chapterId ?? "");
    const path = [...place, "commitId"];
    if (covering && commitId !== covering.id) addIssue(path, messages.undecided);
    if (commitId === null) return;
    if (!covering) addIssue(path, messages.early);
    if (!commits.has(commitId)) addIssue(path, messages.unknown);
    else if (!commitsDeciding.get(id)?.includes(commitId)) addIssue(path, messages.unlisted);
  };
  plot.narrativePlacements.forEach((placement, i) => {
    const place = ["plot", "narrativePlacements", i];
    validateBinding(placement, placement.chapterCardId, place, PLACEMENT_MESSAGES);
  });
  for (const { beat, chapterId, place } of beats.values()) {
    validateBinding(beat, chapterId, place, BEAT_MESSAGES);
  }
}
