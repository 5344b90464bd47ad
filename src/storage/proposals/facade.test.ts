/*
 * Drives the stored proposals of a small book through a simulated device, and checks what lies on
 * disk after each refusal, failure or restart. Each test starts with one pending proposal,
 * referenced in its reply, and many compare a snapshot of the book's files from before a call with
 * one from after it. The intent tests either hand an intent to `commit` or write it to disk as if
 * a run had been cut off, then restart the store and read its warnings and locks. A refused
 * operation has to leave the files as they were, and an intent that can't be replayed has to keep
 * the work locked.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { revisionForContent } from "@/domain/agent/revisions";
import { serializeJson } from "@/domain/core/text/json-text";
import type { AgentProposalIntent } from "@/domain/proposals/intent";
import { referenceProposalsInConversation } from "@/domain/proposals/message-references";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { FaultyDevice } from "../../../tests/support/disk/faulty-device";
import { textsIn } from "../../../tests/support/storage/files";
import {
  conversationWithReply,
  FIRST_SECTION,
  type ProposalStore,
  putSmallWorks,
  SMALL_BOOK_ROOT,
  sectionProposal,
  startProposalStore,
} from "../../../tests/support/storage/stored-proposals";
import { STAGED_AT } from "../../../tests/support/works/proposals";
import { fileWrite } from "./transactions/intent-files";

const BOOK = ["short", "book_small"] as const;
const OWN_FILE = "agent/proposals/proposal_1.json";
const INTENT_FILE = "transactions/agent-proposal-intent.json";
const GENERATION_FILE = "transactions/agent-proposal-generation-intent.json";
const ACCEPTING = { status: "accepting", statusMessage: null, decidedAt: STAGED_AT } as const;

/**
 * Set anew before each test, and `restart` replaces the first two. The helpers below therefore
 * read these variables when they are called, and a test must not keep an old `store` across a
 * restart.
 */
let device: FaultyDevice;
let store: ProposalStore;
let pending: AgentProposal;
beforeEach(async () => {
  device = new FaultyDevice();
  await putSmallWorks(device.platform);
  store = await startProposalStore(device.platform);
  pending = await store.agent.createProposal(
    sectionProposal("proposal_1", "doc_body-1", "雨停了。"),
  );
});

/**
 * Writes past the repositories, so that a test can plant damaged files or ones that came from
 * elsewhere.
 */
const put = (file: string, text: string) =>
  store.files.backend.write(`${SMALL_BOOK_ROOT}/${file}`, text);
const bookFiles = () => textsIn(store.files.backend, SMALL_BOOK_ROOT);
/**
 * Opens a second store on what the first one left on the device. Recovery runs while it starts,
 * and its warnings are the result.
 */
async function restart(): Promise<readonly string[]> {
  device = device.restarted();
  store = await startProposalStore(device.platform);
  return store.warnings;
}

describe("a proposal's file", () => {
  test("is created once, and never replaced by another proposal of its id", async () => {
    // Creating the same proposal again gives back the stored one. The facade then references it a
    // second time, which must not double the id in the reply.
    expect(await store.agent.createProposal(pending)).toEqual(pending);
    const { conversation } = await store.conversations.readCurrent(...BOOK);
    expect(conversation.messages[0]?.proposalIds).toEqual(["proposal_1"]);
    // The id is the same but the content differs, so this counts as another proposal and the
    // stored one stays.
    const other = { ...pending, summary: "另一个" };
    await expect(store.agent.createProposal(other)).rejects.toThrow(
      "提案已发生变化，请刷新后重试。",
    );
  });

  test("is not created for a stopped run", async () => {
    // The signal is aborted before the call, so neither the proposal's file nor the reference in
    // the reply may appear.
    const before = await bookFiles();
    const creating = store.agent.createProposal(
      { ...pending, id: "proposal_2" },
      AbortSignal.abort(),
    );
    await expect(creating).rejects.toThrow("智能体运行已停止。");
    expect(await bookFiles()).toEqual(before);
  });

  test("changes only from its stored revision, along the allowed transitions", async () => {
    const { proposals } = store.agent;
    // This update makes `pending` stale. The next call fails because of the old revision, while
    // the one after it starts from the current proposal and fails only because of the transition.
    const accepting = await proposals.update(pending, ACCEPTING);
    await expect(proposals.update(pending, ACCEPTING)).rejects.toThrow("提案已发生变化");
    await expect(proposals.update(accepting, { ...ACCEPTING, status: "rejected" })).rejects.toThrow(
      "提案状态不能从 accepting 变为 rejected。",
    );
  });

  test("wins over the cache and over a damaged index", async () => {
    const { proposals } = store.agent;
    // This reads the proposal once before it changes, so that a stale copy would show in the later
    // selects.
    expect((await proposals.select(...BOOK)).proposals).toEqual([pending]);
    const rejected = await proposals.update(pending, { ...ACCEPTING, status: "rejected" });
    // The index is now cut-off JSON. The predicate `() => true` asks for every proposal to be
    // opened, the decided one included, so the result has to come from its own file.
    await put("agent/proposal-index.json", "{");
    expect((await proposals.select(...BOOK, () => true)).proposals).toEqual([rejected]);
    // Has the same id and revision as the stored proposal and differs only in its summary. A cache
    // that compared no more than revisions would miss it.
    const synced = { ...rejected, summary: "来自另一台设备" };
    await put(OWN_FILE, serializeJson(synced));
    expect((await proposals.select(...BOOK, () => true)).proposals).toEqual([synced]);
  });
});

