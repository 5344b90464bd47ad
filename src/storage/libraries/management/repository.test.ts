import { describe, expect, test } from "vitest";
import { DEFAULT_LIBRARY_AGENT_SETTINGS } from "@/domain/catalog/agent/defaults";
import { StaleLibraryDocumentError } from "@/domain/catalog/library/management";
import type { LibraryMutation } from "@/domain/catalog/library/mutation";
import type { LibraryProposal } from "@/domain/catalog/library/proposal";
import type { LibrarySelection } from "@/domain/catalog/library/selection";
import { libraryProposalPath } from "@/storage/libraries/proposal-path";
import { failDisk } from "../../../../tests/support/apps/agent";
import { faultyFiles } from "../../../../tests/support/disk/faults";
import { textsIn } from "../../../../tests/support/storage/files";
import {
  addEntry,
  addLibrary,
  createMutation,
  deviceWithLibrary,
  editMutation,
  libraryProposal,
  MIXED_MATERIALS,
  STYLE_SKILLS,
  typeInto,
} from "../../../../tests/support/storage/libraries";
import { appStorageOn } from "../../../../tests/support/storage/workspace";

const ROOT = "catalog-projects/materials/素材";

async function setUp() {
  const made = await deviceWithLibrary();
  async function accept(proposal: LibraryProposal): Promise<LibraryProposal> {
    await made.libraries.saveProposal(proposal);
    return made.libraries.applyProposal(made.overview, proposal.id);
  }
  return { ...made, accept };
}

describe("documents", () => {
  test("a save raises the library's revision once, and never overwrites another's text", async () => {
    const { libraries, entry } = await setUp();
    const opened = await libraries.loadDocument(entry);
    expect(await libraries.saveDocument(entry, "旧文", opened.revision)).toEqual(opened);
    const saved = await libraries.saveDocument(entry, "新文", opened.revision);
    expect(saved.projectRevision).toBe(opened.projectRevision + 1);
    await expect(libraries.saveDocument(entry, "别的", opened.revision)).rejects.toBeInstanceOf(
      StaleLibraryDocumentError,
    );
    expect(await libraries.loadDocument(entry)).toEqual(saved);
  });

  test("a library is found without a registry; what isn't there or is built in is refused", async () => {
    const { storage, libraries, entry } = await setUp();
    await storage.files.backend.delete("catalog-registry.json");
    expect((await libraries.load(entry)).document.content).toBe("旧文");
    await expect(libraries.load({ ...entry, domain: "skill" })).rejects.toThrow("已不可用");
    await expect(libraries.load({ ...entry, entryId: "x" })).rejects.toThrow("条目不存在");
    const builtIn = await addLibrary(storage, { ...STYLE_SKILLS, isBuiltin: true });
    expect(await libraries.loadDocument(builtIn)).toMatchObject({
      title: "库说明",
      readOnly: true,
    });
    await expect(typeInto(storage, builtIn, "改")).rejects.toThrow("内置技能库是只读内容。");
  });
});

describe("the agent's snapshot", () => {
  test("has the selected entry first, 128 at most, and the group's others read-only", async () => {
    const { storage, libraries, overview } = await setUp();
    const last = await addEntry(storage, overview, "最后");
    const peer = await addLibrary(storage);
    for (let at = 0; at < 130; at += 1) await addEntry(storage, peer, `条目 ${at}`);
    const members = { character: "materiallib_x", plot: peer.libraryId, other: last.libraryId };
    await storage.projects.libraries.createGroup({ domain: "material", title: "组", members });

    const { context } = await libraries.load(last);
    expect(context).toMatchObject({ groupTitle: "组", omittedEntryCount: 4 });
    expect(context.readableLibraries).toHaveLength(2);
    expect(context.entries.slice(0, 3)).toMatchObject([
      { id: context.activeEntryId, title: "最后", readOnly: false },
      { title: "雨夜", content: "旧文" },
      { id: expect.stringContaining(`${peer.libraryId}/`), title: "条目 0", readOnly: true },
    ]);
  }, 60_000);

  test("counts what it leaves out of a group that holds more than one library can", async () => {
    const { storage, libraries, entry } = await setUp();
    const { backend } = storage.files;
    const members: Record<string, string> = { other: entry.libraryId };
    for (const title of ["plot", "draft"]) {
      members[title] = (await addLibrary(storage, { ...MIXED_MATERIALS, title })).libraryId;
      const [own, ...others] = (await libraries.catalog()).materials;
      const root = `catalog-projects/materials/${title}`;
      const entries = Array.from({ length: 2200 }, (_, at) => ({
        ...own?.entries[0],
        id: `entry_${at}`,
        path: `entries/${at}.md`,
      }));
      for (const { path } of entries) await backend.write(`${root}/${path}`, "");
      await backend.write(`${root}/quillmere.json`, JSON.stringify({ ...others.at(-1), entries }));
    }
    await storage.projects.libraries.createGroup({ domain: "material", title: "组", members });
    expect((await libraries.load(entry)).context.omittedEntryCount).toBe(4401 - 128);
  }, 60_000);

  test("cuts long texts to its budget and says so, but the editor gets them whole", async () => {
    const { storage, libraries, overview } = await setUp();
    const long = "长".repeat(100_001);
    await typeInto(storage, overview, long);
    for (const title of ["一", "二", "三", "四"]) await addEntry(storage, overview, title, long);
    const { context, document } = await libraries.load(overview);
    expect(document.content).toHaveLength(100_001);
    expect(context).toMatchObject({ overviewTruncated: true, overviewOriginalLength: 100_001 });
    expect(context.entries.map((one) => [one.content.length, one.originalLength])).toEqual([
      [2, undefined],
      ...[100_000, 100_000, 19_998, 0].map((length) => [length, 100_001]),
    ]);
  });
});

