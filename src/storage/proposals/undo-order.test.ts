/*
 * Runs undos in orders other than newest first, against the storage of a small novel, and compares
 * the index or its ledger with the state before. Each test stages and approves proposals through a
 * run, then undoes them one by one. Some undos must work although later changes surround them.
 * Others must be refused with a message that says what to undo first, and must work once that is
 * done.
 */
import { expect, test } from "vitest";
import { composeProposals } from "@/application/compose-proposals";
import { deleteConversationSession } from "@/domain/conversation/sessions";
import { LONG_WORKSPACE_INDEX_PATH } from "@/domain/novels/files/long-files";
import { chapterTarget, objectTarget } from "@/domain/proposals/planning/long/targets";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { projectFilePath } from "@/storage/files/layout/project-paths";
import {
  agentRunOn,
  deleting,
  longCreate,
  longMetaEdit,
  novelRun,
} from "../../../tests/support/storage/staging";
import { smallNovel, WRITTEN_AT } from "../../../tests/support/works/small-novel";

/**
 * Parents for the new objects below, taken from the same novel that `novelRun` is expected to
 * start with.
 */
const VOLUME = smallNovel().plot.volumes.at(-1)?.id ?? "";
const ARC = smallNovel().plot.arcs[0]?.id ?? "";
const CATEGORY = smallNovel().worldbuilding.find(({ format }) => format === "list")?.id ?? "";
const TYPE = smallNovel().characterTypes[0]?.id ?? "";

/** The applied record of a chapter, which is written first. */
async function recorded(run: Awaited<ReturnType<typeof novelRun>>, id: string) {
  await run.approve(await run.rewrite(chapterTarget(id, "body"), `${id} 的正文。`));
  const record = { tool: "propose_continuity_commit", chapterIds: [id], summary: "归档" } as const;
  return run.approve(await run.stage({ ...record, foreshadowingDecisions: [] }));
}

/**
 * Undoing gives the index a new time, so times can't be compared. What remains is compared as
 * text, which makes the order of objects and of their keys count as well.
 */
const withoutTimes = (value: unknown) => JSON.stringify(value).replace(/"updatedAt":"[^"]+"/g, "");

test.each([
  ["volume", "volume", { title: "卷" }],
  ["arc", "arc", { title: "剧情点", volume_id: VOLUME }],
  ["chapter_card", "chapter", { title: "章", volume_id: VOLUME }],
  ["story_plot", "storyplot", { title: "剧情", arc_id: ARC }],
  ["story_event", "event", { title: "事件" }],
  ["character", "character", { name: "人物", title: "人物", type_id: TYPE }],
  ["worldbuilding_item", "worlditem", { title: "条目", category_id: CATEGORY }],
  ["foreshadowing", "foreshadow", { title: "伏笔" }],
] as const)(
  "three new objects of kind %s can be undone in any order",
  async (kind, prefix, meta) => {
    // Positions in `created` count from 0 and ids from 1: [1, 0, 2] undoes `_new2` first, while
    // its neighbours on both sides still exist, then `_new1` and `_new3`.
    for (const order of [
      [0, 1, 2],
      [1, 0, 2],
      [2, 0, 1],
    ]) {
      // A new run for each order, so that no order starts from what the one before it left.
      const run = await novelRun();
      const original = withoutTimes(await run.index());
      const created: AgentProposal[] = [];
      // Each object is approved before the next is staged, so the second and third are planned on
      // an index that holds their predecessors.
      for (const n of [1, 2, 3]) {
        created.push(
          await run.approve(await run.stage(longCreate(kind, `${prefix}_new${n}`, meta))),
        );
      }
      for (const at of order) await run.undo(created[at] ?? expect.unreachable());
      expect(withoutTimes(await run.index())).toBe(original);
    }
  },
);

test("an undo keeps what was changed around its object", async () => {
  const run = await novelRun();
  const created = await run.approve(
    await run.stage(longCreate("volume", "volume_new", { title: "卷" })),
  );
  // The volume that was last before the creation, and so stands next to the new one.
  const neighbour = objectTarget("volume", VOLUME);
  const renamed = await run.approve(await run.stage(longMetaEdit(neighbour, { title: "新卷名" })));
  await run.approve(await run.rewrite(neighbour, "新的梗概。"));
  await run.undo(created);
  await run.undo(renamed);
  const volume = (await run.index()).plot.volumes.at(-1);
  // The title is back to the fixture's, as the rename was undone. The summary was rewritten after
  // the creation and that was never undone, so both undos have to leave it alone.
  expect(volume).toMatchObject({
    ...smallNovel().plot.volumes.at(-1),

    summary: "新的梗概。",
  });
});

test("what a later record rests on is undone after that record, and says so", async () => {
  const run = await novelRun();
  const deletion = await run.approve(await run.stage(deleting(objectTarget("arc", "arc_1"))));
  const handoff = chapterTarget("chapter_7", "handoff");
  const written = await run.approve(await run.rewrite(handoff, "从渡口开始。"));
  const record = await recorded(run, "chapter_7");
  // Both were approved before the record. Neither refusal may change anything, because the same
  // proposals are undone successfully further down.
  for (const earlier of [written, deletion]) {
    await expect(run.undo(earlier)).rejects.toThrow("要先撤销那次记录");
  }
  const correction = await run.approve(await run.rewrite(handoff, "从山上开始。"));
  await run.undo(correction); // newer than the record
  expect(await run.text(handoff)).toBe("从渡口开始。");
  // Newest first: once the record is gone, nothing holds back the text and the deletion.
  for (const proposal of [record, written, deletion]) await run.undo(proposal);
  expect((await run.index()).ledger).toEqual(smallNovel().ledger);
});

