/*
 * Puts a short story and a long novel behind one interface, so that a caller can change either at
 * random and compare the order of its lists. Author edits go straight to storage, while
 * randomIntent only describes a change for an agent run to stage. Both works start on storage set
 * up here and read it again for each edit, so that an edit uses the latest revision. The lists
 * come from bookLists and novelLists, which sort by the stored numbers and keep only ids.
 */
import type { AppStorage } from "@/application/compose-storage";
import type { ProposalIntent } from "@/domain/agent/workspace-port";
import type { BookProjectManifest } from "@/domain/books/manifest";
import { grouped } from "@/domain/core/lists/grouped";
import { inOrder } from "@/domain/core/lists/in-order";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import { longVolumeChapterIds } from "@/domain/novels/changes/chapter-order";
import type { LongStructureMutation } from "@/domain/novels/changes/structure-mutations";
import { longObjects } from "@/domain/novels/index-records/objects";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { longProposalIndexViews } from "@/domain/proposals/batches/durable-batch";
import {
  chapterTarget,
  characterTarget,
  objectTarget,
} from "@/domain/proposals/planning/long/targets";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { memoryPlatform } from "@/platform/memory/platform";
import { newStory } from "../storage/books";
import {
  type AgentRun,
  agentRunOn,
  deleting,
  longCreate,
  longMetaEdit,
  novelRun,
} from "../storage/staging";
import { appStorageOn } from "../storage/workspace";
import type { Choose } from "./novel-edits";
import { smallNovel } from "./small-novel";

/** The ids of every list that the author sees in an order, in that order. */
export type OrderedLists = Readonly<Record<string, readonly string[]>>;

/** A stored work, with the changes of its structure that the author and agents can make. */
export interface OrderedWork {
  readonly storage: AppStorage;
  readonly workspaceType: WorkspaceType;
  readonly projectId: string;
  lists(): Promise<OrderedLists>;
  /**
   * Gives the lists that a proposal starts from and those it would lead to. Without a batch the
   * story gives two empty records, while the novel throws.
   */
  plannedLists(
    proposal: AgentProposal,
    run: AgentRun,
  ): Promise<Record<"base" | "result", OrderedLists>>;
  /**
   * Stores one edit at once. It rejects when a list that it draws from has become empty.
   */
  editAsAuthor(choose: Choose, step: number): Promise<unknown>;
  /**
   * Stores nothing. The step goes into new ids, so it must differ from call to call.
   */
  randomIntent(choose: Choose, step: number): Promise<ProposalIntent>;
  /** The list of the next three. */
  readonly mainList: string;
  /**
   * The "new" in these ids keeps them apart from those of randomIntent: section_new3 against
   * section_3.
   */
  newId(n: number): string;
  appending(id: string): ProposalIntent;
  deleting(id: string): ProposalIntent;
}

const DIRECTIONS = ["up", "down"] as const;

function withOneMoved(ids: readonly string[], choose: Choose): string[] {
  // Every place is possible, the old one included: of a, b, c, moving b to place 0 gives b, a, c.
  const moved = choose(ids);
  return ids.filter((id) => id !== moved).toSpliced(choose([...ids.keys()]), 0, moved);
}

/** What lies between the two keeps its number, and so is unchanged in the index. */
function withTwoSwapped(ids: readonly string[], choose: Choose): string[] {
  // Both draws can hit the same id, and the list then stays as it was. With a and c drawn, a, b,
  // c, d becomes c, b, a, d.
  const [a, b] = [choose(ids), choose(ids)];
  return ids.map((id) => (id === a ? b : id === b ? a : id));
}

/**
 * Sets up a story with five added characters and five added sections. The workspace is claimed and
 * bootstrapped before the project is created, and the project id here has to be the one that
 * newStory gives.
 */
