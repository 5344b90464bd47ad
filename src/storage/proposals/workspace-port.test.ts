/*
 * Exercises the workspace port that the writing agent reads through, on an in-memory platform with
 * small works in it. The first group covers the context a run starts with: active target,
 * directory, AGENTS.md, pending proposals and the window of chapters. The second covers `read` and
 * `list`, with their refusals and with a run that is stopped midway. Tests of sizes and windows
 * use generated novels, and some call the context builders directly.
 */
import { describe, expect, test } from "vitest";
import { composeProposals } from "@/application/compose-proposals";
import { writingAgentRuntimeContextSchema } from "@/domain/agent/runtime-context";
import type { WritingAgentTarget } from "@/domain/agent/targets";
import { toAppError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { collectLongWorkspaceFileReferences } from "@/domain/novels/files/references";
import { resolveLongTargetFileReference } from "@/domain/proposals/planning/long/locations";
import { memoryPlatform } from "@/platform/memory/platform";
import {
  putSmallWorks,
  reservationOf,
  SMALL_BOOK_ROOT,
  sectionProposal,
  startProposalStore,
} from "../../../tests/support/storage/stored-proposals";
import { appStorageOn } from "../../../tests/support/storage/workspace";
import { generatedNovel } from "../../../tests/support/works/novel";
import { writeOpenNovel } from "../../../tests/support/works/open-novel";
import { sectionEditProposal } from "../../../tests/support/works/proposals";
import { smallNovel } from "../../../tests/support/works/small-novel";
import { pendingSummaries } from "./context/builder";
import { longDirectory, longTargetForDocument } from "./context/long";

/**
 * Never aborted, for the calls in which stopping plays no part.
 */
const { signal } = new AbortController();
/**
 * Project id and workspace type in the order in which the port's methods take them, to be spread
 * into a call.
 */
const BOOK = ["book_small", "short"] as const;
const DRAFT = { workspaceType: "short", kind: "draft", id: "draft" } as const;

/**
 * Gives each test its own device, so that files written by one are not seen by another. `write`
 * takes paths relative to the small book's folder.
 */
async function smallWorks() {
  const device = memoryPlatform();
  await putSmallWorks(device);
  const storage = await startProposalStore(device);
  const port = composeProposals(storage).workspacePort;
  const bookContext = (activeDocumentId = "doc_body-1") =>
    port.loadRuntimeContext({ projectId: "book_small", workspaceType: "short", activeDocumentId });
  const write = (path: string, text: string) =>
    storage.files.writer.write(`${SMALL_BOOK_ROOT}/${path}`, text);
  return { storage, port, bookContext, write };
}

describe("a run's context", () => {
  // A document that doesn't exist gives no target, but the context still loads, with the character
  // stage.
  test.each([
    ["doc_state-2", "draft", { id: "section_2", document: "character_state" }],
    ["doc_intro", "plot", { id: "stage_intro" }],
    ["doc_characters", "character", { id: "character_design" }],
    ["doc_gone", "character", null],
  ])("follows the open document %s", async (documentId, stage, activeTarget) => {
    const { bookContext } = await smallWorks();
    // Objects are matched in part, but the length of an array counts: there must be exactly three
    // stages, the last one disabled.
    const plotStages = [{ id: "stage_plot" }, { id: "stage_intro" }, { status: "disabled" }];
    expect(await bookContext(documentId)).toMatchObject({
      activeTarget,
      directory: { stage, plotStages },
    });
  });

  test("names the overview of a character list by the id that the tools accept", async () => {
    const { storage, port, bookContext } = await smallWorks();
    const toList = { type: "set-format", format: "list" } as const;
    await storage.books.mutateCharacterStructure("short", "book_small", 7, toList);
    const { activeTarget, directory } = await bookContext("doc_characters");
    expect(activeTarget).toMatchObject({ kind: "character_overview", id: "character_design" });
    expect(directory).toMatchObject({
      characterFormat: "list",
      characters: [{ title: "人物设定" }],
    });
    // Reads with the very target that the context gave out. Had it been null, `read` would be null
    // too and the title check would fail.
    const read = activeTarget && (await port.read(...BOOK, activeTarget, false, signal));
    expect(read?.title).toBe("人物概览");
  });

  test("counts AGENTS.md in code points, and does without one", async () => {
    const { port, bookContext, write } = await smallWorks();
    const diagnostics = async () => (await port.capabilities(...BOOK)).diagnostics;
    expect((await bookContext()).agentsMd).toBe("");
    expect(await diagnostics()).toEqual([expect.stringContaining("缺少 AGENTS.md")]);
    // An emoji is one code point but two UTF-16 units: 10,000 of them have the length 20,000 and
    // still are within the limit.
    await write("AGENTS.md", "😀".repeat(10_000));
    expect((await bookContext()).agentsMd).toHaveLength(20_000);
    expect(await diagnostics()).toEqual([]);
    // One code point too many, though the string is only about half as long as the accepted one.
    // The context is refused, while `capabilities` still answers and reports the problem as a
    // diagnostic.
    await write("AGENTS.md", "字".repeat(10_001));
    expect(await bookContext().catch(toAppError)).toMatchObject({
      message: "作品写作方法超过 10,000 字符，不能启动写作智能体。",
    });
    expect(await diagnostics()).toEqual([expect.stringContaining("超过 10,000 字符")]);
  });

  test("lists a proposal until it is decided, and waits for an approval under way", async () => {
    const { storage, port, bookContext } = await smallWorks();
    const proposal = sectionProposal("proposal_1", "doc_body-1", "雨停了。");
    await storage.agent.createProposal(proposal);
    expect((await bookContext()).pendingProposals).toMatchObject([{ id: "proposal_1" }]);

    // Set in `finally`, so that the loop below also ends if the approval fails.
    let isDone = false;
    const approval = storage.agentState.approveProposal(reservationOf(proposal)).finally(() => {
      isDone = true;
    });
    // Keeps asking while the approval is under way. A call that met the half-finished transaction
    // and threw would fail the test here.
    while (!isDone) await port.capabilities(...BOOK);
    expect((await bookContext()).pendingProposals).toEqual([]);
    expect(await approval).toMatchObject({ status: "applied" });
  });

  test("takes the newest of too many pending proposals, with their summaries cut", async () => {
    const base = sectionEditProposal({ summary: "😀".repeat(5000) });
    // Times fall as `i` grows, so `proposal_0` is the newest. Of 1002 proposals the first 1000
    // stay, and `proposal_1000` and `proposal_1001` drop out.
    const proposals = Array.from({ length: 1002 }, (_, i) => ({
      ...base,
      id: `proposal_${i}`,
      createdAt: new Date(2e12 - i).toISOString(),
    }));
    const context = await (await smallWorks()).bookContext();
    // Parsed by the schema of the context, to show that the shortened list is one that it accepts.
    const { pendingProposals } = parse(writingAgentRuntimeContextSchema, {
      ...context,
      pendingProposals: pendingSummaries(proposals),
    });
    expect(pendingProposals).toHaveLength(1000);
    // 999 emoji and the ellipsis make 1000 code points, so the cut counts the ellipsis and splits
    // no emoji.
    expect(pendingProposals.at(-1)).toMatchObject({
      id: "proposal_999",
      summary: `${"😀".repeat(999)}…`,
    });
  });

  test("is built for a novel with more scopes than the record takes", async () => {
    const device = memoryPlatform();
    await device.claimWorkspace();
    const novel = generatedNovel({ chapters: 3400, volumes: 34, characters: 1, recorded: 0 });
    const documentId = "file_chapter_1500:body";
    await writeOpenNovel(device.files, { novel, documentId, texts: {} });
    const { directory } = await composeProposals(
      appStorageOn(device),
    ).workspacePort.loadRuntimeContext({
      projectId: novel.bookId,
      workspaceType: "long",
      activeDocumentId: documentId,
    });
    if (directory.kind !== "long") throw new Error("Expected a novel's directory.");
    expect(directory.legalListScopes).toHaveLength(10_000);
    // With chapter 1500 open, the window has the 3 chapters before it, the chapter itself and the
    // 10 after it: 1497 to 1510.
    expect(directory.chapterWindow.map(({ bookPosition }) => bookPosition)).toEqual(
      Array.from({ length: 14 }, (_, i) => 1497 + i),
    );
  }, 30_000);

  // With no chapter open, the first 3 and the last 10 are shown: all of 13, but of 14 the fourth
  // is left out. With one open, it is up to 3 before and 10 after, and a side that runs short
  // isn't made up for on the other: chapter 2 gives 1 to 12, chapter 30 gives 27 to 30.
  test.each([
    [13, "file_long-book-line", "1,2,3,4,5,6,7,8,9,10,11,12,13"],
    [14, "file_long-book-line", "1,2,3,5,6,7,8,9,10,11,12,13,14"],
    [30, "file_chapter_2:card", "1,2*,3,4,5,6,7,8,9,10,11,12"],
    [30, "file_chapter_30:handoff", "27,28,29,30*"],
  ])("of %i chapters with %s open shows %s", (chapters, documentId, shown) => {
    const { chapterWindow } = longDirectory(generatedNovel({ chapters, volumes: 2 }), documentId);
    // The star marks the active entry, so one string checks both positions and marking.
    const places = chapterWindow.map((entry) => `${entry.bookPosition}${entry.active ? "*" : ""}`);
    expect(places.join()).toBe(shown);
  });

  test("names for every document of a novel the target that reads it", () => {
    for (const index of [smallNovel(), generatedNovel({ chapters: 2, volumes: 1 })]) {
      for (const file of collectLongWorkspaceFileReferences(index)) {
        if (!file.path.endsWith(".md")) continue;
        const target = longTargetForDocument(index, file.id);
        if (target?.workspaceType !== "long") throw new Error(`No target for ${file.id}.`);
        // Goes from document to target and back to a reference. `toBe` asks for the index's own
        // object, not one that merely looks like it.
        expect(resolveLongTargetFileReference(index, target)?.reference).toBe(file);
      }
    }
  });
});

describe("reading", () => {
  test("the draft's root gives the directory, or on request every section", async () => {
    const { port, write } = await smallWorks();
    // Has a heading only, which must count as 0 characters of text.
    await write("stages/body-1.md", "# 第 1 节\n\n");
    // Spaces and line breaks aren't counted, so each line has 2 characters: 25,001 lines make the
    // 50,002 expected below.
    await write("stages/body-2.md", "雨 夜\n".repeat(25_001));
    expect((await port.read(...BOOK, DRAFT, false, signal)).content).toContain(
      "正文总字数：50002 字\n人物状态总字数：22 字\n\n1. 第 1 节（id=section_1；字数要求=未设置；正文字数=0；",
    );
    expect(await port.read(...BOOK, DRAFT, true, signal)).toMatchObject({
      documents: [{ title: "第 1 节" }, { title: "第 2 节" }],
      diagnostics: [expect.stringContaining("合计正文较长")],
    });
  });

  // In turn: a target of another workspace type, a document named without asking for all sections,
  // and all sections asked for something other than the draft.
  test.each<[WritingAgentTarget, boolean, string]>([
    [{ ...DRAFT, workspaceType: "script" }, false, "读取目标不属于当前作品。"],
    [{ ...DRAFT, document: "body" }, false, "document 只与 include_all_sections=true 一起使用"],
    [{ ...DRAFT, kind: "plot_stage", id: "stage_plot" }, true, "仅用于 kind=draft"],
  ])("refuses %j", async (target, includeAllSections, message) => {
    const { port } = await smallWorks();
    await expect(port.read(...BOOK, target, includeAllSections, signal)).rejects.toThrow(message);
  });

  test("only novels are listed, and a stopped run gets no late result", async () => {
    const { port } = await smallWorks();
    const intent = { tool: "list", stage: "draft", scopeId: "volume_2" } as const;
    await expect(port.list(...BOOK, intent, signal)).rejects.toThrow("不开放结构 list 工具");
    // The same intent that was refused for the book works for the novel, so the refusal depends on
    // the kind of work.
    expect((await port.list("longbook_small", "long", intent, signal)).itemCount).toBe(2);
    // The signal is still unaborted when `list` is called, so a check on entry alone would let the
    // result through. The listing has to look at it again before it answers.
    const run = new AbortController();
    const listing = port.list("longbook_small", "long", intent, run.signal);
    run.abort();
    await expect(listing).rejects.toThrow("智能体运行已停止。");
  });
});
