import { expect, test } from "vitest";
import type { CatalogLibrarySnapshot } from "@/domain/catalog/registrations";
import { memoryPlatform } from "@/platform/memory/platform";
import type { DeviceFiles, Platform } from "@/platform/platform";
import { faultyFiles, testEveryFault } from "../../../tests/support/disk/faults";
import { textsIn } from "../../../tests/support/storage/files";
import { registriesOn } from "../../../tests/support/storage/registries";
import { smallBook } from "../../../tests/support/works/small-book";

const MATERIAL = {
  domain: "material",
  title: "素材",
  libraryType: "short",
  materialKind: "mixed",
} as const;
const SKILL = { domain: "skill", title: "文风", libraryType: "long", skillKind: "style" } as const;
const GROUP = { domain: "skill", title: "常用", members: { style: "skilllib_1" } } as const;

const MATERIALS = "catalog-projects/materials";
const SKILLS = "catalog-projects/skills";

async function newDevice(): Promise<Platform> {
  const device = memoryPlatform();
  await device.claimWorkspace();
  return device;
}

function titlesIn(snapshot: CatalogLibrarySnapshot) {
  const { materials, materialGroups, skills, skillGroups } = snapshot;
  return [...materials, ...materialGroups, ...skills, ...skillGroups].map(({ title }) => title);
}

test("libraries of one title get folders of their own", async () => {
  const { coordinator, registries } = registriesOn(await newDevice());
  for (const title of ["素材", "素材", "Ideas", "ideas"]) {
    await coordinator.createLibrary({ ...MATERIAL, title });
  }
  const { registry } = await registries.bootstrap();
  expect(registry.catalog.libraryProjects.map(({ projectPath }) => projectPath)).toEqual(
    ["素材", "素材-2", "Ideas", "ideas-2"].map((name) => `${MATERIALS}/${name}`),
  );
  expect(registry.catalog.libraryRevision).toBe(4);
});

test("what does not make a sound library is refused before anything is written", async () => {
  const device = await newDevice();
  const files = faultyFiles(device.files);
  const { coordinator } = registriesOn({ ...device, files });
  await expect(coordinator.createLibrary({ ...MATERIAL, title: " " })).rejects.toThrow("title");
  const overview = {
    domain: "skill",
    libraryId: "skilllib_1",
    content: "长".repeat(40_001),
  } as const;
  await expect(coordinator.saveOverview(overview)).rejects.toThrow("content");
  expect(files.steps).toEqual([]);
});

test("an entry is created, saved and refused when it was changed elsewhere", async () => {
  const { coordinator, backend } = registriesOn(await newDevice());
  await coordinator.createLibrary(SKILL);
  const library = { domain: "skill", libraryId: "skilllib_1" } as const;
  const entry = { ...library, title: "短句", stageId: "draft", content: "" } as const;
  const created = await coordinator.createEntry({ ...entry, expectedRevision: 0 });
  expect(created.skills[0]?.entries[0]).toMatchObject({
    id: "entry_2",
    path: "entries/entry_2.md",
  });
  const file = `${SKILLS}/文风/entries/entry_2.md`;
  expect(await backend.read(file)).toBe(
    '---\nname: "短句"\ndescription: "关于“短句”的写作方法。"\n---\n# 短句\n\n请在此补充可执行的写作方法。\n',
  );

  const change = { ...library, entryId: "entry_2", content: "少用形容词。" };
  const saved = await coordinator.saveEntry({ ...change, expectedRevision: 1 });
  expect(saved.skills[0]?.revision).toBe(2);
  expect(await backend.read(file)).toBe("少用形容词。");

  const before = await textsIn(backend);
  const stale = "技能库或素材库已在其他位置更新，请刷新后重试。";
  const late = { ...library, content: "晚了", expectedRevision: 1 };
  await expect(coordinator.saveEntry({ ...late, entryId: "entry_2" })).rejects.toThrow(stale);
  await expect(coordinator.saveOverview(late)).rejects.toThrow(stale);
  await expect(coordinator.createEntry({ ...entry, expectedRevision: 1 })).rejects.toThrow(stale);
  expect(await textsIn(backend)).toEqual(before);
});