export async function orderedStory(): Promise<OrderedWork> {
  const [workspaceType, projectId] = ["short", "book_rain"] as const;
  const device = memoryPlatform();
  await device.claimWorkspace();
  const storage = appStorageOn(device);
  await storage.workspace.bootstrap();
  await storage.workspace.createProject(newStory());
  const { books } = storage;
  const manifest = () => books.loadManifest(workspaceType, projectId);
  // The first three arguments of each structure mutation. The revision is loaded anew on each
  // call, since an earlier edit may have changed it.
  const current = async () => [workspaceType, projectId, (await manifest()).revision] as const;
  const lists = async () => bookLists(await manifest());

  // The id also serves as the title. Any kind other than character or stage makes a draft section.
  const creating = (kind: string, id: string, afterId: string | null): ProposalIntent => {
    const fields = { tool: "create", workspaceType, parentId: null, summary: "新建" } as const;
    const named = { ...fields, provisionalId: id, title: id, afterId };
    if (kind === "character") return { ...named, entity: kind, characterTypeId: null };
    if (kind === "stage") return { ...named, entity: "plot_stage", description: "说明" };
    return { ...named, entity: "draft_section", wordCountRequirement: "" };
  };
  const character = (id: string) => ({ workspaceType, kind: "character", id }) as const;
  const section = (id: string) =>
    ({ workspaceType, kind: "draft_section", id, document: "body" }) as const;

  // Has to come before any use of the characters: bookLists gives none unless the format is a
  // list, and the draws from that list would then be refused.
  await books.mutateCharacterStructure(...(await current()), {
    type: "set-format",
    format: "list",
  });
  const setUp = await agentRunOn(storage, workspaceType, projectId, "run_setup");
  for (const name of "abcde") {
    // Each creation is approved before the next is staged, so it is planned on a story that
    // already holds the earlier ones.
    await setUp.approve(await setUp.stage(creating("character", `character_${name}`, null)));
    await setUp.approve(await setUp.stage(creating("section", `section_${name}`, null)));
  }

  return {
    storage,
    workspaceType,
    projectId,
    lists,
    plannedLists: async ({ bookOperationBatch: batch }) => ({
      base: batch ? bookLists(batch.baseManifest) : {},
      result: batch ? bookLists(batch.resultManifest) : {},
    }),
    async editAsAuthor(choose, step) {
      const [at, { draft }, { character, stage }] = [
        await current(),
        await manifest(),
        await lists(),
      ];
      // A drag names the body documents, not the sections, so the ids are taken from the bodies in
      // reading order.
      const bodies = inOrder(draft.sections).map(({ body }) => body.id);
      // Both are drawn before the kind of edit is, so an empty list of characters or stages
      // refuses every edit, also those that use neither.
      const [itemId, stageId] = [choose(character), choose(stage)];
      const [title, direction] = [`作者 ${step}`, choose(DIRECTIONS)];
      const drag = { expectedDocumentIds: bodies, documentIds: withOneMoved(bodies, choose) };
      // The choices are functions and only the drawn one is called. As plain calls, all seven
      // mutations would start at once on the same revision.
      return choose([
        () => books.mutateCharacterStructure(...at, { type: "create-item", title }),
        () => books.mutateCharacterStructure(...at, { type: "move-item", itemId, direction }),
        () => books.mutateCharacterStructure(...at, { type: "delete-item", itemId }),
        () => books.mutatePlotStructure(...at, { type: "create", title, description: "" }),
        () => books.mutatePlotStructure(...at, { type: "move", stageId, direction }),
        () => books.mutatePlotStructure(...at, { type: "delete", stageId }),
        () => books.mutatePlotStructure(...at, { type: "reorder-draft", ...drag }),
      ] as const as readonly (() => Promise<unknown>)[])();
    },
    async randomIntent(choose, step) {
      const all = await lists();
      const kind = choose(["character", "stage", "section"] as const);
      const [aCharacter, aSection] = [
        character(choose(all.character)),
        section(choose(all.section)),
      ];
      const edit = { tool: "edit", summary: "修改" } as const;
      const move = { mode: "metadata", move: choose(DIRECTIONS) } as const;
      // These are plain values, so the draws inside them are made for every option, whichever is
      // taken. Stages are only ever created here; edits and deletions go to characters and
      // sections.
      return choose<ProposalIntent>([
        creating(kind, `${kind}_${step}`, null),
        creating(kind, `${kind}_${step}`, choose(all[kind])),
        deleting(choose([aCharacter, aSection])),
        { ...edit, target: aCharacter, change: move },
        { ...edit, target: aSection, change: { mode: "metadata", title: `改 ${step}` } },
      ]);
    },
    mainList: "section",
    newId: (n) => `section_new${n}`,
    appending: (id) => creating("section", id, null),
    // Calls the imported helper and not itself, because a property name is not in scope inside its
    // own function.
    deleting: (id) => deleting(section(id)),
  };
}

