import { describe, expect, test } from "vitest";
import { composeProposals } from "@/application/compose-proposals";
import type { ToolIntentOf } from "@/domain/agent/workspace-port";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import { emptyLongResourceBindings } from "@/domain/novels/long-manifest";
import { memoryPlatform } from "@/platform/memory/platform";
import type { Platform } from "@/platform/platform";
import { faultyFiles, testEveryFault } from "../../../../tests/support/disk/faults";
import {
  FIRST_SECTION,
  putSmallWorks,
  SMALL_NOVEL_ROOT,
  startProposalStore,
} from "../../../../tests/support/storage/stored-proposals";
import { WRITTEN_AT } from "../../../../tests/support/works/small-novel";
import type { LinkedLibraries } from "./bindings";

const { signal } = new AbortController();
const BOOK = ["book_small", "short"] as const;
const NOVEL = ["longbook_small", "long"] as const;
const PLOT_STAGE = { ...FIRST_SECTION, documentId: "doc_plot", documentPath: "stages/plot.md" };

type Entries = readonly (readonly [title: string, text: string | null])[];

function linked(
  materials: Partial<LinkedLibraries["linkedMaterialIdsByKind"]>,
  skills: Partial<LinkedLibraries["linkedSkillIdsByKind"]> = {},
): LinkedLibraries {
  const empty = emptyLongResourceBindings();
  return {
    linkedMaterialIdsByKind: { ...empty.linkedMaterialIdsByKind, ...materials },
    linkedSkillIdsByKind: { ...empty.linkedSkillIdsByKind, ...skills },
  };
}

/** The small works with the book's first section open. Entry n of a library is "e<n>". */
async function openBook(device: Platform = memoryPlatform()) {
  await putSmallWorks(device);
  const storage = await startProposalStore(device);
  await storage.documents.select(FIRST_SECTION);
  const { backend } = storage.files;
  const { workspacePort: port, bindings, catalog } = composeProposals(storage);

  async function putLibrary(domain: CatalogDomain, id: string, kind: string, entries: Entries) {
    const folder = `catalog-projects/${domain}s/${id}`;
    const times = { createdAt: WRITTEN_AT, updatedAt: WRITTEN_AT };
    const stageId = domain === "skill" ? "draft" : "pacing";
    const manifest = {
      schemaVersion: 1,
      revision: 0,
      kind: `quillmere.${domain}-library`,
      id,
      title: `库${id}`,
      overview: "简介",
      [`${domain}Type`]: "short",
      [`${domain}Kind`]: kind,
      ...(domain === "skill" ? { isBuiltin: false } : { parentGenre: "", subGenre: "" }),
      ...times,
      entries: entries.map(([title], n) => ({
        id: `e${n}`,
        title,
        path: `e${n}.md`,
        stageId,
        ...times,
      })),
    };
    await backend.write(`${folder}/quillmere.json`, JSON.stringify(manifest));
    for (const [n, [, text]] of entries.entries()) {
      if (text !== null) await backend.write(`${folder}/e${n}.md`, text);
    }
  }
  return { storage, backend, port, bindings, catalog, putLibrary };
}

const skillText = (body: string) => `---\nname: "名"\ndescription: '用途'\n---\n${body}\n`;
const numbered = (count: number, text: string | null): Entries =>
  Array.from({ length: count }, (_, n) => [`条目${n}`, text]);

