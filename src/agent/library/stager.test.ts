import { expect, test } from "vitest";
import { createShortWorkspaceContentRevision } from "@/domain/catalog/content-revision";
import type { LibraryMutation } from "@/domain/catalog/library/mutation";
import {
  addLibrary,
  createMutation,
  deviceWithLibrary,
  editMutation,
  STYLE_SKILLS,
} from "../../../tests/support/storage/libraries";
import { LibraryProposalStager } from "./stager";

const RUNNING = new AbortController().signal;

async function setUp(approvalMode = "ask") {
  const made = await deviceWithLibrary();
  const { libraries, storage, overview: selection } = made;
  const stager = new LibraryProposalStager(libraries, storage.files.now);
  const ids = { runId: "run", sessionId: "session", assistantMessageId: "reply" };
  const request = { ...ids, selection, runSettings: { approvalMode } };
  return {
    ...made,
    stager,
    request,
    stage: (mutation: LibraryMutation, callId: string) =>
      stager.stage(request, mutation, callId, RUNNING),
    stored: () => libraries.loadProposals(selection, "session"),
  };
}

test("a reply's edits of one entry fold into one proposal, each based on the one before", async () => {
  const { stage, stored, entry, libraries } = await setUp();
  await stage(editMutation(entry, "旧文", "一"), "a");
  await expect(stage(editMutation(entry, "旧文", "二"), "b")).rejects.toThrow("版本已变化");
  await stage(editMutation(entry, "一", "二"), "c");
  expect(await stored()).toMatchObject([
    { id: "run:a", toolCallIds: ["a", "c"], baseContent: "旧文", mutation: { text: "二" } },
  ]);
  expect((await libraries.applyProposal(entry, "run:a")).status).toBe("accepted");
});

test.each([
  ["", "旧文", "", "新文"],
  ["with its header left", "---\nname: 雨夜\n---\n旧文", "---\nname: 雨夜\n---\n", "新文"],
  ["but for a few words", "雨".repeat(1000), "（原文不变）", "晴".repeat(400)],
])("an emptied text waits under automatic approval too %s", async (_, before, after, next) => {
  const { stage, entry, libraries } = await setUp("auto");
  const text = async () => (await libraries.loadDocument(entry)).content;
  await stage(editMutation(entry, "旧文", before), "a");
  const emptied = await stage(editMutation(entry, before, after), "b");
  expect(emptied).toMatchObject({
    status: "pending",
    statusMessage: "原有的文字大部分会被删去，确认后才会保存。",
    approvalMode: "request-approval",
  });
  expect(await text()).toBe(before);
  // What the run writes in its place is no deletion any more.
  await stage(editMutation(entry, after, next), "c");
  expect(await text()).toBe(next);
});

test.each(["ask", "auto"])("a repeated call id replaces no proposal (%s)", async (mode) => {
  const { stage, stored, entry, overview } = await setUp(mode);
  await stage(editMutation(entry, "旧文", "一"), "call");
  await stage(editMutation(overview, "", "介绍"), "call");
  await stage(createMutation(entry, "甲"), "call");
  await stage(createMutation(entry, "乙"), "call");
  const status = mode === "auto" ? "accepted" : "pending";
  expect((await stored()).map((one) => one.status)).toEqual([status, status, status, status]);
});

test.each([
  ["under automatic approval", "auto", false],
  ["when the author accepts at the end", "ask", false],
  ["when the author accepts early", "ask", true],
])("a new entry that is changed twice ends as one entry %s", async (_, mode, acceptsEarly) => {
  const { stage, stored, overview, libraries } = await setUp(mode);
  let before = "";
  for (const text of ["一", "二", "三"]) {
    const baseRevision = createShortWorkspaceContentRevision(before);
    const changes = { creationId: "new", text, baseRevision, baseProjectRevision: 2 };
    await stage(createMutation(overview, `标题${text}`, changes), text);
    if (acceptsEarly) await libraries.applyProposal(overview, "run:一");
    before = text;
  }
  for (const { id } of await stored()) await libraries.applyProposal(overview, id);
  expect((await libraries.load(overview)).context.entries).toMatchObject([
    { title: "雨夜" },
    { title: "标题三", content: "三" },
  ]);
});

test.each([
  ["loadDocument", []],
  ["saveProposal", ["rejected"]],
])("a run stopped during %s leaves nothing pending or applied", async (step, statuses) => {
  const { request, stored, entry, libraries, storage } = await setUp("auto");
  const stop = new AbortController();
  const stopping = new Proxy(libraries, {
    get(target, member) {
      if (member === step) stop.abort();
      return Reflect.get(target, member);
    },
  });
  const stager = new LibraryProposalStager(stopping, storage.files.now);
  const mutation = editMutation(entry, "旧文", "一");
  expect(await stager.stage(request, mutation, "a", stop.signal)).toBeNull();
  expect((await stored()).map(({ status }) => status)).toEqual(statuses);
});

test("another library than the run's, and a built-in one, are refused", async () => {
  const { stage, stager, request, storage } = await setUp();
  const selection = await addLibrary(storage, { ...STYLE_SKILLS, isBuiltin: true });
  const mutation = createMutation(selection, "甲");
  await expect(stage(mutation, "a")).rejects.toThrow("不在本轮可写范围内");
  await expect(stager.stage({ ...request, selection }, mutation, "a", RUNNING)).rejects.toThrow(
    "不可写",
  );
});
