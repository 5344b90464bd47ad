/*
 * Runs the author's decisions on proposals and questions through a started store, down to the
 * files it writes on a device whose calls can be made to fail. A test stages a proposal, decides
 * on it through the helpers below, then compares the work's text with the stored record of the
 * proposal. The device and the store are shared variables that are set anew before a test, and the
 * helpers read them when called, so a test that restarts the device moves the helpers along with
 * it. Since a decision is tied to the revision of the proposal passed in, tests read the record
 * again after a refused attempt.
 */
import { beforeEach, describe, expect, test } from "vitest";
import type { AgentQuestion } from "@/domain/agent/questions/questions";
import { serializeJson } from "@/domain/core/text/json-text";
import { longWorldbuildingItemContentPath } from "@/domain/novels/files/long-layout";
import { currentLongProposalBatch } from "@/domain/proposals/applying/rebase";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { FaultyDevice, FULL_DISK, NO_FAULTS } from "../../../tests/support/disk/faulty-device";
import { openedDocument } from "../../../tests/support/storage/novels";
import {
  chapterProposal,
  FIRST_SECTION,
  type ProposalStore,
  putSmallWorks,
  reservationOf,
  SMALL_BOOK_ROOT,
  SMALL_NOVEL_ROOT,
  sectionProposal,
  startProposalStore,
  worldItemSwapProposal,
} from "../../../tests/support/storage/stored-proposals";
import { STAGED_AT } from "../../../tests/support/works/proposals";
import { smallNovel } from "../../../tests/support/works/small-novel";

const NOVEL = "longbook_small";
/**
 * The same refusal is expected whether the author changed a document's text or the novel's index
 * after the approval.
 */
const CHANGED_SINCE = "目标内容在保存后已变化，无法撤销；已保留当前内容。";
const body = (chapter: number) => openedDocument(smallNovel(), `file_chapter_${chapter}:body`);

let device: FaultyDevice;
let store: ProposalStore;
// The works are put on the device before the store starts on it, so the store opens over files
// that exist already.
beforeEach(async () => {
  device = new FaultyDevice();
  await putSmallWorks(device.platform);
  store = await startProposalStore(device.platform);
});

const stage = (proposal: AgentProposal) => store.agent.createProposal(proposal);
/**
 * Sends the id and revision of the object passed in, not of what is stored now. Passing an object
 * from before another decision is therefore refused as outdated, which some tests rely on.
 */
const approve = (proposal: AgentProposal) =>
  store.agentState.approveProposal(reservationOf(proposal));
const retry = (proposal: AgentProposal) => store.agentState.retryProposal(reservationOf(proposal));
const undo = (proposal: AgentProposal) => store.agentState.discardProposal(reservationOf(proposal));
/**
 * Reads the record back through the storage, so that a test can compare what was kept with what
 * the call returned.
 */
const stored = ({ workspaceType, projectId, id }: AgentProposal) =>
  store.agent.proposals.load(workspaceType, projectId, id);
const novelIndex = async () => (await store.longProjects.load(NOVEL)).index;
/**
 * Compares as text, so the order of keys counts too. Dropping the times is needed because an
 * approval and its undo may stamp new ones although the content is back to what it was.
 */
const withoutTimes = (value: unknown) => JSON.stringify(value).replace(/"updatedAt":"[^"]+"/g, "");