describe("bindings", () => {
  test.each([BOOK, NOVEL])("of %s refuse a stale editor and a duplicate", async (id, type) => {
    const { bindings } = await openBook();
    expect(await bindings.load(id, type)).toMatchObject({ revision: 0, ...linked({}) });
    const libraries = linked({ plot: ["a"] }, { style: ["a"] });
    const saved = await bindings.save(id, type, 0, libraries);
    await expect(bindings.save(id, type, 0, linked({}))).rejects.toMatchObject({
      expectedRevision: 0,
      actualRevision: 1,
    });
    await expect(bindings.save(id, type, 1, linked({ plot: ["a"], other: ["a"] }))).rejects.toThrow(
      "[duplicate-library-binding]",
    );
    expect(await bindings.load(id, type)).toEqual({ ...saved, ...libraries, revision: 1 });
  });

  test("of a novel go into its manifest, which wins when it is changed elsewhere", async () => {
    const { storage, backend, bindings } = await openBook();
    const { updatedAt } = await bindings.save(...NOVEL, 0, linked({ plot: ["a"] }));
    const { manifest, index } = await storage.longProjects.load("longbook_small");
    expect(manifest).toMatchObject({ updatedAt, ...linked({ plot: ["a"] }) });
    expect([index.updatedAt, updatedAt > WRITTEN_AT]).toEqual([updatedAt, true]);

    const changed = linked({ draft: ["b"] });
    const path = `${SMALL_NOVEL_ROOT}/quillmere.json`;
    await backend.write(path, JSON.stringify({ ...manifest, ...changed }));
    await bindings.load(...NOVEL);
    expect(await bindings.load(...NOVEL)).toMatchObject({ revision: 2, ...changed });
  });
});

for (const [id, type] of [BOOK, NOVEL]) {
  const [before, after] = [linked({ plot: ["a"] }), linked({ draft: ["b"] }, { style: ["c"] })];
  testEveryFault(`the bindings of ${id} are saved whole or not at all`, {
    async before(device) {
      await putSmallWorks(device);
      await (await startProposalStore(device)).bindings.save(id, type, 0, before);
    },
    run: async (device) => (await startProposalStore(device)).bindings.save(id, type, 1, after),
    async after(device, confirmed) {
      const { bindings } = await startProposalStore(device);
      const loaded = await bindings.load(id, type);
      const isSaved = confirmed || loaded.revision !== 1;
      expect(loaded).toMatchObject(isSaved ? { revision: 2, ...after } : before);
      await bindings.save(id, type, loaded.revision, linked({}));
    },
  });
}

test("a library that the device fails to read is not called missing, and hides no other", async () => {
  const memory = memoryPlatform();
  let isFailing = false;
  const files = faultyFiles(memory.files);
  const readText = (file: string) =>
    isFailing && file.includes("skills/a/")
      ? Promise.reject(new Error("I/O error"))
      : files.readText(file);
  const { storage, bindings, putLibrary } = await openBook({
    ...memory,
    files: { ...files, readText },
  });
  for (const id of ["a", "b"]) await putLibrary("skill", id, "style", [["文风", "正文"]]);
  await bindings.save(...BOOK, 0, linked({}, { style: ["a", "b"] }));
  const descriptors = async () =>
    (await storage.resourceState.loadResourceState("book_small")).descriptors;

  isFailing = true;
  expect(await descriptors()).toMatchObject({
    items: [{ libraryId: "b" }],
    diagnostics: [{ libraryId: "a", message: expect.stringContaining("暂时无法读取") }],
  });
  const saving = storage.resourceState.saveResourceBindings({
    projectId: "book_small",
    expectedRevision: 1,
    bindings: [{ domain: "skill", kind: "style", libraryId: "a" }],
  });
  await expect(saving).rejects.toThrow("无法读取");
  isFailing = false;
  expect((await descriptors()).complete).toBe(true);
});