describe("changes by hand", () => {
  test("a skill begins as the template, and is renamed and deleted with its file", async () => {
    const { storage, libraries } = await setUp();
    const skills = await addLibrary(storage, STYLE_SKILLS);
    const entry = await addEntry(storage, skills, "短句");
    const at = (expectedProjectRevision: number) => ({ expectedProjectRevision });
    await libraries.manage(entry, { kind: "rename-entry", title: " 长句 ", ...at(1) });
    await libraries.manage(entry, { kind: "rename-library", title: "笔法", ...at(2) });
    expect(await libraries.loadDocument(entry)).toMatchObject({
      title: "长句",
      libraryTitle: "笔法",
      content:
        "---\nname: 短句\ndescription: 关于“短句”的写作方法。\n---\n\n# 短句\n\n请在此补充可执行的写作方法。\n",
    });
    expect(await libraries.manage(entry, { kind: "delete-entry", ...at(3) })).toEqual(skills);
    const files = await textsIn(storage.files.backend, "catalog-projects/skills");
    expect(Object.keys(files)).toEqual(["catalog-projects/skills/文风/quillmere.json"]);
  });

  test("what is refused changes nothing", async () => {
    const { storage, libraries, overview, entry } = await setUp();
    await addEntry(storage, overview, "Rain");
    const before = await textsIn(storage.files.backend, ROOT);
    const now = { expectedProjectRevision: 3 };
    for (const [selection, change, refusal] of [
      [entry, { kind: "delete-entry", expectedProjectRevision: 2 }, "已在外部更新"],
      [entry, { kind: "delete-library", ...now }, "请从库名称右侧删除"],
      [overview, { kind: "delete-entry", ...now }, "条目已不存在"],
      [entry, { kind: "rename-entry", title: "rain", ...now }, "已有同名条目"],
      [entry, { kind: "create-entry", title: "雨夜", stageId: "other", ...now }, "已有同名条目"],
      [entry, { kind: "create-entry", title: "新", stageId: "outline", ...now }, "不允许创建"],
    ] as const) {
      await expect(libraries.manage(selection, change)).rejects.toThrow(refusal);
    }
    expect(await textsIn(storage.files.backend, ROOT)).toEqual(before);
  });

  test("a deleted library leaves its group, whose other members stay", async () => {
    const { storage, libraries, overview } = await setUp();
    const { libraryId: plot } = await addLibrary(storage);
    const members = { plot, other: overview.libraryId };
    await storage.projects.libraries.createGroup({ domain: "material", title: "组", members });
    const change = { kind: "delete-library", expectedProjectRevision: 2 } as const;
    expect(await libraries.manage(overview, change)).toBeNull();
    const { materials, materialGroups, projectDiagnostics } = await libraries.catalog();
    expect(materials.map(({ id }) => id)).toEqual([plot]);
    expect(materialGroups.map((group) => [group.revision, group.members])).toEqual([[1, { plot }]]);
    expect(projectDiagnostics).toEqual([]);
  });
});

