/*
 * Drives a generated novel through seeded chains of random edits and checks rules that must hold
 * after any of them. `chainOf` records each successful edit with the index before it and the plan
 * that came out, and the next edit starts from that plan's index. All tests read the same recorded
 * steps. The helpers at the end replay fragments by their own simple method, which gives the
 * fragments a check that doesn't depend on the merge used for proposals.
 */
import { describe, expect, it } from "vitest";
import { QuillmereError } from "@/domain/core/app-error";
import { longRecordedChapterIds } from "@/domain/novels/changes/chapter-order";
import type { LongStructurePlan } from "@/domain/novels/changes/structure-plan";
import { collectLongWorkspaceFileReferences } from "@/domain/novels/files/references";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { orderedLongChapters } from "@/domain/novels/reading-order";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";
import { LongContinuityRuleError } from "@/domain/proposals/batches/continuity-commit";
import { longIndexFragments } from "@/domain/proposals/batches/index-fragments";
import { applyProposalSnapshotChanges } from "@/domain/proposals/planning/merge/snapshot-changes";
import { generatedNovel } from "../../../tests/support/works/novel";
import { AGENT_EDITS, AUTHOR_EDITS, seededChoices } from "../../../tests/support/works/novel-edits";

/**
 * Only the names are used, to know which edits the chains have to reach.
 */
const EDITS = { ...AUTHOR_EDITS, ...AGENT_EDITS };

interface Step {
  readonly name: string;
  readonly base: LongWorkspaceIndex;
  readonly plan: LongStructurePlan;
}

describe("any chain of edits by author and agents", () => {
  // Runs while the tests are being collected, so an unexpected error in a chain fails the whole
  // suite and not a single test.
  const steps = [1, 2, 3, 4].flatMap(chainOf);

  it("comes by every kind of edit", () => {
    // Refused edits are not recorded, so this fails for an edit that never succeeded in any chain.
    // Without it, the tests below could pass without having seen that edit.
    expect(new Set(steps.map(({ name }) => name))).toEqual(new Set(Object.keys(EDITS)));
  });

  it("leaves an index that reads from its text as it was written", () => {
    for (const { name, plan } of steps) {
      const text = JSON.stringify(plan.index);
      // Compares text instead of using `toEqual`, so that a changed order of keys shows as well.
      expect(JSON.stringify(parseLongWorkspaceIndex(JSON.parse(text))), name).toBe(text);
    }
  });

  it("moves no chapter past a recorded one", () => {
    for (const { name, base, plan } of steps) {
      // The swapped arguments restrict both sides to the chapters that the two states share, so
      // one that was added or removed doesn't count as a move.
      expect(chaptersBeforeRecorded(plan.index, base), name).toEqual(
        chaptersBeforeRecorded(base, plan.index),
      );
    }
  });

  it("writes every file that comes, deletes every one that goes, and touches no other", () => {
    for (const { name, base, plan } of steps.filter((step) => step.name in AUTHOR_EDITS)) {
      const [before, after] = [pathsOf(base), pathsOf(plan.index)];
      const written = plan.prewrites.map(({ reference }) => reference.path);
      const deleted = plan.deleteAfterCommit.map(({ path }) => path);
      // `pathsOf` is sorted and filtering keeps that order, so the plan's paths need sorting
      // first. As lists are compared, a file written twice fails too.
      expect(written.sort(), name).toEqual(after.filter((path) => !before.includes(path)));
      expect(deleted.sort(), name).toEqual(before.filter((path) => !after.includes(path)));
    }
  });

  it("is told by its fragments, forwards and backwards, byte for byte", () => {
    for (const { name, base, plan } of steps) {
      // Swapping the two fragments must undo the edit. The comparison covers places in lists and
      // times, not just content.
      const { before, after } = longIndexFragments(base, plan.index, []);
      expect(JSON.stringify(replayed(before, after, base)), name).toBe(JSON.stringify(plan.index));
      expect(JSON.stringify(replayed(after, before, plan.index)), name).toBe(JSON.stringify(base));
    }
  });

  it("is applied and undone by the merge that accepts proposals", () => {
    // Compares by meaning only, so the merge may leave lists in another sequence and set its own
    // time.
    const merged = (from: object, to: object, current: LongWorkspaceIndex) =>
      meaningOf(
        parseLongWorkspaceIndex(applyProposalSnapshotChanges(from, to, current, current.updatedAt)),
      );
    for (const { name, base, plan } of steps) {
      const { before, after } = longIndexFragments(base, plan.index, []);
      expect(merged(before, after, base), name).toBe(meaningOf(plan.index));
      expect(merged(after, before, plan.index), name).toBe(meaningOf(base));
    }
  });
});