test("records are undone in any order, also after a sync has numbered them anew", async () => {
  // Starts with less recorded than the default novel, so that chapters 2 and 3 can still be
  // recorded here.
  const novel = smallNovel([[1]]);
  const run = await novelRun(novel);
  const records = [await recorded(run, "chapter_2"), await recorded(run, "chapter_3")];
  const { backend } = run.storage.files;
  const files = (await run.index()).ledger.commits.map(({ recordFile }) => recordFile.path);
  // Plays the sync: the number 3 becomes 7 in the index and in the record files alike. Changing
  // only one side would leave the two in disagreement. The optional space allows for both ways of
  // writing the JSON.
  for (const file of [LONG_WORKSPACE_INDEX_PATH, ...files]) {
    const path = projectFilePath("long", novel.bookId, file);
    const text = await backend.read(path);
    await backend.write(path, text.replace(/"sequence": ?3/, '"sequence":7'));
  }

  // The older record goes first, although the newer one is still there.
  for (const record of records) await run.undo(record);
  expect((await run.index()).ledger).toEqual(novel.ledger);
});

test("what a deletion took from the ledger comes back beside later undos", async () => {
  const run = await novelRun();
  const deletion = await run.approve(await run.stage(deleting(objectTarget("arc", "arc_1"))));
  const handoff = chapterTarget("chapter_4", "character_state");
  const written = await run.approve(await run.rewrite(handoff, "他还在山上。"));
  // The deletion goes first although the text was written after it, so the ledger gets its entries
  // back while the newer change still stands.
  await run.undo(deletion);
  await run.undo(written); // the record that came back is no later one

  const [sixth, seventh] = [await recorded(run, "chapter_6"), await recorded(run, "chapter_7")];
  const event = await run.approve(await run.stage(deleting(objectTarget("event", "event_7"))));
  // Neither oldest nor newest first: the sixth chapter's record goes while the seventh's remains,
  // and the deletion, the newest of the three, comes between them.
  for (const proposal of [sixth, event, seventh]) await run.undo(proposal);
  expect((await run.index()).ledger).toEqual(smallNovel().ledger);
});

test("a new volume is undone after the chapter in it, and says so", async () => {
  const run = await novelRun();
  const volume = await run.approve(
    await run.stage(longCreate("volume", "volume_new", { title: "卷" })),
  );
  const meta = { title: "章", volume_id: "volume_new" };
  const chapter = await run.approve(
    await run.stage(longCreate("chapter_card", "chapter_new", meta)),
  );
  // This is the message for "needed": without the volume, the chapter would have no parent.
  await expect(run.undo(volume)).rejects.toThrow(
    "后来的修改还用到它，无法单独撤销；请先撤回那些修改。",
  );
  for (const proposal of [chapter, volume]) await run.undo(proposal);
  expect(withoutTimes(await run.index())).toBe(withoutTimes(smallNovel()));
});

test("a new chapter stays while another run's text waits for it, unless that has lost its card", async () => {
  const run = await novelRun();
  const meta = { title: "归航", volume_id: VOLUME };
  const chapter = await run.approve(
    await run.stage(longCreate("chapter_card", "chapter_new", meta)),
  );
  const { storage, projectId } = run;
  const later = await agentRunOn(storage, "long", projectId, "run_2");
  // Only staged, not approved, so this text is a waiting proposal and the index doesn't know of it
  // yet.
  await later.rewrite(chapterTarget("chapter_new", "body"), "正文。");
  await expect(run.undo(chapter)).rejects.toThrow("另一项修改「归航 · 正文」要用到它。");

  const { conversation } = await storage.conversations.readCurrent("long", projectId);
  const { activeSessionId } = conversation;
  const { agentState } = composeProposals(storage);
  // The waiting text counts for the session that it belongs to, and not for another.
  expect(await agentState.countReviewable(projectId, activeSessionId)).toBe(1);
  expect(await agentState.countReviewable(projectId, "session_other")).toBe(0);
  // Takes away the session that shows the proposal's card. The proposal itself is neither approved
  // nor rejected by this test, yet it must no longer block the undo.
  const without = deleteConversationSession(conversation, activeSessionId, "next", WRITTEN_AT);
  await storage.conversations.save("long", projectId, without ?? expect.unreachable());
  await run.undo(chapter);
  expect(withoutTimes(await run.index())).toBe(withoutTimes(smallNovel()));
});

test("a delete is undone although a neighbour that it renumbered is gone, and what is gone is not", async () => {
  const run = await novelRun();
  const created = await run.approve(
    await run.stage(longCreate("story_event", "event_new", { title: "事件" })),
  );
  const deleted = await run.approve(await run.stage(deleting(objectTarget("event", "event_5"))));
  // Removes a neighbour that the deletion of `event_5` had renumbered. Undoing that deletion must
  // then put the event back without needing the missing one.
  await run.undo(created);
  await run.undo(deleted);
  expect(withoutTimes(await run.index())).toBe(withoutTimes(smallNovel()));

  const again = await run.approve(
    await run.stage(longCreate("story_event", "event_again", { title: "事件" })),
  );
  const gone = await run.approve(await run.stage(deleting(objectTarget("event", "event_again"))));
  // The creation can't be undone while its object is deleted. Undoing the deletion first brings
  // the object back, after which the creation can go too.
  await expect(run.undo(again)).rejects.toThrow("目标内容在保存后已变化");
  for (const proposal of [gone, again]) await run.undo(proposal);
  expect(withoutTimes(await run.index())).toBe(withoutTimes(smallNovel()));
});