function bookLists({ characterStructure: characters, plotStages, draft }: BookProjectManifest) {
  const ids = (list: readonly { id: string; order: number }[]) => inOrder(list).map(({ id }) => id);
  return {
    character: ids(characters.format === "list" ? characters.items : []),
    stage: ids(plotStages),
    section: ids(draft.sections),
  };
}

export async function orderedNovel(): Promise<OrderedWork> {
  const { storage, index } = await novelRun(smallNovel([]));
  // Has to be the book id of the small novel, as both the candidates and the author's edits are
  // looked up by it.
  const projectId = "longbook_small";
  const newChapter = (id: string, volumeId: string) =>
    longCreate("chapter_card", id, { volume_id: volumeId, title: id });

  return {
    storage,
    workspaceType: "long",
    projectId,
    lists: async () => novelLists(await index()),
    async plannedLists({ runId, longOperationBatch: batch }, { candidates }) {
      // The result is the whole candidate that the run has stored, whereas the batch holds only a
      // fragment of the index.
      const { structure: result } = await candidates.load({
        runId,
        projectId,
        workspaceType: "long",
      });
      if (!batch || !("plot" in result)) throw new Error("The proposal has no candidate.");
      // The base is the result with the fragment's cards put back; only chapters are ever moved.
      const { chapterCards: changed } = longProposalIndexViews(batch).base.plot;
      // If a move took a card from number 3 to 1, the fragment still has it with 3, and that card
      // replaces the one in the result. Cards missing from the fragment stay as they are.
      const chapterCards = result.plot.chapterCards.map(
        (card) => changed.find((one) => one.id === card.id) ?? card,
      );
      // Looks at the first operation alone. For a creation or a deletion, base and result hold the
      // same lists.
      const isEdit = batch.operations[0]?.kind === "edit";
      const base = isEdit ? { ...result, plot: { ...result.plot, chapterCards } } : result;
      return { base: novelLists(base), result: novelLists(result) };
    },
    async editAsAuthor(choose, step) {
      const novel = await index();
      const card = choose(novel.plot.chapterCards);
      // The volume is that of the drawn card, so there is at least one chapter to drag.
      const bodies = longVolumeChapterIds(novel, card.volumeId).map((id) => `file_${id}:body`);
      const drag = { expectedDocumentIds: bodies, documentIds: withOneMoved(bodies, choose) };
      const seen = {
        chapterCardId: card.id,
        expectedTitle: card.title,
        expectedPrimaryArcId: card.primaryArcId,
      };
      const categoryId = choose(novel.worldbuilding).id;
      // The two reorderings are the same drag. Listing it twice only raises its chance to two in
      // six.
      const mutation = choose<LongStructureMutation>([
        { type: "reorder-chapters", ...drag },
        { type: "reorder-chapters", ...drag },
        { type: "delete-chapter", ...seen },
        { type: "update-chapter", ...seen, title: `作者 ${step}`, primaryArcId: null },
        { type: "create-worldbuilding", title: `作者 ${step}`, format: "list" },
        { type: "move-worldbuilding", categoryId, direction: choose(DIRECTIONS) },
      ]);
      return storage.changes.mutateLongStructure(projectId, novel.updatedAt, mutation);
    },
    async randomIntent(choose, step) {
      const novel = await index();
      // Draws the id of an object of one kind, and refuses when the novel has none left.
      const any = (kind: Parameters<typeof longObjects>[1]) => choose(longObjects(novel, kind)).id;
      const [volumeId, title, typeId] = [
        any("volume"),
        `改 ${step}`,
        choose(novel.characterTypes).id,
      ];
      // Sends the full order of the volume, not only what moved. A single move can shift the
      // numbers of all chapters between the old and new place; a swap touches at most two.
      const reorder = () =>
        longMetaEdit(objectTarget("volume", volumeId), {
          chapter_order: choose([withOneMoved, withTwoSwapped])(
            longVolumeChapterIds(novel, volumeId),
            choose,
          ),
        });
      const deletable = ["event", "placement", "beat", "worldbuilding_item", "arc"] as const;
      // Only the kind is drawn here. The object is drawn when the deletion is taken, so a kind
      // that has run out does not spoil the other choices.
      const kind = choose(deletable);
      // Functions delay the draws as well as the intents, so most lists are read only for the
      // option taken. New chapters and reorderings appear twice and have two chances in thirteen
      // each. The fixed world_2 and foreshadow_1 can be named because no edit of this work deletes
      // a category or a thread.
      return choose<() => ProposalIntent>([
        () => newChapter(`chapter_n${step}`, volumeId),
        () => newChapter(`chapter_n${step}`, volumeId),
        () => longCreate("story_event", `event_n${step}`, { title, arc_ids: [any("arc")] }),
        () => longCreate("character", `character_n${step}`, { name: title, type_id: typeId }),
        () =>
          longCreate("worldbuilding_item", `worlditem_n${step}`, { category_id: "world_2", title }),
        () =>
          longCreate("foreshadowing_beat", `beat_n${step}`, {
            foreshadowing_id: "foreshadow_1",
            type: "reinforce",
            chapter_card_id: any("chapter"),
          }),
        reorder,
        reorder,
        () => longMetaEdit(chapterTarget(any("chapter"), "card"), { title }),
        () => longMetaEdit(characterTarget(any("character"), "core_profile"), { type_id: typeId }),
        () => deleting(chapterTarget(any("chapter"), "body")),
        () => deleting(characterTarget(any("character"), "core_profile")),
        () => deleting(objectTarget(kind, any(kind))),
      ])();
    },
    mainList: "chapters of volume_1",
    newId: (n) => `chapter_new${n}`,
    // Has to be the volume that mainList names, or the new chapter would not show up in that list.
    appending: (id) => newChapter(id, "volume_1"),
    deleting: (id) => deleting(chapterTarget(id, "body")),
  };
}

