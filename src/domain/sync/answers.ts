// Whether the side that the author has chosen still means what the screen had shown.
import { hasRemoteSyncChange, isDeletionPublished } from "./candidates";
import { ownMember } from "./canonical-json";
import { sameFileContent } from "./content";
import type { SyncItem } from "./item";
import { ITEM_CONFLICT } from "./merge/item";
import { asksForSide, type SyncIssue, type SyncMetadata } from "./metadata";
import type { SyncAdoption } from "./requests";

type Side = SyncAdoption["side"];

/** The card about the key that the author answers, unless it names no version of another device. */
export function answeredCard(key: string, shown: SyncMetadata): SyncIssue | undefined {
  return shown.pendingIssues.find(
    (issue) => issue.key === key && asksForSide(issue) && issue.versions.length > 0,
  );
}

/**
 * Whether the side would now cost text that the author hasn't been asked about. `shown` is the
 * metadata from which the screen was drawn.
 */
export function costsUnseenText(side: Side, issue: SyncIssue, shown: SyncMetadata): boolean {
  const card = answeredCard(issue.key, shown);
  // Without such a card, the author has chosen for all edits that collide, but for no deletion.
  if (card === undefined) return side === "remote" && isUnseenDeletion(issue, shown);
  const [cost, known] = [costOf(side, issue), costOf(side, card)];
  if (cost.isDeletion && !known.isDeletion) return true; // even of an item without other text
  return cost.items.some((item) =>
    Object.entries(item.files).some(([path, text]) => {
      const isSeen = ({ files }: SyncItem) => sameFileContent(path, ownMember(files, path), text);
      return cost.includes(path) && !(known.includes(path) && known.items.some(isSeen));
    }),
  );
}

/** The versions that choosing the side replaces, and in which of their files. */
function costOf(side: Side, { base, local, versions, paths }: SyncIssue) {
  const remotes = versions.map(({ item }) => item);
  const [chosen, replaced] = side === "local" ? [[local], remotes] : [remotes, [local]];
  const isWhole = !base || paths.includes(ITEM_CONFLICT);
  const isDeleted = (path: string) =>
    ownMember(base?.files ?? {}, path) !== undefined &&
    chosen.every((item) => item === null || ownMember(item.files, path) === undefined);
  return {
    isDeletion: chosen.every((item) => item === null),
    items: replaced.filter((item) => item !== null),
    includes: (path: string) => isWhole || paths.includes(path) || isDeleted(path),
  };
}

/** Whether the screen spoke of something else, and the other devices have deleted the item since. */
function isUnseenDeletion({ key, versions }: SyncIssue, shown: SyncMetadata): boolean {
  if (!versions.every(({ item }) => item === null)) return false;
  const cards = shown.pendingIssues.filter((issue) => issue.key === key);
  if (cards.some(asksForSide)) return true;
  const revisions = shown.devices.flatMap(({ commit }) => ownMember(commit.items, key) ?? []);
  if (isDeletionPublished(revisions.map((revision) => ({ revision })))) return false;
  return cards.length > 0 || hasRemoteSyncChange(shown.baselines[key], revisions);
}