test("reconciling reports damaged, unreferenced and missing proposals", async () => {
  // The proposal is stored before its reply is looked up, so the call fails but leaves the file
  // behind as an orphan.
  const orphan = { ...pending, id: "proposal_2", assistantMessageId: "gone" };
  await expect(store.agent.createProposal(orphan)).rejects.toThrow("助手消息不存在");
  // The file named for proposal_1 now holds another id. It is reported twice: as invalid, and as
  // missing, because the reply still references proposal_1.
  await put(OWN_FILE, serializeJson({ ...pending, id: "proposal_9" }));
  await put("agent/proposals/notes.json", "{}");
  const { proposals, diagnostics, complete } = await store.agent.reconcileProposals(...BOOK);
  // The orphan can be read and is therefore returned; `complete` is false because of the problems
  // found.
  expect([proposals, complete]).toEqual([[orphan], false]);
  expect(diagnostics.map(({ code, proposalId }) => `${code} ${proposalId}`)).toEqual([
    "invalid-proposal proposal_1",
    "orphan-proposal proposal_2",
    "missing-proposal proposal_1",
  ]);
});

test("a locked work can be listed, but not changed", async () => {
  // Done before the lock, as an update is a change too. The rejected proposal still has to appear
  // among the summaries.
  await store.agent.proposals.update(pending, { ...ACCEPTING, status: "rejected" });
  store.agent.locks.lockProject("book_small");
  const before = await bookFiles();
  expect((await store.agent.proposals.select(...BOOK)).summaries).toHaveLength(1);
  const locked = "作品的智能体事务尚未恢复，编辑已锁定。";
  await expect(store.agent.createProposal({ ...pending, id: "proposal_2" })).rejects.toThrow(
    locked,
  );
  // Questions differ from proposals here: while the work is locked, even listing them is refused.
  await expect(store.agent.questions.list(...BOOK)).rejects.toThrow(locked);
  expect(await bookFiles()).toEqual(before);
});

describe("an intent", () => {
  // The revision of a text that stages/body-2.md does not hold, so deleting that file on this
  // condition is a conflict.
  const expected = revisionForContent("doc_body-1");
  // Adds one write to an otherwise valid intent, so that a refusal can only come from that write.
  // The null says that the file must not exist yet.
  const writing = (path: string, content = "{}") => ({
    fileWrites: [fileWrite(path, null, content), ownWrite()],
  });
  // The final state of the proposal, which an intent must carry. It expects the file exactly as
  // `pending` was serialized and raises the revision from 1 to 2. With a status other than
  // applied, `appliedAt` stays null.
  const ownWrite = (status = "applied") =>
    fileWrite(
      OWN_FILE,
      revisionForContent(serializeJson(pending)),
      serializeJson({
        ...pending,
        revision: 2,
        status,
        decidedAt: STAGED_AT,
        appliedAt: status === "applied" ? STAGED_AT : null,
      }),
    );
  // Valid as it stands; a test replaces just the fields that it is about.
  const intent = (changes: Partial<AgentProposalIntent>): AgentProposalIntent => ({
    schemaVersion: 1,
    operationId: "operation_1",
    projectId: "book_small",
    workspaceType: "short",
    proposalId: "proposal_1",
    proposalRevision: 1,
    fileWrites: [ownWrite()],
    fileDeletes: [],
    createdAt: STAGED_AT,
    ...changes,
  });

  // The rows hold functions because the table is built before `beforeEach` has set `pending`,
  // which `ownWrite` reads.
  test.each<[string, () => Partial<AgentProposalIntent>]>([
    ["保留路径", () => writing("conversation-data/a.json")],
    ["保留路径", () => writing("transactions/a.json")],
    ["保留路径", () => writing("a.md.tmp-1")],
    ["不能修改其它提案文件", () => writing("agent/proposals/proposal_2.json")],
    ["无效 JSON", () => writing("a.json", "{")],
    [
      "不能删除项目或审批真值",
      () => ({ fileDeletes: [{ path: "quillmere.json", expectedContentRevision: expected }] }),
    ],
    ["缺少可重放的最终提案状态", () => ({ fileWrites: [fileWrite("a.md", null, "")] })],
    [
      "必须基于已保存提案",
      () => ({ fileWrites: [{ ...ownWrite(), expectedContentRevision: null }] }),
    ],
    ["与事务身份不匹配", () => ({ fileWrites: [ownWrite("rejected")] })],
  ])("is neither committed nor replayed: %s", async (refusal, changes) => {
    // The check comes before the first write, so even the valid write beside the bad one leaves no
    // trace.
    const before = await bookFiles();
    await expect(store.agent.transactions.commit(intent(changes()))).rejects.toThrow(refusal);
    expect(await bookFiles()).toEqual(before);

    // The same intent now lies on disk, as after a crash, and has to be refused by the recovery as
    // well.
    await put(INTENT_FILE, serializeJson(intent(changes())));
    expect(await restart()).toContainEqual(expect.stringContaining("智能体事务损坏，已备份到"));
    // The first restart moved the intent to a backup, yet the second still finds the work locked:
    // a backup does not settle the damage.
    expect(await restart()).toContain("作品存在未解决的损坏智能体事务，编辑保持锁定。");
    expect(store.agent.locks.lockedProjectIds()).toEqual(["book_small"]);
  });

  // Both intents are well formed and fail only against the files on disk: one path is already
  // taken, the other file has a different revision.
  test.each<[string, () => Partial<AgentProposalIntent>]>([
    ["a new file exists", () => writing(FIRST_SECTION.documentPath)],
    [
      "a file to delete has changed",
      () => ({ fileDeletes: [{ path: "stages/body-2.md", expectedContentRevision: expected }] }),
    ],
  ])("is a conflict when %s", async (_name, changes) => {
    const before = await bookFiles();
    await expect(store.agent.transactions.commit(intent(changes()))).rejects.toThrow("已发生变化");
    expect(await bookFiles()).toEqual(before);
  });

  test("is refused beside another intent", async () => {
    // The mere presence of another transaction's intent is enough; this one has no content to
    // speak of.
    await put("transactions/append-intent.json", "{}");
    await expect(store.agent.transactions.commit(intent({}))).rejects.toThrow("尚未完成的写入事务");
  });

  test("that landed in a failed write and cannot be removed keeps the work locked", async () => {
    // The move puts the intent in place and then reports an error, and any other step on that path
    // fails, its removal included. The commit thus ends in an error while its intent is still on
    // disk.
    device.faults = ({ name, path }) => {
      if (!path.endsWith(INTENT_FILE)) return undefined;
      return name === "move" ? "fails afterwards" : "fails";
    };
    await expect(store.agent.transactions.commit(intent({}))).rejects.toThrow();
    // The lock covers the whole work, so the author's own save is refused until a restart has
    // replayed the intent.
    await expect(store.documents.save(FIRST_SECTION, "新稿")).rejects.toThrow("编辑已锁定");
    expect(await restart()).toContain("已恢复上次未完成的智能体提案事务。");
  });
});