// The same tests run for a section of a book and for a chapter of a novel. The two differ in the
// document they read and in how the edit is built, so a rule that holds for one kind of work is
// checked for the other as well.
describe.each([
  {
    work: "book",
    document: FIRST_SECTION,
    edit: (id: string, before: string, after: string) => sectionProposal(id, before, after),
  },
  {
    work: "novel",
    document: body(6),
    edit: (id: string, before: string, after: string) =>
      chapterProposal(id, smallNovel(), { chapter: 6, before, after }),
  },
])("an edit in a $work", ({ document, edit }) => {
  // The sample works use a document's id as its text, so the id serves as the content before the
  // edit and after an undo.
  const ORIGINAL = document.documentId;
  const PROPOSED = "雨停了🌧。".repeat(1000); // long enough for the platform's digest
  const text = async () => (await store.documents.read(document)).content;
  const staged = () => stage(edit("proposal_1", ORIGINAL, PROPOSED));

  test("is applied, and undone once", async () => {
    const applied = await approve(await staged());
    // Revision 3 fits one step each for staging, marking as accepting and the commit.
    expect(applied).toMatchObject({ status: "applied", revision: 3 });
    expect([await text(), await stored(applied)]).toEqual([PROPOSED, applied]);
    await expect(store.agentState.rejectProposal(reservationOf(applied))).rejects.toThrow("终态");

    const undone = await undo(applied);
    expect(undone.statusMessage).toBe("已撤销这次修改，恢复到应用前的内容。");
    expect([await text(), await stored(applied)]).toEqual([ORIGINAL, undone]);
    // The undone record is passed with its current revision, so this refusal comes from the
    // missing undo record and not from an outdated reservation.
    await expect(undo(undone)).rejects.toThrow("这项修改没有可用的撤销记录。");
  });

  test("is not undone over text typed since", async () => {
    const applied = await approve(await staged());
    await store.documents.save(document, "作者的新稿");
    await expect(undo(applied)).rejects.toThrow(CHANGED_SINCE);
    // A refused undo leaves the record exactly as it was, revision included, so the same card
    // stays valid.
    expect([await text(), await stored(applied)]).toEqual(["作者的新稿", applied]);
  });

  test("replaces newer text only once its card has shown that text, and an undo brings it back", async () => {
    const proposal = await staged();
    await store.documents.save(document, "作者的新稿");
    // The proposal was built on the original text, so approving it finds other text in place. The
    // approval fails, and the record becomes a conflict whose writes now start from the author's
    // text.
    await expect(approve(proposal)).rejects.toThrow("已发生变化");
    const conflict = await stored(proposal);
    expect([await text(), conflict.status, conflict.statusMessage]).toEqual([
      "作者的新稿",
      "conflict",
      "目标已变化，请检查新差异后重试。",
    ]);
    expect(conflict.documentWrites).toMatchObject([
      { beforeContent: "作者的新稿", finalContent: PROPOSED },
    ]);
    // A conflict has to go through a retry, which stands for the author having seen the new
    // difference. A plain approval is refused by its status alone.
    await expect(approve(conflict)).rejects.toThrow("只有 pending 提案可以批准。");

    // The text moves on once more after the card was built. The retry confirms only what that card
    // showed, so it is refused and the card is built again.
    await store.documents.save(document, "作者又改了");
    await expect(retry(conflict)).rejects.toThrow("已发生变化");

    // The record is read again because the refused retry raised its revision; the old object would
    // no longer match.
    const applied = await retry(await stored(conflict));
    expect(await text()).toBe(PROPOSED);
    await undo(applied);
    // The undo returns the text that the retry replaced, not the original one from before the
    // conflict.
    expect(await text()).toBe("作者又改了");
  });

  test("retried after an error still keeps text typed meanwhile", async () => {
    const proposal = await staged();
    // Only calls under the transactions folder fail, so the intent is not stored and the work
    // stays unlocked. The proposal's own file can still be written, which lets the error be
    // recorded.
    device.faults = (call) => (call.path.includes("transactions/") ? FULL_DISK(call) : undefined);
    await expect(approve(proposal)).rejects.toThrow("无法写入本地工作区文件。");
    device.faults = NO_FAULTS;
    const failed = await stored(proposal);
    expect(failed).toMatchObject({
      status: "error",
      statusMessage: "无法写入本地工作区文件。请检查存储空间。",
    });

    // A card with an error has not shown this text, so retrying it must not count as consent to
    // replace it. The retry turns the error into a conflict instead.
    await store.documents.save(document, "作者的新稿");
    await expect(retry(failed)).rejects.toThrow("已发生变化");
    expect([await text(), (await stored(proposal)).status]).toEqual(["作者的新稿", "conflict"]);
  });

  test("that changes what another has yet to write waits for that one", async () => {
    const first = await staged();
    // The second edit starts from the text that the first one would leave, which is not in the
    // document yet. Its far later creation time puts it after the first.
    const later = edit("proposal_2", PROPOSED, "第二稿");
    const second = await stage({ ...later, createdAt: "2030-01-01T00:00:00.000Z" });
    await expect(approve(second)).rejects.toThrow(`「${first.summary}」。请先接受或拒绝那一项。`);
    // Waiting for another proposal is no fault of this one, so it goes back to pending and can be
    // approved plainly later.
    expect((await stored(second)).status).toBe("pending");
    await approve(first);
    // The refused attempt went through accepting and back, which raised the revision, so the
    // record has to be read again.
    await approve(await stored(second));
    expect(await text()).toBe("第二稿");
  });

  test("is applied once when it is approved twice at the same time", async () => {
    const proposal = await staged();
    // Both calls carry the same revision. The first to mark the record as accepting raises it, and
    // the other no longer matches. Which of them wins isn't fixed, hence the sorted outcomes.
    const outcomes = await Promise.allSettled([approve(proposal), approve(proposal)]);
    expect(outcomes.map(({ status }) => status).toSorted()).toEqual(["fulfilled", "rejected"]);
    expect(await stored(proposal)).toMatchObject({ status: "applied", revision: 3 });
    await expect(approve(proposal)).rejects.toThrow("提案已经更新，请重新检查后再操作。");
  });

  test("that fails half-way locks the work until a reload finishes it", async () => {
    const proposal = await staged();
    // The failure comes when the manifest is written, after the intent has been stored. The work
    // is then partly changed and gets locked, unlike when the intent itself can't be written.
    device.faults = (call) => (call.path.includes("quillmere.json") ? FULL_DISK(call) : undefined);
    await expect(approve(proposal)).rejects.toThrow();
    device.faults = NO_FAULTS;
    // In a locked work the failure isn't recorded, because the recovery has yet to decide the
    // outcome. The record therefore stays at accepting.
    expect((await stored(proposal)).status).toBe("accepting");
    await expect(store.documents.save(document, "新稿")).rejects.toThrow("编辑已锁定");

    // The reload completes the stored intent rather than rolling it back. The save at the end
    // shows that the lock is gone too.
    const { recoveryWarnings } = await store.workspace.reload();
    expect(recoveryWarnings.map(({ message }) => message)).toContain(
      "已恢复上次未完成的智能体提案事务。",
    );
    expect([await text(), (await stored(proposal)).status]).toEqual([PROPOSED, "applied"]);
    await store.documents.save(document, "新稿");
  });
});