/**
 * Names a list after the parent where numbering starts afresh in each parent, as with chapters of
 * a volume. A parent without children has no entry, so its list disappears with the last child.
 */
function novelLists(index: LongWorkspaceIndex): OrderedLists {
  const { plot } = index;
  const listsOf = <T extends { readonly id: string }>(
    objects: readonly T[],
    nameOf: (object: T) => string,
    orderOf: (object: T) => number,
  ) => {
    // Sorting comes before grouping, so each group receives its members in order. toSorted leaves
    // the index alone and is stable, so objects with equal numbers keep their order in the array.
    const sorted = objects.toSorted((a, b) => orderOf(a) - orderOf(b));
    return [...grouped(sorted, nameOf)].map(([name, list]) => [name, list.map(({ id }) => id)]);
  };
  const order = (object: { readonly order: number }) => object.order;
  // All names share one object, and a repeated name would replace the earlier list. This is why
  // chapters and arcs, which both belong to volumes, carry a prefix, while placements go by the
  // bare chapter id and story plots by the arc id. Items and beats each form a single list,
  // whatever category or thread they belong to.
  return Object.fromEntries([
    ...listsOf(
      plot.chapterCards,
      (card) => `chapters of ${card.volumeId}`,
      (card) => card.narrativeOrder,
    ),
    ...listsOf(
      plot.storyEvents,
      () => "events",
      (event) => event.storyOrder,
    ),
    ...listsOf(
      plot.narrativePlacements,
      (one) => one.chapterCardId,
      (one) => one.orderInChapter,
    ),
    ...listsOf(plot.arcs, (arc) => `arcs of ${arc.volumeId}`, order),
    ...listsOf(plot.storyPlots, (storyPlot) => storyPlot.arcId, order),
    ...listsOf(index.characters, (character) => character.group, order),
    ...listsOf(index.worldbuilding, () => "categories", order),
    ...listsOf(longObjects(index, "worldbuilding_item"), () => "items", order),
    ...listsOf(longObjects(index, "beat"), () => "beats", order),
  ]);
}
