/*
 * Decides which file calls of one walk step go wrong. A row is chosen by weight, and its plan
 * rolls the dice to make a function that is asked about each call and answers with a fault or
 * undefined. Some of these functions count calls, so a plan is used up as it runs and each step
 * needs a new one.
 */
import {
  type CallFault,
  type FaultPlan,
  type FileCall,
  FULL_DISK,
  failingReads,
  NO_FAULTS,
} from "../disk/faulty-device";
import type { Dice } from "./dice";

interface WalkFault {
  readonly weight: number;
  plan(dice: Dice): FaultPlan;
}

/** What the device does to one step of a walk. */
export const WALK_FAULTS: Readonly<Record<string, WalkFault>> = {
  "no fault": { weight: 40, plan: () => NO_FAULTS },
  "one read fails": { weight: 8, plan: (dice) => nthCall(dice, 90, isRead, "fails") },
  "some reads fail": {
    weight: 4,
    plan: (dice) => (call) => (call.isRead && dice.chance(4) ? "fails" : undefined),
  },
  "reads of one kind of file fail": {
    weight: 12,
    plan: (dice) =>
      failingReads(dice.pick(FILE_KINDS) ?? /./, dice.pick([1, 2, 3, Number.POSITIVE_INFINITY])),
  },
  "all reads fail after a write": { weight: 4, plan: readsFailAfterWrite },
  "one write fails": { weight: 5, plan: (dice) => nthCall(dice, 25, isWrite, "fails") },
  "one write lands and fails": {
    weight: 5,
    plan: (dice) => nthCall(dice, 25, isWrite, "fails afterwards"),
  },
  "writes of one kind of file fail": {
    weight: 4,
    plan(dice) {
      const kind = dice.pick(FILE_KINDS) ?? /./;
      return (call) => (isWrite(call) && kind.test(call.path) ? "fails" : undefined);
    },
  },
  "the disk is full": { weight: 6, plan: () => FULL_DISK },
  "killed in a write": { weight: 4, plan: (dice) => nthCall(dice, 50, isWrite, "dies") },
  "killed after a write": {
    weight: 4,
    plan: (dice) => nthCall(dice, 50, isWrite, "dies afterwards"),
  },
};

/**
 * The patterns overlap: books/a/conversation.json fits the first two. They are read when a plan is
 * made, after the module has loaded, so they may stand below the table.
 */
const FILE_KINDS = [
  /conversation\.json/,
  /books\/.*conversation/,
  /quillmere\.json/,
  /index\.json/,
  /\.md/,
  /preferences\.json/,
  /workspace-session/,
  /registry/,
  /legacy-workspace-import/,
  /transactions/,
];

function isRead(call: FileCall): boolean {
  return call.isRead;
}

function isWrite(call: FileCall): boolean {
  return !call.isRead;
}

/** Early calls are chosen more often, since most steps make only a few. */
function nthCall(
  dice: Dice,
  limit: number,
  counts: (call: FileCall) => boolean,
  fault: CallFault,
): FaultPlan {
  // Other calls do not lower the count. With 2 left, the third counted call gets the fault, and
  // later ones pass because the count is then below zero.
  let left = dice.below(1 + dice.below(limit));
  return (call) => (counts(call) && left-- === 0 ? fault : undefined);
}

function readsFailAfterWrite(dice: Dice): FaultPlan {
  // With 3 here, reads work until the third write is asked for, and every read after it fails. The
  // writes themselves go through.
  let writesLeft = 1 + dice.below(6);
  return (call) => {
    if (!call.isRead) writesLeft -= 1;
    return call.isRead && writesLeft <= 0 ? "fails" : undefined;
  };
}