describe("in a novel", () => {
  // The swap deletes this item and creates the one on the island, so one proposal covers both
  // directions of an undo.
  const NORTH = `${SMALL_NOVEL_ROOT}/${longWorldbuildingItemContentPath("world_2", "worlditem_1")}`;
  const ISLAND = `${SMALL_NOVEL_ROOT}/${longWorldbuildingItemContentPath("world_2", "worlditem_3")}`;
  const swap = () => stage(worldItemSwapProposal("proposal_1", smallNovel()));

  test("an undo brings back what was deleted and removes what was created", async () => {
    const { backend } = store.files;
    const north = await backend.read(NORTH);
    const applied = await approve(await swap());
    expect([await backend.exists(NORTH), await backend.read(ISLAND)]).toEqual([
      false,
      "岛上有灯塔。",
    ]);
    await undo(applied);
    expect([await backend.read(NORTH), await backend.exists(ISLAND)]).toEqual([north, false]);
    // The index as the running store holds it is compared with the one that a restarted store
    // reads, so an undo that reached memory but not the disk would show.
    const cached = await novelIndex();
    expect(withoutTimes(cached)).toBe(withoutTimes(smallNovel()));
    const restarted = await startProposalStore(device.restarted().platform);
    expect((await restarted.longProjects.load(NOVEL)).index).toEqual(cached);
  });

  test("a missing file blocks neither a delete nor its undo", async () => {
    // Removes the file behind the store's back while the index still lists the item.
    await store.files.backend.delete(NORTH);
    await undo(await approve(await swap()));
    expect(withoutTimes(await novelIndex())).toBe(withoutTimes(smallNovel()));
  });

  test("document times that the app writes later don't block an undo, and are kept", async () => {
    await store.documents.save(body(7), "第七章");
    const before = { chapter: 6, before: body(6).documentId, after: "第六章" };
    // The proposal is built on the index as it stands after the save above, not on the sample, so
    // that it doesn't start out of date.
    const applied = await approve(
      await stage(chapterProposal("proposal_1", await novelIndex(), before)),
    );
    const { updatedAt } = await novelIndex();
    await store.documents.save(body(1), "一");
    await store.documents.save(openedDocument(smallNovel(), smallNovel().bookLine.id), "主线");
    await store.documents.refreshTimes();
    const { bookLine } = await novelIndex();
    // Makes sure that the refresh did change the index after the approval. Without that, the undo
    // below would have nothing to be blocked by.
    expect(bookLine.updatedAt > updatedAt).toBe(true);

    await undo(applied);
    expect((await store.documents.read(body(6))).content).toBe(body(6).documentId);
    // The whole entry is compared, its time included: the undo takes back the proposal's own
    // changes and leaves the newer time in place.
    expect((await novelIndex()).bookLine).toEqual(bookLine);
  });

  test("nor does a chapter's status that the app corrects with the times", async () => {
    await store.documents.save(body(6), "初稿");
    await store.documents.save(body(6), "二稿");
    // The new text is a heading without prose, which is what makes the refresh correct the status
    // of the chapter.
    const edit = { chapter: 6, before: "二稿", after: "# 只有标题" };
    const applied = await approve(
      await stage(chapterProposal("proposal_1", await novelIndex(), edit)),
    );
    await store.documents.refreshTimes();
    await undo(applied);
    expect((await store.documents.read(body(6))).content).toBe("二稿");
    // Chapters are counted from zero here, so index 5 is chapter 6.
    expect((await novelIndex()).chapters[5]?.bodyStatus).toBe("written");
  });

  test("an undo is refused when the author has changed what the proposal made", async () => {
    const applied = await approve(await swap());
    const path = `${SMALL_NOVEL_ROOT}/long/index.json`;
    // Renames the created item in the stored index, as an author's edit would. Undoing the
    // creation would now throw that edit away.
    const renamed = (await store.files.backend.read(path)).replace("东岛", "西岛");
    await store.files.writer.write(path, renamed);
    await expect(undo(applied)).rejects.toThrow(CHANGED_SINCE);
    expect(await store.files.backend.read(path)).toBe(renamed);
  });

  test("an old proposal with two whole indexes is rewritten, unless the work is locked", async () => {
    const edit = { chapter: 6, before: body(6).documentId, after: "第六章" };
    const proposal = await stage(chapterProposal("proposal_1", smallNovel(), edit));
    // Narrows the optional batch for the type checker, and fails the test if the proposal has
    // none.
    const batch = proposal.longOperationBatch ?? expect.unreachable();
    // Rebuilds the batch in the older form, then writes it straight to the proposal's file so that
    // the store meets it as a leftover.
    const longOperationBatch = currentLongProposalBatch(batch, smallNovel(), STAGED_AT);
    const { backend } = store.files;
    const path = `${SMALL_NOVEL_ROOT}/agent/proposals/proposal_1.json`;
    const old = serializeJson({ ...proposal, longOperationBatch });
    await backend.write(path, old);

    // A locked work can still be read: the proposal comes back in the current form while its file
    // keeps the old bytes.
    store.agent.locks.lockProject(NOVEL);
    expect((await store.agent.proposals.select("long", NOVEL)).proposals).toEqual([proposal]);
    expect(await backend.read(path)).toBe(old);
    // The reload has to come first because it lifts the lock. Loading the state without a scope
    // then goes through all proposals and rewrites the old one.
    await store.workspace.reload();
    await store.agentState.loadWorkspaceState(NOVEL);
    expect(await backend.read(path)).toBe(serializeJson(proposal));
    // The object from before the rewrite is still accepted, so the rewrite kept the revision.
    expect((await approve(proposal)).status).toBe("applied");
  });

  test("a delete of something that has changed since is a conflict", async () => {
    const proposal = await swap();
    const path = `${SMALL_NOVEL_ROOT}/long/index.json`;
    // Changes the item in the index after the proposal was staged, so the delete would remove
    // something other than what its card described.
    await store.files.writer.write(
      path,
      (await store.files.backend.read(path)).replace("北境", "北疆"),
    );
    await expect(approve(proposal)).rejects.toThrow();
    expect(await stored(proposal)).toMatchObject({
      status: "conflict",
      statusMessage: "提案涉及的对象或关联影响已改变，请重新生成提案后审阅。",
    });
    // The conflict is found before any file is touched, so the item to delete is still there.
    expect(await store.files.backend.exists(NORTH)).toBe(true);
  });
});

