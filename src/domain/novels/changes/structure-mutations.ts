/*
 * Turns one edit of a novel's structure into a plan: the new index, with the files to write and to
 * delete. `applyLongStructureMutation` checks the revision that the author saw, sets a new one,
 * lets `mutate` pass the edit to the code for its kind, and then checks the result. The snapshot
 * carries the revision that the next edit has to name. A refusal is thrown before a plan is
 * returned, and nothing is stored here.
 */
import { QuillmereError } from "@/domain/core/app-error";
import type { ReorderRequest } from "@/domain/core/lists/in-order";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";
import type {
  LongWorkspaceFeatureSettings,
  LongWorldbuildingItemLayout,
} from "@/domain/novels/worldbuilding";
import type { LongLedgerProjections } from "./chapter-deletion";
import {
  type LongChapterMutation,
  mutateLongChapter,
  setLongChapterPrimaryArc,
} from "./chapter-mutations";
import { reorderLongChapters } from "./chapter-order";
import {
  type LongCharacterTypeMutation,
  mutateLongCharacterTypes,
} from "./character-type-mutations";
import { assertLedgerSubjectsKept } from "./ledger-subjects";
import {
  assertLongRevision,
  type LongStructurePlan,
  type NextLongId,
  nextLongRevision,
  planOf,
} from "./structure-plan";
import { type LongWorldbuildingMutation, mutateLongWorldbuilding } from "./worldbuilding-mutations";

/** What the structure editors show of a novel. */
export type LongStructureSnapshot = ReturnType<typeof toLongStructureSnapshot>;

export function toLongStructureSnapshot(index: LongWorkspaceIndex, agentsMd: string) {
  const { bookId, updatedAt, featureSettings, worldbuilding, characterTypes, plot } = index;
  // Characters are counted in one pass. A type without characters has no entry in the map and
  // shows 0.
  const characterCounts = new Map<string, number>();
  for (const { group } of index.characters) {
    characterCounts.set(group, (characterCounts.get(group) ?? 0) + 1);
  }
  // The sorts below work in place, but on arrays that `map` has just made, so the lists in the
  // index keep their order.
  return {
    projectId: bookId,
    /** Whoever edits the structure names the revision that they saw. */
    revision: updatedAt,
    agentsMd,
    featureSettings,
    chapterCards: plot.chapterCards.map(({ id, title, volumeId, primaryArcId }) => ({
      id,
      title,
      volumeId,
      primaryArcId,
    })),
    plotPoints: plot.arcs.map(({ id, title, volumeId, order }) => ({ id, title, volumeId, order })),
    worldbuilding: worldbuilding
      .map((category) => ({
        id: category.id,
        title: category.title,
        order: category.order,
        format: category.format,
        itemCount: category.format === "list" ? category.items.length : 0,
      }))
      .sort((a, b) => a.order - b.order),
    characterTypes: characterTypes
      .map((type) => ({ ...type, characterCount: characterCounts.get(type.id) ?? 0 }))
      .sort((a, b) => a.order - b.order),
  };
}

export type LongStructureMutation =
  | LongChapterMutation
  | LongWorldbuildingMutation
  | LongCharacterTypeMutation
  | (ReorderRequest & { readonly type: "reorder-chapters" })
  | {
      /**
       * For both plot points, `null` means that the card is bound to none.
       */
      readonly type: "set-chapter-primary-arc";
      readonly chapterCardId: string;
      readonly expectedPrimaryArcId: string | null;
      readonly primaryArcId: string | null;
    }
  | {
      readonly type: "update-feature-setting";
      readonly setting: keyof LongWorkspaceFeatureSettings;
      readonly layout: LongWorldbuildingItemLayout;
    };

/**
 * `now` may lie behind the stored revision or be unreadable, since `nextLongRevision` then counts
 * on from the stored time.
 */
export interface LongStructureMutationContext {
  readonly now: string;
  readonly nextId: NextLongId;
  /** Needed to delete a chapter, and for nothing else. */
  readonly ledgerProjections?: LongLedgerProjections;
}

/** Applies one edit of the author to the state that they saw, and plans what it does to files. */
export function applyLongStructureMutation(
  index: LongWorkspaceIndex,
  expectedRevision: string,
  mutation: LongStructureMutation,
  context: LongStructureMutationContext,
): LongStructurePlan {
  // This comes first, so an edit made on an older state is refused for that reason, before its ids
  // and titles are looked at.
  assertLongRevision(index, expectedRevision);
  // The copy gets its new revision before the edit, and `index` stays as it was for the comparison
  // with the ledger below.
  const revised = { ...index, updatedAt: nextLongRevision(index.updatedAt, context.now) };
  const plan = mutate(revised, mutation, context);
  // This must run before the parsing, which would refuse the same loss with a message about
  // damaged data. It takes the old index to find the title of what was deleted.
  assertLedgerSubjectsKept(index, plan.index);
  return { ...plan, index: parseLongWorkspaceIndex(plan.index) };
}

function mutate(
  index: LongWorkspaceIndex,
  mutation: LongStructureMutation,
  { nextId, ledgerProjections }: LongStructureMutationContext,
): LongStructurePlan {
  switch (mutation.type) {
    case "update-chapter":
    case "delete-chapter":
      return mutateLongChapter(index, mutation, ledgerProjections);
    case "set-chapter-primary-arc":
      return planOf(bindChapter(index, mutation));
    case "reorder-chapters":
      return planOf(reorderLongChapters(index, mutation));
    case "create-worldbuilding":
    case "update-worldbuilding":
    case "move-worldbuilding":
    case "delete-worldbuilding":
      // Edits of the worldbuilding can involve files, so they return a whole plan. Edits that give
      // only an index are wrapped by `planOf`, with nothing to write or delete.
      return mutateLongWorldbuilding(index, mutation, nextId);
    case "create-character-type":
    case "update-character-type":
    case "move-character-type":
    case "delete-character-type":
      return planOf(mutateLongCharacterTypes(index, mutation, nextId));
    case "update-feature-setting": {
      const { setting, layout } = mutation;
      // Only the named setting is replaced; the other feature settings are carried over.
      return planOf({ ...index, featureSettings: { ...index.featureSettings, [setting]: layout } });
    }
    default:
      // A new kind of mutation without a case above fails to compile here.
      mutation satisfies never;
      return planOf(index);
  }
}

function bindChapter(
  index: LongWorkspaceIndex,
  mutation: Extract<LongStructureMutation, { type: "set-chapter-primary-arc" }>,
): LongWorkspaceIndex {
  const { chapterCardId, expectedPrimaryArcId, primaryArcId } = mutation;
  const card = index.plot.chapterCards.find(({ id }) => id === chapterCardId);
  // If the dialog showed `arc_1` and the card is bound to `arc_2` by now, the edit is refused as
  // busy. A card that isn't found passes this check and is left to `setLongChapterPrimaryArc`.
  if (card && card.primaryArcId !== expectedPrimaryArcId) {
    throw new QuillmereError("busy", "章卡关联已在其他操作中更新，请刷新后重试。");
  }
  return setLongChapterPrimaryArc(index, chapterCardId, primaryArcId);
}