test("what can't be changed says so and stays as it is", async () => {
  const { coordinator, backend, blocked } = registriesOn(await newDevice());
  await coordinator.createLibrary({ ...SKILL, title: "内置", isBuiltin: true });
  await coordinator.createLibrary(MATERIAL);
  await coordinator.createGroup(GROUP);
  const before = await textsIn(backend);
  const overview = (domain: "material" | "skill", libraryId: string) =>
    coordinator.saveOverview({ domain, libraryId, content: "新" });

  await expect(overview("skill", "skilllib_1")).rejects.toThrow("内置技能库是只读内容。");
  await expect(overview("skill", "skilllib_9")).rejects.toThrow("技能库或素材库未注册。");
  await expect(
    coordinator.saveEntry({
      domain: "material",
      libraryId: "materiallib_2",
      entryId: "entry_9",
      content: "",
    }),
  ).rejects.toThrow("要保存的库条目不存在。");
  blocked.add(`${MATERIALS}/素材`);
  await expect(overview("material", "materiallib_2")).rejects.toThrow("blocked");
  expect(await textsIn(backend)).toEqual(before);

  await backend.delete(`${MATERIALS}/素材`);
  await expect(overview("material", "materiallib_2")).rejects.toThrow("技能库或素材库已不可用。");
});

test("a library that is missing stays registered until it is removed", async () => {
  const { coordinator, registries, backend } = registriesOn(await newDevice());
  await coordinator.createLibrary(MATERIAL);
  await coordinator.createLibrary(SKILL);
  await backend.delete(`${MATERIALS}/素材`);

  const { materials, skills, projectDiagnostics } = await coordinator.bootstrap();
  expect([materials.length, skills.length]).toEqual([0, 1]);
  expect(projectDiagnostics).toMatchObject([
    { projectId: "materiallib_1", code: "unavailable", message: "项目文件夹不存在或不可访问。" },
  ]);
  const [missing] = (await registries.bootstrap()).registry.catalog.libraryProjects;
  if (!missing) throw new Error("It should be registered.");
  await registries.removeLibraryProject({ ...missing, projectPath: `${MATERIALS}/别处` });
  expect((await coordinator.bootstrap()).revision).toBe(2);
  await registries.removeLibraryProject(missing);
  expect(await coordinator.bootstrap()).toMatchObject({ revision: 3, projectDiagnostics: [] });
});

test("the registry refuses a library that takes a work's id or another one's folder", async () => {
  const { coordinator, registries, backend } = registriesOn(await newDevice());
  await backend.write(
    "catalog-projects/books/book_small/quillmere.json",
    JSON.stringify(smallBook()),
  );
  await coordinator.createLibrary(MATERIAL);
  const [library] = (await registries.bootstrap()).registry.catalog.libraryProjects;
  if (!library) throw new Error("It should be registered.");
  await expect(registries.addLibraryProject({ ...library, id: "book_small" })).rejects.toThrow(
    "技能库或素材库 ID 与已有作品冲突。",
  );
  await expect(registries.addLibraryProject({ ...library, id: "materiallib_9" })).rejects.toThrow(
    "技能库或素材库文件夹已被其他项目注册。",
  );
  const manifest = JSON.parse(await backend.read(`${MATERIALS}/素材/quillmere.json`));
  await backend.write(
    `${MATERIALS}/x/quillmere.json`,
    JSON.stringify({ ...manifest, id: "book_small" }),
  );
  expect((await registries.bootstrap()).warnings).toEqual([
    `技能/素材项目 ${MATERIALS}/x 的 ID 与已有作品冲突，已跳过注册。`,
  ]);
});