test("accepting keeps the author's changes to a book's structure", async () => {
  const proposal = await stage(sectionProposal("proposal_1", "doc_body-1", "雨停了。"));
  // The title changes between staging and approval. The approval has to work on the manifest as it
  // is now, since writing back the staged one would lose the new title.
  await store.changes.renameProject("book_small", "short", "新书名");
  await approve(proposal);
  expect(await store.books.loadManifest("short", "book_small")).toMatchObject({
    title: "新书名",
    revision: 9,
  });
});

test("an approval that a kill cut off is settled by the load that shows its card", async () => {
  const proposal = await stage(sectionProposal("proposal_1", "doc_body-1", "雨停了。"));
  const scope = { proposalIds: ["proposal_1"], assistantMessageIds: [] };
  const load = () => store.agentState.loadWorkspaceState("book_small", scope);
  // Holds the promise of a load that starts while the approval is under way. The hook can't wait
  // for it, and the length check keeps the calls of that load from starting more.
  const during: unknown[] = [];
  device.faults = ({ path }) => {
    if (path.includes("transactions/") && during.length === 0) during.push(load());
    return undefined;
  };
  await approve(proposal);
  // The load must not take a running approval for one that was cut off: it reports the proposal as
  // applied and gives no warning.
  expect(await during[0]).toMatchObject({ proposals: [{ status: "applied" }], warnings: [] });

  // The second half needs the proposal undecided again, so it starts over on a new device.
  device = new FaultyDevice();
  await putSmallWorks(device.platform);
  store = await startProposalStore(device.platform);
  await stage(proposal);
  // The device dies at the first call under the transactions folder. By then the record says
  // accepting, but no intent has been stored.
  device.faults = ({ path }) => (path.includes("transactions/") ? "dies" : undefined);
  void approve(proposal);
  await device.death;
  device = device.restarted();
  // A new store remembers no running approvals, so an accepting record can only be a leftover.
  store = await startProposalStore(device.platform);
  // With a full disk the repair can't be stored. The load still succeeds, shows the record as it
  // stands and gives no warning for a repair that didn't happen.
  device.faults = FULL_DISK;
  expect(await load()).toMatchObject({ proposals: [{ status: "accepting" }], warnings: [] });
  device.faults = NO_FAULTS;
  const { proposals, warnings } = await load();
  const statusMessage = "批准事务尚未落盘时应用中断，可重新审阅后重试。";
  expect(proposals).toMatchObject([{ status: "error", statusMessage }]);
  expect(warnings).toEqual([
    "作品 book_small 的提案 proposal_1 在批准前中断，已恢复为可重试状态。",
  ]);
  // The warning belongs to the load that made the repair; a later one finds an ordinary error and
  // stays silent.
  expect(await load()).toMatchObject({ proposals, warnings: [] });
});