describe("skills", () => {
  async function withSkills(entries: Entries, work: typeof BOOK | typeof NOVEL = BOOK) {
    const opened = await openBook();
    const [id, type] = work;
    await opened.putLibrary("skill", "s", "style", entries);
    await opened.bindings.save(id, type, 0, linked({}, { style: ["s"] }));
    const load = (reference: string) =>
      opened.port.loadSkill(id, type, { tool: "load_skill", reference }, signal);
    return { ...opened, load };
  }
  const SKILLS: Entries = [
    ["文风", skillText("短句。")],
    ["Noir 文风", "旧正文"],
    ["残缺", "---\nname: 名\n---\n正文"],
    ["长篇", skillText("😀".repeat(100_000))],
    ["标记", `\uFEFF${skillText("有标记。")}`],
  ];

  test.each([
    ["文风", "【技能：库s · 文风】\n\n短句。", []],
    ["/库s · 文风", "【技能：库s · 文风】\n\n短句。", []],
    ["标记", "【技能：库s · 标记】\n\n有标记。", []],
    ["库s · 文风 [style]", "【技能：库s · 文风】", []],
    ["Noir", "旧正文", ["[legacy-skill-format]"]],
    ["风", "更具体的短名：\n- 库s · 文风（短名：文风） [style]\n- 库s · Noir 文风", []],
    ["noir", "没有找到可读取的同名已附加技能（查询：noir）。\n当前可读取的已附加技能：", []],
    ["残缺", "没有找到", ["[entry-format-invalid]"]],
    [
      "长篇",
      "😀\n\n[Quillmere：附件内容因 100,000 字符上限截断；原文 100,0",
      ["[content-truncated]"],
    ],
  ])("a book's agent asks for %s", async (reference, excerpt, codes) => {
    const { content, diagnostics, complete } = await (await withSkills(SKILLS)).load(reference);
    expect(content).toContain(excerpt);
    expect(content.length).toBeLessThanOrEqual(100_000);
    expect(diagnostics.map((line) => line.split(" ")[0])).toEqual(codes);
    expect(complete).toBe(codes.length === 0);
  });

  test("a novel's agent gets JSON, whatever the letter case and the open document", async () => {
    const { load } = await withSkills(SKILLS, NOVEL);
    const answer = async (reference: string) => JSON.parse((await load(reference)).content);
    expect(await answer("文风")).toMatchObject({ name: "名", description: "用途", body: "短句。" });
    expect(await answer("noir")).toMatchObject({ name: "Noir 文风", description: "简介" });
    expect(await answer("风")).toMatchObject([{ entryId: "e0" }, { entryId: "e1" }]);
    expect(await answer("残缺")).toMatchObject([{ available: false }]);
    expect(await answer("库s · 文风 [style]（id=e0）")).toMatchObject({ body: "短句。" });
    expect(await answer("e0")).toMatchObject({ body: "短句。" });
    expect(await answer("/库s · 文风")).toMatchObject({ body: "短句。" });
    expect(await answer("诗")).toMatchObject({
      loadable: SKILLS.map(([title]) => `库s · ${title}`),
    });
  });

  test("a style skill is read in a plot stage too, and the run's list says what each is for", async () => {
    const { storage, port, load } = await withSkills([...SKILLS, ...numbered(1001, null)]);
    await storage.documents.select(PLOT_STAGE);
    expect((await load("文风")).content).toContain("短句。");
    const { skillResources } = await port.loadRuntimeContext({
      projectId: "book_small",
      workspaceType: "short",
      activeDocumentId: "doc_plot",
    });
    const { items, diagnostics } = skillResources;
    expect(items.slice(0, 6).map(({ description }) => description)).toEqual([
      "用途",
      "",
      "",
      "用途",
      "用途",
      "",
    ]);
    expect(items.every(({ available }) => available)).toBe(true);
    expect(diagnostics).toMatchObject([{ message: expect.stringContaining("省略 942 项") }]);
  });

  test("a missing library and one of another kind are diagnostics", async () => {
    const { bindings, load } = await withSkills([["文风", "正文"]]);
    await bindings.save(...BOOK, 1, linked({}, { general: ["gone", "s"] }));
    expect((await load("文风")).diagnostics.map((line) => line.split(" ")[0])).toEqual([
      "[library-not-found]",
      "[library-kind-mismatch]",
      "[out-of-scope]",
    ]);
  });
});