test("folders that are no sound project are told, each with its reason", async () => {
  const { coordinator, projects, backend } = registriesOn(await newDevice());
  await coordinator.createLibrary(MATERIAL);
  const manifest = JSON.parse(await backend.read(`${MATERIALS}/素材/quillmere.json`));
  const time = manifest.createdAt;
  const entry = {
    id: "e",
    title: "城",
    path: "entries/e.md",
    stageId: "other",
    createdAt: time,
    updatedAt: time,
  };
  const folders = {
    [`${SKILLS}/a`]: manifest,
    [`${MATERIALS}/b`]: { ...manifest, id: " old id ", revision: -1 },
    [`${MATERIALS}/c`]: { ...manifest, id: "c", entries: [entry] },
  };
  for (const [folder, stored] of Object.entries(folders)) {
    await backend.write(`${folder}/quillmere.json`, JSON.stringify(stored));
  }
  await backend.write(`${MATERIALS}/d/quillmere.json`, "{");
  await backend.ensureDirectory(`${MATERIALS}/e`);
  await backend.write(`${MATERIALS}/loose.txt`, "");

  const { registrations, diagnostics, warnings } = await projects.scan();
  // A missing text costs only its entry.
  expect(registrations.map(({ projectPath }) => projectPath)).toEqual([
    `${MATERIALS}/素材`,
    `${MATERIALS}/c`,
  ]);
  expect(diagnostics.map(({ projectId, message }) => [projectId, message])).toEqual([
    ["a", "项目类型与所在目录不匹配。"],
    ["old id", "项目清单未通过结构校验。"],
    ["d", "项目清单不是有效 JSON。"],
    ["e", "项目缺少 quillmere.json。"],
  ]);
  expect(warnings).toHaveLength(4);
});

test("a library that the device can't reach is not called damaged", async () => {
  const device = await newDevice();
  await registriesOn(device).coordinator.createLibrary(MATERIAL);
  const entry: DeviceFiles["entry"] = (path) =>
    path.includes("/素材") ? Promise.reject(new Error("Busy.")) : device.files.entry(path);
  const { coordinator } = registriesOn({
    ...device,
    files: { ...faultyFiles(device.files), entry },
  });
  expect((await coordinator.bootstrap()).projectDiagnostics).toMatchObject([
    { projectId: "materiallib_1", code: "unavailable" },
  ]);
});

test("a copy of a library's folder costs no library, also when the registry is rebuilt", async () => {
  const { coordinator, registries, backend } = registriesOn(await newDevice());
  await coordinator.createLibrary(MATERIAL);
  await coordinator.createLibrary(SKILL);
  const manifest = await backend.read(`${MATERIALS}/素材/quillmere.json`);
  await backend.write(`${MATERIALS}/副本/quillmere.json`, manifest);
  expect(titlesIn(await coordinator.bootstrap(await registries.rebuild()))).toEqual([
    "素材",
    "文风",
  ]);
});

test("a change whose last record can't be written is taken back whole", async () => {
  const device = await newDevice();
  const { coordinator: sound, backend } = registriesOn(device);
  await sound.createLibrary(MATERIAL);
  await sound.createEntry({ ...ENTRY, title: "城", content: "旧" });
  const before = await textsIn(backend);
  const writeText: DeviceFiles["writeText"] = (file, text) =>
    /catalog-registry\.json|素材\/quillmere\.json/.test(file)
      ? Promise.reject(new Error("No space left on the device."))
      : device.files.writeText(file, text);
  const { coordinator } = registriesOn({
    ...device,
    files: { ...faultyFiles(device.files), writeText },
  });
  for (const change of [
    () => coordinator.createLibrary(SKILL),
    () => coordinator.saveEntry({ ...LIBRARY, entryId: "entry_2", content: "新" }),
    () => coordinator.createGroup(GROUP),
    () => coordinator.createEntry({ ...ENTRY, title: "河", content: "水" }),
  ]) {
    await expect(change()).rejects.toThrow("无法写入本地工作区文件。");
    expect(await textsIn(backend)).toEqual(before);
  }
});