test("of 2,000 proposals, only those that the conversation shows are opened", async () => {
  const waiting = await stage(sectionProposal("proposal_0", "", "雨"));
  // Gives one record in each state, to be copied under other ids below.
  const rejected = await store.agentState.rejectProposal(reservationOf(waiting));
  for (let number = 1; number < 2000; number += 1) {
    const id = `proposal_${number}`;
    const assistantMessageId = `reply_${number}`;
    // A remainder of zero picks the waiting record, so proposals 9, 18, 27 and so on wait, while 7
    // and 8 are rejected ones.
    const text = serializeJson({ ...(number % 9 ? rejected : waiting), id, assistantMessageId });
    await store.files.backend.write(`${SMALL_BOOK_ROOT}/agent/proposals/${id}.json`, text);
  }
  device = device.restarted();
  await startProposalStore(device.platform); // builds the index of settled proposals

  // Restarts once more so that what the last store held in memory can't answer in place of the
  // files.
  device = device.restarted();
  const opened = new Set<string | undefined>();
  device.faults = ({ name, path }) => {
    if (name === "readText" && path.includes("/proposals/"))
      opened.add(/proposal_\w+/.exec(path)?.[0]);
    return undefined;
  };
  const { agentState } = await startProposalStore(device.platform);
  const load = async (assistantMessageIds: string[]) => {
    // The last id has no file and is expected to be left out without an error.
    const scope = { proposalIds: ["proposal_7", "proposal_9", "gone"], assistantMessageIds };
    const { proposals } = await agentState.loadWorkspaceState("book_small", scope);
    return proposals.map(({ id }) => id).toSorted();
  };
  expect(await load([])).toEqual(["proposal_7", "proposal_9"]);
  // Neither starting the store nor loading the state opened another proposal, although some 220
  // are waiting.
  expect([...opened].toSorted()).toEqual(["proposal_7", "proposal_9"]);
  // One that its reply doesn't name is found among all that wait.
  expect(await load(["reply_8", "reply_18"])).toEqual([
    "proposal_18",
    "proposal_7",
    "proposal_8",
    "proposal_9",
  ]);
}, 60_000);