describe("materials", () => {
  type Query = ToolIntentOf<"query_linked_material_entries">;
  async function withMaterials(entries: Entries) {
    const opened = await openBook();
    await opened.backend.write("catalog-projects/materials/damaged/quillmere.json", "{");
    await opened.putLibrary("material", "m", "mixed", entries);
    await opened.bindings.save(...BOOK, 0, linked({ other: ["m"] }));
    const tool = "query_linked_material_entries";
    const ask = (mode: Query["mode"], others: Partial<Query> = {}) =>
      opened.port.queryLinkedMaterials(
        ...BOOK,
        { tool, mode, query: null, runtimeId: null, ...others },
        signal,
      );
    return { ...opened, ask };
  }

  test("come in pages, without blank ones, and by the kind of their stage", async () => {
    const { ask } = await withMaterials([...numbered(70, "正文"), ["空白", " \n"]]);
    const first = await ask("list", { materialKind: "plot" });
    expect(first.content).toMatch(
      /^找到 70 条可读素材。\n- 库m · 条目0 \[plot\].*cursor=32 继续。$/s,
    );
    expect([first.entryRevisions?.length, first.complete]).toEqual([32, true]);
    const last = await ask("list", { cursor: 64 });
    expect([last.entryRevisions?.length, last.content.includes("更多结果")]).toEqual([6, false]);
    expect((await ask("list", { materialKind: "draft" })).itemCount).toBe(0);
  });

  test("are listed as they are now, after a write, a move or a loss", async () => {
    const { backend, ask, putLibrary } = await withMaterials([["甲", "旧文"]]);
    const listing = async () => (await ask("list")).content;
    expect(await listing()).toContain("正文摘录：旧文");
    await backend.write("catalog-projects/materials/m/e0.md", "新文");
    expect(await listing()).toContain("正文摘录：新文");
    await putLibrary("material", "m", "plot", [["乙", null]]);
    await backend.move("catalog-projects/materials/m", "catalog-projects/materials/moved");
    expect(await listing()).toContain("名称：乙");
    await backend.delete("catalog-projects/materials/moved/e0.md");
    expect(await listing()).toContain("素材「库m · 乙」暂时无法读取");
  });

  test("that cannot be read are reported, with a bounded number of notices", async () => {
    const { ask } = await withMaterials(numbered(25, null));
    const { content, diagnostics, complete } = await ask("search", { query: "雨" });
    expect([content.split("\n").length, diagnostics.length, complete]).toEqual([21, 25, false]);
    await expect(ask("read", { query: "条目1" })).rejects.toThrow("条目正文不存在");
  });

  test.each<[Query["mode"], Partial<Query>, string]>([
    ["search", { query: "雨夜" }, `命中片段：${"😀".repeat(20)}在雨夜`],
    ["search", { query: "码头" }, "命中片段：😀😀"],
    ["read", { query: "码头" }, "【库m · 码头】（plot，id=material:m:e0，revision=2026"],
    ["read", { query: "同名" }, "匹配到多个素材条目，请改用稳定 id（entry_id）。\n- 库m · 甲"],
    ["read", { runtimeId: "material:m:e1", expectedRevision: "old" }, "素材已在目录生成后更新"],
    ["read", { runtimeId: "material:m:e9" }, "没有找到当前仍关联且可读取的素材"],
  ])("%s %j", async (mode, query, excerpt) => {
    const named = "---\nname: 同名\n---\n正文";
    const { ask } = await withMaterials([
      ["码头", `${"😀".repeat(100)}在雨夜`],
      ["甲", named],
      ["乙", named],
    ]);
    expect((await ask(mode, query)).content).toContain(excerpt);
  });

  test("the catalog cuts by code points, and its search reports what is missing", async () => {
    const { catalog } = await withMaterials([
      ["失", null],
      ["Rain", `${"字".repeat(99_999)}😀😀`],
      ["乙", "a  RAINY\nday"],
    ]);
    const { content, truncated, originalLength } = await catalog.read("material", "m", "e1");
    expect([content.slice(-3), truncated, originalLength]).toEqual(["字😀", true, 100_001]);
    const request = { domain: "material", libraryIds: ["gone", "m"], query: " rain " } as const;
    expect(await catalog.search(request)).toMatchObject({
      hits: [{ snippet: "Rain" }, { snippet: "a RAINY day" }],
      missingLibraryIds: ["gone"],
      missingEntryRuntimeIds: ["material:m:e0"],
    });
    expect((await catalog.search({ ...request, limit: 0 })).hits).toHaveLength(1);
  });
});