test("libraries from the community are registered before their install counts as finished", async () => {
  const device = await newDevice();
  const { coordinator, registries, backend } = registriesOn(device);
  await coordinator.createLibrary(SKILL);
  await backend.move(`${SKILLS}/文风`, "staged");
  const [library] = (await registries.bootstrap()).registry.catalog.libraryProjects;
  if (library) await registries.removeLibraryProject(library);

  const registered: unknown[] = [];
  const installing = registriesOn(device, {
    async recover() {
      await backend.move("staged", `${SKILLS}/文风`);
      return "install";
    },
    async finish(install) {
      const catalog = await registries.loadStoredCatalog();
      registered.push(install, ...(catalog?.libraryProjects ?? []).map(({ id }) => id));
    },
  });
  await installing.registries.bootstrap();
  expect(registered).toEqual(["install", "skilllib_1"]);
  expect((await installing.registries.bootstrap()).warnings).toHaveLength(1); // "staged" is gone
  expect(registered.slice(2)).toEqual([null, "skilllib_1"]);
});

testEveryFault("a library and a group are there whole or not at all", {
  before: (device) => registriesOn(device).coordinator.createLibrary(SKILL),
  async run(device) {
    const { coordinator } = registriesOn(device);
    await coordinator.createLibrary(MATERIAL);
    await coordinator.createGroup(GROUP);
  },
  async after(device, confirmed) {
    const snapshot = await registriesOn(device).coordinator.bootstrap();
    expect(snapshot.projectDiagnostics).toEqual([]);
    const titles = titlesIn(snapshot);
    expect([["文风"], ["素材", "文风"], ["素材", "文风", "常用"]]).toContainEqual(titles);
    if (confirmed) expect(titles).toHaveLength(3);
  },
});

testEveryFault("changes to a library keep every text", {
  async before(device) {
    const { coordinator } = registriesOn(device);
    await coordinator.createLibrary(MATERIAL);
    await coordinator.createEntry({ ...ENTRY, title: "城", content: "旧" });
  },
  async run(device) {
    const { coordinator } = registriesOn(device);
    await coordinator.saveEntry({ ...LIBRARY, entryId: "entry_2", content: "新" });
    await coordinator.saveOverview({ ...LIBRARY, content: "概览" });
    await coordinator.createEntry({ ...ENTRY, title: "河", content: "水" });
  },
  async after(device, confirmed) {
    const { coordinator, backend } = registriesOn(device);
    const { materials, projectDiagnostics } = await coordinator.bootstrap();
    expect(projectDiagnostics).toEqual([]);
    const entries = materials[0]?.entries ?? [];
    const texts = await Promise.all(
      entries.map(({ path }) => backend.read(`${MATERIALS}/素材/${path}`)),
    );
    expect([["旧"], ["新"], ["新", "水"]]).toContainEqual(texts);
    if (confirmed) expect([materials[0]?.overview, ...texts]).toEqual(["概览", "新", "水"]);
  },
});

const LIBRARY = { domain: "material", libraryId: "materiallib_1" } as const;
const ENTRY = { ...LIBRARY, stageId: "other" } as const;

test("an unchanged library costs no reading", async () => {
  const device = await newDevice();
  const files = faultyFiles(device.files);
  const { coordinator } = registriesOn({ ...device, files });
  await coordinator.createLibrary(MATERIAL);
  await coordinator.createEntry({ ...ENTRY, title: "城", content: "旧" });
  const before = files.calls.length;
  await coordinator.bootstrap();
  const calls = files.calls.slice(before);
  expect(calls.filter((call) => !call.startsWith("entry ") && !call.startsWith("list "))).toEqual(
    [],
  );
});