describe("a question", () => {
  const QUESTION: AgentQuestion = {
    schemaVersion: 1,
    id: "question_set",
    runId: "run_1",
    projectId: NOVEL,
    workspaceType: "long",
    questions: [{ id: "question_1", prompt: "谁来敲门？", options: [] }],
    status: "pending",
    createdAt: STAGED_AT,
    answeredAt: null,
  };
  // The question offers no options, so the answer has free text and no option id.
  const selection = { questionId: "question_1", optionId: null, text: "邮差" };
  const ANSWER = { questionSetId: QUESTION.id, selections: [selection], answeredAt: STAGED_AT };

  test("is staged and answered once, however often either is delivered", async () => {
    const { agentState } = store;
    await agentState.stageQuestion(QUESTION);
    // Staging the same content again returns what is stored. The same id with other content is
    // refused, as the changed run id shows.
    expect(await agentState.stageQuestion(QUESTION)).toEqual(QUESTION);
    await expect(agentState.stageQuestion({ ...QUESTION, runId: "run_2" })).rejects.toThrow(
      "内容不同",
    );
    // Names a question that the set doesn't contain. It is refused without ending the set, so the
    // proper answer still goes through.
    const misfit = { ...ANSWER, selections: [{ ...selection, questionId: "question_2" }] };
    await expect(agentState.answerQuestion(misfit)).rejects.toThrow("问题回答不完整");

    const answered = await agentState.answerQuestion(ANSWER);
    expect(await agentState.answerQuestion(ANSWER)).toEqual(answered);
    // Even the time alone makes it a different answer; only an exact repeat counts as the same
    // delivery.
    const later = { ...ANSWER, answeredAt: "2026-01-03T00:00:00.000Z" };
    await expect(agentState.answerQuestion(later)).rejects.toThrow("问题已结束，不能重复回答。");
    expect((await agentState.loadWorkspaceState(NOVEL)).questions).toEqual([
      { ...QUESTION, status: "answered", answeredAt: STAGED_AT },
    ]);
  });

  test("that is answered can be cancelled only when its run is gone", async () => {
    const { agentState } = store;
    await agentState.stageQuestion(QUESTION);
    await agentState.answerQuestion(ANSWER);
    await expect(agentState.cancelQuestion(QUESTION.id, "stopped")).rejects.toThrow("补偿取消");
    // The expected record has no answer time, as it is built from the unanswered question:
    // cancelling takes the answer back.
    const cancelled = { ...QUESTION, status: "cancelled" };
    expect(await agentState.cancelQuestion(QUESTION.id, "unrecoverable")).toEqual(cancelled);
    // Once cancelled, the reason that was refused before is accepted, since there is nothing left
    // to change.
    expect(await agentState.cancelQuestion(QUESTION.id, "stopped")).toEqual(cancelled);
    await expect(agentState.cancelQuestion("question_9", "stopped")).rejects.toThrow("问题不存在");
  });
});