describe("superseding", () => {
  const replacement = () => ({ ...pending, id: "proposal_2" });
  const statuses = async () =>
    (await store.agent.proposals.select(...BOOK)).summaries.map(({ status }) => status);
  // An intent as an interrupted run would leave it. `referenced` sets which proposals the reply
  // names, the one part that the tests below vary.
  const storedIntent = (referenced: readonly string[]) =>
    serializeJson({
      operationId: "operation_1",
      projectId: "book_small",
      workspaceType: "short",
      previousReservation: { proposalId: "proposal_1", proposalRevision: 1 },
      previousFinal: { ...pending, revision: 2, status: "rejected", decidedAt: STAGED_AT },
      replacement: replacement(),
      conversationExpectedRevision: revisionForContent(""),
      createdAt: STAGED_AT,
      schemaVersion: 1,
      conversation: referenceProposalsInConversation(conversationWithReply(), pending, referenced),
    });

  test("is refused once the proposal is being accepted, and by a proposal of the same id", async () => {
    const sameId = { ...replacement(), id: "proposal_1" };
    await expect(store.agent.supersedeProposal(pending, sameId, STAGED_AT)).rejects.toThrow(
      "identity mismatch",
    );
    // Accepting raises the stored revision, so `pending` no longer matches it and the replacement
    // is refused.
    await store.agent.proposals.update(pending, ACCEPTING);
    await expect(store.agent.supersedeProposal(pending, replacement(), STAGED_AT)).rejects.toThrow(
      "已发生变化",
    );
    expect(await statuses()).toEqual(["accepting"]);
  });

  test("an intent of version 1 is replayed", async () => {
    // The reply names both proposals, so the replay can store the rejection, the replacement and
    // the conversation together.
    await put(GENERATION_FILE, storedIntent(["proposal_1", "proposal_2"]));
    expect(await restart()).toContain("已恢复上次未完成的提案 generation 事务。");
    expect(await statuses()).toEqual(["rejected", "pending"]);
    expect((await store.agent.reconcileProposals(...BOOK)).complete).toBe(true);
  });

  test("an intent whose reply lacks a reference is backed up, and locks the work", async () => {
    // The reply does not name proposal_1, which the intent rejects. Nothing of it is replayed, and
    // the old proposal stays pending.
    await put(GENERATION_FILE, storedIntent(["proposal_2"]));
    expect(await restart()).toContainEqual(expect.stringContaining("提案 generation 事务损坏"));
    expect(() => store.agent.locks.assertMutable("book_small")).toThrow(
      "作品的提案 generation 事务尚未恢复。",
    );
    expect(await statuses()).toEqual(["pending"]);
  });
});