/** An edit may only fail with a readable refusal, and never mutates its base. */
function chainOf(seed: number): Step[] {
  // The seed fixes the choices, so the seed and step in a failure message are enough to run the
  // same chain again.
  const choose = seededChoices(seed);
  const steps: Step[] = [];
  let base = parseLongWorkspaceIndex(
    generatedNovel({ chapters: 12, volumes: 3, characters: 4, recorded: 6 }),
  );
  for (let step = 1; step <= 150; step += 1) {
    // Picks the group before the edit, so a group is not drawn more often for holding more edits.
    const [name, edit] = choose(Object.entries(choose([AUTHOR_EDITS, AGENT_EDITS])));
    try {
      // An edit that writes to its frozen base throws a TypeError. That is not one of the refusals
      // accepted below, so it ends the chain with an error.
      const plan = edit(frozen(base), choose, step);
      steps.push({ name, base, plan });
      base = plan.index;
    } catch (failure) {
      // The base stays as it was and the step number is used up, so a chain can hold fewer than
      // 150 steps.
      if (failure instanceof QuillmereError || failure instanceof LongContinuityRuleError) continue;
      throw new Error(`Seed ${seed}, step ${step}: ${name}`, { cause: failure });
    }
  }
  return steps;
}

/**
 * Freezes in place, parts before the whole, and returns the same object. Stopping at frozen values
 * saves walking again through parts that successive indexes share, and relies on their contents
 * being frozen too.
 */
function frozen<T>(value: T): T {
  if (typeof value !== "object" || value === null || Object.isFrozen(value)) return value;
  for (const part of Object.values(value)) frozen(part);
  return Object.freeze(value);
}

/** For each chapter that both states have recorded, the chapters of both that come before it. */
function chaptersBeforeRecorded(index: LongWorkspaceIndex, other: LongWorkspaceIndex) {
  const inOther = new Set(other.plot.chapterCards.map(({ id }) => id));
  const ids = orderedLongChapters(index).flatMap(({ id }) => (inOther.has(id) ? id : []));
  const recorded = [longRecordedChapterIds(index), longRecordedChapterIds(other)];
  // With c, a, b in reading order and b recorded in both states, this gives "a,c < b". Sorting the
  // earlier ids hides swaps among them, so only a chapter that crosses b changes the result.
  // `slice` copies, so `ids` keeps its order.
  return ids.flatMap((id, place) =>
    recorded.every((set) => set.has(id)) ? `${ids.slice(0, place).sort()} < ${id}` : [],
  );
}

function pathsOf(index: LongWorkspaceIndex): string[] {
  return collectLongWorkspaceFileReferences(index)
    .map(({ path }) => path)
    .sort();
}

/** An index without its times and the sequence of its lists: the order fields tell the order. */
function meaningOf(index: LongWorkspaceIndex): string {
  return JSON.stringify(index, (field, value) => {
    if (field === "updatedAt") return undefined;
    // Judged by the first entry, so empty lists and lists keyed by another field keep their
    // sequence. `toSorted` is needed because sorting in place would alter the index under test.
    const isListOfRecords = Array.isArray(value) && value[0]?.id !== undefined;
    return isListOfRecords ? value.toSorted((a, b) => (a.id < b.id ? -1 : 1)) : value;
  });
}

/** Carries the change between two fragments over to an index. */
function replayed(from: object, to: object, current: object): object {
  const [was, becomes] = [new Map(Object.entries(from)), new Map(Object.entries(to))];
  return Object.fromEntries(
    Object.entries(current).map(([field, value]) => {
      // A field that the target fragment lacks was not part of the change and stays. Walking the
      // fields of `current` keeps their order, on which the byte comparison depends.
      if (!becomes.has(field)) return [field, value];
      const [before, after] = [was.get(field), becomes.get(field)];
      if (Array.isArray(value)) return [field, replayedList(before, after, value)];
      // These two hold only some of their fields in a fragment, so they are merged field by field;
      // other values are replaced whole.
      const isSparse = field === "plot" || field === "ledger";
      return [field, isSparse ? replayed(before, after, value) : after];
    }),
  );
}

type Entry = Readonly<Record<string, string>>;

/** Entries that stay share out their former places; a new one follows the one before it. */
function replayedList(before: Entry[], after: Entry[], current: Entry[]): (Entry | undefined)[] {
  // Accepts undefined because the entry before the first one is looked up below.
  const idOf = (entry?: Entry) => entry?.id ?? entry?.chapterCardId ?? entry?.characterId;
  const [was, stays] = [new Set(before.map(idOf)), new Set(after.map(idOf))];
  // Example: current x, a, y, b with before a, b and after b, n, a. The places of a and b are
  // refilled in the new order, giving x, b, y, a; then n goes in behind b, for x, b, n, y, a.
  const staying = after.filter((entry) => was.has(idOf(entry)));
  const list = current
    .filter((entry) => stays.has(idOf(entry)) || !was.has(idOf(entry)))
    .map((entry) => (was.has(idOf(entry)) ? staying.shift() : entry));
  // Going from front to back means that the predecessor is already in place, even in a run of new
  // entries. For a new first entry no predecessor is found, and -1 + 1 puts it at the front.
  after.forEach((entry, i) => {
    if (was.has(idOf(entry))) return;
    list.splice(list.findIndex((one) => idOf(one) === idOf(after[i - 1])) + 1, 0, entry);
  });
  return list;
}
