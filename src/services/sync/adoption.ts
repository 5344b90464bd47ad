import { answeredCard, costsUnseenText } from "@/domain/sync/answers";
import { ITEM_CONFLICT } from "@/domain/sync/merge/item";
import type { SyncBaseline, SyncIssue, SyncMetadata } from "@/domain/sync/metadata";
import {
  adoptSyncItem,
  type SyncAdoptionInput,
  type SyncItemDirection,
  type SyncPlan,
  type SyncPlanInput,
} from "@/domain/sync/plan";
import type { SyncAdoption } from "@/domain/sync/requests";
import { resolveSyncVersion } from "@/domain/sync/versions";

type IsValid = SyncPlanInput["isValid"];

/** `plan` is what the item comes to without the author's choice. */
export interface SideAdoption extends SyncAdoptionInput {
  readonly baseline: SyncBaseline | undefined;
  readonly direction: SyncItemDirection;
  /** The metadata from which the screen was drawn. */
  readonly shown: SyncMetadata;
  readonly isValid: IsValid;
}

const CHANGED_SINCE_SHOWN = "在你选择之前内容又有变化，请核对后再选一次。";

/**
 * Takes the side only where the two collide, or all of it when the rest doesn't fit to that. When
 * that is more than the author has been shown, the issue stays, and names it.
 */
export async function adoptSide(adoption: SideAdoption): Promise<SyncPlan> {
  const { side, key, local, baseline, direction, plan, shown, isValid } = adoption;
  const { issue } = plan;
  if (!issue && local && (baseline || direction.download)) return plan; // no side is given up
  if (issue && costsUnseenText(side, issue, shown)) return askedAgain(plan, issue, isValid);
  // Nothing collides in a deletion, so to confirm it takes every version's changes. Where these
  // don't pass the check here, the run names the reason.
  if (side === "remote" && issue?.reason === "delete") {
    return { ...plan, item: plan.merged, issue: null };
  }
  const whole = adoptSyncItem(adoption);
  if (whole.issue || !issue || !local || !whole.item) return whole;
  const item = resolveSyncVersion(issue, whole.item);
  if (await isValid(item)) return { ...whole, item };
  const card = answeredCard(key, shown);
  const isUnseen = card !== undefined && !(await takesWhole(side, card, isValid));
  return isUnseen ? askedAgain(plan, issue, isValid) : whole;
}

async function askedAgain(plan: SyncPlan, issue: SyncIssue, isValid: IsValid): Promise<SyncPlan> {
  const { message } = await withWholeSides(issue, isValid);
  return { ...plan, issue: { ...issue, message: `${message}${CHANGED_SINCE_SHOWN}` } };
}

/** Says it beforehand when adopting a side will replace all of the other. */
export async function withWholeSides(issue: SyncIssue, isValid: IsValid): Promise<SyncIssue> {
  const sides = [
    (await takesWhole("remote", issue, isValid)) && "采用远端",
    (await takesWhole("local", issue, isValid)) && "采用本地",
  ];
  const named = sides.filter(Boolean).join("或");
  if (named === "") return issue;
  const notice = `${named}会换成该端的完整版本，另一端的版本保留在“历史与恢复”中。`;
  return { ...issue, message: issue.message + notice };
}

async function takesWhole(
  side: SyncAdoption["side"],
  issue: SyncIssue,
  isValid: IsValid,
): Promise<boolean> {
  const { local, base, versions, paths, reason } = issue;
  const remote = versions[0]?.item;
  if (!local || !remote) return false;
  // To confirm a deletion takes the merge.
  if (side === "remote" && reason === "delete") return false;
  if (!base || paths.includes(ITEM_CONFLICT)) return true;
  return !(await isValid(resolveSyncVersion(issue, side === "local" ? local : remote)));
}