describe("proposals", () => {
  test("an accepted edit is final, and is undone once with its title", async () => {
    const { libraries, entry, accept } = await setUp();
    const proposal = libraryProposal("a", editMutation(entry, "旧文", "新文", "雪夜"));
    const accepted = await accept(proposal);
    expect(accepted).toMatchObject({ status: "accepted", statusMessage: "已保存到本地。" });
    expect(await libraries.applyProposal(entry, "a")).toEqual(accepted);
    expect(await libraries.rejectProposal(entry, "a")).toEqual(accepted);
    await expect(libraries.saveProposal(proposal)).rejects.toThrow("已经处理");
    expect(await libraries.loadDocument(entry)).toMatchObject({ title: "雪夜", content: "新文" });

    expect((await libraries.discardProposal(entry, "a")).discardedAt).toBeDefined();
    expect(await libraries.loadDocument(entry)).toMatchObject({ title: "雨夜", content: "旧文" });
    await expect(libraries.discardProposal(entry, "a")).rejects.toThrow("没有可用的撤销记录");
  });

  test("the author's later text is neither undone nor replaced unseen", async () => {
    const { storage, libraries, overview, entry, accept } = await setUp();
    await accept(libraryProposal("a", editMutation(overview, "", "介绍")));
    await typeInto(storage, overview, "作者的介绍");
    await expect(libraries.discardProposal(entry, "a")).rejects.toThrow("无法撤销");
    await typeInto(storage, entry, "作者的");
    expect(await accept(libraryProposal("b", editMutation(entry, "旧文", "新文")))).toMatchObject({
      status: "conflict",
      statusMessage: "这里后来又改过。请查看与当前内容的差异，再重新确认。",
      baseContent: "作者的",
    });
    expect((await libraries.loadDocument(entry)).content).toBe("作者的");
    expect((await libraries.applyProposal(entry, "b")).status).toBe("accepted");
    expect((await libraries.loadDocument(entry)).content).toContain("新文");
    await libraries.discardProposal(entry, "b");
    expect((await libraries.loadDocument(entry)).content).toBe("作者的");
  });

  describe("an edit of a text that has changed since", () => {
    const addition = (id: string, entry: LibrarySelection, before: string, text: string) =>
      libraryProposal(id, editMutation(entry, before, text), {
        baseContent: before,
        createdAt: `2026-01-0${id}T00:00:00.000Z`,
      });

    test.each([
      ["一。", ["1", "2"], "一。\n\n甲。\n\n乙。"],
      ["一。", ["2", "1"], "一。\n\n甲。\n\n乙。"],
      ["一。\n", ["1", "2"], "一。\n\n甲。\n\n乙。"],
      ["一。\r\n二。", ["1", "2"], "一。\r\n二。\r\n\r\n甲。\r\n\r\n乙。"],
      ["", ["1", "2"], "甲。\n\n乙。"],
      ["一。", ["1", "3", "2"], "一。\n\n甲。\n\n乙。\n\n丙。"],
      ["一。", ["3", "1", "2"], "一。\n\n甲。\n\n乙。\n\n丙。"],
      ["一。", ["3", "2", "1"], "一。\n\n甲。\n\n乙。\n\n丙。"],
    ])("additions keep their order: %j, %j", async (before, order, text) => {
      const { storage, libraries, entry } = await setUp();
      await typeInto(storage, entry, before);
      const lineBreak = before.includes("\r") ? "\r\n" : "\n";
      const added = (words: string) => `${before.trimEnd()}${lineBreak.repeat(2)}${words}`.trim();
      for (const [id, words] of Object.entries({ 1: "甲。", 2: "乙。", 3: "丙。" })) {
        await libraries.saveProposal(addition(id, entry, before, added(words)));
      }
      for (const id of order) {
        const { status } = await libraries.applyProposal(entry, id);
        if (status === "conflict") await libraries.applyProposal(entry, id);
      }
      expect((await libraries.loadDocument(entry)).content).toBe(text);
    });

    test("is written beside what the author has corrected, and confirmed once at most", async () => {
      const { storage, libraries, entry } = await setUp();
      const before = "雨停了。林晚走上楼梯。\n\n灯灭了。";
      const after = "雨停了。林晚慢慢走上楼梯。\n\n灯灭了。";
      await typeInto(storage, entry, before.replace("灯", "烛"));
      await libraries.saveProposal(addition("1", entry, before, after));
      await libraries.saveProposal(addition("2", entry, before, `${after}门开着。`));
      expect((await libraries.applyProposal(entry, "1")).status).toBe("accepted");
      expect((await libraries.applyProposal(entry, "2")).status).toBe("conflict");
      const { content } = await libraries.loadDocument(entry);
      await typeInto(storage, entry, content.replace("烛灭了", "烛火灭了"));
      expect((await libraries.applyProposal(entry, "2")).status).toBe("accepted");
      expect((await libraries.loadDocument(entry)).content).toBe(
        "雨停了。林晚慢慢走上楼梯。\n\n烛火灭了。门开着。",
      );
    });

    test("shows again what a confirmation would replace, and never clears it unseen", async () => {
      const { storage, libraries, entry } = await setUp();
      await libraries.saveProposal(addition("1", entry, "旧文", ""));
      await libraries.saveProposal(addition("2", entry, "旧文", "新文"));
      for (const id of ["1", "2"]) {
        for (const typed of ["作者的", "另一句"]) {
          await typeInto(storage, entry, typed);
          expect(await libraries.applyProposal(entry, id)).toMatchObject({
            status: "conflict",
            baseContent: typed,
          });
        }
      }
    });

    test("that would grow too long waits until the text is shorter", async () => {
      const { storage, libraries, entry } = await setUp();
      await typeInto(storage, entry, `旧文\n\n${"长".repeat(99_990)}`);
      await libraries.saveProposal(addition("1", entry, "旧文", `${"多".repeat(99)}\n\n旧文`));
      expect((await libraries.applyProposal(entry, "1")).statusMessage).toContain("请先缩短正文");
      await typeInto(storage, entry, "旧文\n\n短");
      expect((await libraries.applyProposal(entry, "1")).status).toBe("accepted");
    });
  });

  test("the author's later title stays, unless the agent has changed it too", async () => {
    const { libraries, entry, accept } = await setUp();
    const rename = async (title: string) => {
      const { projectRevision: expectedProjectRevision } = await libraries.loadDocument(entry);
      await libraries.manage(entry, { kind: "rename-entry", title, expectedProjectRevision });
    };
    const edit = (title: string) =>
      ({ ...editMutation(entry, "旧文", "新文", title), baseTitle: "雨夜" }) as LibraryMutation;
    await rename("作者的标题");
    await accept(libraryProposal("text", edit("雨夜")));
    expect(await libraries.loadDocument(entry)).toMatchObject({
      title: "作者的标题",
      content: "新文",
    });
    await rename("又一个标题");
    await libraries.discardProposal(entry, "text");
    expect(await libraries.loadDocument(entry)).toMatchObject({
      title: "又一个标题",
      content: "旧文",
    });

    const renaming = await accept(libraryProposal("title", edit("雪夜")));
    expect(renaming).toMatchObject({ status: "conflict", mutation: { baseTitle: "又一个标题" } });
    expect(renaming.statusMessage).toContain("后来改名为“又一个标题”");
    expect((await libraries.applyProposal(entry, "title")).status).toBe("accepted");
    expect((await libraries.loadDocument(entry)).title).toBe("雪夜");
    await libraries.discardProposal(entry, "title");
    expect((await libraries.loadDocument(entry)).title).toBe("又一个标题");
  });

  test("what happens to other entries blocks neither a new one nor an undo", async () => {
    const { storage, libraries, overview, entry, accept } = await setUp();
    await accept(libraryProposal("edit", editMutation(entry, "旧文", "新文", "雪夜")));
    const create = async (title: string) => {
      const mutation = createMutation(entry, title, { baseProjectRevision: 2 });
      return (await accept(libraryProposal(title, mutation))).statusMessage;
    };
    expect(await create("a b")).toBe("已保存到本地。");
    expect(await create("A b")).toBe("已保存到本地。");
    expect(await create("a  b")).toContain("已有同名条目");
    await typeInto(storage, overview, "作者的");
    expect(await create("c")).toBe("已保存到本地。");

    const added = await addEntry(storage, entry, "雨夜");
    await expect(libraries.discardProposal(entry, "edit")).rejects.toThrow("已改用原标题“雨夜”");
    const renaming = { kind: "rename-entry", title: "晴" } as const;
    const { projectRevision: expectedProjectRevision } = await libraries.loadDocument(added);
    await libraries.manage(added, { ...renaming, expectedProjectRevision });
    await libraries.discardProposal(entry, "edit");
    expect(await libraries.loadDocument(entry)).toMatchObject({ title: "雨夜", content: "旧文" });
  });

  test("an edit conflicts with a taken title and with a deleted entry", async () => {
    const { storage, libraries, entry, accept } = await setUp();
    await addEntry(storage, entry, "雪夜");
    const renaming = libraryProposal("a", editMutation(entry, "旧文", "新文", "雪夜"));
    expect((await accept(renaming)).statusMessage).toContain("已有同名条目");
    await libraries.manage(entry, { kind: "delete-entry", expectedProjectRevision: 3 });
    expect((await libraries.applyProposal(entry, "a")).statusMessage).toContain("条目已不存在");
    expect((await libraries.rejectProposal(entry, "a")).status).toBe("rejected");
  });

  test("a load opens only its session's proposals, also after a restart", async () => {
    const { device, storage, libraries, entry } = await setUp();
    const { activeSessionId: sessionId } = (await libraries.load(entry)).conversation;
    const mutation = editMutation(entry, "旧文", "新文");
    const createdAt = "2026-02-01T00:00:00.000Z";
    await libraries.saveProposal(libraryProposal("old", mutation));
    await libraries.saveProposal(libraryProposal("second", mutation, { sessionId, createdAt }));
    await libraries.saveProposal(libraryProposal("first", mutation, { sessionId }));
    await storage.files.backend.write(`${ROOT}/agent/library-proposal-index.json`, "{");
    await libraries.load(entry);

    const files = faultyFiles(device.files);
    const restarted = appStorageOn({ ...device, files }).libraryManagement;
    expect((await restarted.load(entry)).proposals.map(({ id }) => id)).toEqual([
      "first",
      "second",
    ]);
    expect(files.calls.filter((call) => call.includes(libraryProposalPath("old")))).toEqual([]);
    expect(await restarted.loadProposals(entry, "session_1")).toMatchObject([{ id: "old" }]);
  });

  test("a damaged file is left out of a load, but a failed read is not taken for one", async () => {
    const { device, storage, libraries, entry } = await setUp();
    const { activeSessionId: sessionId } = (await libraries.load(entry)).conversation;
    const sound = libraryProposal("sound", editMutation(entry, "旧文", "新文"), { sessionId });
    await libraries.saveProposal(sound);
    const { backend } = storage.files;
    await backend.write(`${ROOT}/${libraryProposalPath("cut")}`, "{半");
    await backend.write(`${ROOT}/${libraryProposalPath("copy")}`, JSON.stringify(sound));
    expect((await libraries.load(entry)).proposals).toEqual([sound]);

    const files = faultyFiles(device.files);
    const readText = (path: string) =>
      path.includes(libraryProposalPath("sound")) ? failDisk() : files.readText(path);
    const failing = appStorageOn({ ...device, files: { ...files, readText } });
    await expect(failing.libraryManagement.load(entry)).rejects.toThrow();
  });

  test("a file of another library or another run is never taken for the proposal", async () => {
    const { storage, libraries, entry } = await setUp();
    const proposal = libraryProposal("a", editMutation(entry, "旧文", "新文"));
    await libraries.saveProposal(proposal);
    await expect(libraries.saveProposal({ ...proposal, runId: "run_2" })).rejects.toThrow(
      "来源会话",
    );
    const foreign = { ...proposal, mutation: { ...proposal.mutation, libraryId: "other" } };
    const file = `${ROOT}/${libraryProposalPath("a")}`;
    await storage.files.backend.write(file, JSON.stringify(foreign));
    await expect(libraries.applyProposal(entry, "a")).rejects.toThrow("资料库提案身份不一致。");
  });
});

test("damaged agent settings are reported, and kept aside by the next save", async () => {
  const { storage, libraries } = await setUp();
  const { backend } = storage.files;
  expect(await libraries.loadSettings()).toEqual(DEFAULT_LIBRARY_AGENT_SETTINGS);
  await backend.write("config/library-agent-settings.json", "{半");
  await expect(libraries.loadSettings()).rejects.toThrow("请在设置中恢复默认");
  const agents = DEFAULT_LIBRARY_AGENT_SETTINGS.agents.map((one) => ({ ...one, label: "助手" }));
  await libraries.saveSettings({ agents });
  expect(await libraries.loadSettings()).toEqual({ agents });
  expect(Object.values(await textsIn(backend, "config"))).toContain("{半");
});
